import type { Tokens } from "marked";
import { el, folderAround } from "../../base/index.ts";
import { renderMarkdownFinal } from "./complete.ts";
import { fencedCode } from "./fences.ts";
import { isMermaidCode, normalizeCodeLanguage } from "./mermaid-detect.ts";
import type { MarkdownOptions } from "./render.ts";
import { renderStreamingMarkdown } from "./streaming.ts";
import { AnswerLexer, labelsIn } from "./syntax/lexer.ts";
import { withLineFeeds } from "./syntax/sections.ts";

export interface MarkdownBlock {
  type: "markdown";
  text: string;
}

export interface MermaidBlock {
  type: "artifact";
  artifactType: "chart";
  chartType: "mermaid";
  source: string;
  /** The language that the source was written under, or how else it was known. */
  sourceFormat: string;
}

export type MarkdownContentBlock = MarkdownBlock | MermaidBlock;

export interface ContentOptions extends Pick<MarkdownOptions, "basePath"> {
  /** The text still grows. */
  live?: boolean;
}

/** Parts a text into markdown and the diagrams between it. */
export function markdownToContentBlocks(markdown: string): MarkdownContentBlock[] {
  const blocks: MarkdownContentBlock[] = [];
  const tokens = new AnswerLexer(markdown).readBlocks(withLineFeeds(markdown));
  // A link may be explained anywhere in the text, so each part gets those that it needs: in front, since a part
  // may end in code that is never closed.
  const definitions = tokens.filter((token): token is Tokens.Def => token.type === "def");
  let text = "";
  const endText = () => {
    if (text.trim()) blocks.push({ type: "markdown", text });
    text = "";
  };
  for (const token of tokens) {
    if (token.type === "def") continue;
    const language = token.type === "code" ? normalizeCodeLanguage(token.lang) : "";
    if (token.type !== "code" || !isMermaidCode(token.text, language)) {
      text += token.raw;
      continue;
    }
    const source = String(token.text).trim();
    if (!source) continue;
    endText();
    const sourceFormat = language || (token.codeBlockStyle === "indented" ? "indented-mermaid" : "mermaid");
    blocks.push({ type: "artifact", artifactType: "chart", chartType: "mermaid", source, sourceFormat });
  }
  endText();
  if (blocks.every((block) => block.type === "markdown"))
    return markdown.trim() ? [{ type: "markdown", text: markdown }] : [];
  if (!definitions.length) return blocks;
  return blocks.map((block) => {
    if (block.type !== "markdown") return block;
    const labels = labelsIn(block.text);
    const needed = definitions.filter(({ tag }) => labels.has(tag)).map(({ raw }) => `${raw.trim()}\n\n`);
    return { ...block, text: needed.join("") + block.text };
  });
}

const blockMarkdown = (block: MarkdownContentBlock): string =>
  block.type === "markdown" ? block.text : fencedCode(block.source, "mermaid");

/** Shows each block in a place of its own; a single text stands in the host itself. */
export function renderContentBlocks(
  host: HTMLElement | null,
  blocks: readonly MarkdownContentBlock[],
  options: MarkdownOptions = {},
): void {
  if (!host) return;
  const [first] = blocks;
  if (!first) {
    host.replaceChildren();
    return;
  }
  if (blocks.length === 1 && first.type === "markdown") {
    void renderMarkdownFinal(host, first.text, options);
    return;
  }
  const places = blocks.map((block, index) => {
    const isChart = block.type === "artifact";
    const name = `content-block content-block-${block.type}${isChart ? " content-block-chart" : ""} markdown-body`;
    const present = host.children[index];
    return present instanceof HTMLElement && present.className === name ? present : el("div", name);
  });
  delete host.dataset.streamMode;
  host.replaceChildren(...places);
  blocks.forEach((block, index) => {
    void renderMarkdownFinal(places[index] ?? null, blockMarkdown(block), options);
  });
}

/** Shows a document, or else what the agent wrote in a conversation: as it grows with `live`, and whole once it is complete. */
export function renderMarkdownContent(
  host: HTMLElement | null,
  text: string,
  { live = false, basePath }: ContentOptions = {},
): void {
  const options = basePath === undefined ? { folder: folderAround() } : { basePath };
  if (live) renderStreamingMarkdown(host, text, options);
  else renderContentBlocks(host, markdownToContentBlocks(text), options);
}
