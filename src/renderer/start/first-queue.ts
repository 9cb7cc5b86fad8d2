/*
 * Draws the waiting messages above the composer, each with a button to steer with it or to remove
 * it, and offers a retry after a failed answer. The list is replaced as a whole, either by a
 * `queue.updated` event or through the returned function, which takes the queue of a snapshot.
 * `show` then draws everything from that list and the state of the conversation.
 */
import type { QueuedMessage } from "../../shared/channels/index.ts";
import { client, el, onLocaleChange, pageElement, store, t } from "../base/index.ts";
import type { FirstConversation } from "../conversation/first-conversation.ts";

/** The messages that wait behind the running answer, and a way to ask for the last answer again. */
export function initFirstQueue(conversation: FirstConversation): (items: readonly QueuedMessage[]) => void {
  const strip = el("div", "first-queue");
  const retry = el("button", "quiet first-retry", { type: "button" });
  pageElement("composer", HTMLFormElement).before(strip, retry);
  let waiting: readonly QueuedMessage[] = [];

  const show = () => {
    // Only an explicit false hides a message; one without the field is shown.
    const shown = waiting.filter(({ composerVisible }) => composerVisible !== false);
    strip.replaceChildren(...shown.map(drawWaiting));
    retry.textContent = t("queue.retry");
    retry.hidden = conversation.isBusy || !conversation.hasFailed;
  };
  retry.addEventListener("click", async () => {
    // Hidden at once, so a second click cannot ask twice. `show` decides afterwards whether it
    // returns.
    retry.hidden = true;
    const answer = await client.retryLastMessage(store.get("activeSessionId") ?? "");
    if (!answer.ok) conversation.note(answer.detail || answer.error, "failed");
    show();
  });
  client.onRuntimeEvents(({ sessionId, events }) => {
    if (sessionId !== store.get("activeSessionId")) return;
    for (const { type, payload } of events) {
      if (type === "queue.updated") waiting = payload.items as unknown as QueuedMessage[];
    }
    // Runs for events without a queue too, since the retry button depends on whether the
    // conversation is busy or has failed.
    show();
  });
  onLocaleChange(show);
  show();
  return (items) => {
    waiting = items;
    show();
  };
}

function drawWaiting({ id, text }: QueuedMessage): HTMLElement {
  const row = el("div", "first-queue-item");
  const words = el("span", "first-queue-text");
  words.textContent = text;
  const sessionId = () => store.get("activeSessionId") ?? "";
  row.append(
    words,
    button(t("queue.steer"), async () => {
      // Taken back first: the same words must not reach the agent twice.
      const removed = await client.cancelQueuedMessage(sessionId(), id);
      // If the message could not be taken back, nothing is sent.
      if (removed.ok) await client.steerMessage(text, undefined, sessionId());
    }),
    button(t("queue.remove"), () => client.cancelQueuedMessage(sessionId(), id)),
  );
  return row;
}

function button(text: string, press: () => Promise<unknown>): HTMLButtonElement {
  const element = el("button", "quiet", { type: "button" });
  element.textContent = text;
  element.addEventListener("click", () => {
    // Disabled while the call runs, and enabled again even if it fails.
    element.disabled = true;
    void press().finally(() => {
      element.disabled = false;
    });
  });
  return element;
}
