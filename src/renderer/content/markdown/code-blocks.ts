import { t } from "../../base/index.ts";
import { escapeAttribute, escapeHtml, hashContent } from "./escape.ts";
import { isMermaidCode, normalizeCodeLanguage } from "./mermaid-detect.ts";

const CODE_COLLAPSE_MIN_LINES = 16;
const SNIPPET_LENGTH = 80;

/** The markup of a code block, of a diff, or of a diagram's source that is still to be drawn. */
export function renderCode(text: string, info: string | undefined, isGrowing: boolean): string {
  const language = normalizeCodeLanguage(info);
  if (isMermaidCode(text, language))
    return `<pre class="markdown-mermaid-source"><code class="language-mermaid">${escapeHtml(text)}</code></pre>\n`;
  const isDiff = language === "diff" || language === "patch";
  const block = isDiff ? renderDiffBlock(text) : renderPlainCode(text, language);
  return `${wrapCollapsibleCodeBlock(block, text, { language, isGrowing })}\n`;
}

function renderPlainCode(text: string, language: string): string {
  if (isForReading(text, language)) {
    const columns = isMostly(text, COLUMNS_LINE, 0.5) ? " markdown-columns" : "";
    // The text of a file is copied as it is.
    const source = /^(?:markdown|md)$/i.test(language) ? " markdown-source" : "";
    return `<pre class="markdown-words${columns}${source}"><code>${escapeHtml(text)}</code></pre>`;
  }
  const described = language ? ` class="${escapeAttribute(`language-${language}`)}"` : "";
  return `<pre><code${described}>${escapeHtml(text)}</code></pre>`;
}

function diffLineKind(line: string): string {
  if (/^\+(?!\+\+)/.test(line)) return "add";
  if (/^-(?!--)/.test(line)) return "del";
  if (line.startsWith("@@")) return "hunk";
  return /^(?:diff |index |---|\+\+\+)/.test(line) ? "meta" : "context";
}

function renderDiffBlock(text: string): string {
  const lines = text
    .split("\n")
    .map(
      (line) =>
        `<span class="markdown-diff-line markdown-diff-${diffLineKind(line)}">${escapeHtml(line)}</span>`,
    );
  return `<pre class="markdown-diff"><code>${lines.join("")}</code></pre>`;
}

/** A letter or a mail is fenced so that it can be copied, and meant to be read. */
const PLAIN_TEXT = ["", "text", "txt", "plain", "plaintext", "markdown", "md"];

const DRAWING = /[\u2500-\u259f]/;
const CODE_LINE = /[{}\\]|<\/|;$|\w\((?!e?s\)|[aeo]s?\))|\$[a-z_(]|\w=\S|[=!]=|=>|^\s*"[^"]*":/i;
const COLUMNS_LINE = /\t|\S {3}/;

/** A letter may hold a line or two that look like code or like columns. */
function isMostly(text: string, kind: RegExp, leastShare: number): boolean {
  const lines = text
    .replace(/https?:\S+/g, "")
    .split("\n")
    .filter((line) => line.trim());
  return lines.filter((line) => kind.test(line)).length > lines.length * leastShare;
}

const isForReading = (text: string, language: string): boolean =>
  PLAIN_TEXT.includes(language.toLowerCase()) && !DRAWING.test(text) && !isMostly(text, CODE_LINE, 0.2);

/** Long code is put away behind its first line, but not while it comes: whoever reads it then keeps it open. */
function wrapCollapsibleCodeBlock(
  markup: string,
  text: string,
  { language, isGrowing }: { readonly language: string; readonly isGrowing: boolean },
): string {
  const lines = text.replace(/\n$/, "").split("\n");
  if (lines.length < CODE_COLLAPSE_MIN_LINES || PLAIN_TEXT.includes(language.toLowerCase())) return markup;
  const snippet = (lines.find((line) => line.trim()) ?? "").trim().slice(0, SNIPPET_LENGTH);
  const part = (name: string, content: string) =>
    `<span class="markdown-code-collapse-${name}">${escapeHtml(content)}</span>`;
  const expand = escapeAttribute(t("markdown.codeExpand"));
  const collapse = escapeAttribute(t("markdown.codeCollapseAction"));
  return [
    `<details class="markdown-code-collapse" data-code-key="${hashContent(`collapse:${language}:${text}`)}"${isGrowing ? " open" : ""}>`,
    '<summary class="markdown-code-collapse-summary">',
    part("lang", language || "code"),
    part("lines", t("markdown.codeCollapseLines", { count: String(lines.length) })),
    part("snippet", snippet),
    `<span class="markdown-code-collapse-toggle" data-expand="${expand}" data-collapse="${collapse}"></span>`,
    `</summary>${markup}</details>`,
  ].join("");
}
