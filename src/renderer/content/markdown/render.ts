import { Marked, Renderer, type RendererObject } from "marked";
import {
  linkAddress,
  localFilePathFromUrl,
  localMediaUrlFromPath,
  markSpacedPaths,
  resolveRelativeLocalPath,
  sanitizeUrl,
} from "./addresses.ts";
import { renderCode } from "./code-blocks.ts";
import { escapeAttribute, escapeHtml } from "./escape.ts";
import { type MathRenderer, renderMathBlocks } from "./math.ts";
import { sanitizeMarkdownHtml } from "./sanitize.ts";
import { repairMarkdownTables } from "./tables.ts";

export interface MarkdownOptions {
  /** The markdown document being shown: relative images are looked for beside it. */
  basePath?: string;
}

export interface MarkdownTools {
  basePath: string;
  /** The text does not grow any more. */
  isComplete: boolean;
  math: MathRenderer | null;
}

/** An address as the author meant it: markdown lets character references stand in it. */
function readAddress(written: string): string {
  if (!written.includes("&")) return written;
  const reader = document.createElement("textarea");
  reader.innerHTML = written.replaceAll("<", "&lt;");
  return reader.value;
}

const attributes = (values: Record<string, string | null | undefined>): string =>
  Object.entries(values)
    .map(([name, value]) => (value ? ` ${name}="${escapeAttribute(value)}"` : ""))
    .join("");

function createMarkdownRenderer({ basePath, isComplete }: MarkdownTools): RendererObject {
  return {
    code: ({ text, lang }) => renderCode(text, lang, isComplete),
    table(token) {
      return `<div class="markdown-table">${Renderer.prototype.table.call(this, token)}</div>\n`;
    },
    link({ href, title, tokens }) {
      const content = this.parser.parseInline(tokens);
      const address = sanitizeUrl(readAddress(href), "link");
      if (!address) return content;
      const path = localFilePathFromUrl(address);
      const described = attributes({
        href: linkAddress(address),
        class: path && "markdown-local-file-link",
        "data-local-file-path": path,
        title,
      });
      return `<a${described}>${content}</a>`;
    },
    image({ href, title, text }) {
      const written = readAddress(href);
      const resolved = resolveRelativeLocalPath(written, basePath);
      const source = resolved ?? sanitizeUrl(written, "image");
      if (!source) return escapeHtml(text);
      const path = resolved ?? localFilePathFromUrl(source);
      const described = attributes({
        class: path ? "markdown-image markdown-local-file-image" : "markdown-image",
        src: path ? localMediaUrlFromPath(path) : source,
        "data-local-file-path": path,
        title,
      });
      return `<img${described} alt="${escapeAttribute(text)}">`;
    },
  };
}

/** Markdown as elements that are safe to put into the page. */
export function parseMarkdown(text: string, tools: MarkdownTools): DocumentFragment {
  const parser = new Marked({ gfm: true, breaks: false, renderer: createMarkdownRenderer(tools) });
  const prepared = renderMathBlocks(repairMarkdownTables(markSpacedPaths(text)), tools.math);
  return sanitizeMarkdownHtml(parser.parse(prepared, { async: false }));
}
