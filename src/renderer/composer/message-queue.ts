/*
 * Shows the messages that wait behind the running answer as a list of rows with a cancel button
 * each. The view function receives the whole queue every time, finds the rows it already has by
 * message id, and adds, moves or removes only what differs. Cancelling asks the main process and
 * leaves the row alone; the row goes once a queue arrives without that message.
 */
import cross from "lucide-static/icons/x.svg?raw";
import type { QueuedMessage } from "../../shared/records/index.ts";
import {
  client,
  el,
  icon,
  onLocaleChange,
  pageElement,
  refusalSentence,
  removeToast,
  sentenceFor,
  showToast,
  store,
  t,
} from "../base/index.ts";

type QueueView = (sessionId: string | null, queue: readonly QueuedMessage[]) => void;

let waitingNote: HTMLElement | null = null;

/** The note goes before its time when a message stops waiting: it may be back in the composer. */
export function tellWaiting(note: string): void {
  waitingNote = showToast(note, "info");
}

function withdrawNote(): void {
  if (waitingNote) removeToast(waitingNote);
  waitingNote = null;
}

/**
 * The messages that wait behind the running answer. It is told of the queue with every change of anything that
 * runs, so rows that stay the same stay in place.
 */
export function createMessageQueue(input: HTMLTextAreaElement): QueueView {
  const area = pageElement("messageQueueArea", HTMLElement);
  area.role = "list";
  const rows = new Map<string, HTMLElement>();
  // The arguments last drawn, so that a change of language can draw the same queue again.
  let shown: Parameters<QueueView> = [null, []];

  const render: QueueView = (sessionId, queue) => {
    // A queue of another conversation is ignored, while a null id passes and empties the list.
    if (sessionId && sessionId !== store.get("activeSessionId")) return;
    shown = [sessionId, queue];
    const items = sessionId ? queue.filter(({ composerVisible }) => composerVisible !== false) : [];
    // Must be read before rows are removed, because a removed element loses the focus.
    const hadFocus = area.contains(document.activeElement);
    for (const [id, row] of rows) {
      if (items.some((item) => item.id === id)) continue;
      rows.delete(id);
      row.remove();
      withdrawNote();
    }
    area.hidden = items.length === 0;
    items.forEach((item, index) => {
      const row = rows.get(item.id) ?? drawRow(sessionId ?? "", item);
      rows.set(item.id, row);
      showObstacle(row, item);
      // A row already in its place is not touched, since inserting it again would take the focus
      // from its button.
      if (area.children[index] !== row) area.insertBefore(row, area.children[index] ?? null);
    });
    if (hadFocus && !area.contains(document.activeElement)) input.focus();
  };
  onLocaleChange(() => {
    // Texts are fixed when a row is drawn, so rows that were kept would stay in the old language.
    rows.clear();
    area.replaceChildren();
    render(...shown);
  });
  return render;
}

function drawRow(sessionId: string, { id, text, files }: QueuedMessage): HTMLElement {
  const row = el("div", "message-queue-item", { role: "listitem" });
  const said = text || t(files.length > 0 ? "composer.queueAttachmentOnly" : "composer.queueEmptyText");
  const words = [said, ...files.map(({ name }) => name)].filter(Boolean).join(" · ");
  const preview = el("span", "message-queue-preview", {
    textContent: words,
    dir: "auto",
    // Only what is cut off needs to be told again, and the width may have changed since.
    onPointerenter: () => {
      // Both widths are rounded to whole pixels, so a difference of one does not count as cut off.
      preview.title = preview.scrollWidth > preview.clientWidth + 1 ? words : "";
    },
  });
  const remove = el("button", "message-queue-remove", {
    type: "button",
    title: t("composer.cancelQueued"),
    "aria-label": t("composer.cancelQueued"),
    onClick: () => void cancelQueuedMessage(sessionId, id),
  });
  remove.append(icon(cross));
  row.append(el("span", "message-queue-badge", { textContent: t("composer.queueBadge") }), preview, remove);
  return row;
}

function showObstacle(row: HTMLElement, { obstacle }: QueuedMessage): void {
  const sentence = (obstacle && sentenceFor(obstacle)) ?? "";
  const note = row.querySelector(".message-queue-obstacle");
  // The same sentence stays in place; a new status element with every change of the queue could be
  // read out again.
  if ((note?.textContent ?? "") === sentence) return;
  note?.remove();
  if (sentence) row.append(el("span", "message-queue-obstacle", { role: "status", textContent: sentence }));
}

async function cancelQueuedMessage(sessionId: string, itemId: string): Promise<void> {
  if (!sessionId) return;
  const answer = await client.cancelQueuedMessage(sessionId, itemId);
  if (answer.ok) showToast(t("toast.messageQueueCancelled"), "info");
  else showToast(refusalSentence(answer, t("toast.queueCancelFailed")), "warning");
}
