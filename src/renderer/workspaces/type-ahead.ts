import { $, isComposing, store, typeText } from "../base/index.ts";

const field = (): HTMLTextAreaElement | null => {
  const input = $("promptInput");
  return input instanceof HTMLTextAreaElement ? input : null;
};

/** What stood in the message field when the making of a conversation began, and what was typed since. */
let ahead: { readonly from: string | null; readonly before: string; typed: string } | null = null;

/**
 * The message field belongs to the conversation on screen until the new one takes its place. The composer then puts the
 * text away with the old one, and this comes first: it must be called before the composer is made.
 */
export function initTypingAhead(): void {
  store.on("activeSessionId", (sessionId) => {
    const input = field();
    if (!ahead || sessionId === ahead.from || !input?.value.startsWith(ahead.before)) return;
    ahead.typed += input.value.slice(ahead.before.length);
    input.value = ahead.before;
    // The composer has kept each word for the conversation that is being left.
    input.dispatchEvent(new Event("input", { bubbles: true }));
  });
}

/**
 * Lets the person go on typing while a new conversation is being made: the words go along into it, and are sent there
 * when Enter or "Send" was pressed last. Answers a function that ends this, and is told whether the new conversation is open. When
 * none came, the words stay where they are.
 */
export function typeAhead(): (isOpen: boolean) => void {
  const input = field();
  if (!input) return () => undefined;
  const from = store.get("activeSessionId");
  ahead = { from, before: input.value, typed: "" };
  input.focus();
  input.setSelectionRange(input.value.length, input.value.length);
  const hold = new AbortController();
  let isSent = false;
  const holdSending = (event: Event) => {
    if (!isSent) return;
    // It would send the words to the conversation that is being left.
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const listening = { capture: true, signal: hold.signal };
  const onKey = (event: KeyboardEvent) => {
    if (event.target !== input || isComposing(event)) return;
    isSent = event.key === "Enter" && !event.shiftKey;
    holdSending(event);
  };
  const onClick = (event: MouseEvent) => {
    isSent = event.target instanceof Element && event.target.closest("#sendBtn:not(.is-stop)") !== null;
    holdSending(event);
  };
  addEventListener("keydown", onKey, listening);
  addEventListener("click", onClick, listening);
  const stopListening = store.on("activeSessionId", (sessionId) => {
    if (sessionId === from) return;
    const typed = ahead?.typed;
    ahead = null;
    if (typed) typeText(input, typed, { start: 0, end: input.value.length });
  });
  return (isOpen) => {
    hold.abort();
    stopListening();
    ahead = null;
    if (isOpen && isSent)
      input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", cancelable: true }));
  };
}
