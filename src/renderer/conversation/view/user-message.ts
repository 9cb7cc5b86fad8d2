/*
 * Builds the article for a message of the user, with its badges, text, attachments and a button
 * that puts the message back into the input. A scheduled message holds a whole task prompt; it is
 * taken apart first, so that the reader sees, and can use again, just the instruction, while
 * title, lateness and time go into the badge.
 */
import clock from "lucide-static/icons/calendar-clock.svg?raw";
import again from "lucide-static/icons/corner-down-left.svg?raw";
import {
  isSteering,
  ownText,
  readTaskPrompt,
  type ScheduledRequest,
} from "../../../shared/conversation/index.ts";
import type { Attachment, ConversationMessage } from "../../../shared/records/index.ts";
import { $, el, icon, store, t, typeInstead, writeWords } from "../../base/index.ts";
import { renderAttachmentPreviews } from "../../content/index.ts";
import { pageParts } from "../page-parts.ts";
import { lateInWords } from "./late-runs.ts";
import { timeInWords } from "./times.ts";

export function drawUserMessage(sessionId: string, message: ConversationMessage): HTMLElement {
  const scheduled = readTaskPrompt(ownText(message));
  // `??` keeps an instruction that is empty; only a message that is no task prompt falls back to
  // its full text.
  const text = scheduled?.prompt ?? ownText(message);
  const isSteer = isSteering(message);
  const article = el("article", isSteer ? "runtime-user-message is-steer" : "runtime-user-message", {
    "data-turn-id": message.turnId || undefined,
  });
  if (isSteer)
    article.append(el("span", "runtime-user-steer-badge", { textContent: t("message.steerBadge") }));
  const time = timeInWords(message.timestamp);
  if (scheduled) article.append(scheduleBadge(scheduled, message.timestamp, time));
  const body = el("div", "runtime-user-body", { title: time || undefined });
  if (text) {
    const words = el("div", "runtime-user-text", { dir: "auto" });
    writeWords(words, text);
    body.append(words);
  }
  renderAttachmentPreviews(body, message.files ?? [], { sessionId });
  if (!scheduled)
    article.append(el("span", "runtime-user-label", { textContent: t("message.userTaskLabel") }));
  article.append(body);
  const files = message.files ?? [];
  // Text of nothing but spaces, without files, gets no button, as there would be nothing to use
  // again.
  if (text.trim() || files.length > 0) article.append(reEditButton(() => writeAgain(sessionId, text, files)));
  return article;
}

/** A task without a title of its own is named after the start of its instruction, which is not said twice. */
function scheduleBadge(scheduled: ScheduledRequest, startedAt = "", time = ""): HTMLElement {
  const { title, prompt, reminds } = scheduled;
  const badge = el("span", "runtime-user-schedule-badge");
  badge.append(icon(clock), t(reminds ? "message.reminder" : "message.scheduledTask"));
  // A message without a timestamp gives NaN here, not a time.
  const late = lateInWords(scheduled, Date.parse(startedAt));
  if (late) badge.append(el("span", "", { textContent: late }));
  // The title "New bookings" is shown above "Look in the mail…", but "Water the plants" is left
  // out when the instruction begins with these words. `bdi` keeps a title in another writing
  // direction from reordering its neighbours.
  if (!prompt.startsWith(title)) badge.append(el("bdi", "", { textContent: title, title }));
  if (time) badge.append(el("time", "", { textContent: time }));
  return badge;
}

function reEditButton(writeAgain: () => void): HTMLElement {
  const button = el("button", "runtime-user-edit", {
    type: "button",
    title: t("message.reEditHint"),
    onClick: writeAgain,
  });
  button.append(icon(again, { hasDirection: true }), t("message.reEdit"));
  return button;
}

/** The text takes the place of what is written, which undo brings back. Files are added to those that are there. */
function writeAgain(sessionId: string, text: string, files: readonly Attachment[]): void {
  const input = $("promptInput");
  if (input instanceof HTMLTextAreaElement) typeInstead(input, text);
  // Files are compared by name alone, so one that shares its name with a waiting file is not added
  // again.
  const attached = store.get("pendingFiles").map(({ name }) => name);
  // The text is empty because `typeInstead` has already put it into the input.
  pageParts.writeAgain(sessionId, {
    text: "",
    files: files.filter(({ name }) => !attached.includes(name ?? "")),
  });
}
