/*
 * Turns line diffs and the changes of a workbook or letter into page elements. Line diffs go two
 * ways: whole, with passages far from a change folded, or cut down by `changedLines` and then
 * drawn line by line. Both ways share one rule of nearness. Nothing is kept between calls, and
 * text enters as `textContent`, so markup in a file stays plain text.
 */
import type { FileDiff } from "../../../shared/channels/index.ts";
import type { DocumentChange } from "../../../shared/records/index.ts";
import { el, isRtl, t } from "../../base/index.ts";

const PREFIXES = { add: "+", del: "-", ctx: " " };

export const diffLineElements = (lines: FileDiff["diff"]): HTMLElement[] =>
  lines.map(({ type, content }) =>
    el("div", `diff-hunk-${type}`, { textContent: `${PREFIXES[type] ?? " "}${content}` }),
  );

/** Fewer stand there as they are. */
const FEWEST_FOLDED = 4;

/** All lines. Those far from any change come at a click. */
export function foldedLineElements(lines: FileDiff["diff"]): HTMLElement[] {
  // Holds the line objects themselves, so two lines with equal text stay apart. This works because
  // `changedLines` filters without copying.
  const near = new Set(changedLines(lines));
  const passages: FileDiff["diff"][] = [];
  for (const [index, line] of lines.entries()) {
    const [passage, before] = [passages.at(-1), lines[index - 1]];
    // A new passage starts where nearness flips. With the only change at index 10 of 20 lines, the
    // passages are 0–7, 8–12 and 13–19, and the first and last are folded.
    if (passage && before && near.has(before) === near.has(line)) passage.push(line);
    else passages.push([line]);
  }
  return passages.flatMap((passage) => {
    // Without any change no line is near, and all would be folded. Then everything is shown.
    const isFar = near.size > 0 && passage.every((line) => !near.has(line));
    return isFar && passage.length >= FEWEST_FOLDED ? foldOf(passage) : diffLineElements(passage);
  });
}

function foldOf(lines: FileDiff["diff"]): HTMLElement {
  const textContent = t("diff.unchangedLines", { count: lines.length });
  const fold = el("button", "diff-note diff-unchanged", { type: "button", dir: "auto", textContent });
  fold.addEventListener("click", () => {
    // Focus moves first, since the button that holds it is about to leave the page.
    fold.parentElement?.focus({ preventScroll: true });
    fold.replaceWith(...diffLineElements(lines));
  });
  return fold;
}

/** The changed lines, each with its neighbours. */
export function changedLines(diff: FileDiff["diff"]): FileDiff["diff"] {
  const isNear = (index: number) =>
    diff.slice(Math.max(0, index - 2), index + 3).some(({ type }) => type !== "ctx");
  return diff.filter((_, index) => isNear(index));
}

const SHOWN_CHANGES = 300;
const TAGS = { add: "ins", del: "del", ctx: "span" } as const;

/** What has changed in a workbook or a letter, on the side of the page whatever stands around it. */
export function documentChangeElements(changes: readonly DocumentChange[]): HTMLElement[] {
  const shown = changes.slice(0, SHOWN_CHANGES).map((change) => {
    const line = el("div", "diff-said", { dir: isRtl() ? "rtl" : "ltr" });
    line.append(...placeOf(change), ...(change.cells ?? []).map(cellElement));
    if (change.words) line.append(wordsElement(change.words));
    return line;
  });
  // Of 320 changes, 300 are drawn and the note says 20.
  const count = changes.length - shown.length;
  return count > 0
    ? [...shown, el("div", "diff-note", { dir: "auto", textContent: t("diff.viewMore", { count }) })]
    : shown;
}

function placeOf({ sheet, row, name, commentBy: author }: DocumentChange): HTMLElement[] {
  const places = [
    row && (sheet ? t("diff.sheetRow", { sheet, row }) : t("diff.row", { row })),
    author !== undefined && (author ? t("diff.commentBy", { author }) : t("diff.comment")),
  ];
  return [
    ...(name ? [el("bdi", "diff-said-name", { textContent: name })] : []),
    ...places.flatMap((textContent) => (textContent ? el("span", "diff-said-place", { textContent }) : [])),
  ];
}

function cellElement({ heading, before, after }: NonNullable<DocumentChange["cells"]>[number]): HTMLElement {
  const cell = el("span", "diff-said-cell");
  const value = (tag: "del" | "ins", text: string) =>
    text
      ? el(tag, "", { dir: "auto", textContent: text })
      : el("span", "diff-said-place", { textContent: t("diff.emptyCell") });
  if (heading) {
    const column = el("span", "diff-said-place");
    column.append(el("bdi", "", { textContent: heading }), t("diff.colon"));
    cell.append(column);
  }
  // The arrow follows the page's direction, so it points from the old value to the new one.
  cell.append(value("del", before), isRtl() ? " ← " : " → ", value("ins", after));
  return cell;
}

function wordsElement(words: FileDiff["diff"]): HTMLElement {
  const paragraph = el("p", "", { dir: "auto" });
  paragraph.append(...words.map(({ type, content }) => el(TAGS[type], "", { textContent: content })));
  return paragraph;
}
