import {
  ACTIVE_RUN_STATUSES,
  type ScheduledTask,
  type ScheduledTaskRun,
  type TaskField,
} from "../../../shared/records/index.ts";
import type { Stored } from "../../../shared/values/index.ts";
import { type Db, openDatabase, openOrReplaceDamaged } from "../db/index.ts";
import { SCHEDULE_MIGRATIONS } from "./schema.ts";

/** Whether it still describes a task is for the scheduler to say. */
export type StoredTask = Stored<ScheduledTask>;

export interface TaskChange {
  /** ISO 8601. */
  readonly changedAt: string;
  /** The conversation whose agent wrote the new words; "" for those of the user's own hand. */
  readonly writtenIn: string;
  /** What was written over. */
  readonly before: Partial<Pick<ScheduledTask, TaskField>>;
}

/** The time that a reminder's card offers. The card itself stands in its conversation. */
export interface ReminderCard {
  readonly sessionId: string;
  /** ISO 8601. */
  readonly dueAt: string;
}

/** Where a card stands that offers, changes or removes a task. Whether it is still open, its message tells. */
export interface OfferedCard {
  readonly sessionId: string;
  readonly messageId: string;
}

/** Whoever has missed that many has to read the task anyway. */
const CHANGES_KEPT = 20;

type TaskRow = Omit<ScheduledTask, "schedule" | "enabled" | "reminds" | "knowsPrivate" | "isUnjudged"> & {
  schedule: string;
  enabled: number;
  reminds: number;
  /** 2 as long as nobody has said whether it does. */
  knowsPrivate: number;
};
type RunRow = Omit<ScheduledTaskRun, "manual"> & { manual: number };

const TASKS = `
  SELECT id, owner_principal AS ownerPrincipal, project_id AS projectId, origin_session_id AS sessionId, character_id AS characterId,
    title, prompt, reminds,
    knows_private AS knowsPrivate, schedule_json AS schedule, schedule_text AS scheduleText, enabled, status, last_run_at AS lastRunAt,
    next_run_at AS nextRunAt, time_zone AS timeZone, created_at AS createdAt, updated_at AS updatedAt
  FROM scheduled_tasks`;

const RUNS = `
  SELECT id, task_id AS taskId, owner_principal AS ownerPrincipal, project_id AS projectId,
    execution_session_id AS sessionId, scheduled_for AS scheduledFor, status, lease_owner AS leaseOwner,
    lease_expires_at AS leaseExpiresAt, queued_at AS queuedAt, started_at AS startedAt, finished_at AS finishedAt,
    turn_id AS turnId, queue_item_id AS queueItemId, error, manual, dispatch_attempt_id AS dispatchAttemptId,
    dispatch_started_at AS dispatchStartedAt, engine_accepted_at AS engineAcceptedAt
  FROM scheduled_task_runs`;

const IS_ACTIVE = `status IN (${ACTIVE_RUN_STATUSES.map((status) => `'${status}'`).join(", ")})`;

/**
 * Scheduled tasks and their runs, in a database of their own. Nothing of it is held in memory elsewhere, so what
 * could not be written has not happened. Errors of the database are thrown.
 */
export class ScheduledTaskStore {
  readonly #db: Db;

  constructor(filePath: string) {
    this.#db = openOrReplaceDamaged(filePath, openMigrated);
  }

  atomically<Result>(steps: () => Result): Result {
    return this.#db.transaction(steps)();
  }

  countTasks(): number {
    return this.#db.get<{ count: number }>("SELECT COUNT(*) AS count FROM scheduled_tasks")?.count ?? 0;
  }

  /** In the order in which they were made. */
  tasksOf(owner: string): StoredTask[] {
    return this.#db
      .all<TaskRow>(`${TASKS} WHERE owner_principal = ? ORDER BY created_at, rowid`, owner)
      .map(taskOf);
  }

  /** Whoever owns them. */
  allTasks(): StoredTask[] {
    return this.#db.all<TaskRow>(`${TASKS} ORDER BY created_at, rowid`).map(taskOf);
  }

  tasksOfOthers(owner: string): StoredTask[] {
    return this.#db.all<TaskRow>(`${TASKS} WHERE owner_principal <> ?`, owner).map(taskOf);
  }

  findTask(id: string): StoredTask | null {
    const row = this.#db.get<TaskRow>(`${TASKS} WHERE id = ?`, id);
    return row ? taskOf(row) : null;
  }

