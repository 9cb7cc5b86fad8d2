/*
 * What was made of a file before the user called that private says the same, and stands openly: the letters to all on a list of donors, and
 * their draft. Only the user knows which of it is meant for others, as a price list is that was worked out from their costs. So their own
 * files are named, to them and to the model, and those that are put on no list then are meant for others. Working files nobody else
 * needs, and these are closed.
 */
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { realPathOf } from "../base/index.ts";
import { noteCopies } from "../config/index.ts";
import { findWorkingFiles } from "./given-work.ts";
import { areQuick, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { cellsOfRows, keptOf, type Marks, marksIn, readForMarks, saysSameAs, tellsOfRow } from "./phrases.ts";
import { type FoundFile, filesIn, keepRequest, leaveOpen } from "./private-contents.ts";
import { noteFresh } from "./private-lists.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";

/** The model waits for this, or the user for the end of an answer. */
const MOST_READ = 300;
const MOST_PAGES_READ = 20;
/** What stands in more files than these is known to everybody, as the account of the firm. */
const FEW = 3;

/**
 * The user's open files that tell of what is newly on the workspace's list, all by their names there. Closes the working files that do, but
 * for the conversation.
 */
export async function findTold(
  workspace: string,
  listed: readonly string[],
  sessionId: string,
  request?: string,
): Promise<readonly string[]> {
  if (listed.length === 0) return [];
  const folder = realPathOf(workspace);
  const places = listed.map((name) => realPathOf(path.join(folder, name)));
  if (request) for (const place of places) keepRequest(place, request);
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
  for (const [{ place }, marks] of open) await leaveOpen(place, keptOf(marks));
  return open.map(([{ place }]) => path.relative(folder, place));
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
): Promise<ReadonlyMap<ReadFile, Marks>> {
  const secrets = secret.map(({ text }) => ({ cells: cellsOfRows(text), marks: marksIn(text) }));
  const read: { readonly file: ReadFile; readonly marks: Marks }[] = [];
  for (const file of open) {
    await nextRound();
    read.push({ file, marks: marksIn(file.text) });
  }
  const told = new Map<ReadFile, Marks>();
  for (const { cells, marks } of secrets) {
    const holdersOf = (mark: number) =>
      read.filter((one) => one.marks.telling.has(mark) || one.marks.sentences.has(mark)).length;
    const known = new Set([...marks.telling, ...marks.sentences].filter((mark) => holdersOf(mark) > FEW));
    for (const one of read) {
      await nextRound();
      if (saysSameAs(marks, one.marks, known) || tellsOfRow(one.file.text, cells))
        told.set(one.file, one.marks);
    }
  }
  return told;
}
