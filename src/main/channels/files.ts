/*
 * Answers what the page asks about files. Registration sets up the attachment channels here and
 * hands the same context to the folder, change and open channels. Files picked in the dialog,
 * named by path, pasted as bytes or read off the clipboard go to the staging manager, and a
 * failure there becomes an answer with an error instead of a rejected call. The remaining channels
 * work on paths the page already has, and read a preview, a size or contents from them.
 */
import { statSync } from "node:fs";
import { z } from "zod";
import { assistantMembers, type LocalMediaStatus, type StagedFiles } from "../../shared/channels/index.ts";
import { errorMessage, localPathOf } from "../base/index.ts";
import { readFileContents } from "../documents/index.ts";
import {
  emptyStagingFolder,
  type FileStagingManager,
  findKeptFromView,
  getDimensions,
  getFileFilters,
  getThumbnail,
  isKeptFromView,
  keepDraftCopies,
} from "../files/index.ts";
import { type FileChangeChannelContext, registerFileChangeChannels } from "./files-changes.ts";
import { extractClipboardFilePaths } from "./files-clipboard.ts";
import { findFile, registerOpenChannels } from "./files-open.ts";
import { readTextPreview } from "./files-preview.ts";
import { registerFolderChannels } from "./files-tree.ts";
import { fields, serve, text } from "./serve.ts";

/**
 * `ok` decides which half is there: the status fields come only with true, a code only with false.
 */
export type LocalMediaAnswer =
  | ({ ok: true } & LocalMediaStatus)
  | { ok: false; error: "INVALID_PATH" | "NOT_FOUND" | "NOT_FILE" | "NOT_AUTHORIZED" | "KEPT_PRIVATE" };

export interface FileChannelContext extends FileChangeChannelContext {
  readonly staging: FileStagingManager;
  /** Where a path in an answer leads; finds generated files again that were moved. */
  inspectLocalMediaPath(filePath: string): LocalMediaAnswer;
}

/** All that the page does with files: attach them, look at them, and judge what the agent made of them. */
export function registerFileChannels(context: FileChannelContext): void {
  registerAttachmentChannels(context);
  registerFolderChannels(context);
  registerFileChangeChannels(context);
  registerOpenChannels(context);
}

function registerAttachmentChannels(context: FileChannelContext): void {
  const { shell, staging, sessions } = context;
  const { channels, dialogs, clipboard } = shell;
  const members = assistantMembers;

  serve(channels, members.pickFiles, []).with(async () => {
    const filters = getFileFilters();
    // Anything can be attached. Whoever does not see their recording in the list takes it for missing.
    const filter = filters.findIndex(({ kind }) => kind === "all");
    // `filter` is a position in `filters`, not a filter itself, so it has to be looked up in the
    // same list that is passed along.
    const chosen = await dialogs.open({ files: true, folders: true, multiple: true, filters, filter });
    // No list and an empty list both count as canceled, so `stageAll` gets at least one path from
    // here.
    if (!chosen?.length) return { ok: false, canceled: true };
    // `ok` says only that something was chosen. Files that could not be staged are in `errors`,
    // even if that is all of them.
    return { ok: true, ...(await stageAll(staging, chosen)) };
  });
  serve(channels, members.stageFile, [text, text]).with((filePath, displayName) =>
    answerFile(() => staging.stageFromPath(filePath, displayName)),
  );
  // The connection delivers either kind of bytes as a `Uint8Array`.
  const pasted = z.preprocess((bytes: ArrayBuffer | Uint8Array) => bytes, z.instanceof(Uint8Array));
  serve(channels, members.pasteFile, [pasted, text]).with((bytes, name) =>
    answerFile(() => staging.stageFromBuffer(bytes, name)),
  );
  serve(channels, members.pasteClipboardFiles, []).with(async () => {
    try {
      const paths = await extractClipboardFilePaths(clipboard);
      // `empty` tells a clipboard without files from one whose files failed. No paths give empty
      // `files`, empty `errors` and true; one path that fails gives empty `files`, one error and
      // false.
      return { ok: true, ...(await stageAll(staging, paths)), empty: paths.length === 0 };
    } catch (error) {
      return { ok: false, error: errorMessage(error) || "CLIPBOARD_READ_FAILED" };
    }
  });
  serve(channels, members.keepDraftFiles, [z.array(z.string())]).with((paths) => {
    keepDraftCopies(paths);
    return { ok: true };
  });
  serve(channels, members.clearStagingCache, []).with(() => {
    try {
      emptyStagingFolder(staging.getStagingDir(), sessions);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  });

  serve(channels, members.getFileThumbnail, [text]).with(async (filePath) => ({
    ok: true,
    dataUrl: await getThumbnail(filePath),
  }));
  serve(channels, members.getImageDimensions, [text]).with(async (filePath) => {
    const size = await getDimensions(filePath);
    return size ? { ok: true, ...size } : { ok: false };
  });
  const preview = fields({ filePath: text, maxBytes: z.number().nullish() });
  serve(channels, members.readTextFile, [preview]).with(async ({ filePath, maxBytes }) => {
    // The file may be found elsewhere than at the asked path, so the check below judges the path
    // that is then read. If nothing is found, the asked path itself is used.
    const found = localPathOf((await findFile(context, filePath)) || filePath);
    if (found && isKeptFromView(found)) return { ok: false, error: "KEPT_PRIVATE" };
    return readTextPreview(found, maxBytes);
  });
  serve(channels, members.findKeptPrivate, [z.array(text)]).with((paths) => {
    // Paths are compared in their local form; those that have none drop out here.
    const kept = findKeptFromView(paths.map(localPathOf).filter(Boolean));
    // The answer repeats the paths as the page wrote them, so it can match them with its own list.
    // If the page asks for A, whose local form is B, and B is kept, it gets A back.
    return { ok: true, paths: paths.filter((asked) => kept.includes(localPathOf(asked))) };
  });
  // The size is taken after the contents are read. A file that does not exist at that moment
  // counts as 0 bytes instead of throwing.
  serve(channels, members.readFileContents, [fields({ filePath: text })]).with(async ({ filePath }) => ({
    ok: true,
    contents: await readFileContents(filePath),
    byteSize: statSync(filePath, { throwIfNoEntry: false })?.size ?? 0,
  }));
  serve(channels, members.localMediaStatus, [fields({ filePath: text })]).with(({ filePath }) =>
    context.inspectLocalMediaPath(filePath),
  );
}

/** One file that fails does not stop the others. */
async function stageAll(staging: FileStagingManager, paths: readonly string[]): Promise<StagedFiles> {
  const staged: StagedFiles = { files: [], errors: [] };
  // One after the other, so both lists keep the order of `paths`. If the second of three fails,
  // `files` holds the first and third and `errors` the second with its path.
  for (const path of paths) {
    const answer = await answerFile(() => staging.stageFromPath(path));
    if (answer.ok) staged.files.push(answer.file);
    else staged.errors.push({ path, error: answer.error });
  }
  return staged;
}

/**
 * Takes a function, not a promise, so that an error thrown before any promise exists is caught
 * too. The constant `ok` values let callers tell the two answers apart by type.
 */
async function answerFile<File>(stage: () => Promise<File>) {
  try {
    return { ok: true, file: await stage() } as const;
  } catch (error) {
    return { ok: false, error: errorMessage(error) || "FILE_ERROR" } as const;
  }
}
