/*
 * Builds the row of buttons below an assistant's answer and carries out what they do. The message
 * decides which buttons are made, and an answer that gets none gets no row. Handlers keep the
 * session and the message or turn they were built for, but retry and rewind read the committed
 * messages again on a click, since the conversation may have moved on. Requests go through
 * `client`, and a refusal or an exception ends in a toast. A rewind also replaces the stored
 * conversation, draws it anew and gives the user's question back for editing.
 */
import check from "lucide-static/icons/check.svg?raw";
import copy from "lucide-static/icons/copy.svg?raw";
import again from "lucide-static/icons/rotate-ccw.svg?raw";
import rewind from "lucide-static/icons/undo-2.svg?raw";
import type { RunningJob } from "../../../shared/channels/index.ts";
import { isSteering, ownText, readTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { mayBeOpened } from "../../../shared/turn/index.ts";
import {
  client,
  confirmDialog,
  el,
  icon,
  refusalSentence,
  showToast,
  t,
  tellNames,
  workspaceFolderOf,
} from "../../base/index.ts";
import { copyFormatted, disposeRendererTree } from "../../content/index.ts";
import {
  endingAsText,
  isUpForReview,
  liveTurnFromMessage,
  runtimeStore,
  turnArticles,
} from "../../live-turn/index.ts";
import { replaceConversation } from "../chrome/conversation-pages.ts";
import { pageParts } from "../page-parts.ts";
import {
  copyActionText,
  hasBrokenOff,
  isCurrentRetryTarget,
  mayAskAgain,
  renderConversation,
  shouldShowRetryAction,
  turnToRewind,
} from "../view/index.ts";

/**
 * How long the check mark stands in for the copy icon, in milliseconds.
 */
const DONE_MS = 1500;

/** Adds the row of what can be done with an answer, if there is anything. */
export function appendArticleActions(
  article: HTMLElement,
  sessionId: string,
  message: ConversationMessage,
): void {
  const row = el("div", "assistant-article-actions");
  if (shouldShowRetryAction(message)) {
    row.append(buildRetryAction(sessionId, message));
    // Depends on two things besides the retry button: the page must have supplied a way to open
    // diagnostics, and the answer must have broken off.
    if (pageParts.openDiagnostics && hasBrokenOff(message))
      row.append(buildDiagnoseAction(pageParts.openDiagnostics));
  }
  // Notes of the record go before those of the message itself. With neither, the empty list is
  // judged.
  if (message.turnId && mayBeOpened(message.record?.meta?.notes ?? message.meta?.notes ?? []))
    row.append(buildOpenAction(sessionId, message.turnId));
  const text = textToCopy(message);
  if (text) row.append(buildCopyAction(text, sessionId));
  const turnId = turnToRewind(message);
  if (mayAskAgain(message)) row.append(buildAgainAction(sessionId, message));
  if (turnId) row.append(buildRewindAction(sessionId, turnId));
  const earlier = message.meta?.earlierTurns ?? [];
  if (earlier.length > 0) row.append(buildEarlierAction(sessionId, earlier));
  if (row.hasChildNodes()) article.append(row);
}

/**
 * An empty ending falls through to the second source as well, because `||` and not `??` joins
 * them. If both are empty, the row gets no copy button.
 */
const textToCopy = (message: ConversationMessage): string =>
  endingAsText(liveTurnFromMessage(message)) || copyActionText(message);

const textButton = (className: string, key: string): HTMLButtonElement =>
  el("button", `btn btn-edged assistant-action-btn ${className}`, {
    type: "button",
    textContent: t(key),
  });

/**
 * The drawing has no words, so the translated text serves as the name for screen readers and as
 * the tooltip.
 */
function iconButton(className: string, drawing: string, key: string): HTMLButtonElement {
  const button = el("button", `icon-btn assistant-icon-btn ${className}`, {
    type: "button",
    "aria-label": t(key),
    title: t(key),
  });
  button.append(icon(drawing));
  return button;
}

const buildRetryAction = (sessionId: string, message: ConversationMessage) =>
  retryOnClick(textButton("assistant-retry-btn", "turn.retry"), sessionId, message);

/** An answer that did not fail has it too, but only the latest one shows it. */
const buildAgainAction = (sessionId: string, message: ConversationMessage) =>
  retryOnClick(iconButton("assistant-again-btn", again, "turn.again"), sessionId, message);

/**
 * Shared by both buttons that ask again. The button is locked before the request and released on a
 * refusal or an exception; after a success it stays locked, so the same answer can't be sent for
 * twice.
 */
function retryOnClick(
  button: HTMLButtonElement,
  sessionId: string,
  message: ConversationMessage,
): HTMLButtonElement {
  button.addEventListener("click", async () => {
    // What is sent again is always the latest message.
    if (!isCurrentRetryTarget(messagesOf(sessionId), message)) {
      // The message was the latest when the button was drawn but isn't now. The button could only
      // repeat this refusal, so it goes.
      showToast(t("turn.retryStale"), "warning");
      button.remove();
      return;
    }
    button.disabled = true;
    try {
      const answer = await client.retryLastMessage(sessionId);
      // It hides while the turn runs.
      if (answer.ok) return;
      showToast(refusalSentence(answer, t("turn.retryFailed")));
    } catch (error) {
      console.error("[conversation] the message was not sent again:", error);
      showToast(t("turn.retryFailed"));
    }
    button.disabled = false;
  });
  return button;
}

/** For files that were closed to the other conversations, maybe for nothing. The note that names them then says that they are open. */
function buildOpenAction(sessionId: string, turnId: string): HTMLButtonElement {
  const button = textButton("assistant-open-files-btn", "permission.openToAll");
  button.addEventListener("click", async () => {
    button.disabled = true;
    try {
      const answer = await client.openClosedFiles(sessionId, turnId);
      // Success needs both: an answer that is ok but says the files are not open falls through to
      // the toast and unlocks the button. After a success it stays locked.
      if (answer.ok && answer.isOpen) return;
    } catch (error) {
      console.error("[conversation] closed files were not opened:", error);
    }
    showToast(t("turn.openFailed"), "warning");
    button.disabled = false;
  });
  return button;
}

function buildDiagnoseAction(openDiagnostics: () => void): HTMLButtonElement {
  const button = textButton("assistant-diagnose-btn", "turn.diagnoseRepair");
  button.addEventListener("click", openDiagnostics);
  return button;
}

/**
 * The text is fixed when the button is built, while the workspace folder is looked up at each
 * click.
 */
function buildCopyAction(text: string, sessionId: string): HTMLButtonElement {
  const button = iconButton("assistant-copy-answer-btn", copy, "message.copyAnswer");
  let timer: ReturnType<typeof setTimeout> | undefined;
  const show = (isDone: boolean) => {
    button.replaceChildren(icon(isDone ? check : copy));
    button.classList.toggle("is-done", isDone);
  };
  button.addEventListener("click", async () => {
    if (!(await copyFormatted(text, workspaceFolderOf(sessionId)))) {
      showToast(t("common.copyFailed"), "warning");
      return;
    }
    show(true);
    // A second click starts the time afresh. Copying at 0 and again at 1000 ms, the first timer
    // would otherwise take the mark away at 1500 ms, just 500 ms after the second copy.
    clearTimeout(timer);
    timer = setTimeout(show, DONE_MS, false);
  });
  return button;
}

/** Shows below the answer what stood in its place before the user asked for another. */
function buildEarlierAction(sessionId: string, turnIds: readonly string[]): HTMLButtonElement {
  const button = textButton("assistant-earlier-btn", "turn.earlierAnswers");
  button.ariaExpanded = "false";
  // Holds the open list and so also tells which way the next click goes. Closing drops it, and
  // opening again asks the main process anew.
  let shown: HTMLElement | null = null;
  button.addEventListener("click", async () => {
    if (shown) {
      // The drawn content is disposed of while the reference is still there, before the element
      // leaves the page.
      disposeRendererTree(shown);
      shown.remove();
      shown = null;
      button.ariaExpanded = "false";
      return;
    }
    // Locked while reading, so that a second click can't fetch and add the list twice.
    button.disabled = true;
    try {
      const answer = await client.getEarlierAnswers(sessionId, turnIds);
      // Thrown so that a refusal takes the same way as a failed call: log, toast, and the button
      // unlocked.
      if (!answer.ok) throw new Error(answer.error);
      shown = el("div", "assistant-earlier-answers");
      // Turns the order of the reply round: first, second, third is shown as third, second, first.
      // `toReversed` leaves the reply's own array as it was.
      shown.append(...answer.answers.toReversed().map((one) => drawEarlierAnswer(sessionId, one)));
      button.parentElement?.append(shown);
      button.ariaExpanded = "true";
    } catch (error) {
      console.error("[conversation] earlier answers not read:", error);
      showToast(t("turn.earlierFailed"), "warning");
    } finally {
      button.disabled = false;
    }
  });
  return button;
}

/**
 * An earlier answer is drawn sealed and can just be copied. Retry and rewind work on the present
 * conversation, where it no longer stands.
 */
function drawEarlierAnswer(sessionId: string, answer: ConversationMessage): HTMLElement {
  const turn = liveTurnFromMessage(answer);
  const article = turnArticles.renderSealedTurnArticle(turn, Boolean(answer.failed), sessionId);
  const row = el("div", "assistant-article-actions");
  row.append(buildCopyAction(textToCopy(answer), sessionId));
  article.append(row);
  return article;
}

function buildRewindAction(sessionId: string, turnId: string): HTMLButtonElement {
  const button = iconButton("assistant-rewind-btn", rewind, "message.rewind");
  button.addEventListener("click", async () => {
    const messages = messagesOf(sessionId);
    // All from the first message of this turn to the end would go. It is worked out at the click,
    // so turns added since the button was drawn are counted.
    const gone = messages.slice(messages.findIndex((message) => turnToRewind(message) === turnId));
    const turnIds = gone.flatMap((message) => turnToRewind(message) ?? []);
    const canReject = isUpForReview(sessionId, turnIds);
    // Jobs may also belong to answers that were replaced by asking again, so their turns are
    // searched too.
    const jobs = await jobsOf(sessionId, [
      ...turnIds,
      ...gone.flatMap(({ meta }) => meta?.earlierTurns ?? []),
    ]);
    const isConfirmed = await confirmDialog({
      title: t("message.rewindTitle"),
      message: [
        t("message.rewindConfirm"),
        ...(canReject ? [" ", t("message.rewindFiles")] : []),
        ...(jobs.length > 0
          ? [" ", t("message.rewindJobs", { names: tellNames(jobs.map(({ name }) => name)) })]
          : []),
      ],
      confirmText: t("message.rewind"),
      danger: true,
    });
    if (!isConfirmed) return;
    button.disabled = true;
    try {
      // Jobs are stopped after the rewind has succeeded. A refused one leaves the conversation as
      // it was, and its jobs must run on.
      if (!(await rewindTo(sessionId, turnId))) return;
      // One that does not end at once stays in sight above the composer, and the main process goes on trying.
      for (const { id } of jobs) void client.stopJob(id);
    } catch (error) {
      console.error("[conversation] the conversation was not rewound:", error);
      showToast(t("message.rewindFailed"), "warning");
    } finally {
      button.disabled = false;
    }
  });
  return button;
}

/** What these turns have left running. Nobody would hear of its end any more, and it may write over what is made next. */
async function jobsOf(sessionId: string, turnIds: readonly string[]): Promise<RunningJob[]> {
  // A refused list counts as no jobs: the question then names none.
  const running = await client.listRunningJobs();
  return running.ok
    ? running.jobs.filter((job) => job.sessionId === sessionId && turnIds.includes(job.turnId))
    : [];
}

/** False when all stays as it was. */
async function rewindTo(sessionId: string, turnId: string): Promise<boolean> {
  const answer = await client.rewindSession(sessionId, turnId);
  if (!answer.ok) {
    const reason =
      answer.error === "BUSY" ? t("message.rewindBusy") : refusalSentence(answer, t("message.rewindFailed"));
    showToast(reason, "warning");
    return false;
  }
  // Has to come before the replacement, because afterwards the store no longer holds the messages
  // that are being taken back.
  const question = questionOf(turnId, messagesOf(sessionId), answer.conversation);
  await replaceConversation(sessionId, answer.conversation);
  renderConversation(sessionId, { force: true, forceScrollBottom: true });
  // Comes last, when the shortened conversation is already stored and drawn.
  if (question) pageParts.writeAgain(sessionId, question);
  return true;
}

/**
 * Reads the store at each call, so a handler sees the present messages and not those of the time
 * it was built.
 */
const messagesOf = (sessionId: string) => runtimeStore.getRuntimeSession(sessionId).committedMessages;

/**
 * What the turn answered, with the words that joined it meanwhile. A repeated turn answers the first one's question. Null
 * when the question stays: then the assistant had begun by itself, as after the end of a job.
 */
function questionOf(
  turnId: string,
  before: readonly ConversationMessage[],
  left: readonly ConversationMessage[],
) {
  // For an unknown turn this is -1, the slice below is then empty, and the result is null.
  const turn = before.findIndex((message) => message.turnId === turnId);
  // Looks backwards from the turn's first message for a user's message that isn't steering. If the
  // question has turn A and its repeated answer turn B, the search starts at the answer and finds
  // the question of A.
  const asked = before
    .slice(0, turn + 1)
    .findLast((message) => message.role === "user" && !isSteering(message));
  if (!asked || left.some((message) => message.turnId === asked.turnId)) return null;
  // Steering messages were passed over in the search but belong here: they share the question's
  // turn, so their words and files come back with it.
  const said = before.filter((message) => message.role === "user" && message.turnId === asked.turnId);
  const texts = said.map((message) => readTaskPrompt(ownText(message))?.prompt ?? ownText(message));
  // Empty texts are dropped before joining, so a message with files alone leaves no blank gap:
  // "a", "" and "b" give "a" and "b" with one empty line between.
  return { text: texts.filter(Boolean).join("\n\n"), files: said.flatMap(({ files }) => files ?? []) };
}
