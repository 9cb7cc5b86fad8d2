import { utimesSync } from "node:fs";
import path from "node:path";
import { repositoriesIn } from "../../base/index.ts";

/**
 * Gives what is brought back at `place` the date of its content, by which people sort. In a repository it keeps that of the
 * day, as with git: programs that build would take what they have made since for newer. `file` is where it stands until then.
 */
export function dateBack(place: string, writtenAt: number | undefined, file = place): void {
  if (!writtenAt || repositoriesIn(path.parse(place).root)(place)) return;
  try {
    utimesSync(file, new Date(), new Date(writtenAt));
  } catch {
    // Some network drives refuse it. The content counts.
  }
}
