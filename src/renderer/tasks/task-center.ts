/*
 * Draws a button and a panel of rows for the conversations that need attention, from the store,
 * the cached runtime sessions and the running jobs. A redraw builds the items, blanks the answers
 * that are not yet known to be free of private matter, and compares the result with what was drawn
 * last before it touches the page. Store changes, runtime changes and a finished privacy lookup
 * start a redraw. Nothing here listens to the jobs, so their owner has to call the returned
 * function.
 */
import { el, openPopover, type Popover, pageElement, store, t, walkWithKeys } from "../base/index.ts";
import { plainWordsOf } from "../content/index.ts";
import type { RuntimeStore } from "../live-turn/index.ts";
import { knowsPrivate } from "./private-words.ts";
import type { RunningJobs } from "./running-jobs.ts";
import { buildTaskCenterItems, summaryText, type TaskCenterItem } from "./task-center-items.ts";

/**
 * Limits the rows only: with nine items the summary and the count still speak of nine, while the
 * panel lists eight.
 */
const MAX_VISIBLE_ITEMS = 8;
const ANSWER_CHARS = 80;

/** Gathers the conversations that run, wait, failed, finished out of sight or have a job in the background. Answers the function that redraws it. */
export function initTaskCenter(
  runtime: Pick<RuntimeStore, "getCachedRuntimeSessionIds" | "peekRuntimeSession" | "subscribeRuntime">,
  jobs: Pick<RunningJobs, "current">,
  focusSession: (sessionId: string) => void,
): () => void {
  const dock = pageElement("taskCenterDock", HTMLElement);
  const summary = el("span", "task-center-summary", { id: "taskCenterSummary" });
  const count = el("span", "task-center-count", { id: "taskCenterCount" });
  const panel = el("div", "task-center-panel", { id: "taskCenterPanel", role: "group", hidden: "" });
  const toggle = el("button", "btn task-center-toggle", {
    id: "taskCenterToggle",
    type: "button",
    "aria-expanded": false,
    onClick: togglePanel,
  });
  toggle.append(summary, count);
  dock.className = "task-center";
  dock.replaceChildren(toggle, panel);
  walkWithKeys(panel, ".task-center-item");
  let popover: Popover | undefined;
  // The empty text equals no JSON signature, so the first call draws even when there are no items.
  let drawn = "";

  /** By conversation, the answer that was looked at last. */
  const answers = new Map<string, { readonly answer: string; readonly mayBeRead: boolean }>();

  /** Whatever stands here can be read beside any other conversation. */
  function withoutPrivate(item: TaskCenterItem): TaskCenterItem {
    const { sessionId, answer } = item;
    const known = answers.get(sessionId);
    if (!answer || (known?.answer === answer && known.mayBeRead)) return item;
    // The answer is noted as unreadable before the lookup starts. Redraws that come meanwhile find
    // the same answer and do not start another lookup.
    if (known?.answer !== answer) {
      answers.set(sessionId, { answer, mayBeRead: false });
      void knowsPrivate(sessionId).then((isPrivate) => {
        // A lookup that returns after the answer has changed is dropped, since the newer answer
        // has its own. A private answer keeps its false mark and so stays blank.
        if (isPrivate || answers.get(sessionId)?.answer !== answer) return;
        answers.set(sessionId, { answer, mayBeRead: true });
        renderTaskCenter();
      });
    }
    return { ...item, answer: "" };
  }

  function togglePanel(): void {
    if (popover?.isOpen) popover.close();
    else popover = openPopover({ anchor: toggle, element: panel, align: "end" });
  }

  function choose({ sessionId, active }: TaskCenterItem): void {
    popover?.close();
    if (!active) focusSession(sessionId);
  }

  function renderTaskCenter(): void {
    const records = runtime
      .getCachedRuntimeSessionIds()
      .flatMap((id) => runtime.peekRuntimeSession(id) ?? []);
    // Answers are blanked before the signature is made, so a lookup that clears one changes the
    // signature and gets the row redrawn.
    const items = buildTaskCenterItems(
      store.get("projects"),
      store.get("activeSessionId"),
      records,
      jobs.current(),
    ).map(withoutPrivate);
    const text = summaryText(items);
    // This runs for every frame of an answer, and rows that stay keep their hover and focus.
    const signature = JSON.stringify([text, items]);
    if (signature === drawn) return;
    drawn = signature;
    dock.hidden = items.length === 0;
    if (dock.hidden) popover?.close();
    // The first item's status stands for the whole dock, so the order of the items decides it.
    dock.dataset.severity = items[0]?.status ?? "";
    for (const element of [dock, panel]) element.ariaLabel = t("taskCenter.title");
    toggle.title = t("taskCenter.title");
    summary.textContent = text;
    count.textContent = String(items.length);
    // The summary counts them all then.
    count.hidden = items.every(({ status }) => status === dock.dataset.severity);
    renderRows(panel, items.slice(0, MAX_VISIBLE_ITEMS), choose);
    // New rows can change the size of the open panel, so it is placed again.
    if (popover?.isOpen) popover.place();
  }

  store.on("projects", renderTaskCenter);
  store.on("activeSessionId", renderTaskCenter);
  runtime.subscribeRuntime(renderTaskCenter);
  renderTaskCenter();
  return renderTaskCenter;
}

function renderRows(
  panel: HTMLElement,
  items: readonly TaskCenterItem[],
  choose: (item: TaskCenterItem) => void,
): void {
  // Replacing the rows drops the focus, so the conversation of the focused row is noted first and
  // its new row is focused afterwards. Without a focused row this is undefined and matches none.
  const focused = panel.querySelector<HTMLElement>(":focus")?.dataset.sessionId;
  const rows = items.map((item) => renderItem(item, () => choose(item)));
  panel.replaceChildren(...rows);
  rows.find(({ dataset }) => dataset.sessionId === focused)?.focus();
}

function renderItem(item: TaskCenterItem, onClick: () => void): HTMLElement {
  const { sessionId, status, active, sessionTitle, projectLabel, details, answer } = item;
  const row = el("button", `task-center-item is-${status}`, {
    type: "button",
    "data-session-id": sessionId,
    onClick,
  });
  row.classList.toggle("is-active", active);
  const main = el("span", "task-center-item-main");
  main.append(
    el("strong", "", { dir: "auto", textContent: sessionTitle }),
    el("span", "", { dir: "auto", textContent: projectLabel }),
  );
  row.append(main, el("span", "task-center-item-status", { textContent: t(`taskCenter.status.${status}`) }));
  // Empty parts are dropped, so a withheld answer leaves no dangling separator.
  const textContent = [details, plainWordsOf(answer, ANSWER_CHARS)].filter(Boolean).join(" · ");
  if (textContent) row.append(el("span", "task-center-item-details", { dir: "auto", textContent }));
  return row;
}
