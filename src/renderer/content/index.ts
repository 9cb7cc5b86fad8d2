import "./styles/markdown.css";
import "./styles/code.css";
import "./styles/diagrams.css";
import "./styles/file-mentions.css";
import "./styles/media.css";
import "./texts/index.ts";

export * from "./attachments/index.ts";
export { copyText } from "./copy-text.ts";
export * from "./data/index.ts";
export { disposeRendererTree, setDisposal } from "./disposal.ts";
export { enhanceFileMentions, type FileMention, fileMentionInfo, type NamedFile } from "./file-mentions.ts";
export { openLocalFile, revealLocalFileInFolder } from "./local-files.ts";
export { type FoundMedia, findLocalMedia } from "./local-media.ts";
export {
  localFilePathFromUrl,
  localMediaUrlFromPath,
} from "./markdown/addresses.ts";
export { renderMarkdownFinal } from "./markdown/complete.ts";
export {
  type ContentOptions,
  type MarkdownContentBlock,
  markdownToContentBlocks,
  renderContentBlocks,
  renderMarkdownContent,
} from "./markdown/content-blocks.ts";
export { fencedCode } from "./markdown/fences.ts";
export type { MarkdownOptions } from "./markdown/render.ts";
export { renderStreamingMarkdown } from "./markdown/streaming.ts";
export { warmUpMarkdown } from "./markdown/warm-up.ts";
export { createMediaElement, type MediaSource } from "./media-element.ts";
export { createRevealButton, revealFrom } from "./reveal-button.ts";
export * from "./viewers/index.ts";
