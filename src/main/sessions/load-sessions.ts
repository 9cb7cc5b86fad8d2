import { existsSync } from "node:fs";
import { ownText } from "../../shared/conversation/index.ts";
import { oneLine } from "../../shared/values/index.ts";
import { errorMessage, getLogger, reportStartupProblem } from "../base/index.ts";
import {
  deletedSessionsPath,
  legacySessionsBackupPath,
  messageDbPath,
  projectsConfigPath,
  sessionMessagesDir,
  sessionsConfigPath,
} from "../config/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { defaultSessionTitle } from "./default-title.ts";
import { discardConversation, discardEngineSessions } from "./discard.ts";
import type { StoredIndex } from "./index-file.ts";
import { recoverIndexedMessageSessions, type StoredHistory } from "./index-recovery.ts";
import { mergeLegacySessions } from "./legacy-sessions.ts";
import type { LegacySessionStore } from "./legacy-store.ts";
import type { ResumeLinks } from "./resume-links.ts";
import type { SessionContext } from "./session-context.ts";
import { createSession, restoreSessions } from "./session-record.ts";
import { deletedSessionIds } from "./tombstones.ts";

/** The workspaces that conversations belong to. */
export interface SessionProjects {
  readonly projects: readonly { readonly id: string }[];
  getActive(): { readonly id: string } | null;
  /** The folder of a workspace, as long as it can be worked in. */
  workingFolder(projectId: string): { ok: true; path: string } | { ok: false };
}

export interface LoadInput {
  context: SessionContext;
  projects: SessionProjects;
  links: ResumeLinks;
  legacyStore: LegacySessionStore;
}

const log = getLogger("sessions");

/**
 * Fills the catalogue from its files and repairs what a crash, an earlier version or a lost workspace has
 * left. False when there is an index that nobody can read: then nothing is made and nothing is written.
 */
export function loadSessions(input: LoadInput): boolean {
  const { context, projects, links, legacyStore } = input;
  const { catalogue, index } = context;
  if (!readCatalogue(context, legacyStore)) {
    log.error(
      "[sessions] load failed (unreadable index, no backup) — skipping auto-create/save to protect on-disk data",
    );
    return false;
  }
  reportLostDatabase(catalogue);
  const histories = storedHistories(context);
  finishDeletions(context, histories);
  catchUpCounts(catalogue, histories);
  recoverLostEntries(context, histories, projects);
  // Before the reconciliation, which may hide their records: the older store is retired only after their import.
  importInlineMessages(context);
  reconcileWithProjects(catalogue, projects);
  openConversation(catalogue, projects);
  for (const session of catalogue.all()) if (session.status === "running") session.status = "idle";
  links.repairDuplicates();
  try {
    index.saveImmediate();
  } catch (error) {
    // A full disk must not keep the window closed, and the index tries again by itself.
    log.warn("[sessions] index not saved, trying again soon: %s", errorMessage(error));
  }
  return true;
}

function readCatalogue(context: SessionContext, legacyStore: LegacySessionStore): boolean {
  const { catalogue } = context;
  const read = context.index.read();
  if (read.state === "damaged" || read.state === "unreadable") return false;
  const title = defaultSessionTitle();
  const restore = (index: StoredIndex | null) => restoreSessions(index?.sessions, title);
  const index = read.state === "ok" ? read.value : null;
  catalogue.lists = restore(index);
  const legacy = legacyStore.read();
  if (legacy) mergeLegacySessions(catalogue, restore(legacy), title);
  catalogue.activeSessionId = index?.activeSessionId ?? legacy?.activeSessionId ?? null;
  return true;
}

/** Before the database is opened, which makes a new one. Earlier versions had none, but files of transcripts. */
function reportLostDatabase(catalogue: SessionCatalogue): void {
  const file = messageDbPath();
  const sources = [
    file,
    `${file}-wal`,
    sessionMessagesDir(),
    sessionsConfigPath(),
    legacySessionsBackupPath(),
  ];
  if (sources.some(existsSync) || !catalogue.all().some(({ messageCount }) => messageCount > 0)) return;
  reportStartupProblem({ code: "DATABASE_MISSING", file, reason: "The file is gone." });
}

function storedHistories(context: SessionContext): StoredHistory[] {
  try {
    return context.stores().messages.listSessionSummaries();
  } catch (error) {
    log.warn("[sessions] indexed history recovery skipped: %s", errorMessage(error));
    return [];
  }
}

