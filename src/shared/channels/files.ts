import type { CalendarEntry } from "../calendar/index.ts";
import type { Attachment } from "../records/index.ts";
import { call, callPacked, inOrder, plain, push } from "./member.ts";
import type { Canceled, IpcResult } from "./result.ts";

/** A file or folder that waits to be sent. Data that was pasted has none of the optional fields. */
export type StagedFile = SentFile & {
  mtimeMs: number;
  /** "sha256:" and the digest; null when nothing was copied. */
  contentHash: string | null;
  /** The user keeps it from the model, and may have dropped it by mistake. */
  isPrivate?: boolean;
};

/** What travels with a message. The page adds the size of a picture, as it is shown. */
export type SentFile = Attachment &
  Required<Pick<Attachment, "id" | "name" | "path" | "type" | "size" | "isImage">>;

/** What was staged, and what could not be: one file that fails does not stop the others. */
export interface StagedFiles {
  files: StagedFile[];
  errors: { path: string; error: string }[];
}

export interface TextPreviewOptions {
  maxBytes?: number;
}

/** Where a path in an answer leads. A generated file that was moved is found again where that is possible. */
export interface LocalMediaStatus {
  path: string;
  originalPath?: string;
  artifactId?: string;
  recovered: boolean;
  exists: true;
  authorized: true;
  byteSize: number;
  mime: string;
  /** Loads the file in an image or player. */
  url: string;
}

export interface SheetContents {
  /** Empty for a table that is a file of its own. */
  name: string;
  /** Below the names of its columns. */
  rows: number;
  columns: { name: string; isHidden?: boolean }[];
  isHidden?: boolean;
}

/** What a file holds, as far as it has any of this. */
export interface FileContents {
  sheets?: SheetContents[];
  slides?: number;
  pages?: number;
  /** Of a calendar file. */
  entries?: readonly CalendarEntry[];
  comments?: { count: number; authors: string[] };
  /** Tracked ones, which nobody has accepted or rejected. */
  hasChanges?: boolean;
  /** Of a Word file: who has made its tracked changes and comments, and when, as both stand there. */
  marks?: readonly (Readonly<Record<"author" | "at", string>> & { readonly isComment?: true })[];
  hasHiddenText?: boolean;
  /** Of a photo or film: where it was taken. */
  hasPlace?: boolean;
  /** Of a file with photos or films in it. */
  hasPhotoWithPlace?: boolean;
  /** With something to see where it was cropped. */
  hasCroppedPicture?: boolean;
  /** With something in them. */
  hiddenRows?: number;
  hiddenSlides?: number;
  slidesWithNotes?: number;
  /** Of people, for mail, as they stand in its words. */
  mailAddresses?: string[];
  /** Its subject, keywords and the like, which somebody has typed beside the text. */
  properties?: string[];
  /** Its author and the like by its properties, where its text does not name them. */
  people?: string[];
  /** The same of photos, workbooks and the like within it. */
  peopleWithin?: string[];
  /** All of whom it or a file within it names beside the text, and the folders where they lay, which mostly have a user's name. */
  makers?: string[];
  /** Of an archive. */
  packed?: { name: string; contents: FileContents }[];
  /** Of an archive, or a file in one: it is locked or damaged, or there is too much to look at. */
  isUnread?: boolean;
}

const pasted = call<[bytes: Uint8Array | ArrayBuffer, fileName?: string], IpcResult<{ file: StagedFile }>>(
  "files:paste",
  inOrder,
);

export const fileMembers = {
  /** Asks for files or folders. */
  pickFiles: call<({ ok: true } & StagedFiles) | Canceled>("files:pick"),
  stageFile: call<[filePath: string, fileName?: string], IpcResult<{ file: StagedFile }>>(
    "files:stage",
    inOrder,
  ),
  pasteFile: pasted,
  pasteImage: pasted,
  /** `empty` when the clipboard holds no file. */
  pasteClipboardFiles: call<IpcResult<StagedFiles & { empty: boolean }>>("files:paste-clipboard"),
  /** Takes the `path` of a staged file; the data URL is null for what is no image. */
  getFileThumbnail: call<[path: string], { ok: true; dataUrl: string | null }>("files:thumbnail", plain),
  getImageDimensions: call<[path: string], { ok: true; width: number; height: number } | { ok: false }>(
    "files:dimensions",
    plain,
  ),
  /** `bytes` is the size of the whole file. */
  readTextFile: callPacked<
    [filePath: string, options?: TextPreviewOptions],
    IpcResult<{ text: string; bytes: number; truncated: boolean }>
  >("files:read-text").as((filePath, options) => [{ ...options, filePath }]),
  /** Those of the files that show their names alone until the user opens them. */
  findKeptPrivate: call<[paths: string[]], { ok: true; paths: string[] }>("files:kept-private", plain),
  /** Something has become private, and may be in sight. */
  onKeptPrivate: push<object>("files:now-private"),
  /** `contents` is null where there is nothing to tell. */
  readFileContents: callPacked<
    [filePath: string],
    { ok: true; contents: FileContents | null; byteSize: number }
  >("files:contents").as((filePath) => [{ filePath }]),
  /** The copies that drafts need, all of them at every change: others may go when the application ends. */
  keepDraftFiles: call<[paths: string[]], IpcResult>("files:keep-drafts", plain),
  clearStagingCache: call<IpcResult>("files:clear-staging"),
  localMediaStatus: callPacked<
    [filePath: string],
    IpcResult<LocalMediaStatus, "INVALID_PATH" | "NOT_FOUND" | "NOT_FILE" | "NOT_AUTHORIZED" | "KEPT_PRIVATE">
  >("files:local-media-status").as((filePath) => [{ filePath }]),
};
