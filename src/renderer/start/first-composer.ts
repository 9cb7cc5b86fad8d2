/*
 * Runs the plain conversation: it builds the message panel, passes on the runtime events of the
 * active session, sends what is typed and shows the stored messages. `initFirstConversation` does
 * the wiring, and `loadFirstConversation` fills the panel, again whenever the connection comes
 * back. The active session id in the store ties them together, since the event filter, sending and
 * interrupting all read it.
 */
import {
  bindPanelScroll,
  client,
  el,
  onLocaleChange,
  pageElement,
  scrollToBottom,
  showToast,
  store,
  t,
} from "../base/index.ts";
import { createFirstConversation, type FirstConversation } from "../conversation/first-conversation.ts";
import { initFirstQueue } from "./first-queue.ts";

/**
 * Replaced by `initFirstConversation`. Until then a queue that is passed in is ignored.
 */
let showQueue: ReturnType<typeof initFirstQueue> = () => undefined;

/** The plain conversation in the page's frame: one panel, and a composer that sends text. */
export function initFirstConversation(): FirstConversation {
  const panel = el("div", "session-messages is-active");
  const list = el("div", "messages runtime-messages", { id: "messages", role: "log", "aria-live": "polite" });
  panel.append(list);
  pageElement("sessionMessagesStack", HTMLElement).append(panel);
  bindPanelScroll(panel);
  store.on("activeSessionId", (id) => {
    panel.dataset.sessionId = id ?? "";
  });

  const conversation = createFirstConversation(list, panel);
  client.onRuntimeEvents(({ sessionId, events }) => {
    if (sessionId === store.get("activeSessionId")) events.forEach(conversation.receive);
  });
  // What was pushed while the main process was away is gone.
  client.onConnection((isConnected) => isConnected && void loadFirstConversation(conversation));
  bindStatus(conversation);
  bindInput(conversation);
  showQueue = initFirstQueue(conversation);
  return conversation;
}

function bindStatus(conversation: FirstConversation): void {
  const stop = pageElement("interruptBtn", HTMLButtonElement);
  const status = pageElement("sessionStatus", HTMLElement);
  // Takes the state from the conversation and not from an argument, so a change of language can
  // call it as well.
  const show = () => {
    stop.hidden = !conversation.isBusy;
    status.hidden = !conversation.isBusy;
    status.textContent = t("frame.working");
    status.className = "session-status-pill is-running";
  };
  conversation.onBusyChange((busy) => {
    store.set("isBusy", busy);
    show();
  });
  onLocaleChange(show);
  stop.addEventListener("click", () => void client.interrupt(store.get("activeSessionId") ?? ""));
}

function bindInput(conversation: FirstConversation): void {
  const input = pageElement("promptInput", HTMLTextAreaElement);
  const send = async () => {
    const text = input.value;
    if (!text.trim()) return;
    // Emptied before the answer comes, so a second Enter does not send the same text again.
    input.value = "";
    scrollToBottom();
    const answer = await client.sendMessage(text, undefined, store.get("activeSessionId") ?? "");
    if (answer.ok) return;
    // After a failure the text returns only to an empty field; what was typed in the meantime is
    // kept.
    input.value ||= text;
    conversation.note(answer.detail || answer.error, "failed");
  };
  pageElement("composer", HTMLFormElement).addEventListener("submit", (event) => {
    event.preventDefault();
    void send();
  });
  input.addEventListener("keydown", (event) => {
    // Shift+Enter is left to the browser as a line break, and Enter during composition belongs to
    // the input method.
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void send();
  });
}

/** Reads the state of the main process and shows the active conversation. */
export async function loadFirstConversation(conversation: FirstConversation): Promise<void> {
  const state = await client.getFullState();
  // The id is set before the conversation is read, so events of this session pass the filter from
  // here on.
  store.set("activeSessionId", state.activeSessionId);
  const options = { limit: 50, preferLocal: true };
  const stored = await client.getSessionConversation(state.activeSessionId ?? "", options);
  if (stored.ok) conversation.show(stored.conversation, state.busy);
  // Otherwise the queue changes only through pushed events, so messages that were already waiting
  // have to be read here.
  const snapshot = await client.getRuntimeSnapshot(state.activeSessionId ?? "");
  if (snapshot.ok) showQueue(snapshot.queue);
  if (state.setupHint) conversation.note(state.setupHint, "asked");
  if (!state.agent.ready) showToast(state.agent.error || t("app.agentNotReady"));
  scrollToBottom();
}
