/*
 * What was made of a file before the user called that private says the same, and stands openly: the letters to all on a list of donors, and
 * their draft. Only the user knows which of it is meant for others, as a price list is that was worked out from their costs. So their own
 * files are named, to them and to the model, and those that are put on no list then are meant for others. So are archives that were packed
 * with it. Working files nobody else needs, and these are closed.
 */
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { distinct, firstUnits } from "../../shared/values/index.ts";
import { realPathOf } from "../base/index.ts";
import { noteCopies } from "../config/index.ts";
import { columnsOf } from "./excerpts.ts";
import { findWorkingFiles, type GivenWork } from "./given-work.ts";
import { areQuick, isPages, textsOfPages, untilLateFor } from "./page-texts.ts";
import {
  cellsOfLines,
  cellsOfRows,
  columnsToldIn,
  keptOf,
  linesToldIn,
  type Marks,
  marksIn,
  readForMarks,
  saysSameAs,
  wordsIn,
} from "./phrases.ts";
import { type FoundFile, filesIn, leaveOpen, Reader } from "./private-contents.ts";
import { archivesWith, isZip } from "./private-copies.ts";
import { noteFresh } from "./private-lists.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";

/** The model waits for this, or the user for the end of an answer. */
const MOST_READ = 300;
const MOST_PAGES_READ = 20;
/** What stands in more files than these is known to everybody, as the account of the firm. */
const FEW = 3;
/** Of what a file has in common with a private text, for the model that judges it. */
const SAID_CHARS = 2000;

interface Telling {
  /**
   * What it says of a row in a private table, where nothing else speaks for its telling something private: on the forms of a firm stands
   * a name with a department, and on a letter one with an address.
   */
  readonly columns: readonly string[];
  /** What it says of lines in a private text, where nothing else speaks for that either: an address, or what a child has told. */
  readonly said?: readonly string[];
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
  const secretFiles = await filesIn(places, { skipped: SKIPPED_NAMES });
  const usersFiles = await filesIn([folder], { skipped: SKIPPED_NAMES, isLeftOut });
  const workingFiles = (await findWorkingFiles(folder)).filter(({ place }) => !isLeftOut(place));
  const secret = await readAll(secretFiles);
  const users = await readAll(usersFiles);
  const working = await readAll(workingFiles);
  const told = await findTelling(secret, [...users, ...working]);
  const packed = await findPacked(secretFiles, usersFiles);
  const drafts = [
    ...working.flatMap((file) => (told.has(file) ? file.place : [])),
    ...(await findPacked(secretFiles, workingFiles)),
  ];
  noteCopies(drafts, places, ["", sessionId]);
  for (const draft of drafts) noteFresh(draft);
  const open = [...told].filter(([file]) => users.includes(file));
  for (const [{ place }, { marks }] of open) await leaveOpen(place, keptOf(marks));
  for (const place of packed) await leaveOpen(place, null);
  const texts = open.map(([{ place, text }, { columns, said }]) => {
    const headings = columns.length > 0 || said ? [] : columnsOf(text);
    const name = path.relative(folder, place);
    return { name, columns, ...(said && { said }), ...(headings.length > 0 && { headings }) };
  });
  return [...texts, ...packed.map((place) => ({ name: path.relative(folder, place), columns: [] }))];
}

/** The archives among these that hold one of the private files as it is, whenever they were packed. */
async function findPacked(
  secret: readonly FoundFile[],
  among: readonly FoundFile[],
): Promise<readonly string[]> {
  const archives = newestFirst(among.filter(({ place }) => isZip(place))).slice(0, MOST_READ);
  if (archives.length === 0) return [];
  const reader = new Reader();
  const secrets = new Map<string, number>();
  // Empty files are all the same.
  const filled = secret.filter(({ stats }) => stats.size > 0);
  for (const { place, stats } of filled) secrets.set(await reader.digestOf(place, stats), 0);
  secrets.delete("");
  const sizes = new Set(filled.map(({ stats }) => stats.size));
  return (await archivesWith(archives, { secrets, sizes, reader })).map(({ place }) => place);
}

/** What the model is asked of a file. Nobody has let it read what is private, so it learns a table's columns, and of a text what stands openly. */
const doubtsAbout = ({ columns, said = [] }: Telling): readonly string[] => [
  ...(columns.length > 0
    ? [
        `Of somebody in the private table, ${JSON.stringify(columns.join(", "))} together tell what the user wants to keep private. (False for what ` +
          "everybody may know who has to do with them, as a name with a department.)",
      ]
    : []),
  ...(said.length > 0
    ? [
        `${JSON.stringify(firstUnits(said.join("; "), SAID_CHARS))}, which a private text says too, tells something that the user wants to keep ` +
          "private. (False for an address, a greeting, a clause of many contracts, and what else everybody may know who has to do with it.)",
      ]
    : []),
];

