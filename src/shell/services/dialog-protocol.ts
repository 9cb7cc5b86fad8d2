/** What the two halves of the shell say to each other about a dialog that the page shows. */

import type { FileFilter, MessageDialogOptions } from "../types.ts";

export type DialogRequest = BrowseRequest | MessageRequest;

export interface BrowseRequest {
  dialog: "open" | "save";
  id: string;
  title?: string;
  buttonLabel?: string;
  filters: FileFilter[];
  /** The place of the filter to begin with. */
  filter: number;
  files: boolean;
  folders: boolean;
  multiple: boolean;
  /** The folder to begin in. */
  folder: string;
  /** The proposed file name, or the file to select. */
  name: string;
  places: Place[];
}

export interface MessageRequest extends MessageDialogOptions {
  dialog: "message";
  id: string;
}

export interface Place {
  kind: "home" | "desktop" | "documents" | "pictures" | "downloads" | "computer" | "drive";
  path: string;
}

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
  /** Milliseconds since 1970, when the system tells. */
  modified: number | null;
}

export interface FolderListing {
  folder: string;
  /** Null at the root of a disk. */
  parent: string | null;
  entries: FolderEntry[];
  /** True when the folder holds more than is listed. */
  cut: boolean;
  /** The file that was named, when a file's path was asked for. */
  selected: string | null;
}

export type Problem = "missing" | "denied" | "exists" | "is-folder" | "not-folder" | "bad-name" | "failed";

export type Answered<Value> = { ok: true; value: Value } | { ok: false; problem: Problem };

export type DialogAnswer =
  | { closed: true }
  | { paths: string[] }
  | { folder: string; name: string; filter: number; replace: boolean }
  | { button: number };
