import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import {
  blackenedCopyOf,
  CHANGES_LIST,
  MAKINGS_LIST,
  type Making,
  makingsIn,
  showsBlackenedScan,
} from "../../shared/blackened-files/index.ts";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { BlackenedFile, OutdatedFile } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf, WORK_FOLDER, withZipArchive } from "../base/index.ts";
import { isArchiveFilePath } from "./archive-format.ts";
import { textsOfPages, untilLate } from "./page-texts.ts";
import { wordsIn } from "./phrases.ts";
import { type FoundFile, filesIn } from "./private-contents.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";

/** Those of the files that may show what is black in them, or in a copy which was made in this workspace or the file's own. */
export async function findBlackened(
  files: readonly string[],
  workspace = "",
): Promise<readonly BlackenedFile[]> {
  const found = await lookUp(files, workspace, async (digest, makings) => ({
    copy: blackenedCopyOf(digest, makings),
    isOnScan: showsBlackenedScan(digest, makings),
  }));
  return found.flatMap(({ name, found: { copy, isOnScan } }) => (copy || isOnScan ? { name, copy } : []));
}

interface MadeFiles {
  /** Those that were made of another file, such as a letter's PDF, before that was changed. */
  readonly outdated: readonly OutdatedFile[];
  /** The files that make them outdated when they change. */
  readonly madeFrom: readonly string[];
}

export async function findSources(files: readonly string[], workspace = ""): Promise<MadeFiles> {
  const noted = await lookUp(files, workspace, findNotedSources);
  const names = noted.flatMap(({ name, found }) => (found.changed ? name : []));
  const pdfs = files.filter((file) => /\.pdf$/i.test(file) && !names.includes(path.basename(file)));
  let around: Promise<readonly FoundFile[]> | undefined;
  const printed = await eachOf(pdfs, async (file) => {
    around ??= filesAround(pdfs, workspace);
    const name = path.basename(file);
    const unchanged = noted.flatMap((one) => (one.name === name ? one.found.places.map(realPathOf) : []));
    return [{ name, found: await findPrinted(file, await around, unchanged) }];
  });
  const all = [...noted, ...printed];
  return {
    outdated: all.flatMap(({ name, found: { changed } }) =>
      changed ? { name, source: path.basename(changed) } : [],
    ),
    madeFrom: distinct(all.flatMap(({ found }) => found.places)),
  };
}

/** What was made in a workspace, by the folder of its list. */
type Lists = ReadonlyMap<string, string>;
const allOf = (lists: Lists): string => [...lists.values()].join("");

interface NotedMaking extends Making {
  /** That of its list. */
  readonly folder: string;
}

interface Found<What> {
  readonly name: string;
  readonly found: What;
}

interface Sources {
  readonly places: readonly string[];
  /** The one that was changed since, or "". */
  readonly changed: string;
}

const lookUp = <What>(
  files: readonly string[],
  workspace: string,
  find: (digest: string, makings: readonly NotedMaking[]) => Promise<What>,
): Promise<readonly Found<What>[]> =>
  eachOf(files, async (file) => {
    const lists = await listsAround(file, workspace);
    if (!allOf(lists)) return [];
    // Read once: an archive may bring a thousand files.
    const makings = [...lists].flatMap(([folder, list]) =>
      makingsIn(list).map((one) => ({ ...one, folder })),
    );
    const sent = [{ name: path.basename(file), digest: await digestOf(file) }, ...(await packedIn(file))];
    return Promise.all(sent.map(async ({ name, digest }) => ({ name, found: await find(digest, makings) })));
  });

async function eachOf<What>(
  files: readonly string[],
  look: (file: string) => Promise<readonly Found<What>[]>,
): Promise<readonly Found<What>[]> {
  const found = files.map((file) =>
    look(file).catch((error) => {
      getLogger("files").warn("not known what %s was made of: %s", file, errorMessage(error));
      return [];
    }),
  );
  return (await Promise.all(found)).flat();
}

/** By their digests. */
export interface StatesOfFile {
  /** The file, what it was converted from, and what was converted from it: their pages look the same. */
  readonly same: readonly string[];
  /** These, and what they were before they were changed. */
  readonly all: readonly string[];
}

