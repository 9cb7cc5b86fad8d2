import type { ContentBlock } from "../../../shared/records/index.ts";
import { mediaDataUrl } from "./block-display.ts";
import type { InlineImage } from "./types.ts";

interface ImageBlock extends ContentBlock {
  data: string;
  mimeType?: string;
}

const isImage = (block: ContentBlock): block is ImageBlock =>
  block.blockType === "image" && typeof block.data === "string" && block.data !== "";

export const inlineImageKeyForContentBlocks = (blocks: readonly ContentBlock[]): string =>
  blocks
    .filter(isImage)
    .map(({ mediaType, data }) => `${mediaType || "image/png"}:${data.length}`)
    .join("|");

/** The pictures that the model itself drew, which belong to the answer's text. */
export const inlineImagesForNarrative = (blocks: readonly ContentBlock[]): InlineImage[] =>
  blocks.filter(isImage).map(({ data, mediaType, mimeType, alt }) => ({
    src: mediaDataUrl(data, mediaType || mimeType || ""),
    alt: alt || "",
  }));
