import type { QueuedTurn } from "../../../shared/channels/index.ts";
import {
  chooseDialog,
  client,
  keepChoice,
  keptChoice,
  type PageState,
  refusalSentence,
  scrollToBottom,
  showActionToast,
  showToast,
  store,
  t,
  typeText,
} from "../../base/index.ts";
import { attachmentDisplayPayload, attachmentSendPayload } from "../../content/index.ts";
import { hasPendingPrompts, runtimeStore } from "../../live-turn/index.ts";
import type { Outgoing } from "../drafts.ts";
import { tellWaiting } from "../message-queue.ts";
import type { ComposerParts } from "../parts.ts";
import { sendErrorMessage } from "./refusals.ts";
import { reclaimQueue, waitingMessages } from "./stop-turn.ts";

type Way = "send" | "queue" | "steer" | "interrupt";

const SLOW_SEND_MS = 2000;
const BUSY_CHOICE_KEY = "tovix.busyChoice";

const DELIVERIES = {
  send: client.sendMessage,
  // The main process lets a message wait by itself while a turn runs.
  queue: client.sendMessage,
  steer: client.steerMessage,
  interrupt: client.interruptAndSend,
};

/** Answers the function that sends what the composer holds. Whatever comes of it is told on the screen. */
export function createSendPrompt(parts: ComposerParts): () => Promise<void> {
  /** Conversations whose message was not taken out of the composer yet: the same words must not go twice. */
  const underWay = new Set<string>();
  let isBeginning = false;
  const canSteer = client
    .getFeatureFlags()
    .then(({ steer }) => Boolean(steer))
    .catch(() => false);

  return async () => {
    const { value } = parts.input;
    await parts.page.untilStateIsShown?.();
    // An earlier draft has come to these words: the person looks at both first.
    if (parts.input.value !== value) return;
    const projectId = store.get("activeProjectId");
    if (isBeginning) return;
    // Whoever writes where no conversation is open begins one.
    if (projectId && !store.get("activeSessionId") && hasMessage(parts)) {
      isBeginning = true;
      await parts.page.createSession(projectId).finally(() => {
        isBeginning = false;
      });
    }
    const sessionId = sessionToSendTo(parts);
    if (!sessionId || underWay.has(sessionId)) return;
    underWay.add(sessionId);
    let isHeld = true;
    const release = () => {
      // The next message may be under way by now.
      if (isHeld) underWay.delete(sessionId);
      isHeld = false;
    };
    try {
      await send(parts, sessionId, canSteer, release);
    } catch (error) {
      console.error("[composer] sending a message failed:", error);
      // Later than that it is in the conversation, and only the page could not show it.
      if (isHeld) showToast(sendErrorMessage({}));
    } finally {
      release();
    }
  };
}

const hasMessage = ({ input, intake }: ComposerParts): boolean =>
  input.value.trim() !== "" ||
  store.get("pendingFiles").length > 0 ||
  intake.isBusy(store.get("activeSessionId"));

/** Null when there is nothing to send, or nowhere to send it to. */
function sessionToSendTo(parts: ComposerParts): PageState["activeSessionId"] {
  const sessionId = store.get("activeSessionId");
  if (!hasMessage(parts)) return null;
  const reason =
    (store.get("projects").length === 0 && "toast.needProject") ||
    (!sessionId && "toast.needSession") ||
    (sessionId && runtimeStore.getTurnPhase(sessionId) === "stopping" && "toast.sessionStopping");
  if (reason) showToast(t(reason), "warning");
  return reason ? null : sessionId;
}

const isBeingChecked = (sessionId: string): boolean => runtimeStore.getTurnPhase(sessionId) === "finalizing";

/** What the next answer in words is for. */
const openQuestion = (sessionId: string): string | undefined =>
  runtimeStore.peekRuntimeSession(sessionId)?.liveTurn?.questions.keys().next().value;

/** An answer that is only being checked is complete: the next message does not wait for the check. */
const takesMessage = (sessionId: string): boolean =>
  runtimeStore.canSend(sessionId) || isBeingChecked(sessionId);

