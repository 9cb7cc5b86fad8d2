import type { SessionSummary } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { deletedSessionsPath } from "../config/index.ts";
import { normalizeSessionPermissionMode } from "../preferences/index.ts";
import { defaultSessionTitle, isDefaultTitle } from "./default-title.ts";
import { discardConversation, discardEngineSessions } from "./discard.ts";
import type { SessionContext } from "./session-context.ts";
import { createSession, cutTitle, type SessionRecord, touch } from "./session-record.ts";
import { markDeletedSessions } from "./tombstones.ts";

export type DeleteResult = "OK" | "NOT_FOUND";

/** How conversations come, change and go. Unknown ids are answered; a change that cannot be stored throws. */
export class ConversationLifecycle {
  readonly #context: SessionContext;

  constructor(context: SessionContext) {
    this.#context = context;
  }

  list(projectId: string): SessionSummary[] {
    return this.#context.catalogue.visibleIn(projectId).map(summarize);
  }

  create(projectId: string, title?: string | null): SessionRecord {
    return this.#introduce(createSession(projectId, title || defaultSessionTitle()), "active");
  }

  /** Gives a workspace without a visible conversation its first one, else null. */
  ensureDefault(projectId: string): SessionRecord | null {
    const { catalogue } = this.#context;
    if (catalogue.visibleIn(projectId).length > 0) return null;
    const place = catalogue.activeSessionId ? "listed" : "active";
    return this.#introduce(createSession(projectId, defaultSessionTitle()), place);
  }

  /** The hidden conversation of a scheduled task, made when it has none. */
  createForTask(projectId: string, title: string | null | undefined, taskId: string): SessionRecord {
    const own = this.#context.catalogue
      .listOf(projectId)
      .find((session) => session.hidden === true && session.automationTaskId === taskId);
    const fields = { hidden: true, automationTaskId: taskId } as const;
    return own ?? this.#introduce(createSession(projectId, title || "Automation", fields), "listed");
  }

  switchTo(sessionId: string | null): void {
    const { catalogue, index } = this.#context;
    if (catalogue.activeSessionId === sessionId) return;
    const session = catalogue.find(sessionId);
    // The former one may have come on show in the place of one that went.
    const seen = [session, catalogue.find(catalogue.activeSessionId)];
    index.commit(() => {
      catalogue.activeSessionId = sessionId;
      for (const one of seen) if (one?.status === "cut_off") one.status = "idle";
    }, session ?? undefined);
  }

  /** When it is the conversation on show, `successorId` takes its place in the same write. */
  archive(sessionId: string, successorId?: string | null): boolean {
    const { catalogue } = this.#context;
    return this.#change(sessionId, (session) => {
      session.status = "archived";
      if (successorId !== undefined && catalogue.activeSessionId === sessionId)
        catalogue.activeSessionId = successorId;
    });
  }

  rename(sessionId: string, title: string): boolean {
    return this.#change(sessionId, (session) => {
      session.title = cutTitle(title || "Unnamed");
    });
  }

  /** The one on show is what the next start opens, so the user sees there how its turn ended. */
  markCutOff(sessionId: string): void {
    if (this.#context.catalogue.activeSessionId === sessionId) return;
    this.#change(sessionId, (session) => {
      if (session.status !== "archived") session.status = "cut_off";
    });
  }

  /** Null follows the global selection again. */
  setEnabledSkillIds(sessionId: string, enabledSkillIds: readonly string[] | null | undefined): boolean {
    return this.#change(sessionId, (session) => {
      if (enabledSkillIds) session.enabledSkillIds = [...new Set(enabledSkillIds)];
      else delete session.enabledSkillIds;
      touch(session);
    });
  }

  setPermissionGrants(sessionId: string, grants: object): boolean {
    return this.#change(sessionId, (session) => {
      session.permissionGrants = grants;
    });
  }

  setPermissionMode(sessionId: string, modeId: unknown): boolean {
    const choice = normalizeSessionPermissionMode(modeId);
    if (choice.kind === "rejected") return false;
    return this.#change(sessionId, (session) => {
      if (choice.kind === "mode") session.permissionModeId = choice.modeId;
      else delete session.permissionModeId;
      touch(session);
    });
  }

  /** The caller ends the conversation's runner next. */
  delete(sessionId: string): DeleteResult {
    const { catalogue } = this.#context;
    const session = catalogue.find(sessionId);
    if (!session) return "NOT_FOUND";
    // The tombstone comes first: whatever a crash leaves behind, the next load finishes the deletion by it.
    markDeletedSessions(deletedSessionsPath(), [session]);
    discardEngineSessions(this.#context, [session]);
    catalogue.remove(session);
    discardConversation(this.#context, session.id);
    this.#saveAtOnce();
    return "OK";
  }

  /** Removes all conversations of a workspace that goes; gives their ids. */
  purgeProject(projectId: string): string[] {
    const sessions = this.#context.catalogue.listOf(projectId);
    if (sessions.length > 0) markDeletedSessions(deletedSessionsPath(), sessions);
    discardEngineSessions(this.#context, sessions);
    const ids = this.#context.catalogue.removeProject(projectId).map(({ id }) => id);
    if (ids.length === 0) return ids;
    for (const id of ids) discardConversation(this.#context, id);
    this.#saveAtOnce();
    return ids;
  }

  #change(sessionId: string, change: (session: SessionRecord) => void): boolean {
    const session = this.#context.catalogue.find(sessionId);
    if (!session) return false;
    this.#context.index.commit(() => change(session), session);
    return true;
  }

  #introduce(session: SessionRecord, place: "active" | "listed"): SessionRecord {
    const { catalogue, index } = this.#context;
    index.commit(() => {
      catalogue.add(session);
      if (place === "active") catalogue.activeSessionId = session.id;
    });
    return session;
  }

  /** For deletions, which stand by their tombstones: the index tries again by itself. */
  #saveAtOnce(): void {
    try {
      this.#context.index.saveImmediate();
    } catch (error) {
      getLogger("sessions").warn("[sessions] index not saved, trying again soon: %s", errorMessage(error));
    }
  }
}

function summarize(session: SessionRecord): SessionSummary {
  const choice = normalizeSessionPermissionMode(session.permissionModeId);
  const permissionModeId = choice.kind === "mode" ? choice.modeId : null;
  return {
    id: session.id,
    title: isDefaultTitle(session.title) ? defaultSessionTitle() : session.title,
    createdAt: session.createdAt,
    updatedAt: session.updatedAt,
    messageCount: session.messageCount,
    status: session.status,
    skillCustomized: Array.isArray(session.enabledSkillIds),
    permissionModeId,
    permissionCustomized: permissionModeId !== null,
  };
}
