import { type Token, walkTokens } from "marked";
import { oneLine } from "../../shared/values/index.ts";
import { autolinkLocalFilePaths } from "./markdown/local-paths.ts";
import { Render } from "./markdown/render.ts";

const NOT_SAID = "button, summary, svg, style, script, input, .katex-html";
const ENDS_WORD = "p, li, td, th, h1, h2, h3, h4, h5, h6, pre, br";

/** Nobody has opened the answer yet, so nothing of it may be loaded. */
function withoutPicture(token: Token): void {
  if (["image", "html"].includes(token.type)) Object.assign(token, { type: "text", text: "", tokens: [] });
}

/** The beginning of an answer in one line without marks, for places that show plain text. */
export function plainWordsOf(markdown: string, limit: number): string {
  const host = document.createElement("div");
  // Marks and addresses take room that is not seen.
  const render = new Render(host, markdown.slice(0, 4 * limit), { isComplete: true });
  walkTokens(render.blocks, withoutPicture);
  host.append(...render.draw(render.blocks, 0).nodes);
  autolinkLocalFilePaths(host, "", false);
  for (const link of host.querySelectorAll("a.markdown-local-file-link"))
    if (/^(?:\/|[a-z]:[\\/])/i.test(link.textContent))
      link.textContent = link.textContent.split(/[\\/]/).findLast(Boolean) ?? "";
  for (const element of host.querySelectorAll(NOT_SAID)) element.remove();
  for (const element of host.querySelectorAll(ENDS_WORD)) element.after(" ");
  const all = oneLine(host.textContent);
  // Without its columns a table is a row of figures that say nothing. "Costs so far:" must not lead to what stands below it.
  for (const table of host.querySelectorAll("table")) table.replaceWith("… ");
  const told = oneLine(host.textContent);
  return (/[^…\s]/.test(told) ? told : all).slice(0, limit);
}
