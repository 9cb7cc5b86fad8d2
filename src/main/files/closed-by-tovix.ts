import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { realPathOf } from "../base/index.ts";
import { originalsOf } from "../config/index.ts";
import { originalOf } from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { findPrivatePlaces, usersAmong } from "./private-places.ts";

/**
 * Of these private places, those that the user has never called private: they are closed for the sake of others. Which ones that were isn't
 * told: a name that only seems to fit would stand beside somebody else's matter.
 */
export function findClosedByTovix(workspace: string, names: readonly string[]): readonly string[] {
  if (names.length === 0) return [];
  const lines = linesIn(findPrivatePlaces(workspace).workspaces);
  return names.filter((name) => {
    const place = realPathOf(path.resolve(workspace, name));
    const above = lines.filter((line) => isPathIn(realPathOf(path.join(line.folder, line.name)), place));
    if (above.some((line) => !line.isOwn)) return false;
    const originals = [...above.map(({ original }) => original), originalOf(place), ...originalsOf([place])];
    return usersAmong(originals.flatMap((file) => (file && file !== place ? file : []))).length > 0;
  });
}
