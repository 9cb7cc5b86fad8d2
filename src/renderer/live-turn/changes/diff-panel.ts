import chevron from "lucide-static/icons/chevron-down.svg?raw";
import type { FileDiff } from "../../../shared/channels/index.ts";
import { el, icon, onLocaleChange, pageElement, store, t } from "../../base/index.ts";
import { runtimeStore } from "../runtime.ts";
import { getActiveTurnDiffEntries, mayBeYours, onDiffEntriesChange, staysOutside } from "./changes.ts";
import { createDiffCard, type DiffCard } from "./diff-card.ts";
import { createDiffGroups } from "./diff-groups.ts";
import {
  acceptFileChange,
  loadOpenChanges,
  rejectFileChanges,
  reviewRefusals,
  type Versions,
} from "./review.ts";

const MANY_FILES = 50;

/** Builds the panel of changed files above the composer. It shows itself while the active conversation has any. */
export function initDiffPanel(versions: Versions): void {
  const panel = pageElement("diffPanel", HTMLElement);
  const list = el("div", "diff-list", { id: "diffList" });
  // Unfolded, it would leave a small window one line of the answer.
  list.hidden = true;
  const header = createHeader(list, () => cards.map(({ entry }) => entry), versions);
  const arrange = createDiffGroups(versions);
  let cards: DiffCard[] = [];
  let shownTurn: string | null = null;
  panel.classList.add("diff-panel");
  panel.setAttribute("aria-labelledby", "diffToggleBtn");
  panel.append(header.element, list);
  panel.addEventListener("click", stopRepeatedClick, { capture: true });

  const render = (isNewLanguage = false) => {
    const sessionId = store.get("activeSessionId");
    const entries = sessionId ? getActiveTurnDiffEntries(sessionId) : [];
    shownTurn = currentTurn();
    const focused = focusedControl(cards);
    const known = isNewLanguage ? [] : cards;
    cards = entries.map((entry) => {
      const same = known.find((card) => card.entry === entry);
      return (
        same ??
        createDiffCard(
          entry,
          cards.some((card) => isSameFile(card.entry, entry) && card.isOpen()),
          versions,
        )
      );
    });
    for (const card of cards) card.tellRefusal();
    list.replaceChildren(...arrange(cards));
    panel.hidden = cards.length === 0;
    header.update(cards.length);
    if (focused) restoreFocus(focused, cards, header.toggle);
  };

  const load = () => {
    const sessionId = store.get("activeSessionId");
    if (sessionId) void loadOpenChanges(sessionId);
  };
  const showConversation = () => {
    render();
    load();
  };
  // After a start, the changes are known before the messages by which their tasks are called.
  header.toggle.addEventListener("click", () => render());
  store.on("activeSessionId", showConversation);
  // Whoever comes back may have committed something, or have brought a file back to what it was.
  const lookAgain = () => {
    load();
    void reviewRefusals(store.get("activeSessionId") ?? "");
  };
  addEventListener("focus", lookAgain);
  addEventListener("workspace-version-changed", lookAgain);
  // The end of a turn may tell of a thousand files, one after another.
  let waiting: ReturnType<typeof setTimeout> | undefined;
  onDiffEntriesChange((sessionId) => {
    if (sessionId !== store.get("activeSessionId")) return;
    if (cards.length < MANY_FILES) return render();
    clearTimeout(waiting);
    waiting = setTimeout(render, 50);
  });
  // What is up for review depends on the running turn, and "all" must mean what is in sight.
  runtimeStore.subscribeRuntime(() => {
    if (currentTurn() === shownTurn) return;
    // It would cover the next answer. Whoever is at work in it keeps it.
    if (currentTurn() && !panel.contains(document.activeElement)) list.hidden = true;
    render();
  });
  onLocaleChange(() => render(true));
  showConversation();
}

/** A row goes with the first click of a double click. Then the button of another file, or of all, is under the pointer. */
function stopRepeatedClick(event: MouseEvent): void {
  const isOnButton = event.target instanceof Element && event.target.closest(".btn");
  if (event.detail > 1 && isOnButton) event.stopPropagation();
}

const currentTurn = (): string | null =>
  runtimeStore.peekRuntimeSession(store.get("activeSessionId") ?? "")?.turnId ?? null;

/** It may have changed no file, while those of an earlier turn still wait. */
const latestAnswered = (sessionId: string): string | undefined =>
  runtimeStore
    .peekRuntimeSession(sessionId)
    ?.committedMessages.findLast(({ role, turnId }) => role === "assistant" && turnId)?.turnId ?? undefined;

const isSameFile = (one: FileDiff, other: FileDiff): boolean =>
  one.sessionId === other.sessionId && one.filePath === other.filePath;

function createHeader(list: HTMLElement, shown: () => FileDiff[], versions: Versions) {
  const toggle = el("button", "diff-toggle", {
    type: "button",
    id: "diffToggleBtn",
    "aria-controls": "diffList",
  });
  const title = el("span", "diff-title");
  const count = el("span", "diff-count");
  toggle.append(icon(chevron), title, count);
  const acceptAll = el("button", "btn btn-edged", { type: "button", id: "diffAcceptAllBtn" });
  const rejectAll = el("button", "btn", { type: "button", id: "diffRejectAllBtn" });
  const element = el("header", "diff-header");
  element.append(toggle, rejectAll, acceptAll);

  const update = (files: number) => {
    title.textContent = t("diff.title");
    count.textContent = String(files);
    toggle.title = t(list.hidden ? "diff.expand" : "diff.collapse");
    toggle.setAttribute("aria-expanded", String(!list.hidden));
    acceptAll.textContent = t("diff.acceptAll");
    acceptAll.title = t("diff.acceptAllHint");
    rejectAll.textContent = t("diff.rejectAll");
    rejectAll.title = t("diff.rejectAllHint");
    rejectAll.hidden = shown().every((entry) => mayBeYours(entry) || staysOutside(entry));
  };
  toggle.addEventListener("click", () => {
    list.hidden = !list.hidden;
    update(shown().length);
  });
  acceptAll.addEventListener("click", async () => {
    for (const { sessionId, filePath } of shown()) await acceptFileChange(sessionId, filePath);
  });
  rejectAll.addEventListener("click", async () => {
    const entries = shown().filter((entry) => !mayBeYours(entry));
    const staying = shown().filter(mayBeYours);
    const [sessionId, turnId] = [store.get("activeSessionId") ?? "", currentTurn()];
    const latest = turnId ?? latestAnswered(sessionId);
    acceptAll.disabled = true;
    rejectAll.disabled = true;
    await rejectFileChanges(entries, { turnId, latest, staying, versions });
    acceptAll.disabled = false;
    rejectAll.disabled = false;
  });
  return { element, toggle, update };
}

interface FocusedControl {
  index: number;
  className: string;
}

/** Judging files one after another works without looking for the next button. */
function focusedControl(cards: readonly DiffCard[]): FocusedControl | null {
  const control = document.activeElement;
  const index = cards.findIndex(({ element }) => element.contains(control));
  return control && index >= 0 ? { index, className: control.className } : null;
}

function restoreFocus(
  { index, className }: FocusedControl,
  cards: readonly DiffCard[],
  toggle: HTMLElement,
): void {
  const card = cards[Math.min(index, cards.length - 1)]?.element;
  const control = card?.getElementsByClassName(className)[0];
  if (control instanceof HTMLElement) control.focus({ preventScroll: true });
  else if (cards.length > 0) toggle.focus({ preventScroll: true });
}
