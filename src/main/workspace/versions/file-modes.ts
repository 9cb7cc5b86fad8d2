import { fieldsOf, listOf, numberOf, parseJson, textOf } from "../../../shared/values/index.ts";
import type { ProtectedFile } from "./walk.ts";

/*
 * Git knows of a file only whether it can be run, and would bring a private file back readable by all. So the last
 * line of a commit's message names the most usual mode, and the files that have another. It also names the files that
 * were too large for the version.
 */

export function describeFiles(files: readonly ProtectedFile[], leftOut: readonly string[]): string {
  const counts = new Map<number, number>();
  for (const { mode } of files) counts.set(mode, (counts.get(mode) ?? 0) + 1);
  const [usual] = [...counts].sort(([, left], [, right]) => right - left)[0] ?? [];
  const others = files.filter(({ mode }) => mode !== usual).map(({ relative, mode }) => [relative, mode]);
  return JSON.stringify({
    usual,
    others: Object.fromEntries(others),
    ...(leftOut.length > 0 && { leftOut }),
  });
}

export const filesLineOf = (message: string): string => message.trimEnd().split("\n").at(-1) ?? "";

/** Answers a function that gives a file's mode; undefined where the message names none. */
export function readModes(message: string): (relative: string) => number | undefined {
  const { usual, others } = fieldsOf(parseJson(filesLineOf(message)));
  return (relative) => numberOf(fieldsOf(others)[relative]) ?? numberOf(usual) ?? undefined;
}

export const readLeftOut = (message: string): string[] =>
  listOf(fieldsOf(parseJson(filesLineOf(message))).leftOut).map(textOf);
