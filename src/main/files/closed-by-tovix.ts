import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { ClosedByTovix } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { realPathOf } from "../base/index.ts";
import { originalsOf } from "../config/index.ts";
import { originalOf } from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { nameIn } from "./private-news.ts";
import { findPrivatePlaces, usersAmong } from "./private-places.ts";

/** Of these private places, those that the user has never called private: they are closed for the sake of others. */
export function findClosedByTovix(workspace: string, names: readonly string[]): ClosedByTovix {
  if (names.length === 0) return { names: [], originals: [] };
  const { workspaces } = findPrivatePlaces(workspace);
  const lines = linesIn(workspaces);
  const found = names.flatMap((name) => {
    const place = realPathOf(path.resolve(workspace, name));
    const above = lines.filter((line) => isPathIn(realPathOf(path.join(line.folder, line.name)), place));
    if (above.some((line) => !line.isOwn)) return [];
    // What it was closed for says more than all that its writer knows.
    const users = [above.map((line) => line.original ?? ""), [originalOf(place)], originalsOf([place])]
      .map((originals) => usersAmong(originals.filter((file) => file && file !== place)))
      .find(({ length }) => length > 0);
    return users ? { name, originals: users.map((file) => nameIn(workspaces, file)) } : [];
  });
  return {
    names: found.map(({ name }) => name),
    originals: distinct(found.flatMap(({ originals }) => originals)),
  };
}
