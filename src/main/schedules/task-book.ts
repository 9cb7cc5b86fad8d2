/*
 * Turns loosely shaped task rows into checked task records and keeps their planned time, time zone
 * and run status consistent on each write. Reads through the book pass each row to
 * `normalizeTask`, which fills gaps or rejects the row. A task's status is derived, not taken from
 * the row: `statusOf` combines the enabled flag with the task's active run, if there is one.
 * Saving a run therefore also rewrites its task, and importing an old file goes through the same
 * checks as reading a row.
 */
import { randomUUID } from "node:crypto";
import { renameSync } from "node:fs";
import { computeNextRunAt, describeSchedule, normalizeScheduleSpec } from "../../shared/calendar/index.ts";
import type { ScheduledTask, ScheduledTaskRun } from "../../shared/records/index.ts";
import { fieldsOf, firstText, listOf, textOf } from "../../shared/values/index.ts";
import { getLogger, readJsonFile } from "../base/index.ts";
import { ownerScopeFromPrincipal } from "../identity/index.ts";
import type { ScheduledTaskStore } from "../store/index.ts";
import { isoOf, promptOf, scheduleTextOf, titleOf } from "./texts.ts";
import { currentTimeZone } from "./time-zone.ts";

const log = getLogger("scheduled-tasks");

/**
 * Text that doesn't parse as a date becomes null instead of throwing, so each caller can choose
 * its own fallback.
 */
const isoOrNull = (value: unknown) => {
  const time = Date.parse(textOf(value));
  return Number.isNaN(time) ? null : isoOf(time);
};

/** A task from a stored row, an earlier version's file or a request. Null when something essential is missing. */
export function normalizeTask(value: unknown, now: number): ScheduledTask | null {
  const given = fieldsOf(value);
  const ownerPrincipal = textOf(given.ownerPrincipal);
  const projectId = firstText(given.projectId, given.workspaceId);
  const sessionId = firstText(given.originSessionId, given.sessionId);
  const prompt = promptOf(given.prompt);
  const schedule = normalizeScheduleSpec(given.schedule);
  if (!ownerScopeFromPrincipal(ownerPrincipal) || !projectId || !sessionId || !prompt || !schedule)
    return null;
  // Only a literal `false` pauses a task; a row without the field counts as enabled.
  const enabled = given.enabled !== false;
  // A readable planned time is kept even when it has already passed, so an occurrence that came
  // due at 09:00 is still due when read at 09:05. Only an enabled task without one gets a time
  // computed from `now`.
  const plannedAt = isoOrNull(given.nextRunAt);
  return {
    id: textOf(given.id).trim() || `sched_${randomUUID()}`,
    ownerPrincipal,
    projectId,
    sessionId,
    characterId: textOf(given.characterId),
    title: titleOf(given.title),
    prompt,
    reminds: given.reminds === true,
    knowsPrivate: given.knowsPrivate === true,
    isUnjudged: given.isUnjudged === true,
    schedule,
    scheduleText: scheduleTextOf(given.scheduleText) || describeSchedule(schedule),
    enabled,
    status: statusOf(enabled, null),
    lastRunAt: isoOrNull(given.lastRunAt),
    nextRunAt: enabled ? (plannedAt ?? computeNextRunAt(schedule, now)) : null,
    // Earlier versions did not store it.
    timeZone: (plannedAt && textOf(given.timeZone)) || currentTimeZone(),
    createdAt: isoOrNull(given.createdAt) ?? isoOf(now),
    updatedAt: isoOrNull(given.updatedAt) ?? isoOf(now),
  };
}

function statusOf(enabled: boolean, activeRun: ScheduledTaskRun | null): ScheduledTask["status"] {
  // An active run takes precedence over the enabled flag, so a paused task whose run is still
  // going shows as running.
  if (activeRun) return activeRun.status === "queued" ? "queued" : "running";
  return enabled ? "scheduled" : "paused";
}

/** The tasks of the store as checked records. A row that is no task stays where it is, and is never shown or run. */
export class TaskBook {
  readonly store: ScheduledTaskStore;
  readonly #now: () => number;

