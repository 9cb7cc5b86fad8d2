import { cssEscape, el, t } from "../../base/index.ts";
import { isKeptPrivate } from "../../content/index.ts";
import { runtimeStore } from "../runtime.ts";
import { type InlineDiff, inlineDiffOf } from "./change-list.ts";
import { changeList, storedDiffs } from "./changes.ts";
import { diffLineElements } from "./diff-lines.ts";

/** Shows under each tool row of the turn what its call did. Rows that were built anew have lost it. */
export function reapplySessionInlineDiffs(sessionId: string, turnId: string | null): void {
  const turn = turnId ?? runtimeStore.peekRuntimeSession(sessionId)?.turnId;
  const seen = changeList.inlineDiffs(sessionId, turn);
  const diffs = seen.length > 0 || !turn ? seen : storedDiffs(sessionId, turn).map(inlineDiffOf);
  for (const diff of diffs) showInlineDiff(sessionId, diff);
}

export function showInlineDiff(sessionId: string, diff: InlineDiff): void {
  const row = findToolRow(sessionId, diff);
  if (!row) return;
  diffIn(row, diff)?.remove();
  const shown = el("div", "assistant-tool-diff", { dir: "ltr", "data-file-path": diff.filePath });
  // The row names the file of a call that was told to write it. A command or a patch may have changed several.
  if (diff.lines.length === 0 || row.dataset.toolFilePath !== diff.filePath)
    shown.append(fileLine(diff.fileName));
  row.append(shown);
  void fillLines(shown, diff);
}

/** Whoever opens the row of a command wants to see what it did, and not a private file. The panel of changes has the lines. */
async function fillLines(shown: HTMLElement, { filePath, lines, moreLines }: InlineDiff): Promise<void> {
  if (await isKeptPrivate(filePath)) {
    if (!shown.hasChildNodes()) shown.remove();
    return;
  }
  shown.append(...diffLineElements(lines));
  if (moreLines === 0) return;
  const textContent = t("diff.viewMore", { count: moreLines });
  shown.append(el("div", "assistant-tool-diff-more", { dir: "auto", textContent }));
}

function fileLine(textContent: string): HTMLElement {
  const line = el("div", "assistant-tool-diff-file");
  line.append(el("bdi", "", { textContent }));
  return line;
}

export function removeInlineDiff(sessionId: string, diff: InlineDiff): void {
  const row = findToolRow(sessionId, diff);
  if (row) diffIn(row, diff)?.remove();
}

const diffIn = (row: HTMLElement, { filePath }: InlineDiff): Element | null =>
  row.querySelector(`:scope > .assistant-tool-diff[data-file-path="${cssEscape(filePath)}"]`);

/** The row of the call itself; a stored turn may have given it another id, and then the file decides. */
function findToolRow(sessionId: string, { turnId, toolId, filePath }: InlineDiff): HTMLElement | null {
  const panel = `.session-messages[data-session-id="${cssEscape(sessionId)}"]`;
  const article = document.querySelector(
    `${panel} .assistant-turn-article[data-turn-id="${cssEscape(turnId)}"]`,
  );
  const rowWith = (name: string, value: string) =>
    article?.querySelector<HTMLElement>(`.assistant-tool-row[${name}="${cssEscape(value)}"]`);
  return rowWith("data-tool-id", toolId) ?? rowWith("data-tool-file-path", filePath) ?? null;
}
