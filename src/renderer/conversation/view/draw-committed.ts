import type { ConversationMessage } from "../../../shared/records/index.ts";
import { detachAutoFollowForUserNavigation, drawAmong } from "../../base/index.ts";
import {
  atNextFrame,
  getSessionDiffEntries,
  type RuntimeSession,
  resolveTurnDiffEntries,
  runtimeStore,
} from "../../live-turn/index.ts";
import { isCurrentRetryTarget } from "./answer-model.ts";
import {
  committedMessagesForRender,
  isCommittedRenderCurrent,
  mergeSwitchNotices,
  messageTimestampMs,
  orderCommittedMessages,
} from "./committed-model.ts";
import { drawMessage, removeArticle } from "./draw-message.ts";
import { addGuestLines } from "./guest-lines.ts";
import { viewHooks } from "./hooks.ts";
import { changeList } from "./keep-place.ts";
import { liveInsertAnchorTurnId, shouldSkipCommittedAssistantForLiveTurn, turnIdOf } from "./live-model.ts";
import { drawQuietRuns, foldQuietRuns, isQuietRuns, type QuietRuns } from "./quiet-runs.ts";
import { messageKey } from "./render-keys.ts";
import { looksSame } from "./same-message.ts";
import { peekSessionView, type SessionView } from "./session-panels.ts";
import { dayInWords } from "./times.ts";

/*
 * Makes a panel's list what the conversation's messages are. The newest are drawn first, at once; what lies above
 * follows over the next frames, so that opening a long conversation takes no longer than opening a short one.
 */

/** The first pass fills the screen; those after it leave the frames smooth. */
const FIRST_PASS_MS = 25;
const PASS_MS = 10;
/** Articles that get into the list together: each time moves all that lie below. */
const PLACED_TOGETHER = 40;

export interface CommittedOptions {
  /** Draws exactly this many of the latest messages. */
  windowCount?: number;
  /** Lets go of what lies above the usual window. */
  trim?: boolean;
  /** An empty conversation is one, not merely one that is not loaded. */
  force?: boolean;
}

interface Entry {
  readonly key: string;
  readonly message: ConversationMessage;
}

/** What belongs on the page, oldest first, each message once. */
function wantedEntries(view: SessionView, session: RuntimeSession, options: CommittedOptions): Entry[] {
  const { sessionId, oldestKey } = view;
  const { windowCount, trim } = options;
  const { committedMessages, switchNotices, liveTurn } = session;
  // A conversation in which only a role was chosen is still empty, and keeps what it offers.
  const notices = committedMessages.length > 0 ? switchNotices : [];
  const merged = mergeSwitchNotices(committedMessages, notices, liveTurn);
  const ordered = addGuestLines(orderCommittedMessages(merged), liveTurn);
  const all = foldQuietRuns(
    ordered,
    view.openRuns,
    (answer) =>
      changedFilesOf(view, answer) === 0 &&
      !answer.record?.artifacts?.length &&
      !shouldSkipCommittedAssistantForLiveTurn(session, answer),
  );
  const start = all.length - committedMessagesForRender(all, { sessionId, windowCount }).length;
  const named = all.map((message, position) => ({ key: messageKey(message, position), message }));
  const oldest = trim || !oldestKey ? -1 : named.findIndex(({ key }) => key === oldestKey);
  const wanted = new Map<string, Entry>();
  for (const entry of named.slice(oldest < 0 ? start : Math.min(start, oldest)))
    if (!wanted.has(entry.key) && !shouldSkipCommittedAssistantForLiveTurn(session, entry.message))
      wanted.set(entry.key, entry);
  return [...wanted.values()];
}

/** What commands have changed is known only after the answer, and that of a stopped turn does not hold it. */
function changedFilesOf({ sessionId }: SessionView, message: ConversationMessage): number {
  if (message.role !== "assistant") return 0;
  const turn = { turnId: turnIdOf(message), fileChanges: message.record?.fileChanges ?? [] };
  return resolveTurnDiffEntries(turn, sessionId).length;
}

