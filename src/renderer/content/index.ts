import "./styles/markdown.css";
import "./styles/code.css";
import "./styles/diagrams.css";
import "./styles/file-mentions.css";
import "./styles/media.css";
import "./texts/index.ts";

export * from "./attachments/index.ts";
export { copyFormatted, initCopying } from "./copy-formatted.ts";
export { copyText } from "./copy-text.ts";
export * from "./data/index.ts";
export { disposeRendererTree } from "./disposal.ts";
export { enhanceFileMentions, isOpenable, showFile } from "./file-mentions.ts";
export { isKeptPrivate, openLocalFile, revealLocalFileInFolder } from "./local-files.ts";

export { localFilePathFromUrl } from "./markdown/addresses.ts";
export { isBeingDrawn, renderMarkdownFinal } from "./markdown/complete.ts";
export {
  /** @bench */
  markdownToContentBlocks,
  renderContentBlocks,
  renderMarkdownContent,
} from "./markdown/content-blocks.ts";
export { fencedCode } from "./markdown/fences.ts";
export { directionAroundHost } from "./markdown/host.ts";
export { renderStreamingMarkdown } from "./markdown/streaming.ts";
export { drawingCost } from "./markdown/syntax/sections.ts";
export { warmUpMarkdown } from "./markdown/warm-up.ts";
export { createMediaElement } from "./media-element.ts";
export { withFormulas } from "./pasted-formulas.ts";
export { plainWordsOf } from "./plain-words.ts";
export { createRevealButton, revealFrom } from "./reveal-button.ts";
export * from "./viewers/index.ts";