  /** Owner, workspace, conversation and time of making stay those of the first save. */
  saveTask(task: ScheduledTask): void {
    this.#db.run(
      `INSERT INTO scheduled_tasks (id, owner_principal, project_id, origin_session_id, execution_session_id,
         character_id, title, prompt, reminds, knows_private, schedule_json, schedule_text, enabled, status, last_run_at, next_run_at, time_zone,
         created_at, updated_at, permission_mode, overlap_policy, missed_run_policy)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'inherit', 'queue', 'run_once_on_launch')
       ON CONFLICT (id) DO UPDATE SET character_id = excluded.character_id, title = excluded.title, prompt = excluded.prompt, reminds = excluded.reminds,
         knows_private = excluded.knows_private, schedule_json = excluded.schedule_json, schedule_text = excluded.schedule_text, enabled = excluded.enabled,
         status = excluded.status, last_run_at = excluded.last_run_at, next_run_at = excluded.next_run_at,
         time_zone = excluded.time_zone,
         updated_at = excluded.updated_at`,
      ...[
        task.id,
        task.ownerPrincipal,
        task.projectId,
        task.sessionId,
        task.sessionId,
        task.characterId,
        task.title,
        task.prompt,
      ],
      ...[Number(task.reminds), task.isUnjudged ? 2 : Number(task.knowsPrivate)],
      ...[JSON.stringify(task.schedule), task.scheduleText, Number(task.enabled), task.status],
      ...[task.lastRunAt, task.nextRunAt, task.timeZone, task.createdAt, task.updatedAt],
    );
  }

  addChange(taskId: string, { changedAt, writtenIn, before }: TaskChange): void {
    this.#db.run(
      "INSERT INTO scheduled_task_changes (task_id, changed_at, written_in, before_json) VALUES (?, ?, ?, ?)",
      ...[taskId, changedAt, writtenIn, JSON.stringify(before)],
    );
    this.#db.run(
      `DELETE FROM scheduled_task_changes WHERE task_id = ? AND rowid NOT IN
         (SELECT rowid FROM scheduled_task_changes WHERE task_id = ? ORDER BY rowid DESC LIMIT ${CHANGES_KEPT})`,
      ...[taskId, taskId],
    );
  }

  /** The newest first. */
  changesOf(taskId: string): TaskChange[] {
    return this.#db
      .all<Omit<TaskChange, "before"> & { before: string }>(
        `SELECT changed_at AS changedAt, written_in AS writtenIn, before_json AS before
         FROM scheduled_task_changes WHERE task_id = ? ORDER BY rowid DESC`,
        taskId,
      )
      .map((row) => ({ ...row, before: JSON.parse(row.before) }));
  }

  /** Its runs and its changes go with it. */
  deleteTask(id: string): void {
    this.#db.run("DELETE FROM scheduled_tasks WHERE id = ?", id);
  }

  /** False when the occurrence was claimed before. This is why none runs twice. */
  insertRun(run: ScheduledTaskRun): boolean {
    const { changes } = this.#db.run(
      `INSERT INTO scheduled_task_runs (id, task_id, owner_principal, project_id, origin_session_id,
         execution_session_id, scheduled_for, occurrence_key, status, lease_owner, lease_expires_at, queued_at, manual)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      ...[
        run.id,
        run.taskId,
        run.ownerPrincipal,
        run.projectId,
        run.sessionId,
        run.sessionId,
        run.scheduledFor,
      ],
      ...[`${run.taskId}:${run.scheduledFor}`, run.status, run.leaseOwner, run.leaseExpiresAt, run.queuedAt],
      Number(run.manual),
    );
    return changes === 1;
  }

  /** For occurrences that lie ahead once more, since the clock was set back. */
  forgetClaimsAfter(taskId: string, instant: string): void {
    this.#db.run(
      "UPDATE scheduled_task_runs SET occurrence_key = id WHERE task_id = ? AND scheduled_for > ?",
      taskId,
      instant,
    );
  }

  saveRun(run: ScheduledTaskRun): void {
    this.#db.run(
      `UPDATE scheduled_task_runs SET status = ?, lease_owner = ?, lease_expires_at = ?, started_at = ?,
         finished_at = ?, turn_id = ?, queue_item_id = ?, error = ?, dispatch_attempt_id = ?, dispatch_started_at = ?,
         engine_accepted_at = ?
       WHERE id = ?`,
      ...[
        run.status,
        run.leaseOwner,
        run.leaseExpiresAt,
        run.startedAt,
        run.finishedAt,
        run.turnId,
        run.queueItemId,
      ],
      ...[run.error, run.dispatchAttemptId, run.dispatchStartedAt, run.engineAcceptedAt, run.id],
    );
  }

  /** Beside `saveRun`, whose caller may have read the run before. */
  noteShown(runId: string): void {
    this.#db.run("UPDATE scheduled_task_runs SET is_shown = 1 WHERE id = ?", runId);
  }

  /** Whether the user was reminded of what the run was for. */
  wasShown(runId: string): boolean {
    return !!this.#db.get("SELECT 1 FROM scheduled_task_runs WHERE id = ? AND is_shown = 1", runId);
  }

  /** Its occurrence can be claimed again. */
  deleteRun(id: string): void {
    this.#db.run("DELETE FROM scheduled_task_runs WHERE id = ?", id);
  }

  findActiveRun(id: string): ScheduledTaskRun | null {
    return this.#runs(`WHERE id = ? AND ${IS_ACTIVE}`, id)[0] ?? null;
  }

  activeRunsOf(owner: string): ScheduledTaskRun[] {
    return this.#runs(`WHERE owner_principal = ? AND ${IS_ACTIVE} ORDER BY rowid`, owner);
  }

  /** Reads every run, so it is for a start and a change of account only. */
  allActiveRuns(): ScheduledTaskRun[] {
    return this.#runs(`WHERE ${IS_ACTIVE} ORDER BY rowid`);
  }

  lastRunOf(taskId: string): ScheduledTaskRun | null {
    return this.#runs("WHERE task_id = ? ORDER BY rowid DESC LIMIT 1", taskId)[0] ?? null;
  }

  addReminderCard(owner: string, { sessionId, dueAt }: ReminderCard): void {
    this.#db.run(
      "INSERT INTO reminder_cards (owner_principal, session_id, due_at) VALUES (?, ?, ?) ON CONFLICT DO NOTHING",
      ...[owner, sessionId, dueAt],
    );
  }

  /** The earliest first. */
  reminderCardsOf(owner: string): ReminderCard[] {
    return this.#db.all<ReminderCard>(
      "SELECT session_id AS sessionId, due_at AS dueAt FROM reminder_cards WHERE owner_principal = ? ORDER BY due_at",
      owner,
    );
  }

  deleteReminderCard({ sessionId, dueAt }: ReminderCard): void {
    this.#db.run("DELETE FROM reminder_cards WHERE session_id = ? AND due_at = ?", sessionId, dueAt);
  }

  addOfferedCard(owner: string, { sessionId, messageId }: OfferedCard): void {
    this.#db.run(
      "INSERT INTO offered_cards (owner_principal, session_id, message_id) VALUES (?, ?, ?) ON CONFLICT DO NOTHING",
      ...[owner, sessionId, messageId],
    );
  }

  /** Whoever they were offered to; the oldest first. */
  offeredCards(): (OfferedCard & { readonly ownerPrincipal: string })[] {
    return this.#db.all(
      `SELECT owner_principal AS ownerPrincipal, session_id AS sessionId, message_id AS messageId FROM offered_cards
       ORDER BY rowid`,
    );
  }

  deleteOfferedCard(messageId: string): void {
    this.#db.run("DELETE FROM offered_cards WHERE message_id = ?", messageId);
  }

  close(): void {
    this.#db.close();
  }

  #runs(clauses: string, ...params: string[]): ScheduledTaskRun[] {
    return this.#db
      .all<RunRow>(`${RUNS} ${clauses}`, ...params)
      .map((row) => ({ ...row, manual: row.manual === 1 }));
  }
}

function taskOf(row: TaskRow): StoredTask {
  const { enabled, reminds, knowsPrivate } = row;
  const task = {
    ...{ ...row, enabled: enabled !== 0, reminds: reminds !== 0 },
    ...{ knowsPrivate: knowsPrivate !== 0, isUnjudged: knowsPrivate === 2 },
  };
  try {
    return { ...task, schedule: JSON.parse(row.schedule) };
  } catch {
    return { ...task, schedule: {} };
  }
}

function openMigrated(filePath: string): Db {
  const db = openDatabase(filePath);
  try {
    db.migrate(SCHEDULE_MIGRATIONS);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}
