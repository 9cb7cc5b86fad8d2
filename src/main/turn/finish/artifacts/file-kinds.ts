import { mediaTypeOf } from "../../../../shared/media-types/index.ts";
import type { TurnArtifact } from "../../../../shared/records/index.ts";

export type ArtifactKind = TurnArtifact["kind"];

export interface FileKind {
  readonly kind: ArtifactKind;
  readonly mimeType: string;
}

const EXTENSIONS: Readonly<Record<ArtifactKind, readonly string[]>> = {
  image: [".png", ".jpg", ".jpeg", ".webp", ".gif", ".svg"],
  video: [".mp4", ".webm", ".mov", ".m4v", ".mkv"],
  audio: [".mp3", ".wav", ".m4a", ".aac", ".ogg", ".flac"],
  file: [
    ".pdf",
    ".md",
    ".markdown",
    ".doc",
    ".docx",
    ".xls",
    ".xlsx",
    ".ppt",
    ".pptx",
    ".csv",
    ".html",
    ".htm",
  ],
};

/** What a turn can hand over, by extension; other files are means to an end. */
const FILE_KINDS: ReadonlyMap<string, FileKind> = new Map(
  (Object.keys(EXTENSIONS) as ArtifactKind[]).flatMap((kind) =>
    EXTENSIONS[kind].map((ext): [string, FileKind] => [ext, { kind, mimeType: mediaTypeOf(ext) }]),
  ),
);

export const ARTIFACT_EXTENSIONS: readonly string[] = [...FILE_KINDS.keys()].map((ext) => ext.slice(1));

export const fileKindOf = (ext: string): FileKind | undefined => FILE_KINDS.get(ext.toLowerCase());