  constructor(store: ScheduledTaskStore, now: () => number) {
    this.store = store;
    this.#now = now;
  }

  find(id: string): ScheduledTask | null {
    const task = normalizeTask(this.store.findTask(id), this.#now());
    return task && this.#withStatus(task);
  }

  tasksOf(owner: string): ScheduledTask[] {
    // One lookup of the owner's active runs serves all rows, instead of one per task as in
    // `#withStatus`.
    const runs = new Map(this.store.activeRunsOf(owner).map((run) => [run.taskId, run]));
    return this.store.tasksOf(owner).flatMap((row) => {
      const task = normalizeTask(row, this.#now());
      // Goes straight to the store, not through `save`, so filling in a planned time leaves
      // `updatedAt` alone.
      if (!task) return [];
      // Worked out anew at each reading, an occurrence would never come.
      if (task.nextRunAt !== row.nextRunAt) this.store.saveTask(task);
      return { ...task, status: statusOf(task.enabled, runs.get(task.id) ?? null) };
    });
  }

  /** The owner of each task that is not `owner`'s. */
  ownersOfOthers(owner: string, counts: (task: ScheduledTask) => boolean): string[] {
    // An owner appears once per matching task, so the result can hold repeats. `counts` gets tasks
    // without their active run looked up: their status is only ever scheduled or paused.
    return this.store.tasksOfOthers(owner).flatMap((row) => {
      const task = normalizeTask(row, this.#now());
      return task && counts(task) ? task.ownerPrincipal : [];
    });
  }

  save(task: ScheduledTask): ScheduledTask {
    // Must be read before the write below replaces the stored row. Renaming a task planned for
    // 09:00 keeps its zone; moving it to 10:00 stamps the current one, as does saving a task not
    // yet stored.
    const isPlannedAnew = task.nextRunAt !== this.store.findTask(task.id)?.nextRunAt;
    const timeZone = isPlannedAnew ? currentTimeZone() : task.timeZone;
    const saved = { ...this.#withStatus(task), timeZone, updatedAt: isoOf(this.#now()) };
    this.store.saveTask(saved);
    return saved;
  }

  /** With what it means for its task, in one write. */
  saveRun(run: ScheduledTaskRun): void {
    this.store.atomically(() => {
      // The run goes first, because `find` and `save` then look up the active runs to work out the
      // task's status. A run without a finish time leaves `lastRunAt` as it was, and a run whose
      // task can't be read is still stored.
      this.store.saveRun(run);
      const task = this.find(run.taskId);
      if (task) this.save({ ...task, lastRunAt: run.finishedAt ?? task.lastRunAt });
    });
  }

  /** Takes over the task file of earlier versions, while there are no tasks. One that is damaged stays for later. */
  importLegacy(file: string, ownerPrincipal: string): void {
    const read = readJsonFile(file);
    if (read.state === "missing" || this.store.countTasks() > 0) return;
    if (read.state === "damaged") {
      log.warn("LEGACY_CORRUPT: %s", read.reason);
      return;
    }
    // The given owner is spread last and so replaces any owner named in the entry. Entries that
    // fail the checks are dropped.
    const tasks = listOf(fieldsOf(read.value).tasks).flatMap(
      (entry) => normalizeTask({ ...fieldsOf(entry), ownerPrincipal }, this.#now()) ?? [],
    );
    this.store.atomically(() => {
      for (const task of tasks) this.store.saveTask(task);
    });
    // Renamed only after the write has succeeded: if that throws, the file keeps its name and can
    // be imported again.
    renameSync(file, `${file}.imported-${this.#now()}`);
  }

  #withStatus(task: ScheduledTask): ScheduledTask {
    const run = this.store.activeRunsOf(task.ownerPrincipal).find(({ taskId }) => taskId === task.id);
    return { ...task, status: statusOf(task.enabled, run ?? null) };
  }
}

/**
 * Judges by the status worked out when the task was read; it doesn't ask the store again.
 */
export const hasActiveRun = ({ status }: ScheduledTask): boolean =>
  status === "queued" || status === "running";
