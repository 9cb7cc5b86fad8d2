import { client } from "../base/client.ts";
import { createFirstConversation } from "../conversation/first-conversation.ts";

function element<Type extends HTMLElement>(id: string, type: new () => Type): Type {
  const found = document.getElementById(id);
  if (found instanceof type) return found;
  throw new Error(`The page has no ${id}.`);
}

function followSystemTheme(): void {
  const dark = matchMedia("(prefers-color-scheme: dark)");
  const apply = () => {
    document.documentElement.dataset.theme = dark.matches ? "dark" : "light";
  };
  dark.addEventListener("change", apply);
  apply();
}

async function init(): Promise<void> {
  followSystemTheme();
  const input = element("promptInput", HTMLTextAreaElement);
  const stop = element("interruptBtn", HTMLButtonElement);
  const status = element("sessionStatus", HTMLElement);
  const conversation = createFirstConversation(
    element("messages", HTMLElement),
    element("messagesContainer", HTMLElement),
  );

  conversation.onBusyChange((busy) => {
    stop.hidden = !busy;
    status.hidden = !busy;
    status.textContent = "Working";
  });
  client.onRuntimeEvents((batch) => batch.events.forEach(conversation.receive));

  client.onStartupHealth(({ issues }) => {
    for (const { message } of issues) conversation.note(message, "asked");
  });

  const state = await client.getFullState();
  const sessionId = state.activeSessionId ?? "";
  const stored = await client.getSessionConversation(sessionId, { limit: 50, preferLocal: true });
  if (stored.ok) conversation.show(stored.conversation, state.busy);
  if (state.setupHint) conversation.note(state.setupHint, "asked");

  const send = async () => {
    const text = input.value;
    if (!text.trim() || conversation.isBusy) return;
    input.value = "";
    const answer = await client.sendMessage(text, undefined, sessionId);
    if (answer.ok) return;
    input.value ||= text;
    conversation.note(answer.detail ?? answer.error, "failed");
  };
  element("composer", HTMLFormElement).addEventListener("submit", (event) => {
    event.preventDefault();
    void send();
  });
  input.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void send();
  });
  stop.addEventListener("click", () => void client.interrupt(sessionId));
  input.focus();
  document.documentElement.dataset.ready = "true";
}

void init();
