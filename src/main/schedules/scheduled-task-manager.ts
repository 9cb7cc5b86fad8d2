import { isDeepStrictEqual } from "node:util";
import {
  computeNextRunAt,
  describeSchedule,
  dueSince,
  hasPassed,
  isOver,
  nearNextRun,
  nextRunOfChanged,
  normalizeScheduleSpec,
  replannedRunAt,
  runAtAfterSetBack,
} from "../../shared/calendar/index.ts";
import type { ListedTask, RestingTasks } from "../../shared/channels/index.ts";
import type { ScheduledTask, ScheduledTaskRun, ScheduleSpec, TaskHome } from "../../shared/records/index.ts";
import { distinct, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { findCalledPrivate, keepsPrivate, tellsPrivate, wasGivenPrivate } from "../files/index.ts";
import { JoinedQuestions } from "../runtime/index.ts";
import type { OfferedCard, ReminderCard, ScheduledTaskStore } from "../store/index.ts";
import type { ScheduleServices } from "../turn/index.ts";
import { parseScheduleFromText, sanitizeScheduledTaskPrompt } from "./grammar/index.ts";
import { endOfEvent } from "./runs/run-records.ts";
import { Runs } from "./runs/runs.ts";
import { hasActiveRun, normalizeTask, TaskBook } from "./task-book.ts";
import {
  changesByOthers,
  describeTask,
  fieldsThatDiffer,
  TASK_FIELDS,
  type TaskWords,
  wordsFrom,
} from "./task-words.ts";
import { isoOf, promptOf, scheduleTextOf, titleOf } from "./texts.ts";
import { currentTimeZone } from "./time-zone.ts";
import type { NewTask, SchedulerContext, Scope, TaskChanges } from "./types.ts";

/** The longest time between two passes. Timers do not count the time in which the computer sleeps. */
const TICK_MS = 60_000;
const FIRST_TICK_MS = 1_200;
const SPENT_DAYS = 7;
/** Nobody waits for the model's answer, and without one other conversations never hear the task's words. */
const JUDGING_MS = 60_000;
/** The model may be out of reach, and the application may have been closed before its answer. */
const JUDGED_AGAIN_MS = 60 * 60_000;

type Result<Fields, Code extends string = string> = ({ ok: true } & Fields) | { ok: false; error: Code };

const refuse = <Code extends string>(error: Code) => ({ ok: false, error }) as const;

const log = getLogger("scheduled-tasks");

/** The scheduler. Only the tasks of whoever is signed in are listed, changed or run; the others rest. */
export class ScheduledTaskManager {
  readonly #context: SchedulerContext;
  readonly #book: TaskBook;
  readonly #runs: Runs;
  #isStarted = false;
  /** In which the next runs were planned. Unknown after a start. */
  #timeZone = "";
  /** What the clock showed at the latest pass; 0 before the first. */
  #latestPass = 0;
  #timer: NodeJS.Timeout | undefined;
  /** By task, the words that its model was asked about last, and when. */
  readonly #judging = new Map<string, { readonly words: string; readonly askedAt: number }>();
  /** By conversation. As soon as something is private, all its tasks are asked about. */
  readonly #questions = new Map<string, JoinedQuestions>();
  /** What the user had called private at the latest pass. */
  #calledPrivate: string | undefined;

  constructor(store: ScheduledTaskStore, context: SchedulerContext) {
    this.#context = context;
    this.#book = new TaskBook(store, context.now);
    this.#runs = new Runs(this.#book, context, () => this.#tickIn(0));
  }

  /** What the turns ask and report. */
  readonly forTurns: Omit<ScheduleServices, "cardFor"> = {
    canStartRun: (runId) => this.#withRun(runId, (run) => this.#runs.mayStart(run)) ?? "unknown",
    markRunStarted: (runId, turnId, dispatchAttemptId, dispatchStartedAt) =>
      this.#withRun(runId, (run) =>
        this.#runs.markStarted(run, { turnId, dispatchAttemptId, dispatchStartedAt }),
      ),
    completeRunById: (runId, type, facts) =>
      this.#withRun(runId, (run) => this.#runs.takeEnd(run, endOfEvent(type, facts))),
    completeQueuedRun: (runId, type, facts) =>
      this.#withRun(
        runId,
        (run) => run.status === "queued" && this.#runs.finish(run, endOfEvent(type, facts)),
      ),
    tasksChangedFor: (sessionId, since) =>
      this.#tasks().flatMap((task) => {
        const changes = this.#book.store.changesOf(task.id);
        const isKnown =
          task.sessionId === sessionId ||
          (!task.knowsPrivate && changes.some((each) => each.writtenIn === sessionId));
        const news = changesByOthers(changes, sessionId).filter((each) => Date.parse(each.changedAt) > since);
        const fields = TASK_FIELDS.filter((field) => news.some(({ before }) => field in before));
        return isKnown && fields.length > 0
          ? { taskId: task.id, title: task.title, now: wordsFrom(task, fields) }
          : [];
      }),
    describeComing: (sessionId) =>
      this.list({})
        .filter(({ enabled, nextRunAt, hasConversation }) => enabled && nextRunAt && hasConversation)
        .sort((one, other) => textOf(one.nextRunAt).localeCompare(textOf(other.nextRunAt)))
        .map((task) => describeTask(task, sessionId))
        .join("\n"),
  };

  /** The user has been reminded, even if the turn never answers. */
  noteShown(sessionId: string, turnId: string): void {
    const { turns } = this.#context.sessions;
    const turn = turns.getTurnInputByTurnId(sessionId, turns.firstAttemptOf(turnId));
    if (turn?.scheduledTaskRunId) this.#book.store.noteShown(turn.scheduledTaskRunId);
  }

  /** Who has asked for a reminder is told at its time, also if they never press its card's button. */
  followReminderCard(card: ReminderCard): void {
    const owner = this.#context.resolvePrincipal();
    if (owner) this.#book.store.addReminderCard(owner, card);
    this.#tickIn(0);
  }

  followCard(card: OfferedCard): void {
    const owner = this.#context.resolvePrincipal();
    if (owner) this.#book.store.addOfferedCard(owner, card);
  }

  /** Those that still wait for their click. One that `isOpen` no longer finds so is forgotten. */
  openCards(isOpen: (card: OfferedCard) => boolean): OfferedCard[] {
    const owner = this.#context.resolvePrincipal();
    const { store } = this.#book;
    return store.offeredCards().filter((card) => {
      if (card.ownerPrincipal !== owner) return false;
      if (isOpen(card)) return true;
      this.#attempt(() => store.deleteOfferedCard(card.messageId));
      return false;
    });
  }

  userWrote(sessionId: string): void {
    this.#runs.userWrote(sessionId);
  }

  importLegacy(file: string): void {
    const owner = this.#context.resolvePrincipal();
    if (owner) this.#book.importLegacy(file, owner);
  }

  start(): void {
    this.#isStarted = true;
    this.#attempt(() => this.#reviewRuns());
    this.#tickIn(FIRST_TICK_MS);
  }

  stop(): void {
    this.#isStarted = false;
    clearTimeout(this.#timer);
  }

  /** One pass: settles what has ended, and runs what is due. Occurrences that were missed become one run. */
  tick(): void {
    if (!this.#isStarted) return;
    this.#tickIn(TICK_MS);
    this.#attempt(() => {
      this.#reviewRuns();
      this.#followClock();
      this.#followTimeZone();
      this.#attempt(() => this.#followPrivate());
      for (const task of this.#tasks()) this.#attempt(() => this.#judgeAgain(task));
      this.#clearSpent();
      const now = this.#context.now();
      this.#confirmReminders(now);
      const startOf = ({ schedule, nextRunAt }: ScheduledTask) =>
        nextRunAt && Date.parse(nearNextRun(schedule, nextRunAt, now) ?? nextRunAt);
      for (const task of this.#tasks()) {
        const start = startOf(task);
        if (start && start <= now) this.#attempt(() => this.#runTask(task, task.nextRunAt));
      }
      const cards = this.#reminderCards().map(({ dueAt }) => Date.parse(dueAt));
      // What is due still has failed, and waits for the next pass.
      const coming = [...this.#tasks().map(startOf), ...cards].flatMap((start) =>
        start && start > now ? start - this.#context.now() : [],
      );
      this.#tickIn(Math.min(TICK_MS, ...coming));
    });
  }

  /** The turns of the one who has left must not go on under the rights of the next. */
  handlePrincipalChange(): void {
    const owner = this.#context.resolvePrincipal();
    if (!owner) return;
    for (const run of this.#book.store.allActiveRuns())
      if (run.ownerPrincipal !== owner && run.status === "running")
        this.#context.turns().interruptScheduledRun(run);
    this.#timeZone = "";
    this.#tickIn(0);
  }

  list(scope: Scope): ListedTask[] {
    const tasks = this.#tasks().filter((task) => isInScope(task, scope));
    return tasks.map((task) => ({
      ...task,
      lastRun: this.#book.store.lastRunOf(task.id),
      hasConversation: this.#scopeError(task) !== "SCOPE_MISSING",
      characterName: this.doerOf(task),
    }));
  }

  /** How many tasks neither run nor are listed until somebody else signs in or out. */
  countResting(scope: Scope): RestingTasks {
    const owner = this.#context.resolvePrincipal() ?? "";
    const owners = owner ? this.#book.ownersOfOthers(owner, (task) => isInScope(task, scope)) : [];
    const count = (kind: string) => owners.filter((other) => other.startsWith(kind)).length;
    return { ofDevice: owner.startsWith("user:") ? count("device:") : 0, ofAccounts: count("user:") };
  }

  create(request: NewTask): Result<{ task: ScheduledTask }> {
    const { home, id = "" } = request;
    const made = this.#findOwnedTask(id, {});
    if (made) return { ok: true, task: made };
    const text = promptOf(request.prompt);
    if (!text) return refuse("EMPTY");
    // That conversation may have gone while the card waited.
    const { sessionId, projectId } = home && !this.#scopeError(home) ? home : request;
    if (!sessionId || !projectId) return refuse("MISSING_SCOPE");
    const { turns } = this.#context.sessions;
    const given = normalizeScheduleSpec(request.schedule);
    const scheduleText = scheduleTextOf(request.scheduleText);
    const parsed = given
      ? ({ ok: true, schedule: given } as const)
      : parseScheduleFromText(scheduleText || text, this.#context.now());
    if (!parsed.ok) return parsed;
    // A card may have waited for its click for longer than that.
    if (request.enabled !== false && !request.isOverdue && hasPassed(parsed.schedule, this.#context.now()))
      return refuse("AI_DRAFT_INVALID_NEXT_RUN");
    const prompt = given || scheduleText ? text : sanitizeScheduledTaskPrompt(text);
    const task = normalizeTask(
      {
        ...{
          id,
          ownerPrincipal: this.#context.resolvePrincipal(),
          sessionId,
          projectId,
          enabled: request.enabled,
        },
        ...{ title: titleOf(request.title, prompt), prompt, reminds: request.reminds },
        characterId: home ? home.characterId : turns.characterOf(sessionId, { turnId: request.turnId })?.id,
        ...{ schedule: parsed.schedule, scheduleText },
        ...this.#privacyOf(sessionId, this.#knowsPrivate(sessionId) || this.#knowsPrivate(request.sessionId)),
      },
      this.#context.now(),
    );
    if (!task) return refuse("OWNER_SCOPE_UNAVAILABLE");
    const misfit = this.#scopeError(task);
    if (misfit) return refuse(misfit);
    const saved = this.#save(task);
    this.#judgeWords(saved);
    return { ok: true, task: saved };
  }

  /** A run that is under way goes on, and so does one that was begun by hand. One that only waits is withdrawn. */
  setEnabled(taskId: string, enabled: boolean, scope: Scope): Result<{ task: ScheduledTask }, "NOT_FOUND"> {
    const run = this.#findOwnedTask(taskId, scope) && this.#book.store.lastRunOf(taskId);
    if (!enabled && run?.status === "queued" && !run.manual && run.queueItemId)
      this.#context.turns().cancelQueuedMessage(run.sessionId, run.queueItemId);
    const task = this.#findOwnedTask(taskId, scope);
    if (!task) return refuse("NOT_FOUND");
    const nextRunAt = enabled
      ? (task.nextRunAt ?? computeNextRunAt(task.schedule, this.#context.now()))
      : null;
    return { ok: true, task: this.#save({ ...task, enabled, nextRunAt }) };
  }

  /**
   * What is not given stays, and so does the next run where the schedule is the same: an interval would begin anew. A
   * task that was paused stays paused, unless an agent's card gives it a time: the card names the next run. One whose
   * single date is over can run again. One whose conversation is gone moves to where it is changed. A run that only waits
   * is taken back, and sent anew if the task is still due. `writtenIn` is the conversation whose agent has written the
   * change; without it the user has.
   */
  change(
    taskId: string,
    changes: TaskChanges,
    scope: Scope,
    writtenIn = "",
  ): Result<{ task: ScheduledTask }> {
    const found = this.#findOwnedTask(taskId, scope);
    if (!found) return refuse("NOT_FOUND");
    const isLost = this.#scopeError(found) === "SCOPE_MISSING";
    const home = { sessionId: textOf(changes.sessionId), projectId: textOf(changes.projectId) };
    const characterId = textOf(changes.characterId) || found.characterId;
    const task = { ...found, ...(isLost && home), characterId };
    const misfit = isLost && this.#scopeError(task);
    if (misfit) return refuse(misfit);
    const schedule = changes.schedule === undefined ? task.schedule : normalizeScheduleSpec(changes.schedule);
    if (!schedule) return refuse("INVALID_SCHEDULE");
    const now = this.#context.now();
    const enabled = task.enabled || (writtenIn !== "" && changes.schedule !== undefined);
    const isResumed = enabled && !task.enabled;
    const keepsTimes = !isLost && !isResumed && hasSameTimes(schedule, task.schedule);
    const waiting = isLost ? null : this.#runs.findWaiting(task.id);
    if (!changes.isOverdue && hasPassed(schedule, now) && !(waiting && keepsTimes))
      return refuse("AI_DRAFT_INVALID_NEXT_RUN");
    const prompt = promptOf(changes.prompt) || task.prompt;
    const due = (isLost || isResumed || !isDeepStrictEqual(schedule, task.schedule)) && {
      schedule,
      scheduleText: describeSchedule(schedule),
      nextRunAt:
        keepsTimes || !enabled
          ? task.nextRunAt
          : nextRunOfChanged(schedule, { ...task, lastRun: this.#book.store.lastRunOf(task.id) }, now),
    };
    const title = promptOf(changes.title) ? titleOf(changes.title) : task.title;
    const reminds = typeof changes.reminds === "boolean" ? changes.reminds : task.reminds;
    const hasNewWords = wordsOf({ title, prompt, schedule }) !== wordsOf(task);
    const isKept = (task.knowsPrivate && !task.isUnjudged) || this.#knowsPrivate(writtenIn);
    const changed = this.#book.store.atomically(() => {
      // A stored task never changes its place.
      if (isLost) this.#book.store.deleteTask(task.id);
      if (waiting) {
        const isDueStill = waiting.manual || keepsTimes;
        this.#runs.replaceWaiting(waiting, isDueStill ? waiting : movedTo(schedule, waiting, now));
      }
      const privacy = hasNewWords && this.#privacyOf(task.sessionId, isKept);
      const saved = this.#book.save({ ...task, ...due, enabled, title, prompt, reminds, ...privacy });
      const before = wordsFrom(found, fieldsThatDiffer(found, saved));
      if (Object.keys(before).length > 0)
        this.#book.store.addChange(task.id, { changedAt: isoOf(now), writtenIn, before });
      return saved;
    });
    this.#judgeWords(changed);
    // Comes last: a queue starts no turn whose run is gone, so a crash before this neither loses nor repeats one.
    if (waiting?.queueItemId)
      this.#context.turns().cancelQueuedMessage(waiting.sessionId, waiting.queueItemId);
    this.#tickIn(0);
    return { ok: true, task: changed };
  }

  /** What the task said before others than the agent of this conversation changed it, since that one last wrote of it. */
  formerWords(taskId: string, sessionId: string): TaskWords[] {
    return changesByOthers(this.#book.store.changesOf(taskId), sessionId).map(({ before }) => before);
  }

  remove(taskId: string, scope: Scope): Result<object, "NOT_FOUND" | "TASK_ACTIVE"> {
    const task = this.#findFreedTask(taskId, scope);
    if (!task) return refuse("NOT_FOUND");
    if (hasActiveRun(task)) return refuse("TASK_ACTIVE");
    this.#book.store.deleteTask(task.id);
    return { ok: true };
  }

  /** Also a paused task. The next occurrence stays as it is. */
  runNow(taskId: string, scope: Scope): Result<{ queued: true; run: ScheduledTaskRun }> {
    const task = this.#findFreedTask(taskId, scope);
    return task ? this.#runTask(task, null) : refuse("NOT_FOUND");
  }

  #runTask(task: ScheduledTask, occurrence: string | null): Result<{ queued: true; run: ScheduledTaskRun }> {
    if (!this.#isStarted) return refuse("NOT_READY");
    if (hasActiveRun(task)) return refuse("ALREADY_RUNNING");
    if (!this.#runs.hasRoom(task.ownerPrincipal)) return refuse("CAPACITY");
    const misfit = this.#scopeError(task);
    if (misfit) return refuse(misfit);
    const run = this.#runs.claim(task, occurrence);
    return run ? { ok: true, queued: true, run } : refuse("DUPLICATE_OCCURRENCE");
  }

  #reviewRuns(): void {
    const owner = this.#context.resolvePrincipal();
    for (const run of owner ? this.#book.store.activeRunsOf(owner) : [])
      this.#attempt(() => this.#runs.review(run));
  }

  #reminderCards(): ReminderCard[] {
    const owner = this.#context.resolvePrincipal();
    return owner ? this.#book.store.reminderCardsOf(owner) : [];
  }

  #confirmReminders(now: number): void {
    for (const card of this.#reminderCards().filter(({ dueAt }) => Date.parse(dueAt) <= now))
      this.#attempt(() => {
        this.#context.confirmReminders(card);
        this.#book.store.deleteReminderCard(card);
      });
  }

  /**
   * A task that has had its last run stays in the list for a while, so that its end can be seen there, and as long as a card may
   * give it a later time.
   */
  #clearSpent(): void {
    const withCards = new Set(this.#reminderCards().map(({ sessionId }) => sessionId));
    const latest = isoOf(this.#context.now() - SPENT_DAYS * 86_400_000);
    for (const task of this.#tasks())
      if (isOver(task) && task.lastRunAt && task.lastRunAt < latest && !withCards.has(task.sessionId))
        this.#attempt(() => this.#book.store.deleteTask(task.id));
  }

  /** A clock that was set back would silence what repeats until the old date comes again. */
  #followClock(): void {
    const { store } = this.#book;
    const now = this.#context.now();
    for (const task of this.#tasks()) {
      const { id, schedule, nextRunAt: planned, createdAt, updatedAt } = task;
      // With an empty battery a clock starts in 1970, and is put right in a moment.
      if (now < Date.parse(createdAt)) continue;
      const seen = Math.max(this.#latestPass, Date.parse(updatedAt));
      // What a time server corrects every day is less than that.
      if (!planned || schedule.type === "once" || seen - now <= TICK_MS) continue;
      this.#attempt(() =>
        store.atomically(() => {
          store.forgetClaimsAfter(id, isoOf(now));
          this.#book.save({ ...task, nextRunAt: runAtAfterSetBack(schedule, planned, seen, now) });
        }),
      );
    }
    this.#latestPass = now;
  }

  #followTimeZone(): void {
    const timeZone = currentTimeZone();
    if (timeZone === this.#timeZone) return;
    for (const task of this.#tasks()) {
      const { schedule, nextRunAt: plannedAt } = task;
      if (!plannedAt || task.timeZone === timeZone) continue;
      this.#attempt(() => {
        const planned = { plannedAt, timeZone: task.timeZone };
        const nextRunAt = replannedRunAt(schedule, planned, this.#context.now());
        if (nextRunAt !== plannedAt) this.#book.save({ ...task, nextRunAt });
      });
    }
    this.#timeZone = timeZone;
  }

  /** What the user has called private since may stand in the words of earlier tasks. */
  #followPrivate(): void {
    const told = this.#tasks().filter(({ knowsPrivate }) => !knowsPrivate);
    const folder = told.map(({ sessionId }) => this.#folderOf(sessionId)).find(Boolean);
    if (!folder) return;
    const places = [...findCalledPrivate(folder).keys()].sort().join("\n");
    const hasChanged = this.#calledPrivate !== undefined && places !== this.#calledPrivate;
    this.#calledPrivate = places;
    for (const task of hasChanged && places ? told : [])
      this.#attempt(() =>
        this.#judgeWords(this.#book.save({ ...task, knowsPrivate: true, isUnjudged: true })),
      );
  }

  #tasks(): ScheduledTask[] {
    const owner = this.#context.resolvePrincipal();
    return owner ? this.#book.tasksOf(owner) : [];
  }

  #findOwnedTask(taskId: string, scope: Scope): ScheduledTask | null {
    const task = this.#book.find(taskId);
    return task?.ownerPrincipal === this.#context.resolvePrincipal() && isInScope(task, scope) ? task : null;
  }

  /** Only its own next occurrence waits for a run whose end nobody knows, not the user. */
  #findFreedTask(taskId: string, scope: Scope): ScheduledTask | null {
    const task = this.#findOwnedTask(taskId, scope);
    return task && this.#runs.endInDoubt(taskId) ? this.#book.find(taskId) : task;
  }

  #scopeError({ sessionId, projectId }: TaskHome): "SCOPE_MISSING" | "SCOPE_MISMATCH" | null {
    const session = this.#context.sessions.findById(sessionId);
    // Nobody can open an archived conversation, so nobody would see what its tasks do, and what that costs.
    if (!session || session.status === "archived") return "SCOPE_MISSING";
    return session.projectId === projectId && this.#context.projects.find(projectId)
      ? null
      : "SCOPE_MISMATCH";
  }

  /** Who does the task, where that is not who answers in the conversation now. Empty for the assistant as itself. */
  otherDoerOf(home: TaskHome, sessionId: string): string | undefined {
    const place = this.#scopeError(home) ? sessionId : home.sessionId;
    const doer = this.#characterFor({ ...home, sessionId: place });
    const answering = this.#context.sessions.turns.characterOf(sessionId);
    return doer?.id === answering?.id ? undefined : (doer?.name ?? "");
  }

  /** Empty for the assistant as itself. */
  doerOf(home: TaskHome): string {
    return this.#characterFor(home)?.name ?? "";
  }

  #characterFor({ sessionId, characterId }: TaskHome) {
    return this.#context.sessions.turns.characterOf(sessionId, { characterId });
  }

  #knowsPrivate(sessionId: string): boolean {
    const folder = this.#folderOf(sessionId);
    return folder !== "" && wasGivenPrivate(folder, sessionId);
  }

  #folderOf(sessionId: string): string {
    const { projectId = "" } = this.#context.sessions.findById(sessionId) ?? {};
    return this.#context.projects.find(projectId)?.path ?? "";
  }

  /** Other conversations don't hear the words before it is known whether these tell something private. What `isKept` does. */
  #privacyOf(sessionId: string, isKept: boolean): Pick<ScheduledTask, "knowsPrivate" | "isUnjudged"> {
    const isUnjudged = !isKept && keepsPrivate(this.#folderOf(sessionId));
    return { knowsPrivate: isKept || isUnjudged, isUnjudged };
  }

  #judgeAgain(task: ScheduledTask): void {
    const { askedAt = -Infinity } = this.#judging.get(task.id) ?? {};
    if (this.#context.now() - askedAt >= JUDGED_AGAIN_MS) this.#judgeWords(task);
  }

  /** The user may have spoken of something private in a conversation that has read nothing of it. */
  #judgeWords(judged: ScheduledTask): void {
    const { id, sessionId, isUnjudged } = judged;
    this.#judging.delete(id);
    if (!isUnjudged) return;
    const words = wordsOf(judged);
    this.#judging.set(id, { words, askedAt: this.#context.now() });
    const { evidence } = this.#context;
    const questions = this.#questions.get(sessionId) ?? new JoinedQuestions();
    this.#questions.set(sessionId, questions);
    tellsPrivate(this.#folderOf(sessionId), words, (question) =>
      questions.ask(question, (all) => evidence.askYesOrNo(sessionId, all, undefined, JUDGING_MS)),
    )
      .then((isPrivate) => {
        const task = this.#book.find(id);
        if (!task || isPrivate === null || this.#judging.get(id)?.words !== words) return;
        this.#judging.delete(id);
        this.#book.save({ ...task, knowsPrivate: isPrivate, isUnjudged: false });
      })
      .catch((error) => log.warn("words of %s stay private: %s", id, errorMessage(error)));
  }

  /** Its next occurrence may lie before the next pass. */
  #save(task: ScheduledTask): ScheduledTask {
    const saved = this.#book.save(task);
    this.#tickIn(0);
    return saved;
  }

  #withRun<Answer>(runId: string, use: (run: ScheduledTaskRun) => Answer): Answer | undefined {
    const run = this.#book.store.findActiveRun(runId);
    return run ? use(run) : undefined;
  }

  #tickIn(delayMs: number): void {
    clearTimeout(this.#timer);
    if (this.#isStarted) this.#timer = setTimeout(() => this.tick(), Math.max(0, delayMs)).unref();
  }

  /** One task that cannot be read or written stops no other, and is tried again by the next pass. */
  #attempt(step: () => unknown): void {
    try {
      step();
    } catch (error) {
      log.warn("pass: %s", errorMessage(error));
    }
  }
}

const wordsOf = ({ title, prompt, schedule }: Pick<ScheduledTask, "title" | "prompt" | "schedule">): string =>
  distinct([title, prompt, schedule.onlyIf ?? ""]).join("\n");

/** Null when the new schedule has not come since the run was due. */
function movedTo(schedule: ScheduleSpec, run: ScheduledTaskRun, now: number): ScheduledTaskRun | null {
  const scheduledFor = dueSince(schedule, run.scheduledFor, now);
  return scheduledFor ? { ...run, scheduledFor, queuedAt: isoOf(now) } : null;
}

/** Whatever the condition is under which the user hears of it. */
const hasSameTimes = (one: ScheduleSpec, other: ScheduleSpec): boolean =>
  isDeepStrictEqual({ ...one, onlyIf: "" }, { ...other, onlyIf: "" });

const isInScope = (task: ScheduledTask, { sessionId, projectId }: Scope): boolean =>
  (!sessionId || sessionId === task.sessionId) && (!projectId || projectId === task.projectId);
