/*
 * Draws the card on which the user accepts or declines a proposed schedule, a change to one or its
 * removal. The message becomes a preview model, and title, rows, note and buttons all follow from
 * that. Two tables of text keys with the same shape tell reminders from tasks. An accepted card
 * goes on following its task: the task's present values are laid over the message, which then
 * passes through the same model and row builder. The buttons hand the decision to the draft
 * actions and change nothing themselves.
 */
import type { ListedTask } from "../../../shared/channels/index.ts";
import { saysMore } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { el, store, t, writeWords } from "../../base/index.ts";
import {
  messageListOf,
  type ScheduledDraftPreview,
  scheduledDraftPreviewModel,
  timeInWords,
} from "../view/index.ts";
import { createScheduledDraftFromMessage, rejectScheduledDraftFromMessage } from "./draft-actions.ts";
import { followTask, followTaskCards } from "./task-cards.ts";

/** Puts the card of a proposed schedule into its conversation, at the end or before an element. */
export function appendScheduledDraftArticle(
  sessionId: string,
  message: ConversationMessage,
  before: Element | null,
  key: string,
): void {
  const list = messageListOf(sessionId);
  if (!list) return;
  const preview = scheduledDraftPreviewModel(message);
  // The message id and the action are read back from these attributes when several cards are
  // confirmed at once, so they must stay in step with that code.
  const article = el("article", "assistant-turn-article scheduled-draft-article", {
    "data-message-id": preview.messageId,
    "data-turn-id": message.turnId || undefined,
    "data-message-key": key,
    "data-action": preview.action,
    "data-asks": textsOf(preview)[preview.action].all,
  });
  const card = el("div", "scheduled-draft-chat-card");
  const { action, created, taskId } = preview;
  // A removal has no task left to follow, and an open card still shows what was proposed.
  if (created && action !== "remove") {
    card.toggleAttribute("data-reminds", preview.reminds === true);
    followTask(card, taskId, (task) => {
      const present = scheduledDraftPreviewModel(withTask(message, task));
      return { heading: t(titleOf(present)), rows: buildRows(present) };
    });
  }
  followTaskCards();
  const isTooLate = preview.isLate && !preview.comesAnyway;
  // Being late goes before being overtaken. An empty string means nothing stands in the way, and
  // the note then says what holds while the card is open. A late card that comes anyway and has no
  // `present` gets that ordinary note.
  const hindrance = isTooLate ? "scheduled.late" : preview.present ? "scheduled.cardOvertaken" : "";
  card.append(
    labelled("h3", "scheduled-draft-title", titleOf(preview)),
    buildRows(preview),
    ...(action === "remove" || preview.rejected || preview.replaced
      ? []
      : [
          labelled(
            "p",
            hindrance ? "scheduled-draft-note is-late" : "scheduled-draft-note",
            hindrance || textsOf(preview).whileOpen,
          ),
        ]),
    buildActions(sessionId, preview),
  );
  article.append(card);
  // `insertBefore` throws when the reference isn't a child of the list. An element that has moved
  // elsewhere is therefore treated like null, and the card goes to the end.
  list.insertBefore(article, before?.parentElement === list ? before : null);
}

/** The card tells of its task, and so has that one's words wherever it was changed since. */
function withTask(message: ConversationMessage, task: ListedTask): ConversationMessage {
  // Returns a changed copy and leaves the stored message alone. A message without a card comes
  // back as it is.
  const card = message.meta?.scheduledDraft;
  if (!card) return message;
  const { title, prompt, reminds, schedule, scheduleText, nextRunAt, characterName } = task;
  const draft = { ...card.draft, title, prompt, reminds, schedule, scheduleText, nextRunAt };
  // The name is renewed just where the card had one, because a defined `doneBy` adds a row: a card
  // without it must not gain that row through an update.
  const present = { ...card, draft, task, ...(card.doneBy !== undefined && { doneBy: characterName }) };
  return { ...message, meta: { ...message.meta, scheduledDraft: present } };
}

const labelled = <Tag extends "h3" | "p" | "span" | "strong" | "button">(
  tag: Tag,
  className: string,
  key: string,
) => el(tag, className, { textContent: t(key) });

/**
 * Holds keys, not words; they are translated when an element is built. The reminder table takes
 * its type from this one, so a key added here must be added there too.
 */
const TASK_TEXTS = {
  create: {
    open: "scheduled.cardTitle",
    done: "scheduled.cardCreatedTitle",
    act: "scheduled.cardCreate",
    all: "scheduled.createAll",
  },
  change: {
    open: "scheduled.cardChangeTitle",
    done: "scheduled.cardChangedTitle",
    act: "scheduled.cardChange",
    all: "scheduled.changeAll",
  },
  remove: {
    open: "scheduled.cardRemoveTitle",
    done: "scheduled.cardRemovedTitle",
    act: "scheduled.cardRemove",
    all: "scheduled.removeAll",
    keep: "scheduled.cardKeep",
  },
  title: "scheduled.previewTitle",
  prompt: "scheduled.previewPrompt",
  next: "scheduled.previewNextRun",
  doneBy: "scheduled.doneBy",
  whileOpen: "scheduled.whileOpen",
  decline: "scheduled.cardReject",
};

