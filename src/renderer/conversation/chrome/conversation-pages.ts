import type { ConversationPage } from "../../../shared/channels/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { client, cssEscape, refusalSentence, store, t } from "../../base/index.ts";
import { hydrateBlobRefs } from "../../content/index.ts";
import {
  mergeLatestConversationPage,
  mergeOlderConversationPage,
  runtimeStore,
} from "../../live-turn/index.ts";
import { pageParts } from "../page-parts.ts";
import { isSessionViewAtBottom, renderConversation } from "../view/index.ts";
import { revealConversation } from "./reveal.ts";
import { whileShown } from "./switches.ts";

const CONVERSATION_PAGE_SIZE = 50;
/** The main process read what it has stored; the engine's own history may hold more. */
const LOCAL_SOURCE = "tovix-local-first";

/** How far back a conversation is loaded. */
interface LoadedPages {
  hasMore: boolean;
  /** Where the next older page ends; 0 when that is not known. */
  nextBefore: number;
  total: number;
}

type IsCurrent = () => boolean;

const loaded = new Map<string, LoadedPages>();
/** Conversations whose next older page is on its way. */
const loadingOlder = new Set<string>();

const integerOr = (value: unknown, other: number): number =>
  Number.isInteger(value) ? Number(value) : other;
const messagesOf = (sessionId: string) => runtimeStore.getRuntimeSession(sessionId).committedMessages;
const withNewest = (
  sessionId: string,
  { conversation }: Pick<ConversationPage, "conversation">,
): ConversationMessage[] =>
  mergeLatestConversationPage(messagesOf(sessionId), conversation.map(hydrateBlobRefs));

/**
 * Loads the newest messages, at once from what is stored, and looks behind for what only the engine knows. Nothing
 * is written for a conversation that is no longer the current one. Answers all loaded messages.
 */
export async function loadNewestPage(
  sessionId: string,
  isCurrent: IsCurrent,
): Promise<ConversationMessage[]> {
  const options = { limit: CONVERSATION_PAGE_SIZE, preferLocal: true };
  const panel = document.querySelector<HTMLElement>(
    `.session-messages[data-session-id="${cssEscape(sessionId)}"]`,
  );
  // Until it is known to be empty, it must not look so.
  const isBlank = messagesOf(sessionId).length === 0 && loaded.get(sessionId)?.total !== 0;
  if (panel && isBlank) panel.dataset.loading = "";
  const page = await client.getSessionConversation(sessionId, options);
  if (!page.ok) {
    console.warn("[session] failed to load conversation:", page.detail || page.error);
    if (panel && isBlank) panel.dataset.unreadable = refusalSentence(page, t("toast.loadConversationFailed"));
    return messagesOf(sessionId);
  }
  delete panel?.dataset.loading;
  delete panel?.dataset.unreadable;
  const messages = withNewest(sessionId, page);
  const total = integerOr(page.total, messages.length);
  loaded.set(sessionId, { hasMore: page.hasMore, nextBefore: integerOr(page.nextBefore, 0), total });
  if (!isCurrent()) return messages;
  takeOver(sessionId, messages, total);
  if (page.officialRefreshRecommended)
    refreshFromEngine(sessionId, isCurrent).catch((error: unknown) =>
      console.warn("[session] failed to refresh official conversation:", error),
    );
  return messages;
}

/** For the newest messages as a request's answer brings them. */
export function takeNewestMessages(sessionId: string, conversation: ConversationMessage[]): void {
  runtimeStore.syncCommittedMessages(sessionId, withNewest(sessionId, { conversation }));
}

/** Completes the page from the engine's history, if the engine runs anyway. */
async function refreshFromEngine(sessionId: string, isCurrent: IsCurrent): Promise<void> {
  const options = { limit: CONVERSATION_PAGE_SIZE, allowEngineSpawn: false };
  const page = await client.getSessionConversation(sessionId, options);
  if (!page.ok || page.source === LOCAL_SOURCE || !isCurrent()) return;
  const messages = withNewest(sessionId, page);
  const before = loaded.get(sessionId);
  const total = Math.max(integerOr(page.total, 0), before?.total ?? 0, messages.length);
  loaded.set(sessionId, {
    hasMore: page.hasMore || (before?.hasMore ?? false),
    nextBefore: integerOr(page.nextBefore, before?.nextBefore ?? 0),
    total,
  });
  takeOver(sessionId, messages, total);
  revealConversation(sessionId, isSessionViewAtBottom(sessionId));
}

/**
 * Loads what was said before the loaded messages, as far as it takes to find anything new. False when there is
 * nothing, or when it could not be read: then the next try begins where this one ended.
 */
export async function loadOlderConversationForSession(sessionId: string): Promise<boolean> {
  if (!loaded.get(sessionId)?.hasMore || loadingOlder.has(sessionId)) return false;
  loadingOlder.add(sessionId);
  try {
    while (loaded.get(sessionId)?.hasMore) if (await loadOlderPage(sessionId)) return true;
    return false;
  } finally {
    loadingOlder.delete(sessionId);
  }
}

async function loadOlderPage(sessionId: string): Promise<boolean> {
  const before = loaded.get(sessionId)?.nextBefore ?? 0;
  const options = { before, limit: CONVERSATION_PAGE_SIZE, allowEngineSpawn: false };
  const page = await client.getSessionConversation(sessionId, options);
  if (!page.ok) throw new Error(page.detail || page.error);
  const known = messagesOf(sessionId);
  const messages = mergeOlderConversationPage(page.conversation.map(hydrateBlobRefs), known);
  const nextBefore = integerOr(page.nextBefore, 0);
  // A page that leads no further back would come again for ever.
  const hasMore = page.hasMore && page.conversation.length > 0 && nextBefore > 0 && nextBefore !== before;
  const total = integerOr(page.total, messages.length);
  loaded.set(sessionId, { hasMore, nextBefore, total });
  if (messages.length <= known.length) return false;
  takeOver(sessionId, messages, total);
  renderConversation(sessionId, { preserveScroll: true, windowCount: messages.length });
  return true;
}

/** Takes over a conversation whose end was removed. What is loaded of it begins anew, so that nothing is missing. */
export async function replaceConversation(
  sessionId: string,
  messages: readonly ConversationMessage[],
): Promise<void> {
  runtimeStore.forgetLiveTurn(sessionId);
  runtimeStore.syncCommittedMessages(sessionId, messages.map(hydrateBlobRefs));
  await loadNewestPage(sessionId, whileShown(sessionId));
}

function takeOver(sessionId: string, messages: readonly ConversationMessage[], total: number): void {
  runtimeStore.syncCommittedMessages(sessionId, messages);
  countMessages(sessionId, total);
}

/** Asks what is stored: the page holds only the end of a conversation, and nothing of one out of sight. */
export async function recountMessages(sessionId: string): Promise<void> {
  const page = await client.getSessionConversation(sessionId, { limit: 1, storedOnly: true });
  if (page.ok) countMessages(sessionId, page.total);
  else console.warn("[session] the messages were not counted:", page.detail || page.error);
}

/** The tree shows how long the whole conversation is, not how much of it is loaded. */
function countMessages(sessionId: string, messageCount: number): void {
  const projects = store.get("projects");
  const listed = projects.flatMap(({ sessions }) => sessions).find(({ id }) => id === sessionId);
  if (!listed || listed.messageCount === messageCount) return;
  const counted = projects.map((project) => ({
    ...project,
    sessions: project.sessions.map((session) =>
      session.id === sessionId ? { ...session, messageCount } : session,
    ),
  }));
  store.set("projects", counted);
  pageParts.updateProjectTreeChrome();
}
