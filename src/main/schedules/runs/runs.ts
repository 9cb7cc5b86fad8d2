import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { localTimeOf, missedSince, nextRunAfterNow } from "../../../shared/calendar/index.ts";
import { buildTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ScheduledTask, ScheduledTaskRun } from "../../../shared/records/index.ts";
import { errorMessage, getLogger, reportStartupProblem, resolveStartupProblem } from "../../base/index.ts";
import type { TaskBook } from "../task-book.ts";
import { isoOf } from "../texts.ts";
import type { SchedulerContext } from "../types.ts";
import { ended, endOfTurn, newRun, newRunId, OUTCOME_UNKNOWN, type RunEnd, withTurn } from "./run-records.ts";

export const MAX_CONCURRENT_RUNS = 3;
/** How long a run whose end nobody knows keeps its task waiting, unless that is due sooner. */
export const LEASE_MS = 30 * 60_000;
const REPEAT_LOOK_MS = 500;
/** Whoever missed a run that was cut off soon has the next. */
const NEXT_RUN_IS_SOON_MS = 60 * 60_000;

/** A month of days. Of what comes more often nobody wants each. */
const MAX_MISSED_NAMED = 31;

const log = getLogger("scheduled-tasks");

/**
 * The life of runs, from their claim to their end.
 *
 * - An occurrence is claimed in the store before it is sent, and the ledger admits one turn for each run. So a run
 *   may be sent again after a crash, and still runs once.
 * - A run whose turn may have reached the engine is never sent again.
 * - The ledger is the truth: `review` brings every run in line with it, whatever report of a turn got lost.
 */
export class Runs {
  readonly #book: TaskBook;
  readonly #context: SchedulerContext;
  readonly #onRoom: () => void;
  readonly #leaseOwner = `scheduler_${randomUUID()}`;
  /** Runs that are being sent, or whose failed turn may still be repeated. */
  readonly #inHand = new Set<string>();
  /** Runs that were let out of their queue, and have not reached the engine yet. */
  readonly #starting = new Set<string>();
  /** Runs of an earlier start that the user was told of as cut off. */
  readonly #cutOff = new Map<string, Pick<ScheduledTaskRun, "taskId" | "sessionId">>();

  /** `onRoom` is called when another run may have become possible. */
  constructor(book: TaskBook, context: SchedulerContext, onRoom: () => void) {
    this.#book = book;
    this.#context = context;
    this.#onRoom = onRoom;
  }

