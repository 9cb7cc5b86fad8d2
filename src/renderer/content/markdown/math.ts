import type { Formula } from "../../../shared/formulas/index.ts";
import { escapeHtml } from "./escape.ts";

export interface MathRenderer {
  renderToString(formula: string, options: Record<string, unknown>): string;
}

const OPTIONS = { throwOnError: false, trust: false, strict: "ignore", maxSize: 50 };

function drawFormula({ text, isDisplayed }: Formula, renderer: MathRenderer): string {
  try {
    const markup = renderer.renderToString(text.trim(), { ...OPTIONS, displayMode: isDisplayed });
    // The source, which the markup carries for other programs, would leave the sanitizer as loose text.
    return markup.replace(/<annotation[\s\S]*?<\/annotation>/g, "");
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
