import { errorMessage, getLogger } from "../base/index.ts";
import { deletedSessionsPath, sessionsIndexPath } from "../config/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { defaultSessionTitle } from "./default-title.ts";
import { discardConversation } from "./discard.ts";
import { loadIndexFile, type StoredIndex } from "./index-file.ts";
import { recoverIndexedMessageSessionsForManager } from "./index-recovery.ts";
import { keepCopy } from "./kept-copies.ts";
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
  if (!readCatalogue(catalogue, legacyStore)) {
    log.error(
      "[sessions] load failed (unreadable index, no backup) — skipping auto-create/save to protect on-disk data",
    );
    return false;
  }
  finishDeletions(context);
  recoverIndexedMessageSessionsForManager(context, projects.getActive(), defaultSessionTitle());
  // Before the reconciliation, which may drop their records: the messages outlive those.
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

function readCatalogue(catalogue: SessionCatalogue, legacyStore: LegacySessionStore): boolean {
  const read = loadIndexFile(sessionsIndexPath());
  if (read.state === "failed") return false;
  const title = defaultSessionTitle();
  const restore = (index: StoredIndex | null) => restoreSessions(index?.sessions, title);
  const index = read.state === "ok" ? read.index : null;
  catalogue.lists = restore(index);
  const legacy = legacyStore.read();
  if (legacy) mergeLegacySessions(catalogue, restore(legacy), title);
  catalogue.activeSessionId = index?.activeSessionId ?? legacy?.activeSessionId ?? null;
  return true;
}

/** A deletion writes its tombstone first, so what stands in both files was being deleted in a crash. */
function finishDeletions(context: SessionContext): void {
  const deletedIds = deletedSessionIds(deletedSessionsPath());
  for (const session of context.catalogue.all()) {
    if (!deletedIds.has(session.id)) continue;
    context.catalogue.remove(session);
    discardConversation(context, session.id);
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

/** Without any workspace nothing is dropped: a list that failed to load must not take the conversations along. */
function reconcileWithProjects(catalogue: SessionCatalogue, { projects }: SessionProjects): void {
  if (projects.length === 0) return;
  const known = new Set(projects.map(({ id }) => id));
  const lost = [...catalogue.lists.keys()].filter((projectId) => !known.has(projectId));
  const dropped = lost.flatMap((projectId) => catalogue.removeProject(projectId));
  if (dropped.length === 0) return;
  // A workspace that is removed takes its conversations along before it goes, so this is not what anyone asked for.
  const copy = keepCopy(sessionsIndexPath(), "guard-backup");
  log.warn("[sessions] dropped %d conversation(s) of lost workspaces (backup: %s)", dropped.length, copy);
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
  if (!catalogue.find(catalogue.activeSessionId)) {
    catalogue.activeSessionId = catalogue.visibleIn(project.id)[0]?.id ?? null;
  }
}
