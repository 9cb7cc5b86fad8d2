import "./styles/markdown.css";
import "./styles/code.css";
import "./styles/diagrams.css";
import "./texts/index.ts";

export { copyText } from "./copy-text.ts";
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
export { type ImageOpener, setImageOpener } from "./markdown/host-events.ts";
export { mapPlainSegments } from "./markdown/plain-segments.ts";
export type { MarkdownOptions } from "./markdown/render.ts";
export { renderStreamingMarkdown } from "./markdown/streaming.ts";
