import { fieldsOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { adaptOpencodeMessagesPage, type HistoryConversationPage } from "../events/index.ts";
import type { EngineSessionView } from "../view/index.ts";

const DEFAULT_PAGE_SIZE = 50;

export interface HistoryPageRequest {
  readonly limit?: number;
  /** The engine's cursor of the page before. */
  readonly before?: string | null;
  readonly withReverted?: boolean;
}

export async function readConversationPage(
  view: EngineSessionView,
  sessionId: string,
  { limit, before, withReverted }: HistoryPageRequest,
): Promise<HistoryConversationPage> {
  const page: unknown = await view.messages({
    limit: Number.isInteger(limit) ? limit : DEFAULT_PAGE_SIZE,
    ...(before ? { before } : {}),
    ...(withReverted && { withReverted }),
  });
  const cursor = nextCursor(page);
  return adaptOpencodeMessagesPage({
    items: isPlainRecord(page) ? page.data : page,
    sessionId,
    cursor,
    complete: cursor === null,
    before: before || null,
  });
}

/**
 * Gives the model back the turns that a rewind took from the engine but not from the transcript: the application
 * ended in between, or the engine answered too late. The next prompt would delete them for good.
 */
export async function restoreKeptTurns(
  view: EngineSessionView,
  sessionId: string,
  isKept: (turnId: string) => boolean,
): Promise<void> {
  const point = await view.revertPoint();
  if (!point) return;
  let firstGone: string | null = null;
  let before: string | null = null;
  do {
    const page = await readConversationPage(view, sessionId, { before, withReverted: true });
    for (const { turnId, engineMessageId } of page.conversation.toReversed()) {
      if (engineMessageId < point) return;
      if (!turnId) continue;
      if (isKept(turnId)) {
        await (firstGone ? view.revert(firstGone) : view.unrevert());
        return;
      }
      firstGone = engineMessageId;
    }
    before = page.nextBefore;
  } while (before);
}

/** Whether the engine session holds no message that the model would get. */
export async function isEmptyEngineSession(view: EngineSessionView): Promise<boolean> {
  let page = await view.messages({ limit: 1 });
  // A page comes without the messages that a rewind took back, and those are the newest.
  for (let before = nextCursor(page); page.data.length === 0 && before; before = nextCursor(page)) {
    page = await view.messages({ limit: DEFAULT_PAGE_SIZE, before });
  }
  return page.data.length === 0;
}

/**
 * The messages that a failed or broken-off summary has left at the session's end, newest first. With them the engine
 * would leave out what the summary was to replace, and write it anew before the next answer.
 */
export async function findUnfinishedSummary(view: EngineSessionView): Promise<string[]> {
  const { data } = await view.messages({ limit: DEFAULT_PAGE_SIZE });
  const messages = data.map((message) => {
    const { info, parts } = fieldsOf(message);
    return { info: fieldsOf(info), parts: recordsOf(parts) };
  });
  const before = messages.findLastIndex(({ info, parts }) => {
    const isUnfinished = info.summary === true && (Boolean(info.error) || !info.finish);
    return !isUnfinished && !parts.some(({ type }) => type === "compaction");
  });
  return messages
    .slice(before + 1)
    .map(({ info }) => textOf(info.id))
    .reverse();
}

/** All that the engine session holds, or that of a sub-agent, the newest page first. */
export async function* messagePages(
  view: EngineSessionView,
  subagent?: string,
): AsyncGenerator<ReturnType<typeof recordsOf>, void> {
  let before: string | null = null;
  do {
    const page = await view.messages({
      limit: DEFAULT_PAGE_SIZE,
      ...(before && { before }),
      ...(subagent && { subagent }),
    });
    yield recordsOf(page.data);
    before = nextCursor(page);
  } while (before);
}

export function nextCursor(page: unknown): string | null {
  if (!isPlainRecord(page)) return null;
  const header = page.response instanceof Response ? page.response.headers.get("x-next-cursor") : null;
  const cursor = header || page.cursor || page.next;
  return typeof cursor === "string" && cursor ? cursor : null;
}
