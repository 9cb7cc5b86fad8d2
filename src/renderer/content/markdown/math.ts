import { mapPlainSegments } from "../../base/index.ts";
import { escapeHtml } from "./escape.ts";

export interface MathRenderer {
  renderToString(formula: string, options: Record<string, unknown>): string;
}

const DISPLAY = /\$\$([\s\S]+?)\$\$|\\\[([\s\S]+?)\\\]/g;
const INLINE = /\\\(([\s\S]+?)\\\)/g;
/** Money is written with dollars too: a formula stands apart from the words around it. */
const DOLLARS = /(^|[\s([:：，。；,])\$([^$\n]{1,500})\$(?=[\s)\].,;!?，。；！？]|$)/g;

const OPTIONS = { throwOnError: false, trust: false, strict: "ignore", maxSize: 50 };

function renderMath(formula: string, renderer: MathRenderer, displayMode: boolean): string {
  try {
    return shieldFromMarkdown(renderer.renderToString(formula.trim(), { ...OPTIONS, displayMode }));
  } catch {
    return shieldFromMarkdown(escapeHtml(formula));
  }
}

/**
 * The markup goes through the markdown parser, which must not read emphasis, links or table cells in it. The
 * formula's source, which it carries for other programs, would not survive the sanitizer as more than loose text.
 */
function shieldFromMarkdown(markup: string): string {
  return markup
    .replace(/<annotation[\s\S]*?<\/annotation>/g, "")
    .replace(/[\\`*_~|[\]\n]/g, (character) => `&#${character.charCodeAt(0)};`);
}

/**
 * Puts drawn formulas in place of their source, outside of code. They stay within their line, so that lists and
 * tables around them hold together; the styles give a displayed formula a line of its own.
 */
export function renderMathBlocks(text: string, renderer: MathRenderer | null): string {
  if (!renderer || !/[$\\]/.test(text)) return text;
  const draw = (formula: string, isDisplayed: boolean) =>
    `<span class="markdown-math-${isDisplayed ? "block" : "inline"}">${renderMath(formula, renderer, isDisplayed)}</span>`;
  return mapPlainSegments(text, (plain) =>
    plain
      .replace(DISPLAY, (_match, dollars?: string, brackets?: string) =>
        draw(dollars ?? brackets ?? "", true),
      )
      .replace(INLINE, (_match, formula: string) => draw(formula, false))
      .replace(DOLLARS, (match, before: string, formula: string) =>
        formula.trim() ? before + draw(formula, false) : match,
      ),
  );
}

/** Whether there is anything for a math renderer to draw. */
export function hasFormulas(text: string): boolean {
  let found = false;
  const probe: MathRenderer = {
    renderToString() {
      found = true;
      return "";
    },
  };
  renderMathBlocks(text, probe);
  return found;
}
