import { randomUUID } from "node:crypto";
import { fieldsOf } from "../../../shared/values/index.ts";
import { getLogger } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { rowLimit } from "../tasks/index.ts";

/** What happened to one execution of a user's hook; arrives with its secrets already taken out. */
export interface HookAuditEvent {
  readonly executionId?: string;
  /** "hook.started", "hook.completed", "hook.failed" or "hook.rejected". */
  readonly type?: string;
  readonly hookId?: string;
  /** The point of the work at which the hook ran, such as "tool.before". */
  readonly eventType?: string;
  readonly mode?: string;
  readonly sessionId?: string;
  readonly turnId?: string;
  readonly payload?: unknown;
  readonly ts?: number;
  readonly [detail: string]: unknown;
}

const log = getLogger("hook-audit");

/** The latest event of each hook execution. One that never ended stays as started. */
export class PublicHookAuditStore {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /** Gives the execution's id. Its end replaces its start, but not where and when it started. */
  record(event: HookAuditEvent): string {
    const executionId = String(event.executionId || `hook_exec_${randomUUID()}`);
    const status = String(event.type || "hook.audit").replace(/^hook\./, "");
    const payload = fieldsOf(event.payload);
    const time = Number(event.ts) || Date.now();
    this.#db.run(
      `INSERT INTO runtime_hook_executions (id, hook_id, event_type, mode, status, session_id, turn_id, audit_json,
         started_at, completed_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET status = excluded.status, audit_json = excluded.audit_json,
         completed_at = excluded.completed_at`,
      executionId,
      String(event.hookId || ""),
      String(event.eventType || ""),
      String(event.mode || "observe"),
      status,
      String(event.sessionId || payload.sessionId || ""),
      String(event.turnId || payload.turnId || ""),
      JSON.stringify(event),
      time,
      status === "started" ? null : time,
    );
    return executionId;
  }

  /** The newest execution first. A record that can no longer be read is left out. */
  list(sessionId: string, limit?: number): HookAuditEvent[] {
    return this.#db
      .all<{ id: string; auditJson: string }>(
        `SELECT id, audit_json AS auditJson FROM runtime_hook_executions WHERE session_id = ?
         ORDER BY started_at DESC LIMIT ?`,
        String(sessionId),
        rowLimit(limit, 100, 500),
      )
      .flatMap(({ id, auditJson }): HookAuditEvent[] => {
        try {
          return [JSON.parse(auditJson)];
        } catch {
          log.warn(`The record of hook execution ${id} is damaged and left out.`);
          return [];
        }
      });
  }
}