async function send(
  parts: ComposerParts,
  sessionId: string,
  canSteer: Promise<boolean>,
  release: () => void,
): Promise<void> {
  const { drafts, page } = parts;
  // A file that was dropped or pasted just before belongs to this message.
  await parts.intake.settled(sessionId);
  const draft = drafts.capture(sessionId);
  const typed = draft.text.trim();
  const isPlain = draft.files.length === 0;
  if (!typed && isPlain) return;

  const message = { sessionId, draft, text: await expandCommand(sessionId, typed) };
  if (isPlain && page.hasPendingUserQuestion(sessionId) && (await answerQuestion(parts, message, release)))
    return;

  if (takesMessage(sessionId)) return deliver(parts, message, "send", release);
  const isSteerable = !draft.marker && (await canSteer);
  const writeOn = catchTyping(parts.input);
  const releaseAndWriteOn = () => {
    release();
    writeOn();
  };
  // An answer to a question is words alone: a file reaches the running turn beside it.
  const isAnswer = isSteerable && !isPlain && page.hasPendingUserQuestion(sessionId);
  const way = isAnswer ? "steer" : await chooseWay(sessionId, isSteerable);
  if (way) await deliver(parts, message, way, releaseAndWriteOn).finally(writeOn);
  else writeOn();
}

/**
 * Whoever writes on does not expect a dialog, and would lose the words that it gets. Answers what to call once the
 * message has left the composer: then they stand there.
 */
function catchTyping(input: HTMLTextAreaElement): () => void {
  const caught = new AbortController();
  let typed = "";
  const take = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    const isText = [...key].length === 1 && !ctrlKey && !altKey && !metaKey;
    // Before any word, a space presses the button that has the focus.
    if (isText ? key === " " && !typed : key !== "Backspace" || !typed) return;
    event.preventDefault();
    typed = isText ? typed + key : typed.slice(0, -1);
  };
  addEventListener("keydown", take, { capture: true, signal: caught.signal });
  return () => {
    caught.abort();
    const end = input.value.length;
    if (typed) typeText(input, typed, { start: end, end });
    typed = "";
  };
}

async function expandCommand(sessionId: string, text: string): Promise<string> {
  if (!text.startsWith("/")) return text;
  const answer = await client.expandCommand(sessionId, text);
  return (answer.ok && answer.expanded?.prompt) || text;
}

/** The question was answered elsewhere, or its turn is over. */
const IS_DEAD = ["NO_PENDING_QUESTION", "NOT_PENDING", "NO_RUNNER"];

/** False when nobody waits for an answer any more: the words then are a message like any other. */
async function answerQuestion(
  parts: ComposerParts,
  message: Outgoing,
  release: () => void,
): Promise<boolean> {
  const { drafts, page } = parts;
  const { sessionId, draft, text } = message;
  const isCleared = takeOut(parts, message, release);
  const answer = await page.respondPendingUserQuestionFromComposer(sessionId, text);
  drafts.settle(message);
  if (answer.ok) {
    page.syncComposerForActiveSession();
    return true;
  }
  const isBack = !isCleared || drafts.restore(sessionId, draft);
  if (isBack && IS_DEAD.includes(answer.error ?? "")) return false;
  tellRefusal(parts, message, isBack, refusalSentence(answer, t("question.respondFailed")));
  return true;
}

/** Null keeps the message in the composer. Once the turn has ended there is nothing to choose: the message goes next. */
async function chooseWay(sessionId: string, canSteer: boolean): Promise<Way | null> {
  if (takesMessage(sessionId)) return "send";
  const ended = new AbortController();
  const needless = new Promise<Way>((resolve) => {
    const stopWatching = runtimeStore.subscribeRuntime(() => takesMessage(sessionId) && resolve("send"));
    ended.signal.addEventListener("abort", stopWatching);
  });
  const turn = runtimeStore.peekRuntimeSession(sessionId)?.liveTurn;
  const isAsking = turn ? hasPendingPrompts(turn) : false;
  // Who adds to a task does so in several short messages.
  const way = await chooseDialog<Way>({
    likely: keptChoice(BUSY_CHOICE_KEY),
    title: t("composer.busyChoiceTitle"),
    message: t(isAsking ? "composer.busyChoiceWaiting" : "composer.busyChoiceMessage"),
    options: [
      { value: "queue", label: t("composer.busyChoiceQueue") },
      ...(canSteer ? [{ value: "steer" as const, label: t("composer.busyChoiceSteer") }] : []),
      { value: "interrupt", label: t("composer.busyChoiceInterrupt"), danger: true },
    ],
    needless,
  });
  ended.abort();
  // Nobody stops a task by pressing Enter twice.
  if (way === "queue" || way === "steer") keepChoice(BUSY_CHOICE_KEY, way);
  return way;
}