/** A deletion writes its tombstone first. A crash or a full disk may have left the record or the messages. */
function finishDeletions(context: SessionContext, histories: readonly StoredHistory[]): void {
  const deletedIds = deletedSessionIds(deletedSessionsPath());
  const listed = context.catalogue.all().filter(({ id }) => deletedIds.has(id));
  discardEngineSessions(context, listed);
  for (const session of listed) context.catalogue.remove(session);
  const withMessages = histories.map(({ sessionId }) => sessionId).filter((id) => deletedIds.has(id));
  for (const id of new Set([...listed.map(({ id }) => id), ...withMessages]))
    discardConversation(context, id);
}

function recoverLostEntries(
  context: SessionContext,
  histories: readonly StoredHistory[],
  projects: SessionProjects,
): void {
  const { catalogue } = context;
  const known = new Set(projects.projects.map(({ id }) => id));
  recoverIndexedMessageSessions({
    activeProject: projects.getActive(),
    knownIds: new Set([
      ...catalogue.allStored().map(({ id }) => id),
      ...deletedSessionIds(deletedSessionsPath()),
    ]),
    sessions: catalogue.lists,
    histories,
    workspaceOf: (sessionId) => {
      const id = context.stores().turnInputs.workspaceOf(sessionId);
      return id && known.has(id) ? id : null;
    },
    firstWordsOf: (sessionId) => {
      const first = context.stores().messages.firstOfRole(sessionId, "user");
      return first ? oneLine(ownText(first)) : "";
    },
    title: defaultSessionTitle(),
  });
}

/** Saves of counts and times are put off, so after a crash the index lags behind the messages. */
function catchUpCounts(catalogue: SessionCatalogue, histories: readonly StoredHistory[]): void {
  const byId = new Map(histories.map((history) => [history.sessionId, history]));
  for (const session of catalogue.all()) {
    const history = byId.get(session.id);
    if (!history || history.messageCount === session.messageCount) continue;
    session.messageCount = history.messageCount;
    if (history.updatedAt > Date.parse(session.updatedAt)) {
      session.updatedAt = new Date(history.updatedAt).toISOString();
    }
  }
}

function importInlineMessages(context: SessionContext): void {
  for (const session of context.catalogue.all()) {
    if (!session.messages) continue;
    try {
      context.ensureImported(session);
    } catch (error) {
      // They stay in memory and in the older store, which is not retired before they are imported.
      log.warn("[sessions] inline messages of %s wait: %s", session.id, errorMessage(error));
    }
  }
}

/**
 * A workspace that is removed takes its conversations along, so one that is not known was lost with its list. Its
 * conversations are kept out of sight until it is back.
 */
function reconcileWithProjects(catalogue: SessionCatalogue, { projects }: SessionProjects): void {
  const known = new Set(projects.map(({ id }) => id));
  for (const [projectId, list] of catalogue.lists) {
    if (known.has(projectId)) continue;
    catalogue.lists.delete(projectId);
    if (list.length > 0) catalogue.withoutWorkspace.set(projectId, list);
  }
  const count = [...catalogue.withoutWorkspace.values()]
    .flat()
    .filter(({ messageCount }) => messageCount > 0).length;
  if (count === 0) return;
  reportStartupProblem({
    code: "CONVERSATIONS_WITHOUT_WORKSPACE",
    params: { count },
    file: projectsConfigPath(),
    reason: `Not listed: ${[...catalogue.withoutWorkspace.keys()].join(", ")}`,
  });
}

/** The window opens on the conversation that was last on show, else on one of the active workspace. */
function openConversation(catalogue: SessionCatalogue, projects: SessionProjects): void {
  const project = projects.getActive();
  if (!project) {
    catalogue.activeSessionId = null;
    return;
  }
  if (catalogue.visibleIn(project.id).length === 0) {
    const session = createSession(project.id, defaultSessionTitle());
    catalogue.add(session);
    catalogue.activeSessionId = session.id;
  }
  // The two are stored in two files, and the next message must not work in another workspace than the one on show.
  if (catalogue.find(catalogue.activeSessionId)?.projectId !== project.id) {
    catalogue.activeSessionId = catalogue.visibleIn(project.id)[0]?.id ?? null;
  }
}
