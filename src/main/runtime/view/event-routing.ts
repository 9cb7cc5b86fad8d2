import {
  classifyOpencodeEventOwnership,
  extractEventRouting,
  type OwnershipVerdict,
} from "../events/index.ts";
import type { EngineEvent, OpencodeSessionWork } from "../server/index.ts";

const RECENT_DECISIONS = 120;

export interface RoutingDecision {
  readonly ts: number;
  readonly action: string;
  readonly scope: string;
  readonly reason: string;
  readonly directory: string;
  readonly type: string;
  readonly sessionID: string;
  readonly messageID: string;
}

export interface RoutingStatistics {
  readonly delivered: number;
  readonly dropped: number;
  readonly byReason: Readonly<Record<string, number>>;
  readonly recent: readonly RoutingDecision[];
}

/** The view at the moment of an event. */
export interface RoutedView {
  readonly cwd: string;
  readonly sessionID: string | null;
  readonly childSessions: ReadonlySet<string>;
}

type TrackedWork = Pick<OpencodeSessionWork, "discover" | "observe" | "messageSession">;

/** Picks the events of one view out of the stream that all conversations of a server share. */
export class EventRouting {
  readonly #work: TrackedWork;
  /** Some events name nothing but their message; the view's own messages are known from earlier events. */
  readonly #ownedMessages = new Set<string>();
  readonly #byReason = new Map<string, number>();
  #recent: RoutingDecision[] = [];
  #delivered = 0;
  #dropped = 0;

  constructor(work: TrackedWork) {
    this.#work = work;
  }

  /** The event as the view's runner gets it, or null for one that belongs to others. */
  route(view: RoutedView, directory: string, event: EngineEvent): EngineEvent | null {
    this.#work.discover(directory, event);
    const verdict = classifyOpencodeEventOwnership({
      directory,
      cwd: view.cwd,
      event,
      sessionID: view.sessionID ?? "",
      ownedMessages: this.#ownedMessages,
    });
    this.#record(verdict, directory, event);
    if (verdict.rememberMessage) this.#ownedMessages.add(verdict.rememberMessage);

    if (verdict.action === "deliver") {
      if (verdict.scope !== "directory") {
        this.#work.observe(event, verdict.sid ?? view.sessionID, verdict.mid);
      }
      return event;
    }
    const child = this.#childOf(verdict);
    if (!child || !view.childSessions.has(child)) return null;
    this.#work.observe(event, child, verdict.mid);
    this.#record(
      { ...verdict, action: "deliver", scope: "child_session", reason: "known_child_session" },
      directory,
      event,
    );
    return { ...event, __tovixSubagentSessionID: child };
  }

  forgetMessages(): void {
    this.#ownedMessages.clear();
  }

  statistics(): RoutingStatistics {
    return {
      delivered: this.#delivered,
      dropped: this.#dropped,
      byReason: Object.fromEntries(this.#byReason),
      recent: this.#recent.slice(-RECENT_DECISIONS),
    };
  }

  #childOf(verdict: OwnershipVerdict): string | null | undefined {
    if (verdict.reason === "different_session") return verdict.sid;
    if (verdict.reason === "unowned_message" && verdict.mid) return this.#work.messageSession(verdict.mid);
    return null;
  }

  #record(
    verdict: Pick<OwnershipVerdict, "sid" | "mid"> & { action: string; scope: string; reason: string },
    directory: string,
    event: EngineEvent,
  ): void {
    if (verdict.action === "deliver") this.#delivered += 1;
    else this.#dropped += 1;
    this.#byReason.set(verdict.reason, (this.#byReason.get(verdict.reason) ?? 0) + 1);
    // The verdict on another folder's event doesn't look at its ids.
    const ids = verdict.reason === "different_directory" ? extractEventRouting(event) : verdict;
    this.#recent.push({
      ts: Date.now(),
      action: verdict.action,
      scope: verdict.scope,
      reason: verdict.reason,
      directory,
      type: event.type,
      sessionID: ids.sid ?? "",
      messageID: ids.mid ?? "",
    });
    // Cut in batches: this runs for every event of every conversation on the server.
    if (this.#recent.length >= 2 * RECENT_DECISIONS) this.#recent = this.#recent.slice(-RECENT_DECISIONS);
  }
}
