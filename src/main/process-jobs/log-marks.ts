import { existsSync } from "node:fs";
import { z } from "zod";
import { discard, OWNER_ONLY, readJsonFile, writeFileAtomic } from "../base/index.ts";

const logMarks = z.object({
  /** How long the log was when nothing in it could be private. */
  seen: z.number(),
  /** What the model doesn't get, in order, from where to where. */
  withheld: z.array(z.tuple([z.number(), z.number()])),
});
export type LogMarks = z.output<typeof logMarks>;

const marksOf = (log: string): string => `${log}.marks`;

export function readLogMarks(log: string): LogMarks {
  const file = readJsonFile(marksOf(log));
  return (file.state === "ok" && logMarks.safeParse(file.value).data) || { seen: 0, withheld: [] };
}

export function writeLogMarks(log: string, marks: LogMarks): void {
  writeFileAtomic(marksOf(log), JSON.stringify(marks), { mode: OWNER_ONLY, isExpendable: true });
}

export const discardLogMarks = (log: string): void => discard(marksOf(log));

/** For a log whose beginning was cut off. */
export function moveLogMarks(log: string, droppedBytes: number): void {
  if (!existsSync(marksOf(log))) return;
  const { seen, withheld } = readLogMarks(log);
  const moved = (place: number) => Math.max(0, place - droppedBytes);
  writeLogMarks(log, {
    seen: moved(seen),
    withheld: withheld.flatMap(([from, to]) => (to > droppedBytes ? [[moved(from), moved(to)]] : [])),
  });
}
