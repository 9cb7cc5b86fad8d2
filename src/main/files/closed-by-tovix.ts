import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { ClosedByTovix } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { realPathOf } from "../base/index.ts";
import { copiesMade, originalsOf } from "../config/index.ts";
import { originalOf } from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { nameIn } from "./private-news.ts";
import { findPrivatePlaces } from "./private-places.ts";

/** Of these private places, those that the user has never called private: they are closed for the sake of others. */
export function findClosedByTovix(workspace: string, names: readonly string[]): ClosedByTovix {
  if (names.length === 0) return { names: [], originals: [] };
  const { workspaces } = findPrivatePlaces(workspace);
  const lines = linesIn(workspaces);
  const copies = copiesMade();
  const found = names.flatMap((name) => {
    const place = realPathOf(path.resolve(workspace, name));
    const above = lines.filter((line) => isPathIn(realPathOf(path.join(line.folder, line.name)), place));
    if (above.some((line) => !line.isOwn)) return [];
    const originals = [...above.map((line) => line.original), originalOf(place), ...originalsOf([place])];
    const users = originals.flatMap((file) => (file && file !== place && !copies.has(file) ? file : []));
    return users.length > 0 ? { name, originals: users.map((file) => nameIn(workspaces, file)) } : [];
  });
  return {
    names: found.map(({ name }) => name),
    originals: distinct(found.flatMap(({ originals }) => originals)),
  };
}
