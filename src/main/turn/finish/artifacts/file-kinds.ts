import path from "node:path";

export type ArtifactKind = "image" | "video" | "audio" | "file";

export interface FileKind {
  readonly kind: ArtifactKind;
  readonly mimeType: string;
}

const OFFICE = "application/vnd.openxmlformats-officedocument";

const MIME_TYPES: Readonly<Record<ArtifactKind, Readonly<Record<string, string>>>> = {
  image: {
    ".png": "image/png",
    ".jpg": "image/jpeg",
    ".jpeg": "image/jpeg",
    ".webp": "image/webp",
    ".gif": "image/gif",
    ".svg": "image/svg+xml",
  },
  video: {
    ".mp4": "video/mp4",
    ".webm": "video/webm",
    ".mov": "video/quicktime",
    ".m4v": "video/mp4",
    ".mkv": "video/x-matroska",
  },
  audio: {
    ".mp3": "audio/mpeg",
    ".wav": "audio/wav",
    ".m4a": "audio/mp4",
    ".aac": "audio/aac",
    ".ogg": "audio/ogg",
    ".flac": "audio/flac",
  },
  file: {
    ".pdf": "application/pdf",
    ".md": "text/markdown",
    ".markdown": "text/markdown",
    ".doc": "application/msword",
    ".docx": `${OFFICE}.wordprocessingml.document`,
    ".xls": "application/vnd.ms-excel",
    ".xlsx": `${OFFICE}.spreadsheetml.sheet`,
    ".ppt": "application/vnd.ms-powerpoint",
    ".pptx": `${OFFICE}.presentationml.presentation`,
    ".csv": "text/csv",
    ".html": "text/html",
    ".htm": "text/html",
  },
};

/** What a turn can hand over, by extension; other files are means to an end. */
const FILE_KINDS: ReadonlyMap<string, FileKind> = new Map(
  (Object.keys(MIME_TYPES) as ArtifactKind[]).flatMap((kind) =>
    Object.entries(MIME_TYPES[kind]).map(([ext, mimeType]): [string, FileKind] => [ext, { kind, mimeType }]),
  ),
);

export const ARTIFACT_EXTENSIONS: readonly string[] = [...FILE_KINDS.keys()].map((ext) => ext.slice(1));

export const fileKindOf = (ext: string): FileKind | undefined => FILE_KINDS.get(ext.toLowerCase());

export const extensionOf = (filePath: string): string => path.extname(filePath).toLowerCase();
