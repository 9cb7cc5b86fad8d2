/*
 * What a command writes over and nothing else would bring back: a file outside of the workspace, of which there are no
 * versions, and what the user saves while the model thinks or a permission card waits.
 */

import { access, constants, mkdtemp, open, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import type { LooseRecord } from "../../shared/values/index.ts";
import { placeOf } from "../file-tools.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { appendNote } from "../tool-result.ts";
import { makeWorkFolder } from "../work-folder.ts";
import { contentOf, liveFile } from "./live-file.ts";
import { callBegins, filesOfCommand, isSavedUnseen } from "./user-changes.ts";

const MAX_KEPT_BYTES = 50 * 1024 * 1024;
/** Copies of lost files go there, below the work folder. */
const COPIES = "lost-files";

interface FileBefore {
  readonly content: string;
  readonly isUnseen: boolean;
  /** Null for what need not be kept. */
  readonly bytes: Buffer | null;
}

interface Command {
  args: unknown;
  before: ReadonlyMap<string, FileBefore>;
}

/** By call. One that was stopped stays until it is forgotten. */
const commands = new RecentlyUsed<Command>(32, () => ({ args: null, before: new Map() }));
/** The files outside of the workspace as commands have left them, by engine session. */
const made = new RecentlyUsed(128, () => new Map<string, string>());

export function commandIsAsked(callID: string, args: unknown): void {
  commands.use(callID).args = args;
}

/** Its card has been answered by then. */
export async function commandStarts(sessionID: string, callID: string, directory: string): Promise<void> {
  const command = commands.use(callID);
  const before = new Map<string, FileBefore>();
  for (const file of await filesOfCommand(sessionID, command.args, directory)) {
    const live = await liveFile(file);
    if (!live) continue;
    const content = contentOf(live);
    const isUnseen = isSavedUnseen(sessionID, file, live);
    const isAtStake = isUnseen || (isOutside(file, directory) && made.use(sessionID).get(file) !== content);
    const bytes = isAtStake && live.size <= MAX_KEPT_BYTES ? await changeableBytes(file) : null;
    before.set(file, { content, isUnseen, bytes });
  }
  command.before = before;
  callBegins(sessionID, callID);
}

/** Commands name programs too, which mostly only the system may change. */
const changeableBytes = (file: string): Promise<Buffer | null> =>
  access(file, constants.W_OK).then(
    () => readFile(file),
    () => null,
  );

/** Keeps what the command has written over, and tells the model where. */
export async function commandHasEnded(
  { sessionID, callID }: { readonly sessionID: string; readonly callID: string },
  result: LooseRecord,
  directory: string,
): Promise<void> {
  const command = commands.use(callID);
  const { args, before } = command;
  command.before = new Map();
  for (const file of await filesOfCommand(sessionID, args, directory)) {
    const live = await liveFile(file);
    const earlier = before.get(file);
    if (!live || contentOf(live) === earlier?.content) continue;
    if (isOutside(file, directory)) made.use(sessionID).set(file, contentOf(live));
    // A log grows by itself, and an addition takes nothing away.
    if (!earlier?.bytes || (await beginsWith(file, earlier.bytes))) continue;
    const copy = path.join(
      await mkdtemp(path.join(await makeWorkFolder(placeOf(directory), COPIES), "saved-")),
      path.basename(file),
    );
    await writeFile(copy, earlier.bytes);
    appendNote(
      result,
      (earlier.isUnseen ? noteOnUnseen : noteOnOutside)(JSON.stringify(file), JSON.stringify(copy)),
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

const noteOnUnseen = (file: string, copy: string) =>
  `[Tovix: the user saved ${file} after you were last sent anything, and this command has then changed it. What they ` +
  `had saved is in ${copy}. Compare the two: put back what is lost of theirs, and see that your change stands in the ` +
  "right place.]";
const noteOnOutside = (file: string, copy: string) =>
  `[Tovix: this command has changed ${file}, which no version of the workspace holds. As it was before, it is in ` +
  `${copy}. Bring it back from there if the user wants that.]`;

function isOutside(file: string, directory: string): boolean {
  const way = path.relative(placeOf(directory), file);
  return way.split(path.sep)[0] === ".." || path.isAbsolute(way);
}
