import type { Formula } from "../../../shared/formulas/index.ts";
import { sumNotation } from "../../../shared/written-sums/index.ts";
import { escapeHtml } from "./escape.ts";

export interface MathRenderer {
  renderToString(formula: string, options: Record<string, unknown>): string;
}

const OPTIONS = { throwOnError: false, trust: false, strict: "ignore", maxSize: 50 };

/** KaTeX puts what has a mark above it into a letter or sign. The browser takes only words there, and loses the rest. */
function withRows(markup: string): string {
  const areRows: boolean[] = [];
  return markup.replace(/<(\/?)m(?:[ino]|text)\b[^>]*>(?=(<[^/])?)/g, (tag, isEnd, inner) => {
    const isRow = isEnd ? areRows.pop() : Boolean(inner);
    if (!isEnd) areRows.push(isRow === true);
    if (!isRow) return tag;
    return isEnd ? "</mrow>" : "<mrow>";
  });
}

function drawFormula({ text, isDisplayed }: Formula, renderer: MathRenderer): string {
  try {
    const { tex, isTight } = sumNotation(text.trim());
    const markup = renderer.renderToString(tex, { ...OPTIONS, displayMode: isDisplayed });
    // The source, which the markup carries for other programs, would leave the sanitizer as loose text.
    const shown = withRows(markup.replace(/<annotation[\s\S]*?<\/annotation>/g, ""));
    return isTight
      ? shown.replace(/(?<=class="arraycolsep" style="width:|<mtable[^>]* columnspacing=")[^;"]*/g, "0")
      : shown;
  } catch {
    return escapeHtml(text);
  }
}

/** Without a renderer a formula stands as it was typed. The styles give a displayed one a line of its own. */
export function renderMath(formula: Formula, renderer: MathRenderer | null): string {
  if (!renderer) return escapeHtml(formula.raw);
  const kind = formula.isDisplayed ? "block" : "inline";
  return `<span class="markdown-math-${kind}">${drawFormula(formula, renderer)}</span>`;
}
