/*
 * Merges two stores of conversations, each a map from workspace id to a list. A target list is
 * chosen for each earlier workspace; its conversations are then appended there or, where the id is
 * already in that list, their messages are joined to the known ones. Lists are copied before they
 * grow, and a changed entry is replaced, not edited.
 */
import { listOf } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { mergeSessionMessages } from "../sessions/index.ts";
import type { JsonRecord } from "./session-store.ts";

export interface MergedSessions {
  activeSessionId: unknown;
  sessions: Record<string, unknown>;
}

export interface SessionMergeContext {
  /** Today's workspaces and those of the earlier folder; the same path means the same workspace. */
  currentProjects: readonly JsonRecord[];
  earlierProjects: readonly JsonRecord[];
  /** Where conversations go whose workspace nobody knows any more: left alone they would be dropped. */
  activeProjectId?: unknown;
  deletedIds: ReadonlySet<string>;
}

/** Adds the earlier conversations to today's. `added` counts the new ones and those that gained messages. */
export function mergeSessionsJson(
  current: JsonRecord | undefined,
  earlier: JsonRecord,
  context: SessionMergeContext,
): { merged: MergedSessions; added: number } {
  const lists = new Map(Object.entries(sessionsOf(current)));
  const earlierLists = sessionsOf(earlier);
  // Without known workspaces the keys of the earlier store stand in; having no path, they can
  // match by id only.
  const workspaces =
    context.earlierProjects.length > 0
      ? context.earlierProjects
      : Object.keys(earlierLists).map((id): JsonRecord => ({ id }));

  let added = 0;
  for (const workspace of workspaces) {
    const incoming = workspace.id ? earlierLists[String(workspace.id)] : undefined;
    if (!Array.isArray(incoming) || incoming.length === 0) continue;
    const projectId = targetOf(workspace, context);
    const existing = lists.get(projectId);
    const list: unknown[] = Array.isArray(existing) ? [...existing] : [];
    // A later workspace with the same target starts from this list, so what is added here is kept.
    lists.set(projectId, list);
    for (const session of incoming) {
      if (!isPlainRecord(session) || context.deletedIds.has(String(session.id))) continue;
      if (addSession(list, session, projectId)) added += 1;
    }
  }
  const activeSessionId = current?.activeSessionId || earlier.activeSessionId || null;
  return { merged: { activeSessionId, sessions: Object.fromEntries(lists) }, added };
}

/**
 * The path decides before the id: earlier id 1 at /w goes to today's id 2 at /w, even if today's
 * id 1 is another folder.
 */
function targetOf(workspace: JsonRecord, { currentProjects, activeProjectId }: SessionMergeContext): string {
  const samePath = currentProjects.find((project) => workspace.path && project.path === workspace.path);
  if (samePath) return String(samePath.id);
  const isKnown = currentProjects.some((project) => project.id === workspace.id);
  return String(isKnown ? workspace.id : (activeProjectId ?? workspace.id));
}

function addSession(list: unknown[], session: JsonRecord, projectId: string): boolean {
  // A conversation without an id matches none: the index is -1, and it is appended.
  const index = list.findIndex((known) => isPlainRecord(known) && session.id && known.id === session.id);
  const known = list[index];
  if (!isPlainRecord(known)) {
    list.push({ ...session, projectId });
    return true;
  }
  const before = messagesOf(known);
  const messages = mergeSessionMessages(before, messagesOf(session));
  // Without a gain in number today's entry stays untouched and uncounted.
  if (messages.length <= before.length) return false;
  // A stored count may exceed the messages at hand, so the largest wins: 10 known, 4 joined and 7
  // earlier give 10.
  const messageCount = Math.max(
    wholeNumber(known.messageCount),
    messages.length,
    wholeNumber(session.messageCount),
  );
  list[index] = { ...known, messages, messageCount };
  return true;
}

function sessionsOf(store: JsonRecord | undefined): Record<string, unknown> {
  return isPlainRecord(store?.sessions) ? store.sessions : {};
}

function messagesOf(session: JsonRecord): unknown[] {
  return listOf(session.messages);
}

/**
 * Anything but an integer counts as 0, since one NaN would spoil the maximum.
 */
function wholeNumber(value: unknown): number {
  return Number.isInteger(value) ? Number(value) : 0;
}