/** Called a task, it would seem that Tovix does what the user is only reminded of. */
const REMINDER_TEXTS: typeof TASK_TEXTS = {
  create: {
    open: "reminder.cardTitle",
    done: "reminder.created",
    act: "reminder.create",
    all: "reminder.createAll",
  },
  change: {
    open: "reminder.changeTitle",
    done: "reminder.changed",
    act: "reminder.change",
    all: "reminder.changeAll",
  },
  remove: {
    open: "reminder.removeTitle",
    done: "reminder.removed",
    act: "reminder.remove",
    all: "reminder.removeAll",
    keep: "reminder.keep",
  },
  title: "message.reminder",
  prompt: "reminder.prompt",
  next: "reminder.next",
  doneBy: "reminder.doneBy",
  whileOpen: "reminder.whileOpen",
  decline: "reminder.decline",
};

/**
 * A preview that doesn't say whether it reminds is treated as a task.
 */
const textsOf = ({ reminds }: ScheduledDraftPreview) => (reminds ? REMINDER_TEXTS : TASK_TEXTS);

function titleOf(preview: ScheduledDraftPreview): string {
  const { action, created, rejected, isAgents } = preview;
  // The order matters: created wins over rejected, and whatever is neither keeps the open title. A
  // declined card has one wording for both tables, differing just by whether the agent had
  // proposed it by itself.
  if (created) return textsOf(preview)[action].done;
  if (rejected) return isAgents ? "scheduled.cardDismissedTitle" : "scheduled.cardRejectedTitle";
  return textsOf(preview)[action].open;
}

function buildRows(preview: ScheduledDraftPreview): HTMLElement {
  const { action, title, prompt, scheduleText, nextRunAt } = preview;
  const texts = textsOf(preview);
  const rows = el("div", "scheduled-draft-rows");
  // A row whose value has no text is left out. Callers can thus pass an empty string for what is
  // missing, such as a former title or a dropped condition, without checking first.
  const add = (label: string, value: HTMLElement) => {
    const row = el("div", "scheduled-draft-row");
    row.append(labelled("span", "scheduled-draft-label", label), value);
    if (value.textContent) rows.append(row);
  };
  // The text may run in another direction than the interface, so the browser takes it from the
  // content.
  const own = (textContent: string) => el("strong", "", { dir: "auto", textContent });
  add(texts.title, title ? own(title) : labelled("strong", "", "scheduled.untitled"));
  add("scheduled.cardFormerTitle", own(preview.formerTitle ?? ""));
  if (prompt && saysMore(preview)) {
    // It may be a whole letter, which is checked here.
    const words = el("div", "scheduled-draft-prompt", { dir: "auto" });
    writeWords(words, prompt);
    add(texts.prompt, words);
  }
  add("scheduled.previewSchedule", own(scheduleText));
  add("scheduled.cardNoCondition", own(preview.droppedCondition ?? ""));
  const next = own(timeInWords(nextRunAt));
  next.dataset.nextRun = "";
  if (action !== "remove") add(preview.isConditional ? "scheduled.nextCheck" : texts.next, next);
  for (const text of preview.present ?? []) {
    const words = el("div", "scheduled-draft-prompt", { dir: "auto" });
    writeWords(words, text);
    add("scheduled.cardNow", words);
  }
  // A task stays in its own conversation, wherever it is changed.
  if (action === "create")
    add(
      "scheduled.previewScope",
      preview.runsIn
        ? own(titleOfConversation(preview.runsIn))
        : labelled("strong", "is-shared", "scheduled.previewScopeValue"),
    );
  // Undefined means there is nothing to tell and no row. An empty string does give a row, with the
  // fallback name.
  if (preview.doneBy !== undefined) add(texts.doneBy, own(preview.doneBy || "Tovix"));
  return rows;
}

/**
 * A conversation that isn't found gives an empty title, and so no row for it.
 */
const titleOfConversation = (sessionId: string): string =>
  store
    .get("projects")
    .flatMap(({ sessions }) => sessions)
    .find(({ id }) => id === sessionId)?.title ?? "";

/**
 * A card that is replaced, created or rejected gets a pill in place of its buttons. Replaced is
 * checked first, so it shows even if the card was also decided.
 */
function buildActions(sessionId: string, preview: ScheduledDraftPreview): HTMLElement {
  const actions = el("div", "scheduled-draft-actions");
  const { action, created, rejected, replaced, isAgents, messageId } = preview;
  const texts = textsOf(preview);
  // Serves twice: as the pill of a finished card and as the toast after accepting.
  const done = action === "create" ? "scheduled.created" : texts[action].done;
  if (replaced) {
    actions.append(labelled("span", "scheduled-draft-pill", "scheduled.cardReplaced"));
    return actions;
  }
  if (created || rejected) {
    const undone = action === "create" ? "scheduled.cardRejected" : "scheduled.cardDismissedTitle";
    actions.append(labelled("span", "scheduled-draft-pill", created ? done : undone));
    return actions;
  }
  const add = (className: string, key: string, act: typeof createScheduledDraftFromMessage) => {
    const button = labelled("button", className, key);
    button.type = "button";
    // A click made with the keyboard has a detail of 0 and passes this check too.
    button.addEventListener("click", ({ detail }) => {
      // The card has shrunk after the first click of a double click, and the next one may be under the pointer.
      if (detail < 2) void act({ sessionId, messageId, button, done, isAgents });
    });
    actions.append(button);
  };
  // A late card can't be accepted any more, but it can still be declined, so the second button is
  // added in either case.
  if (!preview.isLate) add("btn btn-main button-primary", texts[action].act, createScheduledDraftFromMessage);
  // "No, thanks" to a removal may also mean that the reminder isn't wanted any more.
  const dismiss = action === "remove" ? texts.remove.keep : "scheduled.cardDismiss";
  add("btn button-secondary", isAgents ? dismiss : texts.decline, rejectScheduledDraftFromMessage);
  return actions;
}