async function deliver(
  parts: ComposerParts,
  message: Outgoing,
  way: Way,
  release: () => void,
): Promise<void> {
  const { drafts, page } = parts;
  const { sessionId, draft, text } = message;
  const files = draft.files.map(attachmentSendPayload);
  const shown = draft.files.map((file) => attachmentDisplayPayload(file, file));
  if ((await page.untilRoleHolds?.()) === false) return;
  const marked = draft.marker && (await page.characters?.characterAuthoringOptions(draft.marker, sessionId));
  if (draft.marker && marked === null) return;
  const modelSelection = await parts.modelPicker?.getModelSelectionSnapshot(sessionId);
  const options = modelSelection ? { ...marked, modelSelection } : marked;
  // Who speaks wants to see it said, wherever they have read before. What waits stands above the composer.
  if (way !== "queue" && sessionId === store.get("activeSessionId")) scrollToBottom();
  const waiting = way === "interrupt" ? waitingMessages(sessionId) : [];
  const goesPastCheck = isBeingChecked(sessionId);
  const question = files.length > 0 ? openQuestion(sessionId) : undefined;
  const isCleared = takeOut(parts, message, release);
  const shownFiles = shown.length > 0 ? shown : null;
  const answer = await tellIfSlow(sessionId, DELIVERIES[way](text, files, sessionId, shownFiles, options));
  drafts.settle(message);
  if (!answer.ok) {
    const isBack = !isCleared || drafts.restore(sessionId, draft);
    tellRefusal(parts, message, isBack, sendErrorMessage(answer));
    return;
  }
  if (store.get("setupHint")) void page.refreshStateLight();
  reclaimQueue(drafts, sessionId, waiting);
  if (answer.scheduledDraft) {
    // The message was written down before its card, and stands above it.
    if (sessionId === store.get("activeSessionId"))
      await page.renderConversation({ force: true, forceScrollBottom: true });
  } else {
    // Reading the files takes a while, in which another question may have come.
    if (answer.steered && question && question === openQuestion(sessionId)) {
      const words = [text, ...draft.files.map(({ name }) => name)].filter(Boolean).join("\n");
      const reply = await page.respondPendingUserQuestionFromComposer(sessionId, words);
      if (!reply.ok && !IS_DEAD.includes(reply.error ?? ""))
        showToast(refusalSentence(reply, t("question.respondFailed")));
    } else if (answer.steered) showToast(t("toast.messageSteered"), "info");
    // A turn that simply started needs no words, nor one that starts while the last answer is checked.
    else if (answer.queued && !goesPastCheck) tellWaiting(waitingNotice(answer));
    page.touchSessionUsage(sessionId);
  }
  page.syncComposerForActiveSession();
}

/** A message that has left the composer is nowhere to be seen until its turn begins, and a key store may be silent. */
async function tellIfSlow<Answer>(sessionId: string, answer: Promise<Answer>): Promise<Answer> {
  const timer = setTimeout(() => {
    if (runtimeStore.canSend(sessionId) || openQuestion(sessionId))
      showToast(t("toast.messageTakesLonger"), "info");
  }, SLOW_SEND_MS);
  return answer.finally(() => clearTimeout(timer));
}

/** Empties the composer for the next message. False when it was written in since: then all of it stays. */
function takeOut(
  { drafts, input, hideSuggestions }: ComposerParts,
  message: Outgoing,
  release: () => void,
): boolean {
  const isCleared = drafts.takeOut(message);
  release();
  hideSuggestions();
  input.focus();
  return isCleared;
}

/** Where something else was written by now, the person decides whether the refused words come back. */
function tellRefusal(
  { drafts }: ComposerParts,
  { sessionId, draft }: Outgoing,
  isBack: boolean,
  reason: string,
): void {
  if (isBack) showToast(reason);
  else showActionToast(reason, t("composer.putBack"), () => drafts.giveBack(sessionId, draft), "error", 0);
}

function waitingNotice(answer: QueuedTurn): string {
  if (answer.steerFellBack) return t("toast.steerFellBackToQueue");
  if (answer.priority) return t("toast.messagePriorityQueued");
  return t("toast.messageQueued", { count: answer.queueLength || 1 });
}