/** The names of those that tell something private, as far as the model can say by what it is shown. */
export async function namesOfTelling(
  told: readonly ToldFile[],
  { request, judge }: Pick<GivenWork, "request" | "judge">,
): Promise<readonly string[]> {
  const statements = distinct(told.flatMap(doubtsAbout));
  const verdicts =
    statements.length > 0 ? await judge({ texts: { user_request: request }, statements }) : null;
  const isHarmless = (doubt: string) => verdicts?.[statements.indexOf(doubt)] === false;
  const tells = (doubts: readonly string[]) => doubts.length === 0 || !doubts.every(isHarmless);
  return told.filter((file) => tells(doubtsAbout(file))).map(({ name }) => name);
}

export interface ReadFile {
  readonly place: string;
  readonly text: string;
}

const newestFirst = (files: readonly FoundFile[]): readonly FoundFile[] =>
  files.toSorted((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);

/** The newest. */
export async function readAll(files: readonly FoundFile[]): Promise<readonly ReadFile[]> {
  const newest = newestFirst(files);
  const pages = newest.filter(areQuick).slice(0, MOST_PAGES_READ);
  const others = newest.filter(({ place }) => !isPages(place)).slice(0, MOST_READ);
  // All by one program, and a scan, which is larger than typed pages, keeps those behind it waiting.
  textsOfPages(pages.toSorted((one, other) => one.stats.size - other.stats.size));
  return Promise.all(
    [...pages, ...others].map(async (file) => {
      const reading = readForMarks(file).catch(() => "");
      return {
        place: file.place,
        text: await (isPages(file.place)
          ? Promise.race([reading, untilLateFor(file).then(() => "")])
          : reading),
      };
    }),
  );
}

async function findTelling(
  secret: readonly ReadFile[],
  open: readonly ReadFile[],
): Promise<ReadonlyMap<ReadFile, Telling & { readonly marks: Marks }>> {
  const read: Open[] = [];
  for (const file of open) {
    await nextRound();
    read.push({ file, marks: marksIn(file.text), words: wordsIn(file.text) });
  }
  const told = new Map<ReadFile, Telling & { readonly marks: Marks }>();
  for (const { text } of secret) {
    const [cells, marks] = [cellsOfRows(text), marksIn(text)];
    const holdersOf = (mark: number) =>
      read.filter((one) => one.marks.telling.has(mark) || one.marks.sentences.has(mark)).length;
    const known = new Set([...marks.telling, ...marks.sentences].filter((mark) => holdersOf(mark) > FEW));
    const saidBy = await linesSaidBy(read, text);
    for (const one of read) {
      await nextRound();
      const isSure = saysSameAs(marks, one.marks, known);
      const columns = isSure ? [] : columnsToldIn(one.words, cells);
      const said = isSure ? [] : (saidBy.get(one) ?? []);
      if (!isSure && columns.length + said.length === 0) continue;
      const before = told.get(one.file);
      const wasSure = before?.columns.length === 0 && !before.said;
      const isDoubted = !isSure && !wasSure && !columns.includes("");
      const allSaid = distinct([...(before?.said ?? []), ...said]);
      told.set(one.file, {
        marks: one.marks,
        columns: isDoubted ? distinct([...(before?.columns ?? []), ...columns]) : [],
        ...(isDoubted && allSaid.length > 0 && { said: allSaid }),
      });
    }
  }
  return told;
}

interface Open {
  readonly file: ReadFile;
  readonly marks: Marks;
  readonly words: readonly string[];
}

/** What each says of the lines of a private text. What many say is a letterhead, or a name in each list with its class. */
async function linesSaidBy(
  read: readonly Open[],
  text: string,
): Promise<ReadonlyMap<Open, readonly string[]>> {
  const cells = cellsOfLines(text);
  const found = new Map<Open, ReturnType<typeof linesToldIn>>();
  const saidOf = new Map<number, (readonly string[])[]>();
  for (const one of read) {
    await nextRound();
    const lines = linesToldIn(one.words, cells);
    found.set(one, lines);
    for (const [line, parts] of lines) saidOf.set(line, [...(saidOf.get(line) ?? []), parts]);
  }
  const isSaidByFew = ([line, parts]: readonly [number, readonly string[]]) => {
    let more = FEW;
    const saysAll = (others: readonly string[]) =>
      parts.every((part) => others.some((other) => other.includes(part)));
    return !saidOf.get(line)?.some((others) => saysAll(others) && more-- === 0);
  };
  const told = [...found].map(([one, lines]) => [one, [...lines].filter(isSaidByFew)] as const);
  return new Map(told.map(([one, lines]) => [one, lines.map(([, parts]) => parts.join(", "))]));
}
