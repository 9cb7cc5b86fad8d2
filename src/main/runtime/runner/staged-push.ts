/* What a push publishes can't be taken back, and a commit takes in all that is staged. */

import { PUSH_HELD } from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { placesPushed, SHELL_TOOLS } from "../policy/index.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PermissionSubject } from "./types.ts";

const LOOK_WAIT_MS = 3000;

/**
 * Why a command is refused that may commit what the user has staged and publish it at once: the model knows whether they want that,
 * and is told once of each file. When it makes the same call again, their card names the files. Null for any other.
 */
export function holdStagedPush(
  { collaborators, engine, turn }: RunningTurn,
  { toolName, input }: PermissionSubject,
  mark: string,
): Promise<string | null> | null {
  const { keeper } = collaborators;
  const cwd = engine.cwd ?? "";
  const places = keeper && SHELL_TOOLS.includes(toolName.toLowerCase()) ? placesPushed(input, cwd) : [];
  if (!keeper || places.length === 0) return null;
  const finding = keeper.findStaged(cwd, places, turn.payload.turnId ?? "");
  return withinTime(finding, LOOK_WAIT_MS, () => ({ files: [], named: "" })).then(({ files, named }) => {
    const known = new Set([...turn.stagedInPushes.values()].flat());
    const isKnown = files.every((file) => known.has(file));
    if (!isKnown || turn.stagedInPushes.has(mark)) turn.stagedInPushes.set(mark, files);
    return isKnown ? null : `${PUSH_HELD} ${whatIsStaged(named)}`;
  });
}

const whatIsStaged = (named: string) =>
  `Before this, the user had staged ${named || "files that are closed to you"}, and a commit takes in all that is staged. ` +
  "Unless they want that published, name your own files in the commit, as in `git commit -m TEXT -- FILES`, which leaves theirs " +
  "staged. If they do want it, make the same call again.";
