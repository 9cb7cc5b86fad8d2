import type { IpcResult } from "../../../shared/channels/index.ts";
import { el, icon, refusalSentence, showToast, t } from "../../base/index.ts";

const ANSWERS = ".assistant-action-btn, .assistant-question-option";
/** Whoever has begun to press doesn't see what appears meanwhile. */
const OPENED_AFTER_MS = 700;

export type SendAnswer = () => Promise<IpcResult>;

/** The frame of every card. Title and detail are its name for screen readers, too. */
export function promptCard(sign: string, title: string, detail = ""): HTMLElement {
  const name = [title, detail].filter(Boolean).join(" ");
  const card = el("section", "assistant-prompt-card", { role: "group", "aria-label": name, tabindex: -1 });
  const heading = el("header", "assistant-prompt-heading");
  heading.append(icon(sign), el("strong", "", { textContent: title }));
  if (detail) heading.append(el("p", "", { textContent: detail, dir: "auto" }));
  card.append(heading);
  return card;
}

export function actionRow(...buttons: readonly HTMLElement[]): HTMLElement {
  const row = el("div", "assistant-prompt-actions");
  row.append(...buttons);
  return row;
}

export function actionButton(
  label: string,
  send: SendAnswer,
  { look = "", title }: { look?: "btn-main" | "btn-grave" | "btn-edged" | ""; title?: string } = {},
): HTMLButtonElement {
  const name = `btn ${look} assistant-action-btn`.replace("  ", " ");
  const button = el("button", name, { type: "button", textContent: label, title });
  answerOnPress(button, send);
  return button;
}

/** The second press of a double click would answer the card that has moved up meanwhile. */
export function answerOnPress(button: HTMLElement, send: SendAnswer): void {
  button.addEventListener("click", ({ detail }) => {
    if (detail < 2) void answerFrom(button, send);
  });
}

/**
 * A card takes one answer at a time, and none after the one that arrived. Its buttons keep the focus while it
 * waits, which disabled ones would lose.
 */
async function answerFrom(button: HTMLElement, send: SendAnswer): Promise<void> {
  const card = button.closest<HTMLElement>(".assistant-prompt-card");
  if (!card || button.ariaDisabled === "true") return;
  setClosed(card, true);
  try {
    const answer = await send();
    if (answer.ok) return;
    reopenCard(card);
    showToast(refusalSentence(answer, t("prompt.failed")), "warning");
  } catch (error) {
    reopenCard(card);
    console.error("[prompts] an answer was not sent:", error);
    showToast(t("prompt.failed"), "error");
  }
}

/** Lets the user answer again. */
export const reopenCard = (card: HTMLElement): void => setClosed(card, false);

/** A card that takes another one's place would get the press that was meant for that. One that is being answered stays closed. */
export function openCardLater(card: HTMLElement): void {
  if (card.querySelector("[aria-disabled=true]")) return;
  setClosed(card, true);
  setTimeout(reopenCard, OPENED_AFTER_MS, card);
}

function setClosed(card: HTMLElement, isClosed: boolean): void {
  for (const button of card.querySelectorAll(ANSWERS)) button.ariaDisabled = String(isClosed);
}
