import { $, el } from "./dom.ts";

/**
 * For what comes without having been called and waits for the person. It has room of its own there: floating, it would
 * lie over buttons for as long as it waits.
 */
export function placeAboveConversation(element: HTMLElement): void {
  const existing = $("aboveConversation");
  const list = existing ?? el("div", "above-conversation", { id: "aboveConversation", role: "log" });
  if (!existing) $("messagesContainer")?.before(list);
  list.append(element);
}
