import again from "lucide-static/icons/corner-down-left.svg?raw";
import { isSteering, ownText } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { $, el, icon, t, typeInstead } from "../../base/index.ts";
import { directedLines, renderAttachmentPreviews } from "../../content/index.ts";

export function drawUserMessage(sessionId: string, message: ConversationMessage): HTMLElement {
  const text = ownText(message);
  const isSteer = isSteering(message);
  const article = el("article", isSteer ? "runtime-user-message is-steer" : "runtime-user-message", {
    "data-turn-id": message.turnId || undefined,
  });
  if (isSteer)
    article.append(el("span", "runtime-user-steer-badge", { textContent: t("message.steerBadge") }));
  const body = el("div", "runtime-user-body");
  if (text) {
    const words = el("div", "runtime-user-text", { dir: "auto" });
    words.append(...directedLines(text));
    body.append(words);
  }
  renderAttachmentPreviews(body, message.files ?? [], { sessionId });
  article.append(el("span", "runtime-user-label", { textContent: t("message.userTaskLabel") }), body);
  if (text.trim()) article.append(reEditButton(text));
  return article;
}

function reEditButton(text: string): HTMLElement {
  const button = el("button", "runtime-user-edit", {
    type: "button",
    title: t("message.reEditHint"),
    onClick: () => putIntoPrompt(text),
  });
  button.append(icon(again, { hasDirection: true }), t("message.reEdit"));
  return button;
}

function putIntoPrompt(text: string): void {
  const input = $("promptInput");
  if (input instanceof HTMLTextAreaElement) typeInstead(input, text);
}