/** As far as the office programs have made it what it is. */
export async function statesOfFile(file: string, workspace = ""): Promise<StatesOfFile> {
  const [makings, changes] = await Promise.all([
    listsAround(file, workspace).then((lists) => makingsIn(allOf(lists))),
    listsAround(file, workspace, CHANGES_LIST).then(allOf),
  ]);
  // A PDF that was made of another one has other pages, or something new on them.
  const conversions = makings.filter(
    ({ from, places = [], blackened }) =>
      from.length === 1 && !blackened && path.extname(places[0] ?? "").toLowerCase() !== ".pdf",
  );
  const former = changes.split("\n").map((line) => line.split(" "));
  // Both go on through those that they add.
  const follow = (states: Set<string>, withChanges: boolean) => {
    for (const state of states) {
      for (const { made, from } of conversions)
        if (made === state || from[0] === state) states.add(made).add(from[0] ?? "");
      for (const [changed, was] of withChanges ? former : []) if (changed === state && was) states.add(was);
    }
    return states;
  };
  const same = follow(new Set([await digestOf(file)]), false);
  return { same: [...same], all: [...follow(new Set(same), true)] };
}

/** Whether an office program has made the file as it is now: what was downloaded or copied has another maker, and so has the user's work. */
export async function isOfOfficeProgram(file: string, workspace = ""): Promise<boolean> {
  const note = path.join("made", createHash("sha256").update(file).digest("hex").slice(0, 32));
  const states = allOf(await listsAround(file, workspace, note)).split("\n");
  return states.includes(await digestOf(file));
}

/** Whether an office program has only taken out, put together, locked or unlocked what others have made. */
export async function isOthersWork(file: string, workspace = ""): Promise<boolean> {
  const makings = makingsIn(allOf(await listsAround(file, workspace))).filter(({ isOthers }) => isOthers);
  const digest = makings.length > 0 ? await digestOf(file) : "";
  return makings.some(({ made }) => made === digest);
}

async function listsAround(file: string, workspace: string, name = MAKINGS_LIST): Promise<Lists> {
  const folders = distinct([...(workspace ? [workspace] : []), ...foldersAbove(file)]);
  const read = folders.map(async (folder) => {
    const work = path.join(folder, WORK_FOLDER);
    return [work, await readFile(path.join(work, name), "utf8").catch(() => "")] as const;
  });
  return new Map(await Promise.all(read));
}

function foldersAbove(file: string): string[] {
  const folder = path.dirname(file);
  return folder === file ? [] : [folder, ...foldersAbove(folder)];
}

const digestOf = (file: string): Promise<string> => digestOfPieces(createReadStream(file));

async function digestOfPieces(pieces: AsyncIterable<Buffer>): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(pieces, hash);
  return hash.digest("hex");
}

const MOST_PACKED = 1000;
const MOST_PACKED_BYTES = 2 ** 28;

/** The files of an archive, which its recipients get as well. None where it can't be opened: its card says so. */
async function packedIn(
  file: string,
): Promise<readonly { readonly name: string; readonly digest: string }[]> {
  if (!isArchiveFilePath(file)) return [];
  const looking = withZipArchive(file, MOST_PACKED, async (archive) => {
    const found = [];
    let left = MOST_PACKED_BYTES;
    for (const { name, declaredBytes, pieces } of archive.values()) {
      left -= declaredBytes;
      if (left < 0) break;
      found.push({ name: path.posix.basename(name), digest: await digestOfPieces(pieces()) });
    }
    return found;
  });
  return looking.catch(() => []);
}

