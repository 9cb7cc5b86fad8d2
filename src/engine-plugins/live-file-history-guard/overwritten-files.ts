/*
 * What a command writes over and nobody would miss in time: a file outside of the workspace, of which there are no versions, what
 * was saved while the model thought or a permission card waited, and what others had changed by hand and the model has not read.
 */

import { access, constants, mkdtemp, open, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { distinct, firstNames, type LooseRecord, shorten } from "../../shared/values/index.ts";
import { linesIn } from "../file-lines.ts";
import { placeOf } from "../file-tools.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { appendNote } from "../tool-result.ts";
import { makeWorkFolder } from "../work-folder.ts";
import {
  type CallIdentity,
  isOthersTask,
  isUnseen,
  isUsers,
  type LiveFiles,
  linesUnseen,
  noteWritten,
  statesOf,
  unseenIn,
} from "./known-files.ts";
import { digestOf } from "./live-file.ts";
import { isOfficesWork } from "./made-files.ts";
import { describeSetBack } from "./set-back.ts";
import { findSwitched } from "./switched-files.ts";
import { areInSamePlaces, changesOfWorkbook } from "./workbook-changes.ts";
import { type ChangedLine, linesUndone } from "./written-lines.ts";

const MAX_KEPT_BYTES = 50 * 1024 * 1024;
/** Copies of lost files go there, below the work folder. */
const COPIES = "lost-files";
const MAY_BE_LOSS =
  " Others had changed it since you last worked on it. Only if the command made it anew, put back what they had written there.";
/** Of a line that is gone. The copy has the rest. */
const MAX_SHOWN_LETTERS = 80;

interface KeptFile {
  readonly bytes: Buffer;
  /** When it was kept, just before the command. */
  readonly at: number;
  /** The model has looked at the file, and knows nothing of this. */
  readonly isNews: boolean;
  /** Another conversation has left it so. */
  readonly isTask: boolean;
  /** What others have changed there by hand and the model has not read. */
  readonly unread: readonly ChangedLine[];
  /** What the model had made of it before others changed it. */
  readonly own: readonly string[] | undefined;
}

/** By call. One that was stopped stays until it is forgotten. */
const kept = new RecentlyUsed(32, () => new Map<string, KeptFile>());
/** The files outside of the workspace as commands have left them, by engine session. */
const made = new RecentlyUsed(128, () => new Map<string, string>());

/** When a command begins that opens these files. */
export async function keepFiles(call: CallIdentity, opened: LiveFiles, directory: string): Promise<void> {
  for (const [file, live] of opened) {
    const isMade = made.use(call.sessionID).get(file) === live.content;
    const isNews = isUnseen(call.sessionID, file, live);
    const unread = await linesUnseen(call.sessionID, file, live);
    const isBlind = unread.length > 0 || unseenIn(call.sessionID, file) !== undefined;
    const isAtStake = isNews || isBlind || (isOutside(file, directory) && !isMade);
    if (!isAtStake || !isUsers(file) || live.size > MAX_KEPT_BYTES) continue;
    const bytes = await changeableBytes(file);
    const own = isNews ? statesOf(call.sessionID, file, live) : undefined;
    const isTask = isOthersTask(call.sessionID, file, live);
    if (bytes) kept.use(call.callID).set(file, { bytes, at: Date.now(), isNews, isTask, unread, own });
  }
}

/** Commands name programs too, which mostly only the system may change. */
const changeableBytes = (file: string): Promise<Buffer | null> =>
  access(file, constants.W_OK).then(
    () => readFile(file),
    () => null,
  );

/** Keeps what the command has written over of the files that have changed meanwhile, and tells the model where. */
export async function tellOverwritten(
  call: CallIdentity,
  changed: LiveFiles,
  result: LooseRecord,
  directory: string,
): Promise<void> {
  const earlier = new Map(kept.use(call.callID));
  kept.use(call.callID).clear();
  const atStake = [...changed.keys()].filter((file) => earlier.has(file));
  const begun = Math.min(...[...earlier.values()].map(({ at }) => at));
  let hasSwitched: Awaited<ReturnType<typeof findSwitched>> | undefined;
  for (const [file, { content }] of changed) {
    if (isOutside(file, directory)) made.use(call.sessionID).set(file, content);
    const former = earlier.get(file);
    // A log grows by itself, and an addition takes nothing away.
    if (!former || (await beginsWith(file, former.bytes))) continue;
    // Git may have to go through its whole history for that.
    hasSwitched ??= await findSwitched(atStake, begun);
    if (hasSwitched(former.bytes, await readFile(file))) continue;
    const unseen = unseenIn(call.sessionID, file);
    const was = digestOf(former.bytes);
    // `set_cells` has asked about its places itself. A script that ran before it, or before `recalc`, has not.
    const isOffices = await isOfficesWork(file, [was, content], directory);
    const written = unseen && !isOffices ? await changesOfWorkbook(file, was, content) : null;
    const isBlind = unseen !== undefined && !isOffices && areInSamePlaces(unseen, written);
    if (isBlind) noteWritten(call.sessionID, file, written);
    const changes = isOffices ? [] : await changesUndone(file, former);
    const undone = describeUndone(changes);
    // What another conversation has done there, and still stands, nobody has to look for.
    const isKept = former.isTask && changes.length === 0 && (isOffices || former.unread.length > 0);
    const isLoss = (former.isNews && !isKept) || isBlind || undone !== "";
    // Whether it is one, the model can tell: it knows what the command was to do.
    const mayBeLoss = changes.length > 0;
    if (!isLoss && !mayBeLoss && !isOutside(file, directory)) continue;
    const folder = await makeWorkFolder(placeOf(directory), COPIES);
    const copy = path.join(await mkdtemp(path.join(folder, "saved-")), path.basename(file));
    await writeFile(copy, former.bytes);
    const setBack = await describeSetBack(former.own, content);
    const details = [
      undone,
      unseen?.moved && `You had not looked since others changed it: ${unseen.moved}.`,
      setBack && `In the file, ${setBack}.`,
      "Compare the two: put back what the user would miss, and see that each change stands in the row and place that it was meant for.",
      undone && "Say in your answer what stays lost.",
    ];
    appendNote(
      result,
      isLoss
        ? `[Tovix: ${JSON.stringify(file)} has changed while this command ran. What it held just before, ` +
            `${former.isTask ? "as another conversation has left it" : "perhaps saved by the user since you last looked"}, ` +
            `is in ${JSON.stringify(copy)}. ${details.filter(Boolean).join(" ")}]`
        : `[Tovix: what ${JSON.stringify(file)} held before this command is in ${JSON.stringify(copy)}.${mayBeLoss ? MAY_BE_LOSS : ""}]`,
    );
  }
}

/** Empty where all that others have changed by hand is still so. */
const changesUndone = async (file: string, { bytes, unread }: KeptFile): Promise<readonly ChangedLine[]> =>
  unread.length > 0 ? linesUndone(unread, await linesIn(bytes), await linesIn(await readFile(file))) : [];

/** Empty where nobody knows who had written the lines. */
function describeUndone(changes: readonly ChangedLine[]): string {
  const [gone, back] = [false, true].map((isTakenOut) => {
    const lines = changes.filter((line) => line.former !== null && line.isTakenOut === isTakenOut);
    // Long ones may begin alike.
    const texts = distinct(lines.map(({ text }) => text));
    return firstNames(texts.map((text) => JSON.stringify(shorten(text, MAX_SHOWN_LETTERS))));
  });
  const told = [
    gone && `Lines that you had not read since others changed it are gone: ${gone}.`,
    back &&
      `Lines that others had taken out are there again: ${back}. They stay if it was your task to bring them back, as out of a ` +
        "stash or a commit.",
  ];
  return told.filter(Boolean).join(" ");
}

async function beginsWith(file: string, bytes: Buffer): Promise<boolean> {
  const handle = await open(file);
  try {
    const beginning = Buffer.alloc(bytes.length);
    await handle.read(beginning, 0, bytes.length, 0);
    return beginning.equals(bytes);
  } finally {
    await handle.close();
  }
}

function isOutside(file: string, directory: string): boolean {
  const way = path.relative(placeOf(directory), file);
  return way.split(path.sep)[0] === ".." || path.isAbsolute(way);
}
