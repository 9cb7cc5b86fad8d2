/*
 * Reads scheduled tasks and the still open draft cards from the local databases and adds to each
 * the title of its conversation. The two readers share one task store, one message database and
 * one message store, kept in the closure of createTaskReaders and opened when first needed. Cards
 * and tasks are matched against the session index, which readOpenConversations reads afresh each
 * time, and titles pass through titlesToTell before they are given out.
 */
import { existsSync } from "node:fs";
import { isCardOpen, taskIdOfCard } from "../../../shared/turn/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { readJsonFile } from "../../base/index.ts";
import { blobStoreDir, messageDbPath, scheduledTasksDbPath, sessionsIndexPath } from "../../config/index.ts";
import { ownerScopeFromPrincipal } from "../../identity/index.ts";
import type { Db, MessageStore, ScheduledTaskStore, StoredTask } from "../../store/index.ts";
import type { ReadOpenCards, ReadTasks } from "./schedule-tools.ts";

/** Opens the databases at the first call, beside the main process, and only reads them. */
export function createTaskReaders(): {
  readonly readTasks: ReadTasks;
  readonly readOpenCards: ReadOpenCards;
} {
  let store: ScheduledTaskStore | undefined;
  let db: Db | undefined;
  let messages: MessageStore | undefined;
  const openStore = async () => {
    // Looked for at each call until a store is open, so a database that is created later is found
    // without a restart.
    if (!store && !existsSync(scheduledTasksDbPath())) return null;
    const { ScheduledTaskStore } = await import("../../store/index.ts");
    // No await stands between this check and the assignment, so overlapping calls end up with the
    // same store.
    store ??= new ScheduledTaskStore(scheduledTasksDbPath());
    return store;
  };
  const openMessages = async () => {
    const stores = await import("../../store/index.ts");
    db ??= stores.openMessageDatabase(messageDbPath());
    return { ...stores, db };
  };
  const characterFor = async ({ ownerPrincipal, sessionId, characterId }: StoredTask) => {
    const { db, currentConversationSnapshot, RevisionRows } = await openMessages();
    const owner = ownerScopeFromPrincipal(ownerPrincipal) ?? "";
    // Goes from the task to its conversation's snapshot, from there to a character revision, and
    // from that row to the name. A missing row gives undefined.
    const speaks = currentConversationSnapshot(db, textOf(sessionId), owner, textOf(characterId));
    return new RevisionRows(db, "character").head(owner, speaks?.characterRevisionId ?? "")?.display_name;
  };
  const readOpenCards: ReadOpenCards = async () => {
    const offered = (await openStore())?.offeredCards() ?? [];
    // With nothing offered, the message database is never opened.
    if (offered.length === 0) return [];
    const { db, BlobStore, MessageStore } = await openMessages();
    messages ??= new MessageStore(db, new BlobStore(blobStoreDir()));
    const conversations = await readOpenConversations();
    const titles = await titlesToTell(conversations);
    // Each offer gives one card or none, since flatMap drops the empty arrays. When the
    // conversation list is null, no card is held back for its conversation.
    return offered.flatMap(({ messageId, ...place }) => {
      const meta = messages?.getById(messageId)?.meta;
      const card = meta?.scheduledDraft;
      const isShown = !meta?.superseded && (!conversations || conversations.has(place.sessionId));
      return card && isShown && isCardOpen(card, Date.now())
        ? {
            ...place,
            card,
            taskId: taskIdOfCard(messageId, card),
            conversation: titles?.get(place.sessionId),
          }
        : [];
    });
  };
  const readTasks: ReadTasks = async () => {
    const opened = await openStore();
    if (!opened) return [];
    const open = await readOpenConversations();
    const titles = await titlesToTell(open);
    const tasks = opened.allTasks().map(async (task) => ({
      ...task,
      hasConversation: !open || open.has(textOf(task.sessionId)),
      conversation: titles?.get(textOf(task.sessionId)),
      // Messages that can't be read keep nobody from their schedules.
      character: await characterFor(task).catch(() => undefined),
      lastRun: opened.lastRunOf(textOf(task.id)),
    }));
    // The names are looked up side by side, and the result keeps the order of allTasks.
    return Promise.all(tasks);
  };
  return { readTasks, readOpenCards };
}

/** A title may say what the conversation is about: null while something is private. */
async function titlesToTell<Titles>(titles: Titles): Promise<Titles | null> {
  const { keepsPrivate } = await import("../../files/index.ts");
  return keepsPrivate(process.cwd()) ? null : titles;
}

/** Their titles by id, as the scheduler sees them: an archived one runs nothing. Null when their list can't be read. */
export async function readOpenConversations(): Promise<ReadonlyMap<string, string> | null> {
  const index = readJsonFile(sessionsIndexPath());
  // Null means unknown and differs from an empty map: with null, tasks count as having a
  // conversation, while an empty map hides every card.
  if (index.state !== "ok") return null;
  const { persistedSessions } = await import("../../sessions/index.ts");
  const open = persistedSessions(fieldsOf(index.value)).filter(({ status }) => status !== "archived");
  return new Map(open.map(({ id, title }) => [textOf(id), textOf(title)]));
}
