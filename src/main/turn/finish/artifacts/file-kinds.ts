import { mediaTypeOf, UNKNOWN_MEDIA_TYPE } from "../../../../shared/media-types/index.ts";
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

/** What a turn hands over, by extension; any other file is a means to an end, unless the answer names it. */
const FILE_KINDS: ReadonlyMap<string, FileKind> = new Map(
  (Object.keys(EXTENSIONS) as ArtifactKind[]).flatMap((kind) =>
    EXTENSIONS[kind].map((ext): [string, FileKind] => [ext, { kind, mimeType: mediaTypeOf(ext) }]),
  ),
);

export const ARTIFACT_EXTENSIONS: readonly string[] = [...FILE_KINDS.keys()].map((ext) => ext.slice(1));

export const fileKindOf = (ext: string): FileKind | undefined => FILE_KINDS.get(ext.toLowerCase());

/** Of a file that is no picture, film or recording that the page could show. */
export function plainFileKindOf(ext: string): FileKind {
  const mimeType = mediaTypeOf(ext);
  return {
    kind: "file",
    mimeType: /^(?:image|video|audio)\//.test(mimeType) ? UNKNOWN_MEDIA_TYPE : mimeType,
  };
}
