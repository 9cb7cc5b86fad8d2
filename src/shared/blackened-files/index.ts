/*
 * Whoever blackens names in a copy may send the original by mistake, and whoever corrects a letter the PDF that was made of it before.
 * So the office programs note what they have made of which file, and the question about a mail holds its files against that.
 */
import { fieldsOf, type LooseRecord, listOf, parseJson, textOf } from "../values/index.ts";

/** In the workspace's work folder. One line for each file made, in that order. */
export const MAKINGS_LIST = "made/makings";

/** Beside it, for files that were changed. Each line has the digest of one, and of what that was before. */
export const CHANGES_LIST = "made/changes";

/** In the work folder too: the pictures of a document's pages, by its digest. */
export const picturesFolder = (digest: string): string => `render/${digest.slice(0, 8)}`;

/** Files are known by the SHA-256 digests of what they hold, whatever their names are by now. */
export interface Making {
  readonly made: string;
  readonly from: readonly string[];
  /** Where those stood, in the same order and as seen from the work folder: the whole workspace may move. */
  readonly places?: readonly string[];
  /** The new file's name, when something was blackened in it or taken out of it that can be read in those. */
  readonly blackened?: string;
}

/**
 * A note of the office programs about files. They run in the commands of all conversations, so it can be closed to none, and a plain
 * search there would find the names of private files. Programs that search pass over a text with a NUL, and others find no name in this one.
 */
export const unsearchable = (note: object): string => `\0${btoa(encodeURIComponent(JSON.stringify(note)))}`;

/** Empty for a damaged one. Earlier versions wrote them as they are. */
export function readUnsearchable(text: string): LooseRecord {
  try {
    return fieldsOf(parseJson(text.startsWith("\0") ? decodeURIComponent(atob(text.slice(1))) : text));
  } catch {
    return {};
  }
}

export const makingLine = (making: Making): string => `${unsearchable(making)}\n`;

export const makingsIn = (list: string): Making[] =>
  list.split("\n").map((line) => {
    const { made, from, places, blackened } = readUnsearchable(line);
    return {
      made: textOf(made),
      from: listOf(from).map(textOf),
      places: listOf(places).map(textOf),
      blackened: textOf(blackened),
    };
  });

/**
 * The name of the latest copy with something black that may be readable in this file, or "". It may come by way of others: a photo
 * is put into a PDF first, and a letter is printed once more to be sent.
 */
export function blackenedCopyOf(digest: string, list: string): string {
  const makings = makingsIn(list);
  const open = makings.filter(({ blackened }) => !blackened);
  // Two files with the same cover sheet have nothing else in common, so only what has one source is another form of that.
  const [forms, within] = [new Set([digest]), new Set([digest])];
  for (const { made, from } of open.toReversed()) {
    if (forms.has(made) && from.length === 1) for (const source of from) forms.add(source);
    if (within.has(made)) for (const source of from) within.add(source);
  }
  for (const { made, from } of open) {
    if (from.some((source) => forms.has(source))) forms.add(made);
    if (from.length === 1 && from.some((source) => within.has(source))) within.add(made);
  }
  const isReadable = (source: string) => forms.has(source) || within.has(source);
  return makings.findLast(({ blackened, from }) => blackened && from.some(isReadable))?.blackened ?? "";
}
