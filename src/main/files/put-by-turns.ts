/*
 * What conversations have put into private places, by commands that do nothing but move files. No other call of theirs can write there, so
 * all else that changes in these places is the user's own work.
 */
import { existsSync } from "node:fs";
import { realPathOf, statOrNull } from "../base/index.ts";
import { keptEntries } from "./kept-entries.ts";

interface Put {
  readonly sessionId: string;
  readonly place: string;
  /** Where everybody could read it before. Empty if nobody else could. */
  readonly from: string;
  /** The user may have saved something there since. */
  readonly writtenAt: number;
}

const kept = keptEntries<Put>("put-into-private.json", 500);

const writtenAt = (place: string): number => statOrNull(place)?.mtimeMs ?? 0;

export function notePut(sessionId: string, files: readonly Pick<Put, "place" | "from">[]): void {
  if (files.length === 0) return;
  const puts = files.map(({ place, from }) => ({
    ...{ sessionId, place: realPathOf(place), from: from && realPathOf(from) },
    writtenAt: writtenAt(place),
  }));
  const others = kept.read().filter(({ place }) => !puts.some((put) => put.place === place));
  kept.write([...others, ...puts]);
}

/** Tells of a private file, by its real path, whether it stands as this conversation has put it there. */
export function whetherPutBy(sessionId: string): (file: string) => boolean {
  const puts = kept.read().filter((put) => put.sessionId === sessionId);
  return (file) => puts.some((put) => put.place === file && put.writtenAt === writtenAt(file));
}

/** The same of one that stands again where everybody could read it before, as after a reject. */
export function whetherBack(): (file: string) => boolean {
  const puts = kept.read();
  return (file) =>
    puts.some((put) => put.from === file && !existsSync(put.place) && put.writtenAt === writtenAt(file));
}
