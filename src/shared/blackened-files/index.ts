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
  /**
   * Where those stood, in the same order and as seen from the work folder: the whole workspace may move. Absent for a file that says
   * the same as before, with other comments.
   */
  readonly places?: readonly string[];
  /**
   * For each page, which of those it comes from, and which page it is there. All count from 0, and a page that was added blank has -1.
   * Absent where that isn't known.
   */
  readonly pages?: readonly (readonly [source: number, page: number])[] | undefined;
  /** The new file's name, when something was blackened in it or taken out of it that can be read in those. */
  readonly blackened?: string;
  /** On scanned pages, where nobody knows that all of it is gone. */
  readonly isOnScan?: boolean;
  /** Somebody else has made all of its pages. They were only taken out, put together, locked or unlocked. */
  readonly isOthers?: boolean;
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
    const { made, from, places, pages, blackened, isOnScan, isOthers } = readUnsearchable(line);
    return {
      made: textOf(made),
      from: listOf(from).map(textOf),
      places: listOf(places).map(textOf),
      pages: pages
        ? listOf(pages).map((page) => [Number(listOf(page)[0]), Number(listOf(page)[1])] as const)
        : undefined,
      blackened: textOf(blackened),
      isOnScan: isOnScan === true,
      isOthers: isOthers === true,
    };
  });

/** Of a file, or null for all of it. */
type Pages = ReadonlySet<number> | null;

/** Those of a source that stand on these pages of what was made. */
const takenFrom = ({ pages }: Making, source: number, shown: Pages): Pages =>
  pages
    ? new Set(pages.flatMap(([from, page], at) => (from === source && (shown?.has(at) ?? true) ? page : [])))
    : null;

/** Those of what was made that show these pages of a source. */
const madeWith = ({ pages }: Making, source: number, shown: Pages): Pages =>
  pages
    ? new Set(pages.flatMap(([from, page], at) => (from === source && (shown?.has(page) ?? true) ? at : [])))
    : null;

/** By digest, the files that may show something of another one, with the pages that do. */
class Found {
  readonly #pages: Map<string, Pages>;

  constructor(digest: string) {
    this.#pages = new Map([[digest, null]]);
  }

  has(digest: string): boolean {
    return this.#pages.has(digest);
  }

  addSources(making: Making): void {
    const shown = this.#pages.get(making.made);
    if (shown === undefined) return;
    for (const [index, source] of making.from.entries()) this.#add(source, takenFrom(making, index, shown));
  }

  addMade(making: Making): void {
    for (const [index, source] of making.from.entries()) {
      const shown = this.#pages.get(source);
      if (shown !== undefined) this.#add(making.made, madeWith(making, index, shown));
    }
  }

  #add(digest: string, pages: Pages): void {
    const known = this.#pages.get(digest);
    if (known === null || pages?.size === 0) return;
    this.#pages.set(digest, pages && new Set([...(known ?? []), ...pages]));
  }
}

/**
 * The name of the latest copy with something black that may be readable in this file, or "". It may come by way of others: a photo
 * is put into a PDF first, and a letter is printed once more to be sent. Of a bundle whose open page was exchanged it is nowhere.
 */
export function blackenedCopyOf(digest: string, makings: readonly Making[]): string {
  const open = makings.filter(({ blackened }) => !blackened);
  // Two files with the same cover sheet have nothing else in common, so only what has one source is another form of that.
  const [forms, within] = [new Found(digest), new Found(digest)];
  for (const making of open.toReversed()) {
    if (making.from.length === 1) forms.addSources(making);
    within.addSources(making);
  }
  for (const making of open) {
    forms.addMade(making);
    if (making.from.length === 1) within.addMade(making);
  }
  const isReadable = (source: string) => forms.has(source) || within.has(source);
  return makings.findLast(({ blackened, from }) => blackened && from.some(isReadable))?.blackened ?? "";
}

/** Whether a file is, or was made with, pages on which something was blackened that may be readable in parts: they came out of a scan. */
export function showsBlackenedScan(digest: string, makings: readonly Making[]): boolean {
  const shown = new Found(digest);
  for (const making of makings.toReversed()) if (!making.blackened) shown.addSources(making);
  return makings.some(({ made, isOnScan }) => isOnScan && shown.has(made));
}
