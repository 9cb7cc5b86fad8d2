/*
 * Gathers what a turn has to show into one list of result blocks. Blocks that tools declared are
 * normalized, artifacts that have a path are turned into blocks of the same shape, and image
 * content becomes inline blocks; then the joined list is thinned out so that the earliest block of
 * each key stays. The order in which the three sources are joined is therefore a rule of
 * precedence. The only shared state is a counter for the ids of blocks that bring neither an id
 * nor a path.
 */
import type { ContentBlock, ResultBlock, TurnArtifact } from "../../../../shared/records/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { extensionOf } from "../../../files/index.ts";
import { type ArtifactKind, fileKindOf } from "./file-kinds.ts";

export const RESULT_BLOCK_SCHEMA_VERSION = 2;

/** Types whose files have a view of their own, beyond what their kind says. */
const DOCUMENT_TYPES: ReadonlyMap<string, string> = new Map([
  ["application/pdf", "pdf"],
  ["text/markdown", "markdown"],
  ["text/html", "html"],
]);

/**
 * Counts on for as long as the module is loaded, so normalizing the same nameless block twice
 * gives two ids, such as block:chart:1 and then block:chart:2.
 */
let nextBlockNumber = 1;

/** A producer's block in the form in which it is kept; null when it has no type. */
export function normalizeBlock(raw: unknown): ResultBlock | null {
  if (!isPlainRecord(raw) || typeof raw.type !== "string" || !raw.type.trim()) return null;
  const type = raw.type.trim();
  // The spread comes first so that the trimmed type and the id, now a string, replace the raw
  // values; all other fields pass through as the producer gave them.
  return { ...raw, type, id: idOf(raw) || newBlockId(type) };
}

/**
 * An id of 0 or an empty one counts as missing. With the path a.pdf such a block becomes
 * artifact:a.pdf, the same form that an artifact without an id gets.
 */
function idOf({ id, path: filePath }: LooseRecord): string {
  if (id) return String(id);
  return filePath ? `artifact:${filePath}` : "";
}

function newBlockId(type: string): string {
  const number = nextBlockNumber;
  nextBlockNumber += 1;
  return `block:${type}:${number}`;
}

/** What tools declared comes first: for one file, their block wins over the one that is made here. */
export function buildTurnResultBlocks({
  artifacts = [],
  contentBlocks = [],
  extraBlocks = [],
}: {
  readonly artifacts?: readonly Partial<TurnArtifact>[];
  readonly contentBlocks?: readonly Partial<ContentBlock>[];
  readonly extraBlocks?: readonly unknown[];
}): ResultBlock[] {
  const declared = extraBlocks.map(normalizeBlock).filter((block) => block !== null);
  const files = artifacts.filter(({ path: filePath }) => Boolean(filePath));
  return dedupeResultBlocks([
    ...declared,
    ...files.map(artifactBlock),
    ...contentBlocks.flatMap((block, index) => inlineImageBlock(block, index)),
  ]);
}

function artifactBlock(artifact: Partial<TurnArtifact>): ResultBlock {
  const { path: filePath, relativePath, fileName } = artifact;
  return {
    id: String(artifact.id || artifact.artifactId || `artifact:${filePath}`),
    type: "artifact",
    artifactType: artifactTypeForArtifact(artifact),
    artifactId: artifact.artifactId || artifact.id || "",
    path: filePath,
    relativePath: relativePath || fileName || filePath,
    fileName: fileName || "",
    ext: artifactExtension(artifact),
    mimeType: artifact.mimeType || "",
    bytes: artifact.bytes || 0,
    updatedAt: artifact.updatedAt || 0,
    source: artifact.source || "",
  };
}

/**
 * The index counts all content blocks and not only the images: a text followed by an image gives
 * content:image:1. With no path in the block, this id is what keeps two images apart in the
 * deduplication.
 */
function inlineImageBlock(block: Partial<ContentBlock>, index: number): ResultBlock[] {
  if (block.blockType !== "image" || !block.data) return [];
  return [
    {
      id: `content:image:${index}`,
      type: "artifact",
      artifactType: "image",
      data: block.data,
      mimeType: block.mediaType || "image/png",
      alt: block.alt || "Assistant image",
      source: "content_block",
    },
  ];
}

/**
 * One sign of a medium is enough: the artifact's kind, its MIME type or what its extension stands
 * for. Image is tried before video and audio, so it wins when the signs disagree. Without a
 * medium, the artifact's own MIME type is looked up before that of the extension: application/pdf
 * gives pdf, and a type that neither lookup knows ends as file.
 */
export function artifactTypeForArtifact(artifact: Partial<TurnArtifact>): string {
  const ofExtension = fileKindOf(artifactExtension(artifact));
  const mimeType = String(artifact.mimeType || ofExtension?.mimeType || "");
  const media: readonly ArtifactKind[] = ["image", "video", "audio"];
  const kind = media.find(
    (type) => artifact.kind === type || mimeType.startsWith(`${type}/`) || ofExtension?.kind === type,
  );
  return kind ?? DOCUMENT_TYPES.get(mimeType) ?? DOCUMENT_TYPES.get(ofExtension?.mimeType ?? "") ?? "file";
}

/**
 * An explicit ext wins, with or without its dot: PDF and .PDF both become .pdf. Otherwise the
 * first name that has an extension decides.
 */
function artifactExtension({ ext, path: filePath, relativePath, fileName }: Partial<TurnArtifact>): string {
  if (ext) return `.${String(ext).replace(/^\./, "").toLowerCase()}`;
  return (
    [filePath, relativePath, fileName].map((name) => extensionOf(String(name ?? ""))).find(Boolean) ?? ""
  );
}

/** The first block of each file, and of each type and id. */
export function dedupeResultBlocks(blocks: readonly ResultBlock[]): ResultBlock[] {
  const seen = new Set<string>();
  return blocks.filter((block) => {
    const key = block.type && keyOf(block);
    if (!key || seen.has(key)) return false;
    seen.add(key);
    return true;
  });
}

/**
 * The path alone is the key where there is one, so two blocks of different types for one file
 * count as the same. Paths are compared as plain strings, without resolving them.
 */
function keyOf(block: ResultBlock): string {
  if (block.path) return `path:${block.path}`;
  return `${block.type}:${block.id}`;
}
