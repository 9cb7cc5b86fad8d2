import type { Stats } from "node:fs";
import { link, rename, rm } from "node:fs/promises";
import { examine } from "./disk.ts";

const MOST_TIMES = 20_000;
/** When files had last changed that have got or lost a second name of ours since. */
const earlier = new Map<string, number>();
const keyOf = ({ ino, ctimeMs }: Pick<Stats, "ino" | "ctimeMs">) => `${ino}:${ctimeMs}`;

/** When a file last changed. No program can set this time back. A second name of ours changes nothing but the system's time. */
export const changeTimeOf = (stats: Pick<Stats, "ino" | "ctimeMs">): number =>
  earlier.get(keyOf(stats)) ?? stats.ctimeMs;

/** `file` keeps its content there whatever it is called, and whoever deletes or replaces it. */
export const giveSecondName = (file: string, place: string) => asUnchanged(file, () => link(file, place));

export const takeSecondName = (file: string, place: string) =>
  asUnchanged(file, () => rm(place, { force: true }));

/** A whole copy takes the place of the second name. */
export const replaceSecondName = (file: string, place: string, copy: string) =>
  asUnchanged(file, () => rename(copy, place));

async function asUnchanged(file: string, work: () => Promise<void>): Promise<void> {
  const before = await examine(file);
  await work();
  const after = await examine(file);
  if (!before || after?.ino !== before.ino || after.ctimeMs === before.ctimeMs) return;
  if (after.mtimeMs !== before.mtimeMs || after.size !== before.size) return;
  earlier.set(keyOf(after), changeTimeOf(before));
  const [oldest = ""] = earlier.size > MOST_TIMES ? earlier.keys() : [];
  earlier.delete(oldest);
}
