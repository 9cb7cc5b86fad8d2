import { randomUUID } from "node:crypto";
import { firstUnits } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import type { ResumeBinding } from "./resume-binding.ts";

/**
 * One conversation as the catalogue holds it. Records are handed out live: what a caller changes in one is
 * stored by the next write. Fields that only other versions know live on.
 */
export interface SessionRecord {
  id: string;
  projectId: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  /** "idle", "running", "archived", or "cut_off" when its turn ended with the application and nobody has opened it since. */
  status: string;
  /** Cached number of stored messages. */
  messageCount: number;
  /** The conversation's own choice of skills; without it the global one applies. */
  enabledSkillIds?: string[];
  /** The conversation's own permission mode; without it the global one applies. */
  permissionModeId?: string;
  /** The user's "always" answers, as the runner stores them. */
  permissionGrants?: object;
  /** The engine session that the conversation continues. */
  agentResumeId?: string;
  agentResumeBinding?: ResumeBinding;
  /** Those that it had before. They hold its words, so they are deleted with it. */
  formerEngineSessionIds?: string[];
  /** The resume id's name in earlier versions. */
  claudeSessionId?: string;
  /** The engine session into which old local history was replayed, and when. */
  legacyContextHydratedAgentResumeId?: string;
  legacyContextHydratedAt?: string;
  /** Belongs to a scheduled task and is never listed. */
  hidden?: true;
  automationTaskId?: string;
  recoveredFromMessageStore?: true;
  /** Messages of the older store that still wait for their import. Never written to the index. */
  messages?: unknown[];
  [field: string]: unknown;
}

export type SessionLists = Map<string, SessionRecord[]>;

const TITLE_MAX = 80;

/** What the user chose for one conversation only. A copy of the conversation takes it along. */
const OWN_CHOICES = ["enabledSkillIds", "permissionModeId"] as const;

export const ownChoicesOf = (session: SessionRecord): Partial<SessionRecord> =>
  structuredClone(Object.fromEntries(OWN_CHOICES.map((field) => [field, session[field]])));

export function createSession(
  projectId: string,
  title: string,
  fields: Partial<SessionRecord> = {},
): SessionRecord {
  const now = new Date().toISOString();
  return {
    id: randomUUID(),
    projectId,
    title: cutTitle(title),
    createdAt: now,
    updatedAt: now,
    status: "idle",
    ...fields,
    messageCount: 0,
  };
}

export function cutTitle(title: string): string {
  return firstUnits(title, TITLE_MAX);
}

export function isVisible(session: SessionRecord): boolean {
  return session.status !== "archived" && session.hidden !== true;
}

export function touch(session: SessionRecord): void {
  session.updatedAt = new Date().toISOString();
}

/** The stored lists as complete records; what is no list or no record is left out. */
export function restoreSessions(stored: unknown, defaultTitle: string): SessionLists {
  const lists: SessionLists = new Map();
  if (!isPlainRecord(stored)) return lists;
  for (const [projectId, list] of Object.entries(stored)) {
    if (!Array.isArray(list)) continue;
    lists.set(
      projectId,
      list.filter(isPlainRecord).map((entry) => restoreSession(entry, projectId, defaultTitle)),
    );
  }
  return lists;
}

function restoreSession(
  entry: Record<string, unknown>,
  listedUnder: string,
  defaultTitle: string,
): SessionRecord {
  const { messages, ...fields } = entry;
  const now = new Date().toISOString();
  const session: SessionRecord = {
    ...fields,
    id: textOr(entry.id, randomUUID()),
    projectId: textOr(entry.projectId, listedUnder),
    title: textOr(entry.title, defaultTitle),
    createdAt: textOr(entry.createdAt, now),
    updatedAt: textOr(entry.updatedAt, now),
    status: textOr(entry.status, "idle"),
    messageCount: Number.isInteger(entry.messageCount) ? Number(entry.messageCount) : 0,
  };
  if (Array.isArray(messages)) {
    session.messages = messages;
    session.messageCount = messages.length;
  }
  return session;
}

/** The lists as the index file holds them. */
export function storedSessions(lists: SessionLists): Record<string, object[]> {
  return Object.fromEntries(
    [...lists].map(([projectId, list]) => [
      projectId,
      list.map(({ messages: _inline, ...stored }) => stored),
    ]),
  );
}

function textOr(value: unknown, fallback: string): string {
  if (typeof value === "number") return String(value);
  return typeof value === "string" && value !== "" ? value : fallback;
}
