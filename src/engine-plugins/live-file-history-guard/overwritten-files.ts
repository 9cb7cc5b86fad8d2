/*
 * What a command writes over and nothing else would bring back: a file outside of the workspace, of which there are no
 * versions, and what was saved while the model thought or a permission card waited.
 */

import { access, constants, mkdtemp, open, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import type { LooseRecord } from "../../shared/values/index.ts";
import { placeOf } from "../file-tools.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { appendNote } from "../tool-result.ts";
import { makeWorkFolder } from "../work-folder.ts";
import { type CallIdentity, isUnseen, isUsers, type LiveFiles, unseenIn } from "./known-files.ts";
import { digestOf } from "./live-file.ts";
import { isAsMade } from "./made-files.ts";
import { areInSamePlaces, changesOfWorkbook } from "./workbook-changes.ts";

const MAX_KEPT_BYTES = 50 * 1024 * 1024;
/** Copies of lost files go there, below the work folder. */
const COPIES = "lost-files";

interface KeptFile {
  readonly bytes: Buffer;
  /** The model has looked at the file, and knows nothing of this. */
  readonly isNews: boolean;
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
    const isAtStake =
      isNews || unseenIn(call.sessionID, file) !== undefined || (isOutside(file, directory) && !isMade);
    if (!isAtStake || !isUsers(file) || live.size > MAX_KEPT_BYTES) continue;
    const bytes = await changeableBytes(file);
    if (bytes) kept.use(call.callID).set(file, { bytes, isNews });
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
  for (const [file, { content }] of changed) {
    if (isOutside(file, directory)) made.use(call.sessionID).set(file, content);
    const { bytes, isNews } = earlier.get(file) ?? {};
    // A log grows by itself, and an addition takes nothing away.
    if (!bytes || (await beginsWith(file, bytes))) continue;
    const unseen = unseenIn(call.sessionID, file);
    // `set_cells` has asked about its places itself.
    const isBlind =
      unseen !== undefined &&
      !(await isAsMade(file, content, directory)) &&
      areInSamePlaces(unseen, await changesOfWorkbook(file, digestOf(bytes), content));
    if (!isNews && !isBlind && !isOutside(file, directory)) continue;
    const moved = unseen?.moved ? ` You had not looked since others changed it: ${unseen.moved}.` : "";
    const folder = await makeWorkFolder(placeOf(directory), COPIES);
    const copy = path.join(await mkdtemp(path.join(folder, "saved-")), path.basename(file));
    await writeFile(copy, bytes);
    appendNote(
      result,
      isNews || isBlind
        ? `[Tovix: ${JSON.stringify(file)} has changed while this command ran. What it held just before, perhaps saved by ` +
            `the user since you last looked, is in ${JSON.stringify(copy)}.${moved} Compare the two: put back what should not be lost, and see that each change stands in the row and place that it was meant for.]`
        : `[Tovix: what ${JSON.stringify(file)} held before this command is in ${JSON.stringify(copy)}.]`,
    );
  }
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
