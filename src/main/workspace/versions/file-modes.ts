import { fieldsOf, listOf, numberOf, parseJson, textOf } from "../../../shared/values/index.ts";
import type { ProtectedFile } from "./walk.ts";

/*
 * Git knows of a file only whether it can be run, and would bring a private file back readable by all. So the last
 * line of a commit's message names the most usual mode, and the files that have another. It also names the files that
 * were too large for the version. The line before it tells when the files were last written that are new in this version.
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

/** `since` is the version whose other files a version outside of the history has. */
export const describeTimes = (
  files: readonly Pick<ProtectedFile, "relative" | "writtenAt">[],
  since?: WrittenTimes,
): string => {
  const times = files.map(({ relative, writtenAt }) => [relative, Math.round(writtenAt)]);
  return JSON.stringify({
    written: { ...since?.written, ...Object.fromEntries(times) },
    ...(since && { since: since.since }),
  });
};

export interface WrittenTimes {
  readonly written: Readonly<Record<string, unknown>>;
  readonly since: string;
}

/** Empty for a version from before these times were kept. */
export function readTimes(message: string): WrittenTimes {
  const { written, since } = fieldsOf(parseJson(message.trimEnd().split("\n").at(-2) ?? ""));
  return { written: fieldsOf(written), since: textOf(since) };
}

export const readLeftOut = (message: string): string[] =>
  listOf(fieldsOf(parseJson(filesLineOf(message))).leftOut).map(textOf);
