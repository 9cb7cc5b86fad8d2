import type { Refusal } from "../../../shared/channels/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { client, refusalSentence, showToast, t } from "../../base/index.ts";
import { loadNewestPage, takeNewestMessages } from "../chrome/conversation-pages.ts";
import { whileShown } from "../chrome/switches.ts";
import { renderConversation } from "../view/index.ts";

export interface CardChoice {
  readonly sessionId: string;
  readonly messageId: string;
  /** The one that was pressed. */
  readonly button: HTMLButtonElement;
  /** The text that tells of what the card has done. */
  readonly done: string;
  /** No message of the user's waits behind the card. */
  readonly isAgents: boolean;
}

type Answer = { readonly ok: true; readonly conversation?: ConversationMessage[] } | Refusal;

export async function createScheduledDraftFromMessage(choice: CardChoice): Promise<void> {
  const texts = { busy: "scheduled.creating", failed: "scheduled.createFailed" };
  if (await decide(choice, texts, client.createScheduledTaskFromDraftMessage))
    showToast(t(choice.done), "success");
}

/** By what a card does. What begins is there before what it replaces ends. */
const IN_ORDER = ["create", "change", "remove"];

/**
 * Confirms several cards, each as if it had been pressed. What fails stays open, and so do the kinds after it: an old
 * reminder must not end while the new one is missing.
 */
export async function createScheduledDrafts(
  cards: readonly HTMLElement[],
  all: HTMLButtonElement,
): Promise<void> {
  const sessionId = all.closest<HTMLElement>("[data-session-id]")?.dataset.sessionId ?? "";
  const buttons = [all, ...cards.flatMap((card) => [...card.querySelectorAll("button")])];
  for (const button of buttons) button.disabled = true;
  const refusals: Refusal[] = [];
  for (const action of IN_ORDER) {
    if (refusals.length > 0) break;
    for (const { dataset } of cards.filter((card) => card.dataset.action === action)) {
      const choice = { sessionId, messageId: dataset.messageId ?? "" };
      const answer = await client.createScheduledTaskFromDraftMessage(choice).catch(failed);
      if (!answer.ok) refusals.push(answer);
      else takeNewestMessages(sessionId, answer.conversation);
    }
  }
  for (const button of buttons) button.disabled = false;
  if (refusals[0]) await loadNewestPage(sessionId, whileShown(sessionId));
  renderConversation(sessionId, { force: true });
  if (refusals[0]) showToast(refusalSentence(refusals[0], t("scheduled.createFailed")), "error");
}

const failed = (): Refusal => ({ ok: false, error: "" });

/** The text of a user's message then goes to the agent as it is, and that turn is to be seen. */
export async function rejectScheduledDraftFromMessage(choice: CardChoice): Promise<void> {
  const texts = { busy: "scheduled.cardRejecting", failed: "scheduled.cardRejectFailed" };
  await decide(choice, texts, client.rejectScheduledTaskDraftMessage, !choice.isAgents);
}

async function decide(
  { sessionId, messageId, button }: CardChoice,
  texts: { readonly busy: string; readonly failed: string },
  ask: (choice: { sessionId: string; messageId: string }) => Promise<Answer>,
  /** Who has pressed one card of several goes on with the next. */
  forceScrollBottom = false,
): Promise<boolean> {
  const label = button.textContent;
  const buttons = [...(button.parentElement?.querySelectorAll("button") ?? [])];
  for (const each of buttons) each.disabled = true;
  button.textContent = t(texts.busy);
  const answer = await ask({ sessionId, messageId }).catch(failed);
  for (const each of buttons) each.disabled = false;
  button.textContent = label;
  if (!answer.ok) {
    showToast(refusalSentence(answer, t(texts.failed)), "error");
    // The card may stand otherwise by now.
    await loadNewestPage(sessionId, whileShown(sessionId));
    renderConversation(sessionId);
  } else if (answer.conversation) {
    takeNewestMessages(sessionId, answer.conversation);
    renderConversation(sessionId, { force: true, forceScrollBottom });
  }
  return answer.ok;
}
