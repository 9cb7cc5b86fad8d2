import check from "lucide-static/icons/check.svg?raw";
import chevron from "lucide-static/icons/chevron-down.svg?raw";
import undo from "lucide-static/icons/undo-2.svg?raw";
import type { FileDiff } from "../../../shared/channels/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { el, icon, t } from "../../base/index.ts";
import { requestOf } from "./change-list.ts";
import { changeList, mayBeYours, staysOutside } from "./changes.ts";
import { type DiffCard, labelOf } from "./diff-card.ts";
import { nameTask, putTogether } from "./outcomes.ts";
import { acceptFileChange, rejectFileChanges, type Versions } from "./review.ts";

/**
 * Lays out the cards by the tasks that changed the files last, the latest first, so that one of them can be taken back
 * without the others. One that was tried again is one task. What may be the user's own stands apart. Many files that a task has
 * moved into one folder, or deleted there, are one line.
 */
export function createDiffGroups(versions: Versions): (cards: readonly DiffCard[]) => HTMLElement[] {
  const unfolded = new Set<string>();

  const foldOf = (folder: string, cards: readonly DiffCard[], count: string) => {
    const key = `${cards[0]?.entry.turnId} ${folder}`;
    const files = el("div", "diff-fold-files");
    const name = el("button", "diff-file-name", { type: "button" });
    const [, around = "", own = folder] = /^(.*[/\\])([^/\\]+[/\\])$/s.exec(folder) ?? [];
    name.append(icon(chevron), labelOf(around, own));
    name.title = folder;
    const show = (isOpen: boolean) => {
      name.setAttribute("aria-expanded", String(isOpen));
      files.hidden = !isOpen;
      // Hundreds of cards that nobody looks at would slow each look at the list.
      files.replaceChildren(...(isOpen ? cards.map(({ element }) => element) : []));
      if (isOpen) unfolded.add(key);
      else unfolded.delete(key);
    };
    name.addEventListener("click", () => show(files.hidden === true));
    show(unfolded.has(key));
    const header = el("div", "diff-file-header");
    header.append(name, el("span", "diff-file-status", { textContent: count }), actionsFor(cards, versions));
    const fold = el("div", "diff-file");
    fold.append(header, files);
    return fold;
  };

  const linesOf = (cards: readonly DiffCard[]): HTMLElement[] =>
    putTogether(cards, ({ entry }) => entry).flatMap(({ folder, there, count }) =>
      folder ? foldOf(folder, there, count) : there.map(({ element }) => element),
    );

  const groupOf = (title: string, cards: readonly DiffCard[], others: readonly DiffCard[]): HTMLElement[] => {
    if (cards.length === 0) return [];
    const header = el("div", "diff-task-header");
    const name = el("span", "diff-task-name");
    // On the side of the page, whatever language the user wrote in.
    name.append(el("bdi", "", { textContent: title }));
    header.append(name, ...(cards.length > 1 ? [actionsFor(cards, versions, others)] : []));
    const group = el("section", "diff-task", { "aria-label": title });
    group.append(header, ...linesOf(cards));
    return [group];
  };

  return (cards) => {
    // A file keeps its place among the cards, however often it is changed.
    const changes = changeList.open(cards[0]?.entry.sessionId ?? "");
    const requests = distinct(changes.map(requestOf).reverse());
    const yours = new Set(cards.filter(({ entry }) => mayBeYours(entry)));
    if (requests.length < 2 && yours.size === 0) return linesOf(cards);
    return requests.flatMap((request) => {
      const ofTask = cards.filter(({ entry }) => requestOf(entry) === request);
      const own = ofTask.filter((card) => !yours.has(card));
      const perhapsYours = ofTask.filter((card) => yours.has(card));
      return [
        ...groupOf(nameTask(request), own, perhapsYours),
        ...groupOf(t("diff.perhapsYours"), perhapsYours, own),
      ];
    });
  };
}

/** For several files of one task. `others` has the rest of them. */
function actionsFor(
  cards: readonly DiffCard[],
  versions: Versions,
  others: readonly DiffCard[] = [],
): HTMLElement {
  const entries: FileDiff[] = cards.map(({ entry }) => entry);
  const actions = el("span", "diff-file-actions");
  const accept = el("button", "btn", { type: "button", title: t("diff.acceptAllHint") });
  accept.append(icon(check), t("diff.acceptThese"));
  accept.addEventListener("click", async () => {
    for (const { sessionId, filePath } of entries) await acceptFileChange(sessionId, filePath);
  });
  const reject = el("button", "btn", { type: "button", title: t("diff.rejectAllHint") });
  reject.append(icon(undo, { hasDirection: true }), t("diff.rejectThese"));
  reject.hidden = entries.every(staysOutside);
  reject.addEventListener("click", async () => {
    accept.disabled = true;
    reject.disabled = true;
    const [turnId, name] = [entries[0]?.turnId ?? null, t("diff.rejectThese")];
    const staying = others.map(({ entry }) => entry);
    await rejectFileChanges(entries, { turnId, name, staying, versions });
    accept.disabled = false;
    reject.disabled = false;
  });
  actions.append(reject, accept);
  return actions;
}
