import { listOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger, isPlainRecord } from "../base/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { resetSessionEngineCache } from "./engine-cache.ts";
import type { ResumeBinding } from "./resume-binding.ts";
import type { SessionIndex } from "./session-index.ts";
import type { SessionRecord } from "./session-record.ts";

export interface ResumeClaim {
  ok: boolean;
  /** Conversations that lost the engine session; their runners must end. */
  evictedSessionIds: string[];
}

const LINK_FIELDS = [
  "agentResumeId",
  "agentResumeBinding",
  "claudeSessionId",
  "legacyContextHydratedAgentResumeId",
  "legacyContextHydratedAt",
] as const;

/**
 * Ties conversations to the engine sessions that continue them. One engine session belongs to one conversation
 * at most: the engine's event stream is sorted by engine session, so two owners would both get its events.
 */
export class ResumeLinks {
  readonly #catalogue: SessionCatalogue;
  readonly #index: SessionIndex;

  constructor(catalogue: SessionCatalogue, index: SessionIndex) {
    this.#catalogue = catalogue;
    this.#index = index;
  }

  claim(sessionId: string, agentResumeId: unknown, binding?: ResumeBinding | null): ResumeClaim {
    const session = this.#catalogue.find(sessionId);
    const resumeId = normalizeResumeId(agentResumeId);
    if (!session || resumeId === "") return { ok: false, evictedSessionIds: [] };

    const evicted = this.#holders(resumeId).filter((other) => other !== session);
    for (const other of evicted) releaseEngineSession(other);

    const renamed = session.agentResumeId !== resumeId;
    if (renamed) retireEngineSession(session);
    session.agentResumeId = resumeId;
    const rebound = isPlainRecord(binding) && bind(session, { ...binding, resumeId });
    if (renamed) this.#saveBeforeFirstPrompt();
    else if (evicted.length > 0 || rebound) this.#index.save();
    return { ok: true, evictedSessionIds: evicted.map(({ id }) => id) };
  }

  clear(sessionId: string): boolean {
    const session = this.#catalogue.find(sessionId);
    if (!session || !clearResumeLink(session)) return false;
    this.#index.save();
    return true;
  }

  findOwner(agentResumeId: unknown, excludeSessionId?: string | null): SessionRecord | null {
    const resumeId = normalizeResumeId(agentResumeId);
    if (resumeId === "") return null;
    return this.#holders(resumeId)
      .filter(({ id }) => id !== excludeSessionId)
      .reduce<SessionRecord | null>(preferredOwner, null);
  }

  /** Settles who owns what before any runner starts; an index of an earlier version may name two owners. */
  repairDuplicates(): boolean {
    let changed = false;
    const owners = new Map<string, SessionRecord>();
    for (const session of this.#catalogue.all()) {
      const resumeId = normalizeResumeId(session.agentResumeId) || normalizeResumeId(session.claudeSessionId);
      if (resumeId === "") continue;
      if (session.agentResumeId !== resumeId || session.claudeSessionId) {
        session.agentResumeId = resumeId;
        delete session.claudeSessionId;
        changed = true;
      }
      owners.set(resumeId, preferredOwner(owners.get(resumeId) ?? null, session));
    }
    for (const session of this.#catalogue.all()) {
      if (!session.agentResumeId || owners.get(session.agentResumeId) === session) continue;
      releaseEngineSession(session);
      changed = true;
    }
    if (changed) {
      this.#index.save();
      getLogger("sessions").info("[sessions] repaired duplicate agent resume ownership");
    }
    return changed;
  }

  /** Notes that the old local history was replayed into an engine session, so that it happens once. */
  markHydrated(sessionId: string, agentResumeId?: string | null): boolean {
    const session = this.#catalogue.find(sessionId);
    if (!session) return false;
    session.legacyContextHydratedAgentResumeId = String(agentResumeId || "fresh-opencode-session");
    session.legacyContextHydratedAt = new Date().toISOString();
    this.#index.save();
    return true;
  }

  /** After a crash within the delay of an ordinary save, the model would not know what the new session was told. */
  #saveBeforeFirstPrompt(): void {
    try {
      this.#index.saveImmediate();
    } catch (error) {
      getLogger("sessions").warn(
        "[sessions] engine session not saved, trying again: %s",
        errorMessage(error),
      );
    }
  }

  #holders(resumeId: string): SessionRecord[] {
    return this.#catalogue.all().filter((session) => normalizeResumeId(session.agentResumeId) === resumeId);
  }
}

/** Removes everything that ties a conversation to its engine session; false when there was nothing. */
export function clearResumeLink(session: SessionRecord): boolean {
  retireEngineSession(session);
  const present = LINK_FIELDS.filter((field) => session[field]);
  for (const field of present) delete session[field];
  return present.length > 0;
}

/** Every engine session that holds something of the conversation. */
export function engineSessionsOf({ formerEngineSessionIds: former, agentResumeId }: SessionRecord): string[] {
  const ids = [...listOf(former), agentResumeId].map(normalizeResumeId);
  return [...new Set(ids.filter(Boolean))];
}

function retireEngineSession(session: SessionRecord): void {
  if (session.agentResumeId) session.formerEngineSessionIds = engineSessionsOf(session);
}

function releaseEngineSession(session: SessionRecord): void {
  clearResumeLink(session);
  try {
    resetSessionEngineCache(session.id);
  } catch {
    // The link is gone, so nothing reads what is left of the cache.
  }
}

function bind(session: SessionRecord, binding: ResumeBinding): boolean {
  if (JSON.stringify(session.agentResumeBinding) === JSON.stringify(binding)) return false;
  session.agentResumeBinding = binding;
  return true;
}

function normalizeResumeId(value: unknown): string {
  return String(value ?? "").trim();
}

/** Of two holders the one that was used last: its history is the one that the engine session holds. */
function preferredOwner(current: SessionRecord | null, candidate: SessionRecord): SessionRecord {
  if (!current) return candidate;
  const order =
    time(candidate.updatedAt) - time(current.updatedAt) ||
    time(candidate.createdAt) - time(current.createdAt) ||
    (candidate.id > current.id ? 1 : -1);
  return order > 0 ? candidate : current;
}

function time(text: string): number {
  return Date.parse(text) || 0;
}