/** It may come by way of others: a letter becomes a PDF, and that a part of the whole. Of what has moved nothing is known. */
async function findNotedSources(digest: string, makings: readonly NotedMaking[]): Promise<Sources> {
  const states = new Set([digest]);
  /** Where nothing else was changed in a file since, what was made of it lacks nothing. */
  const withOtherComments = (present: string): string[] => {
    const same = new Set([present]);
    for (const state of same)
      for (const { made, from, places = [], blackened } of makings)
        if (made === state && places.length === 0 && !blackened) for (const was of from) same.add(was);
    return [...same];
  };
  const found: string[] = [];
  let changed = "";
  // Goes on through those that it adds.
  for (const state of states)
    for (const { made, from, places = [], folder } of makings) {
      if (made !== state) continue;
      for (const [index, place] of places.entries()) {
        const was = from[index] ?? "";
        states.add(was);
        const source = path.resolve(folder, place);
        // Drafts have the same names again and again.
        if (source.split(path.sep).includes(WORK_FOLDER)) continue;
        found.push(source);
        if (changed) continue;
        // What was changed in its place is a later state of itself.
        const now = withOtherComments(await digestOf(source).catch(() => was));
        if (!now.some((one) => states.has(one))) changed = source;
      }
    }
  return { places: found, changed };
}

/** In the workspace, and in the folders of these files. What is private is named to nobody. */
export async function filesAround(
  files: readonly string[],
  workspace: string,
): Promise<readonly FoundFile[]> {
  const folders = files.map((file) => path.dirname(realPathOf(file)));
  const { places } = findPrivatePlaces(workspace || path.parse(process.cwd()).root);
  return filesIn(distinct([...folders, ...(workspace ? [realPathOf(workspace)] : [])]), {
    skipped: SKIPPED_NAMES,
    isLeftOut: (place) => places.some((closed) => isPathIn(closed, place)),
  });
}

const PRINTED = /\.(?:docx?|od[tsp]|rtf|pptx?|xlsx?|md|html?|txt)$/i;
const MOST_COMPARED = 5;

/**
 * Programs of others note nothing. So the files tell: a PDF is old when a document of its name was written later and says something else,
 * unless it is the copy of another one. Where the PDF can't be read, as a scan, the times alone tell. A document that is `unchanged` since
 * the PDF was made may have a later time all the same, as when both were copied.
 */
async function findPrinted(
  file: string,
  around: readonly FoundFile[],
  unchanged: readonly string[],
): Promise<Sources> {
  const pdf = around.find(({ place }) => place === realPathOf(file));
  const nameOf = (place: string) => path.parse(place).name;
  const documents = around
    .filter(({ place }) => PRINTED.test(place) && nameOf(place) === nameOf(file))
    .sort((one, other) => other.stats.mtimeMs - one.stats.mtimeMs)
    .slice(0, MOST_COMPARED);
  const isLater = ({ place, stats }: FoundFile) =>
    pdf !== undefined && stats.mtimeMs > pdf.stats.mtimeMs && !unchanged.includes(place);
  const places = documents.map(({ place }) => place);
  if (!pdf || !documents.some(isLater)) return { places, changed: "" };
  const reading = textsOfPages([pdf, ...documents]).map((text) => Promise.race([text, untilLate()]));
  const [printed = "", ...texts] = await Promise.all(reading);
  const compared = documents.map((document, index) => ({
    ...document,
    ...compareWords(printed, texts[index] ?? ""),
  }));
  // Drafts have the same names again and again.
  const isDraft = ({ place }: FoundFile) => place.split(path.sep).includes(WORK_FOLDER);
  if (compared.some((document) => document.isSame && !isDraft(document))) return { places, changed: "" };
  const reworded = compared.find((document) => isLater(document) && document.isReworded);
  return { places, changed: reworded?.place ?? "" };
}

/** Each page of a PDF repeats the header and has a number, so what it has more often than the document is nothing new. */
function compareWords(printed: string, text: string): { isSame: boolean; isReworded: boolean } {
  const lettersOf = (some: string) => wordsIn(some).join("").replace(/\p{N}/gu, "");
  const [words, letters] = [wordsIn(text), lettersOf(text)];
  const left = new Map<string, number>();
  for (const word of wordsIn(printed)) left.set(word, (left.get(word) ?? 0) + 1);
  const fresh = words.filter((word) => {
    const count = left.get(word) ?? 0;
    left.set(word, count - 1);
    return count <= 0;
  });
  const isSame =
    words.length > 0 &&
    fresh.length === 0 &&
    printed.split("\n").every((line) => letters.includes(lettersOf(line)));
  return { isSame, isReworded: !isSame && (!printed || fresh.length * 2 < words.length) };
}
