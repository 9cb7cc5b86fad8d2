import { existsSync } from "node:fs";
import { distinct } from "../../shared/values/index.ts";
import { type Change, nameIn } from "./file-change.ts";
import { contentIfReadable } from "./found-files.ts";
import type { TrialFiles } from "./trial-files.ts";
import { type LosingFile, linesOfAll } from "./versions/index.ts";

export interface Loss extends LosingFile {
  readonly location: string;
  /** The first turn whose changes go back, also from before the file was moved. */
  readonly turnId: string;
}

/** What would go from the files, as a trial has found it, and stand in none of them any more. */
export function findLosses(folder: string, trial: TrialFiles): Loss[] {
  const { fateOf, written } = trial.outcome();
  const standing = linesOfAll(written);
  const taken = [...trial.taken];
  return distinct(taken.map(({ location }) => location)).flatMap((location) => {
    const fate = existsSync(location) ? fateOf(location) : "kept";
    if (fate === "kept") return [];
    const changes = historyOf(location, taken);
    // Of what goes whole the changes tell: a thousand photos are not read for that.
    const present = Buffer.isBuffer(fate) ? contentIfReadable(location) : undefined;
    const text = present ?? textOf(changes, ["add"]);
    // Where only a version has the file as it was, the first change tells what comes back with it.
    const back = fate === "unread" ? linesOfAll([textOf(changes.slice(-1), ["del", "ctx"])]) : standing;
    const lines = new Set(
      [...linesOfAll([text]).keys()].filter((line) => !standing.has(line) && !back.has(line)),
    );
    const isWhole = fate === null;
    const turnId = changes.at(-1)?.entry.turnId ?? "";
    return lines.size > 0 || isWhole
      ? { file: nameIn(folder, { location }), location, lines, isWhole, turnId }
      : [];
  });
}

const textOf = (changes: readonly Change[], types: readonly string[]): Buffer =>
  Buffer.from(
    changes
      .flatMap(({ entry }) =>
        entry.diff.flatMap(({ type, content }) => (types.includes(type) ? content : [])),
      )
      .join("\n"),
  );

/** The latest first, as they are taken. */
function historyOf(location: string, taken: readonly Change[]): Change[] {
  const places = new Set([location]);
  return taken.filter((change) => {
    const isOfFile = places.has(change.location);
    if (isOfFile && change.entry.movedFrom) places.add(change.entry.movedFrom);
    return isOfFile;
  });
}
