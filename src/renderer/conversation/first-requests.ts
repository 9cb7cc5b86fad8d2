/*
 * Draws the cards on which the agent asks for permission or puts questions, and sends the user's
 * answers through the client. Each card carries its request id, and its buttons hand the pending
 * call to `settle`, which locks them and removes the card once the call reports ok. A card can
 * also be removed from outside by that id, so it may already be gone when the call returns;
 * removing it again does nothing.
 */
import type { PermissionRequestedPayload, UserQuestion } from "../../shared/runtime-events/index.ts";
import { client } from "../base/index.ts";

/** The agent waits for an answer: a card with the question and its buttons, gone once it is answered. */
export function drawPermissionRequest(
  list: HTMLElement,
  sessionId: string,
  request: PermissionRequestedPayload,
): void {
  const { requestId, toolName, title, description, input } = request;
  const card = addCard(list, requestId, title || `Allow ${toolName}?`);
  // The first value that is neither null nor undefined wins, even if it is empty or no string. In
  // the latter case no block is drawn, whatever the later fields hold.
  const command = input?.command ?? input?.filePath ?? input?.file_path ?? input?.url;
  if (description) addText(card, "p", description);
  if (typeof command === "string") addText(card, "pre", command);
  const answer = (allow: boolean, remember = false) =>
    settle(card, client.respondPermission(sessionId, requestId, allow, { remember }));
  addButton(card, "Allow", () => answer(true));
  addButton(card, "Always in this conversation", () => answer(true, true));
  addButton(card, "Refuse", () => answer(false));
}

export function drawUserQuestion(
  list: HTMLElement,
  sessionId: string,
  { requestId, questions }: { requestId: string; questions: readonly UserQuestion[] },
): void {
  const card = addCard(list, requestId, "The agent asks");
  // Each question leaves a function that reads its fields. They run on the press, so they see the
  // latest choice, and the answers keep the order of the questions, one list for each.
  const fields = questions.map((question) => drawQuestion(card, question));
  addButton(card, "Answer", () => {
    const answers = fields.map((read) => read());
    return settle(card, client.respondUserQuestion(sessionId, requestId, answers));
  });
}

export function removeRequest(list: HTMLElement, requestId: string): void {
  for (const card of list.querySelectorAll<HTMLElement>(".request")) {
    // Comparing the values spares escaping the id, which a selector made from it would need.
    if (card.dataset.requestId === requestId) card.remove();
  }
}

/** Answers what reads the user's choice: the ticked options and what was typed. */
function drawQuestion(card: HTMLElement, question: UserQuestion): () => string[] {
  const group = document.createElement("fieldset");
  addText(group, "legend", question.question);
  const boxes = question.options.map((option) => {
    // An option is a plain string or an object with a label; without a label its text is empty.
    const text = typeof option === "string" ? option : String((option as { label?: unknown }).label ?? "");
    const label = document.createElement("label");
    const box = document.createElement("input");
    box.type = question.multiSelect ? "checkbox" : "radio";
    // Radio buttons of one name exclude each other. The request id keeps two cards apart, and the
    // header keeps questions within a card apart, so headers must differ there.
    box.name = `${card.dataset.requestId}-${question.header}`;
    box.value = text;
    label.append(box, ` ${text}`);
    group.append(label);
    return box;
  });
  const own = document.createElement("input");
  own.type = "text";
  own.setAttribute("aria-label", "Another answer");
  // Without an attached field, `own` stays empty and the reader below filters it out, so no second
  // case is needed. A question without options always gets the field.
  if (question.allowCustom || boxes.length === 0) group.append(own);
  card.append(group);
  // Ticked options come first, then the trimmed text: "Yes" ticked and " later " typed give
  // ["Yes", "later"]. Nothing chosen gives an empty list.
  return () =>
    [...boxes.filter((box) => box.checked).map((box) => box.value), own.value.trim()].filter(Boolean);
}

async function settle(card: HTMLElement, answer: Promise<{ ok: boolean }>): Promise<void> {
  const buttons = [...card.querySelectorAll("button")];
  for (const button of buttons) button.disabled = true;
  // An answer that is not ok keeps the card and frees its buttons, so the user can try again.
  if ((await answer).ok) card.remove();
  else for (const button of buttons) button.disabled = false;
}

function addCard(list: HTMLElement, requestId: string, title: string): HTMLElement {
  const card = document.createElement("section");
  card.className = "request note asked";
  // Must be set before questions are drawn, as their input names are built from it;
  // `removeRequest` finds the card by it too.
  card.dataset.requestId = requestId;
  addText(card, "strong", title);
  list.append(card);
  return card;
}

function addText(parent: HTMLElement, tag: string, text: string): void {
  const element = document.createElement(tag);
  element.textContent = text;
  parent.append(element);
}

function addButton(card: HTMLElement, text: string, press: () => unknown): void {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "quiet";
  button.textContent = text;
  button.addEventListener("click", () => void press());
  card.append(button);
}
