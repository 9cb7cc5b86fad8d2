import again from "lucide-static/icons/corner-down-left.svg?raw";
import type { ShownMessage } from "../../../shared/channels/index.ts";
import { $, el, icon, t } from "../../base/index.ts";
import { renderAttachmentPreviews } from "../../content/index.ts";
import { textOf } from "../../live-turn/index.ts";
import { isSteering } from "./render-keys.ts";

export function drawUserMessage(sessionId: string, message: ShownMessage): HTMLElement {
  const text = textOf(message.content) || textOf(message.text);
  const isSteer = isSteering(message);
  const article = el("article", isSteer ? "runtime-user-message is-steer" : "runtime-user-message", {
    "data-turn-id": message.turnId || undefined,
  });
  if (isSteer)
    article.append(el("span", "runtime-user-steer-badge", { textContent: t("message.steerBadge") }));
  const body = el("div", "runtime-user-body");
  if (text) body.append(el("div", "runtime-user-text", { textContent: text, dir: "auto" }));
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
  if (!(input instanceof HTMLTextAreaElement)) return;
  input.focus();
  input.select();
  // As if it was typed: what stood there comes back with "undo".
  if (!document.execCommand("insertText", false, text)) {
    input.value = text;
    input.dispatchEvent(new Event("input", { bubbles: true }));
  }
  input.setSelectionRange(input.value.length, input.value.length);
}
