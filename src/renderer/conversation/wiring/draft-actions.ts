import type { Refusal } from "../../../shared/channels/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { client, refusalSentence, showToast, t } from "../../base/index.ts";
import { takeNewestMessages } from "../chrome/conversation-pages.ts";
import { renderConversation } from "../view/index.ts";

export interface CardChoice {
  readonly sessionId: string;
  readonly messageId: string;
  /** The one that was pressed. */
  readonly button: HTMLButtonElement;
  /** The text that tells of what the card has done. */
  readonly done: string;
}

type Answer = { readonly ok: true; readonly conversation?: ConversationMessage[] } | Refusal;

export async function createScheduledDraftFromMessage(choice: CardChoice): Promise<void> {
  const texts = { busy: "scheduled.creating", failed: "scheduled.createFailed" };
  if (await decide(choice, texts, client.createScheduledTaskFromDraftMessage))
    showToast(t(choice.done), "success");
}

/** The agent then gets the text as an ordinary message, and that turn shows itself. */
export async function rejectScheduledDraftFromMessage(choice: CardChoice): Promise<void> {
  const texts = { busy: "scheduled.cardRejecting", failed: "scheduled.cardRejectFailed" };
  await decide(choice, texts, client.rejectScheduledTaskDraftMessage);
}

async function decide(
  { sessionId, messageId, button }: CardChoice,
  texts: { readonly busy: string; readonly failed: string },
  ask: (choice: { sessionId: string; messageId: string }) => Promise<Answer>,
): Promise<boolean> {
  const label = button.textContent;
  const buttons = [...(button.parentElement?.querySelectorAll("button") ?? [])];
  for (const each of buttons) each.disabled = true;
  button.textContent = t(texts.busy);
  const answer = await ask({ sessionId, messageId }).catch((): Refusal => ({ ok: false, error: "" }));
  for (const each of buttons) each.disabled = false;
  button.textContent = label;
  if (!answer.ok) showToast(refusalSentence(answer, t(texts.failed)), "error");
  else if (answer.conversation) {
    takeNewestMessages(sessionId, answer.conversation);
    renderConversation(sessionId, { force: true, forceScrollBottom: true });
  }
  return answer.ok;
}
