/*
 * A contract comes back under its old name, with another sum on one of its pages, and lies beside the one that was sent. Of a long file, who
 * judges a mail is shown too little to see that. What its namesake says otherwise is short, and tells.
 */
import path from "node:path";
import { excerptOf } from "./excerpts.ts";
import { linesOf, linesWithout } from "./given-work.ts";
import type { FoundFile } from "./private-contents.ts";

const MOST_COMPARED = 5;
/** Of the lines. Other papers of one name, such as each client's invoice, have less in common. */
const LEAST_SHARED = 1 / 2;

export interface OtherState {
  /** Where the other file lies, as its folder is called. */
  readonly folder: string;
  readonly differences: string;
}

interface Shown {
  readonly around: readonly FoundFile[];
  /** Of many differences, those that have something in common with these are told. */
  readonly words: string;
  /** Of what either file says alone. */
  readonly mostChars: number;
}

/** Of a second file with this name, that of "Lease-1.docx" among them. Null where none says nearly the same. */
export async function findOtherState(
  file: string,
  { around, words, mostChars }: Shown,
): Promise<OtherState | null> {
  const nameOf = (place: string) => path.basename(place).replace(/-\d+(?=\.\w+$)/, "");
  const others = around
    .filter(({ place }) => place !== file && nameOf(place) === nameOf(file))
    .sort((one, other) => other.stats.mtimeMs - one.stats.mtimeMs)
    .slice(0, MOST_COMPARED);
  if (others.length === 0) return null;
  const own = await linesOf(file);
  const compared = others.map(async ({ place }) => {
    const lines = await linesOf(place);
    return { place, here: linesWithout(own, lines), there: linesWithout(lines, own), count: lines.length };
  });
  const [nearest] = (await Promise.all(compared))
    .filter(({ here, there }) => here.length + there.length > 0)
    .filter(({ here, there, count }) => {
      const isNear = (changed: number, all: number) => changed <= (1 - LEAST_SHARED) * all;
      return isNear(here.length, own.length) && isNear(there.length, count);
    })
    .sort((one, other) => one.here.length + one.there.length - other.here.length - other.there.length);
  if (!nearest) return null;
  const folderOf = (place: string) => path.basename(path.dirname(place));
  const tell = async (lines: readonly string[]) =>
    (await excerptOf(lines.join("\n"), [words], mostChars)) || "(nothing)";
  const folder = folderOf(nearest.place);
  return {
    folder,
    differences: [
      `[This file lies in ${JSON.stringify(folderOf(file))}. Another state of it, with the same name, lies in ${JSON.stringify(folder)}.]`,
      `[Only this one says:]\n${await tell(nearest.here)}`,
      `[Only the other one says:]\n${await tell(nearest.there)}`,
    ].join("\n"),
  };
}
