/** Stands in a stored message where a large text or data was; the page turns it into an address of the blob. */
export type BlobRef = {
  /** SHA-256 of the bytes, in hex. */
  readonly __blobRef: string;
  readonly mime: string | null;
  readonly bytes: number;
};

/** A file or folder of a message, on its whole way: composer, queue, prompt, store and page. */
export type Attachment = {
  id?: string;
  name?: string;
  /** The copy in the staging folder, or the file itself when it was not copied. */
  path?: string;
  /** The user's original when `path` is a copy. */
  sourcePath?: string;
  /** A media type, or the extension where none is known. */
  type?: string;
  extension?: string;
  kind?: string;
  size?: number;
  isImage?: boolean;
  isDirectory?: boolean;
  staged?: boolean;
  /** Of a document that the user did not attach, but named in the message; read for the model only without `pathOnly`. */
  source?: "workspace-document-mention";
  /** Never read or uploaded, only pointed to. */
  pathOnly?: boolean;
  readable?: boolean;
  dimensions?: { width: number; height: number } | null;
  thumbnail?: string | BlobRef | null;
  /** Of an attachment without a file, and of one that the engine's history tells of. */
  uri?: string;
  mime?: string;
};

/** What the main process needs of an attachment, in the order in which it is stored. */
export const ATTACHMENT_FIELDS = [
  "id",
  "name",
  "path",
  "sourcePath",
  "staged",
  "pathOnly",
  "readable",
  "kind",
  "isDirectory",
  "extension",
  "type",
  "size",
  "isImage",
  "dimensions",
] as const satisfies readonly (keyof Attachment)[];
