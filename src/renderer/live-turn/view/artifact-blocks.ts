/*
 * Works out what a turn shows below its answer. Result blocks and the files of the turn become one
 * list: files are first turned into blocks, then entries that stand for the same thing are merged
 * under a shared key. The kind of a block is inferred from what it declares, its MIME type or its
 * extension, and the same inference serves to recognise pictures. Nothing is kept between calls,
 * and the blocks passed in are not changed.
 */
import type { ResultBlock, TurnArtifact } from "../../../shared/records/index.ts";
import { firstText, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import type { ArtifactType } from "./types.ts";

const EXTENSIONS: readonly [ArtifactType, readonly string[]][] = [
  ["image", [".png", ".jpg", ".jpeg", ".webp", ".gif", ".svg"]],
  ["video", [".mp4", ".webm", ".mov", ".m4v", ".mkv"]],
  ["audio", [".mp3", ".wav", ".m4a", ".aac", ".ogg", ".flac"]],
  ["pdf", [".pdf"]],
  ["markdown", [".md", ".markdown"]],
  ["html", [".html", ".htm"]],
];

const MIME_TYPES: Readonly<Record<string, ArtifactType>> = {
  "application/pdf": "pdf",
  "text/markdown": "markdown",
  "text/html": "html",
};

const DECLARED: readonly ArtifactType[] = ["image", "pdf", "html", "markdown", "chart", "video", "audio"];
const MEDIA: readonly ArtifactType[] = ["image", "video", "audio"];

/** With its dot; "" without one. */
const extensionOfPath = (path: string): string => /\.[^./\\]*$/.exec(path)?.[0] ?? "";

const extensionOf = ({ ext, path, relativePath, fileName }: LooseRecord): string =>
  textOf(ext) || extensionOfPath(firstText(path, relativePath, fileName));

/** What a block or a file of the turn is shown as. */
export function inferArtifactType(item: LooseRecord): ArtifactType {
  const declared = firstText(item.artifactType, item.type).toLowerCase();
  // A declared name outside the list, such as "artifact", decides nothing and leaves the choice to
  // the MIME type and the extension. "chart" can come only from here, since no later step yields
  // it.
  const known = DECLARED.find((type) => type === declared);
  if (known) return known;
  const mimeType = textOf(item.mimeType).toLowerCase();
  // The lookahead needs a first character that is not a dot: "PNG" becomes ".png", while ".png"
  // and an empty extension stay as they are.
  const extension = extensionOf(item)
    .trim()
    .toLowerCase()
    .replace(/^(?=[^.])/, ".");
  // From broad to narrow: "image/svg+xml" matches by its prefix, "application/pdf" by the table,
  // and the extension counts only when both fail. `Object.hasOwn` keeps a MIME type like
  // "constructor" from finding an inherited property.
  return (
    MEDIA.find((type) => item.kind === type || mimeType.startsWith(`${type}/`)) ??
    (Object.hasOwn(MIME_TYPES, mimeType) ? MIME_TYPES[mimeType] : undefined) ??
    EXTENSIONS.find(([, extensions]) => extensions.includes(extension))?.[0] ??
    "file"
  );
}

export const isImageResultBlock = (block: ResultBlock): boolean => inferArtifactType(block) === "image";

/** A picture that already stands in the answer is not shown below it once more. */
export const shouldHideImageResultBlock = (
  block: ResultBlock,
  { hasInlineImages = false }: { hasInlineImages?: boolean } = {},
): boolean => block.source === "content_block" || (hasInlineImages && isImageResultBlock(block));

function hashStr(text: string): string {
  let hash = 5381;
  // `Math.imul` keeps the low 32 bits exact and `>>> 0` makes them unsigned, so the result never
  // has a minus sign. For "a": 5381 * 33 + 97 = 177670, which is "3t3a" in base 36.
  for (let index = 0; index < text.length; index++)
    hash = (Math.imul(hash, 33) + text.charCodeAt(index)) >>> 0;
  return hash.toString(36);
}

/** Equal for blocks that look the same, so that a drawn block can stay. */
export function turnResultBlockKey(block: ResultBlock): string {
  const text = firstText(block.text, block.source, block.code, block.diff);
  const { id, type, artifactType, path, updatedAt, bytes } = block;
  const fields = [id, type, artifactType, path, updatedAt, bytes].map((value) => value || "");
  return [...fields, text.length, hashStr(text)].join(":");
}

/** The files that a turn made, each as a block. */
export function artifactBlocksFromArtifacts(artifacts: readonly TurnArtifact[]): ResultBlock[] {
  return artifacts.flatMap((artifact): ResultBlock[] => {
    const { path } = artifact;
    if (!path) return [];
    return [
      {
        id: `artifact:${artifact.id || path}`,
        type: "artifact",
        artifactType: inferArtifactType(artifact),
        path,
        relativePath: firstText(artifact.relativePath, artifact.fileName, path),
        fileName: artifact.fileName ?? "",
        ext: extensionOf(artifact),
        mimeType: artifact.mimeType ?? "",
        bytes: artifact.bytes || 0,
        updatedAt: artifact.updatedAt || 0,
        source: artifact.source ?? "",
      },
    ];
  });
}

function mergeKey(block: ResultBlock): string {
  // The path alone decides, whatever the type, so a result block and an artifact for one file meet
  // here.
  if (block.path) return `path:${block.path}`;
  return [block.type, block.artifactType || "", block.id ?? block.data ?? turnResultBlockKey(block)].join(
    ":",
  );
}

const isEmpty = (value: unknown): boolean =>
  value === undefined || value === null || value === "" || value === 0;

/**
 * The kept block wins wherever it has a value. Zero counts as missing, so `bytes: 0` gives way to
 * a later 2048, but `false` stays.
 */
function fillMissingBlockFields(kept: ResultBlock, other: ResultBlock): ResultBlock {
  const found = Object.entries(other).filter(([name, value]) => isEmpty(kept[name]) && !isEmpty(value));
  return found.length > 0 ? { ...kept, ...Object.fromEntries(found) } : kept;
}

/** What a turn shows below its answer, each thing once, at the place where it was first named. */
export function mergeTurnResultBlocks(
  resultBlocks: readonly ResultBlock[],
  artifacts: readonly TurnArtifact[],
): ResultBlock[] {
  const merged = new Map<string, ResultBlock>();
  for (const block of [...resultBlocks, ...artifactBlocksFromArtifacts(artifacts)]) {
    if (!block.type) continue;
    const key = mergeKey(block);
    const kept = merged.get(key);
    // Setting a key again keeps its place in the map, which preserves the order of first mention.
    merged.set(key, kept ? fillMissingBlockFields(kept, block) : block);
  }
  return [...merged.values()];
}
