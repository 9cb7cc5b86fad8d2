/*
 * What was made of a file before the user called that private says the same, and stands openly: the letters to all on a list of donors, and
 * their draft. Only the user knows which of it is meant for others, as a price list is that was worked out from their costs. So their own
 * files are named, to them and to the model, and those that are put on no list then are meant for others. Working files nobody else
 * needs, and these are closed.
 */
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { distinct } from "../../shared/values/index.ts";
import { realPathOf } from "../base/index.ts";
import { noteCopies } from "../config/index.ts";
import { columnsOf } from "./excerpts.ts";
import { findWorkingFiles, type GivenWork } from "./given-work.ts";
import { areQuick, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import {
  cellsOfRows,
  columnsToldIn,
  keptOf,
  type Marks,
  marksIn,
  readForMarks,
  saysSameAs,
  wordsIn,
} from "./phrases.ts";
import { type FoundFile, filesIn, leaveOpen } from "./private-contents.ts";
import { noteFresh } from "./private-lists.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";

/** The model waits for this, or the user for the end of an answer. */
const MOST_READ = 300;
const MOST_PAGES_READ = 20;
/** What stands in more files than these is known to everybody, as the account of the firm. */
const FEW = 3;

interface Telling {
  /**
   * What it says of a row in a private table, where nothing else speaks for its telling something private: on the forms of a firm stands
   * a name with a department, and on a letter one with an address.
   */
  readonly columns: readonly string[];
}
export interface ToldFile extends Telling {
  readonly name: string;
  /** What its own columns are called. Missing for what is no table, or where `columns` say more. */
  readonly headings?: readonly string[];
}

/**
 * The user's open files that tell of what is newly on the workspace's list, all by their names there. Closes the working files that do, but
 * for the conversation.
 */
export async function findTold(
  workspace: string,
  listed: readonly string[],
  sessionId: string,
): Promise<readonly ToldFile[]> {
  if (listed.length === 0) return [];
  const folder = realPathOf(workspace);
  const places = listed.map((name) => realPathOf(path.join(folder, name)));
  const { places: closed } = findPrivatePlaces(folder);
  const isLeftOut = (place: string) => closed.includes(place);
  const secret = await readAll(await filesIn(places, { skipped: SKIPPED_NAMES }));
  const users = await readAll(await filesIn([folder], { skipped: SKIPPED_NAMES, isLeftOut }));
  const working = await readAll((await findWorkingFiles(folder)).filter(({ place }) => !isLeftOut(place)));
  const told = await findTelling(secret, [...users, ...working]);
  const drafts = working.flatMap((file) => (told.has(file) ? file.place : []));
  noteCopies(drafts, places, ["", sessionId]);
  for (const draft of drafts) noteFresh(draft);
  const open = [...told].filter(([file]) => users.includes(file));
  for (const [{ place }, { marks }] of open) await leaveOpen(place, keptOf(marks));
  return open.map(([{ place, text }, { columns }]) => {
    const headings = columns.length > 0 ? [] : columnsOf(text);
    return { name: path.relative(folder, place), columns, ...(headings.length > 0 && { headings }) };
  });
}

/** The names of those that tell something private, as far as the model can say by the columns: nobody has let it read the table. */
export async function namesOfTelling(
  told: readonly ToldFile[],
  { request, judge }: Pick<GivenWork, "request" | "judge">,
): Promise<readonly string[]> {
  const kindOf = ({ columns }: ToldFile) => columns.join(", ");
  const kinds = distinct(told.map(kindOf)).filter(Boolean);
  const statements = kinds.map(
    (kind) =>
      `Of somebody in the private table, ${JSON.stringify(kind)} together tell what the user wants to keep private. (False for what ` +
      "everybody may know who has to do with them, as a name with a department.)",
  );
  const verdicts = kinds.length > 0 ? await judge({ texts: { user_request: request }, statements }) : null;
  const harmless = kinds.filter((_kind, index) => verdicts?.[index] === false);
  return told.filter((file) => !harmless.includes(kindOf(file))).map(({ name }) => name);
}

export interface ReadFile {
  readonly place: string;
  readonly text: string;
}

/** The newest. */
export async function readAll(files: readonly FoundFile[]): Promise<readonly ReadFile[]> {
  const newest = files.toSorted((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);
  const pages = newest.filter(areQuick).slice(0, MOST_PAGES_READ);
  const others = newest.filter(({ place }) => !isPages(place)).slice(0, MOST_READ);
  // All by one program.
  textsOfPages(pages);
  const late = untilLate().then(() => "");
  return Promise.all(
    [...pages, ...others].map(async (file) => {
      const reading = readForMarks(file).catch(() => "");
      return {
        place: file.place,
        text: await (isPages(file.place) ? Promise.race([reading, late]) : reading),
      };
    }),
  );
}

async function findTelling(
  secret: readonly ReadFile[],
  open: readonly ReadFile[],
): Promise<ReadonlyMap<ReadFile, Telling & { readonly marks: Marks }>> {
  const secrets = secret.map(({ text }) => ({ cells: cellsOfRows(text), marks: marksIn(text) }));
  const read: { readonly file: ReadFile; readonly marks: Marks; readonly words: readonly string[] }[] = [];
  for (const file of open) {
    await nextRound();
    read.push({ file, marks: marksIn(file.text), words: wordsIn(file.text) });
  }
  const told = new Map<ReadFile, Telling & { readonly marks: Marks }>();
  for (const { cells, marks } of secrets) {
    const holdersOf = (mark: number) =>
      read.filter((one) => one.marks.telling.has(mark) || one.marks.sentences.has(mark)).length;
    const known = new Set([...marks.telling, ...marks.sentences].filter((mark) => holdersOf(mark) > FEW));
    for (const one of read) {
      await nextRound();
      const isSure = saysSameAs(marks, one.marks, known);
      const columns = isSure ? [] : columnsToldIn(one.words, cells);
      if (!isSure && columns.length === 0) continue;
      const all = [columns, told.get(one.file)?.columns ?? columns];
      const isNamed = all.every((names) => names.length > 0 && !names.includes(""));
      told.set(one.file, { marks: one.marks, columns: isNamed ? distinct(all.flat()) : [] });
    }
  }
  return told;
}
