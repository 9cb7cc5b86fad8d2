import type { QueuedMessage } from "../../../shared/records/index.ts";
import { el, t } from "../../base/index.ts";

/**
 * Shows what waits behind the turn, right above the buttons of its card: whoever has written a correction takes it for
 * included in what they allow.
 */
export function showUnreadMessages(card: HTMLElement, queue: readonly QueuedMessage[]): void {
  const messages = queue
    .filter(({ composerVisible }) => composerVisible)
    .map(({ text, files }) => [text, ...files.map(({ name }) => name)].filter(Boolean).join("\n"));
  const shown = [...card.querySelectorAll(".assistant-prompt-unread")];
  const words = shown.slice(1).map(({ textContent }) => textContent);
  if (JSON.stringify(words) === JSON.stringify(messages)) return;
  for (const element of shown) element.remove();
  if (messages.length === 0) return;
  const look = "assistant-prompt-unread assistant-prompt";
  card
    .querySelector(".assistant-prompt-actions")
    ?.before(
      el("p", `${look}-stake`, { textContent: t("permission.unread") }),
      ...messages.map((textContent) => el("pre", `${look}-subject`, { textContent, dir: "auto" })),
    );
}