function isDrawn(view: SessionView, { key, message }: Entry): boolean {
  const { drawn } = view;
  const known = drawn.get(key);
  if (!known || !looksSame(known.message, message)) return false;
  if (known.changedFiles !== changedFilesOf(view, message)) return false;
  // The next comparison is with the newest copy, which is mostly the very same.
  if (known.message !== message) drawn.set(key, { ...known, message });
  return true;
}

/** Lists of messages are replaced, never changed: the growing answer of a running turn draws none of them anew. */
function isUnchanged(view: SessionView, session: RuntimeSession, options: CommittedOptions): boolean {
  const { committedMessages, switchNotices, liveTurn } = session;
  const from = [
    committedMessages,
    switchNotices,
    liveTurn?.turnId,
    liveTurn?.final,
    liveTurn?.speaker,
    options.trim,
    options.windowCount,
    getSessionDiffEntries(view.sessionId).length,
  ];
  const isSame = view.drawing === null && from.every((part, index) => part === view.drawnFrom[index]);
  view.drawnFrom = from;
  return isSame && !options.force;
}

export function drawCommittedMessages(
  view: SessionView,
  session: RuntimeSession,
  options: CommittedOptions,
): void {
  if (isUnchanged(view, session, options)) return;
  // The messages of a conversation that was not shown for long are let go of, and come back with its next page.
  if (session.committedMessages.length === 0 && !options.force) return;
  const entries = wantedEntries(view, session, options);
  const keys = new Set(entries.map(({ key }) => key));
  const gone = [...view.drawn].filter(([key]) => !keys.has(key));
  const pending = entries.filter((entry) => !isDrawn(view, entry));
  view.oldestKey = entries[0]?.key ?? null;
  if (gone.length === 0 && pending.length === 0 && view.drawing === null) return;

  const mine = Symbol("drawing");
  view.drawing = mine;
  /** What the first pass has drawn is placed at once, however little it is. */
  let waiting = PLACED_TOGETHER;
  const pass = (budgetMs: number) => {
    if (view.drawing !== mine) return;
    waiting += drawNewest(view, pending, budgetMs);
    const isLast = pending.length === 0;
    if (isLast) view.drawing = null;
    if (isLast || waiting >= PLACED_TOGETHER || !fillsScreen(view)) {
      waiting = 0;
      placeArticles(view, session, entries);
    }
    // Also while others still wait: a card that was drawn anew would be taller for a moment, and move the reader.
    viewHooks().arrangeScheduledDrafts(view.list);
    if (!isLast) atNextFrame(() => changeList(view, () => pass(PASS_MS)));
  };
  changeList(view, () => {
    for (const [key, { article }] of gone) {
      view.drawn.delete(key);
      if (article) removeArticle(article);
    }
    pass(FIRST_PASS_MS);
  });
}

const fillsScreen = ({ panel }: SessionView): boolean => panel.scrollHeight > panel.clientHeight;

/** Takes messages from the end of the list until the time is over. Answers how many they were. */
function drawNewest(view: SessionView, pending: Entry[], budgetMs: number): number {
  const end = performance.now() + budgetMs;
  let count = 0;
  for (let entry = pending.pop(); entry; entry = performance.now() < end ? pending.pop() : undefined) {
    drawEntry(view, entry);
    count += 1;
  }
  return count;
}

/** Draws a message anew, or for the first time: then an answer takes over the article in which its turn ran. */
function drawEntry(view: SessionView, { key, message }: Entry): void {
  const { drawn, liveArticles } = view;
  const isAnswer = message.role === "assistant";
  const live = isAnswer ? liveArticles.get(turnIdOf(message)) : undefined;
  if (live) liveArticles.delete(live.turn.turnId);
  const known = drawn.get(key)?.article ?? null;
  const current = known ?? live?.article ?? null;
  const article = isQuietRuns(message)
    ? drawQuietRuns(message, current, () => toggleRuns(view, message))
    : drawMessage(view, message, key, isAnswer ? current : null);
  if (article) article.dataset.messageKey = key;
  drawn.set(key, { message, article, changedFiles: changedFilesOf(view, message) });
  if (article && current?.isConnected && current !== article) current.before(article);
  for (const old of [known, live?.article]) if (old && old !== article) removeArticle(old);
}

