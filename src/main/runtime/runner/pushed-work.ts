/* What a push publishes can't be taken back. */

import { PUSH_HELD } from "../../../shared/engine-plugins/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { pushesOf, SHELL_TOOLS } from "../policy/index.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PermissionSubject } from "./types.ts";

const LOOK_WAIT_MS = 3000;

/**
 * Looks at what a push would send of the user's work, for their card. Answers why the command is refused where it may also commit
 * what is open: only once that is done, anybody can tell what goes along. Null for one that pushes nothing.
 */
export function lookAtPush(
  { collaborators, engine, sessionId, turn }: RunningTurn,
  { toolName, input }: PermissionSubject,
  mark: string,
): Promise<string | null> | null {
  const { keeper } = collaborators;
  const folder = engine.cwd ?? "";
  const pushes = keeper && SHELL_TOOLS.includes(toolName.toLowerCase()) ? pushesOf(input, folder) : [];
  if (!keeper || pushes.length === 0) return null;
  const { turnStartedAt, payload } = turn;
  const finding = keeper.findUnsent(
    { sessionId, turnId: payload.turnId ?? "", turnStartedAt, folder },
    pushes,
  );
  const unknown = { committed: [], secret: [], open: [], named: "" };
  return withinTime(finding, LOOK_WAIT_MS, () => unknown).then(({ committed, secret, open, named }) => {
    turn.workPushed.set(mark, { own: committed, secret });
    return open.length > 0 ? `${PUSH_HELD} ${whatIsOpen(named)}` : null;
  });
}

const whatIsOpen = (named: string) =>
  "This is in no commit yet, and may be the user's own work or hold passwords or keys: " +
  `${named || "files that are closed to you"}. Push in a call of its own, so that they can be told what goes along. Unless they ` +
  "want all of it in the commit, name your own files there, as in `git commit -m TEXT -- FILES`, which leaves theirs as it is.";