  /** Those that wait in a conversation's queue cost nothing, and do not count. */
  hasRoom(owner: string, exceptRunId = ""): boolean {
    const { turns } = this.#context;
    const isLoad = ({ id, status, sessionId }: ScheduledTaskRun) =>
      status === "running" || (this.#starting.has(id) && id !== exceptRunId && turns().isAtWork(sessionId));
    return this.#book.store.activeRunsOf(owner).filter(isLoad).length < MAX_CONCURRENT_RUNS;
  }

  /** Null when the occurrence was claimed before. Without one it is a run by hand. */
  claim(task: ScheduledTask, occurrence: string | null): ScheduledTaskRun | null {
    const now = this.#context.now();
    const run = this.#leased(newRun(task, occurrence, now));
    const nextRunAt = occurrence ? nextRunAfterNow(task.schedule, occurrence, now) : task.nextRunAt;
    const isNew = this.#book.store.atomically(() => {
      const isInserted = this.#book.store.insertRun(run);
      if (isInserted || nextRunAt !== task.nextRunAt) this.#book.save({ ...task, nextRunAt });
      return isInserted;
    });
    if (isNew) this.#inBackground(run, () => this.#send(task, run, !run.manual));
    return isNew ? run : null;
  }

  /** The task's run whose turn is still in a conversation's queue, with the words that the task had then. */
  findWaiting(taskId: string): ScheduledTaskRun | null {
    const run = this.#book.store.lastRunOf(taskId);
    if (run?.status !== "queued" || !run.queueItemId) return null;
    const turn = this.#context.sessions.turns.findTurnInputByScheduledRun(run.sessionId, run.id);
    return turn?.status === "admitted" ? run : null;
  }

  /** The next review sends the new run, if there is one, with what the task says then. */
  replaceWaiting({ id }: ScheduledTaskRun, successor: ScheduledTaskRun | null): void {
    this.#starting.delete(id);
    this.#book.store.deleteRun(id);
    if (successor) this.#book.store.insertRun(this.#leased({ ...successor, id: newRunId() }));
  }

  /** Asked by a conversation's queue. Whoever gets a yes counts from that moment, not only from the dispatch. */
  mayStart(run: ScheduledTaskRun): boolean {
    const hasRoom = run.status === "running" || this.hasRoom(run.ownerPrincipal, run.id);
    if (hasRoom) this.#starting.add(run.id);
    return hasRoom;
  }

  markStarted(
    run: ScheduledTaskRun,
    turn: Pick<ScheduledTaskRun, "turnId" | "dispatchAttemptId" | "dispatchStartedAt">,
  ) {
    this.#book.saveRun(
      this.#leased({ ...run, ...turn, status: "running", startedAt: isoOf(this.#context.now()) }),
    );
  }

  /** A failed turn may be repeated silently, and the run then has the end of the last attempt. */
  takeEnd(run: ScheduledTaskRun, end: RunEnd): void {
    // The next start finds the run, and tells the user.
    if (end.error === "APPLICATION_CLOSED") return;
    if (end.status === "succeeded" || end.status === "interrupted" || !run.turnId) this.finish(run, end);
    else this.#inBackground(run, async () => this.finish(run, await this.#endOfRepeats(run, end)));
  }

  finish(run: ScheduledTaskRun, end: RunEnd): void {
    this.#starting.delete(run.id);
    this.#book.saveRun(ended(run, end, this.#context.now()));
    if (end.status === "succeeded") this.#settleCutOff(({ taskId }) => taskId === run.taskId);
    this.#onRoom();
  }

  review(run: ScheduledTaskRun): void {
    const { sessions, turns } = this.#context;
    if (this.#inHand.has(run.id)) return;
    const task = this.#book.find(run.taskId);
    const turn = sessions.turns.findTurnInputByScheduledRun(run.sessionId, run.id);
    if (turn && turns().isOpenTurn(run.sessionId, turn.turnId)) return;
    const end = turn && endOfTurn(turn);
    if (turn && end) {
      if (end.status !== "succeeded") this.#tellCutOff(task, run);
      this.finish(withTurn(run, turn), end);
    } else if (!task || (sessions.findById(run.sessionId)?.status ?? "archived") === "archived")
      this.finish(run, { status: "interrupted", error: "SCOPE_MISSING" });
    else if (turn?.status === "admitted") return;
    // Nobody watches a run that comes back after a restart, also one that was begun by hand.
    else if (!turn && run.status === "queued")
      this.#inBackground(run, () =>
        this.#send(task, run, !run.manual || run.leaseOwner !== this.#leaseOwner),
      );
    else this.#reviewInDoubt(task, turn ? withTurn(run, turn) : run);
  }

  /** Its turn will never tell of an end. The occurrence is not repeated: the engine may have done the work. */
  #reviewInDoubt(task: ScheduledTask, run: ScheduledTaskRun): void {
    const status = run.engineAcceptedAt ? "promoted" : "dispatch_unknown";
    if (run.status !== status) this.#tellCutOff(task, run);
    const isNew = run.status !== status || run.leaseOwner !== this.#leaseOwner;
    const inDoubt = isNew ? this.#leased({ ...run, status, error: OUTCOME_UNKNOWN }) : run;
    const now = isoOf(this.#context.now());
    const isTaskDue = task.nextRunAt !== null && task.nextRunAt <= now;
    if (isTaskDue || (inDoubt.leaseExpiresAt ?? "") <= now)
      this.finish(inDoubt, { status: "interrupted", error: OUTCOME_UNKNOWN });
    else if (isNew) this.#book.saveRun(inDoubt);
  }

  /** False when the task has no such run. */
  endInDoubt(taskId: string): boolean {
    const run = this.#book.store.lastRunOf(taskId);
    if (run?.status !== "promoted" && run?.status !== "dispatch_unknown") return false;
    this.finish(run, { status: "interrupted", error: OUTCOME_UNKNOWN });
    return true;
  }

  /** For a run of an earlier start. The user waits for its time, as for that of a reminder, and not for an answer. */
  #tellCutOff(task: ScheduledTask | null, run: ScheduledTaskRun): void {
    const { id, sessionId, scheduledFor, queuedAt } = run;
    if (!task || run.leaseOwner === this.#leaseOwner) return;
    const { title, reminds, schedule, nextRunAt } = task;
    // A single date keeps its time as the next run.
    const repeatsAt = schedule.type !== "once" && nextRunAt;
    if (repeatsAt && Date.parse(repeatsAt) - this.#context.now() < NEXT_RUN_IS_SOON_MS) return;
    const about = { file: id, reason: "The application closed during the run." };
    if (!reminds) {
      reportStartupProblem({ code: "SCHEDULED_RUN_CUT_OFF", params: { task: title }, ...about });
      this.#cutOff.set(id, { taskId: task.id, sessionId });
      return;
    }
    // Whoever reads that a medicine was missed takes it, perhaps once more.
    if (this.#book.store.wasShown(id)) return;
    const dueAt = (run.manual && queuedAt) || scheduledFor;
    // It stays told until the user closes it.
    reportStartupProblem({ code: "REMINDER_CUT_OFF", params: { task: title, dueAt }, ...about });
  }

  /** The user goes on in the conversation, where they see how far the run came. */
  userWrote(sessionId: string): void {
    this.#settleCutOff((run) => run.sessionId === sessionId);
  }

  #settleCutOff(isSettled: (run: Pick<ScheduledTaskRun, "taskId" | "sessionId">) => boolean): void {
    for (const [id, run] of this.#cutOff)
      if (isSettled(run)) {
        this.#cutOff.delete(id);
        resolveStartupProblem({ code: "SCHEDULED_RUN_CUT_OFF", file: id });
      }
  }

  async #send(task: ScheduledTask, run: ScheduledTaskRun, nonInteractive: boolean): Promise<void> {
    const { id, sessionId } = run;
    const sent = await this.#context
      .turns()
      .sendUserMessage(
        sessionId,
        buildTaskPrompt({
          ...task,
          ...(!run.manual && { ...timesOfRun(task, run), onlyIf: task.schedule.onlyIf }),
        }),
        [],
        {
          ...{ recordUser: true, spawnEngine: true, nonInteractive },
          ...{ scheduledTaskId: task.id, scheduledTaskRunId: id, scheduledTaskTitle: task.title },
          characterId: task.characterId,
          ...{ queueOrigin: "scheduled_task", queueVisibility: "background" },
        },
      )
      .catch((error: unknown) => ({ ok: false as const, error: errorMessage(error) }));
    // The turn may have begun, or ended, before this answer.
    const active = this.#book.store.findActiveRun(id);
    if (!active) return;
    if (!sent.ok) this.finish(active, { status: "failed", error: sent.error });
    else if ("itemId" in sent) this.#book.saveRun({ ...active, queueItemId: sent.itemId });
  }

  async #endOfRepeats({ sessionId, turnId }: ScheduledTaskRun, end: RunEnd): Promise<RunEnd> {
    const { sessions, turns } = this.#context;
    let last = end;
    for (
      let id = turnId && (await turns().successorOf(sessionId, turnId));
      id;
      id = await turns().successorOf(sessionId, id)
    ) {
      while (turns().isOpenTurn(sessionId, id)) await pause(REPEAT_LOOK_MS, undefined, { ref: false });
      const turn = sessions.turns.getTurnInputByTurnId(sessionId, id);
      last = (turn && endOfTurn(turn)) ?? last;
    }
    return last;
  }

  /** What fails here is found again by a later review. */
  #inBackground({ id }: ScheduledTaskRun, work: () => Promise<void>): void {
    this.#inHand.add(id);
    work()
      .catch((error: unknown) => log.warn("run %s: %s", id, errorMessage(error)))
      .finally(() => this.#inHand.delete(id));
  }

  #leased(run: ScheduledTaskRun): ScheduledTaskRun {
    return { ...run, leaseOwner: this.#leaseOwner, leaseExpiresAt: isoOf(this.#context.now() + LEASE_MS) };
  }
}

function timesOfRun({ schedule }: ScheduledTask, { scheduledFor, queuedAt }: ScheduledTaskRun) {
  const claimedAt = Date.parse(queuedAt ?? scheduledFor);
  const missed = missedSince(schedule, scheduledFor, claimedAt, MAX_MISSED_NAMED + 1);
  const told = missed.slice(0, MAX_MISSED_NAMED).map((at) => localTimeOf(Date.parse(at)));
  const andMore = missed.length > MAX_MISSED_NAMED ? ["…"] : [];
  return { dueAt: localTimeOf(Date.parse(scheduledFor)), missed: [...told, ...andMore] };
}