function toggleRuns(view: SessionView, { quiet }: QuietRuns): void {
  for (const id of quiet.turnIds) {
    if (quiet.isOpen) view.openRuns.delete(id);
    else view.openRuns.add(id);
  }
  // Whoever opens the line reads on from it.
  detachAutoFollowForUserNavigation(view.panel);
  view.drawnFrom = [];
  const session = runtimeStore.getRuntimeSession(view.sessionId);
  drawAmong(session, () => drawCommittedMessages(view, session, {}));
}

/** Opens the line that stands for a turn. False when there is none. */
export function openQuietRun(view: SessionView, turnId: string): boolean {
  for (const { message } of view.drawn.values()) {
    if (!isQuietRuns(message) || message.quiet.isOpen || !message.quiet.turnIds.includes(turnId)) continue;
    toggleRuns(view, message);
    return true;
  }
  return false;
}

function placeArticles(view: SessionView, session: RuntimeSession, entries: readonly Entry[]): void {
  const { list, drawn, liveArticles } = view;
  const running = liveArticles.get(liveInsertAnchorTurnId(session))?.article ?? null;
  /** The next element whose place is known; an ended turn without a committed answer stays where it is. */
  const following = (article: Element): Element | null => {
    let next = article.nextElementSibling;
    while (next && next !== running && !next.hasAttribute("data-message-key")) next = next.nextElementSibling;
    return next;
  };
  let next: Element | null = running;
  /** What comes in above older acquaintances is far from the screen, and needs no layout before it is near. */
  let isAbove = false;
  for (const { key } of entries.toReversed()) {
    const article = drawn.get(key)?.article;
    if (!article) continue;
    if (article.parentElement === list) isAbove = true;
    else article.classList.toggle("is-above", isAbove);
    if (article.parentElement !== list || following(article) !== next) list.insertBefore(article, next);
    next = article;
  }
  markDays(view, entries);
  const target = entries.findLast(({ message }) => isCurrentRetryTarget(session.committedMessages, message));
  const latest = drawn.get(target?.key ?? "")?.article;
  for (const button of list.querySelectorAll<HTMLElement>(".assistant-again-btn, .assistant-retry-btn"))
    button.hidden = !latest?.contains(button);
}

/** A question of another day than what stands before it says so. The first one does, unless it is of today. */
function markDays({ drawn }: SessionView, entries: readonly Entry[]): void {
  let before = dayOf(new Date());
  for (const { key, message } of entries) {
    const time = messageTimestampMs(message);
    const article = drawn.get(key)?.article;
    if (time === null) continue;
    const day = dayOf(new Date(time));
    if (article?.matches(".runtime-user-message")) {
      if (day === before) delete article.dataset.day;
      else article.dataset.day ||= dayInWords(new Date(time));
    }
    before = day;
  }
}

const dayOf = (date: Date): string => `${date.getFullYear()}-${date.getMonth()}-${date.getDate()}`;

/** Whether the page shows exactly the messages that it should. */
export function isConversationRenderCurrent(sessionId: string): boolean {
  const view = peekSessionView(sessionId);
  if (!view) return false;
  const entries = wantedEntries(view, runtimeStore.getRuntimeSession(sessionId), { trim: true });
  return isCommittedRenderCurrent({
    hasSessionView: true,
    hasRenderedContent: view.list.hasChildNodes(),
    renderedKeyCount: view.drawn.size,
    renderMessageCount: entries.length,
    unrenderedCount: entries.filter((entry) => !isDrawn(view, entry)).length,
  });
}
