/*
 * Lists scheduled tasks and lets the user run, edit, pause or remove them. `refresh` loads the
 * tasks into private fields and calls the owner's draw callback, which is expected to render
 * `view` again; `view` itself loads nothing. Requests that run, toggle or remove a task go through
 * `#act`, which reports a refusal and then refreshes, so a row changes only once a new list has
 * come. The functions after the class put a task's state, place and last run into words.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { isOver } from "../../../shared/calendar/index.ts";
import type { ListedTask, Refusal, RestingTasks, WaitingCards } from "../../../shared/channels/index.ts";
import {
  client,
  confirmDialog,
  createLatest,
  drawWords,
  hasText,
  refusalSentence,
  restingTaskNotes,
  sentenceFor,
  showToast,
  store,
  t,
} from "../../base/index.ts";
import { refreshTaskCards, scheduleInWords, timeInWords } from "../../conversation/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { findConversation } from "../find-conversation.ts";

/**
 * Turns a rejected call into an ordinary refusal, so that callers need to check only `ok`. The
 * error itself is dropped, and the empty code leads to the caller's general sentence.
 */
export const asRefusal = (): Refusal => ({ ok: false, error: "" });

const SCOPES = { workspace: "scheduled.scopeWorkspace", all: "scheduled.scopeAll" };

/**
 * Codes that have a sentence of their own in this list. Any other code is left to
 * `refusalSentence`.
 */
const REFUSALS: Readonly<Record<string, string>> = {
  ALREADY_RUNNING: "scheduled.alreadyRunning",
  TASK_ACTIVE: "scheduled.taskActive",
  CAPACITY: "scheduled.schedulerBusy",
  SCOPE_MISSING: "scheduled.conversationGone",
};

/**
 * Ways in which a run can have ended. A status that is absent here, such as `dispatch_unknown`,
 * gets no line about the last run.
 */
const RUN_ENDS: Readonly<Record<string, string>> = {
  succeeded: "scheduled.lastSucceeded",
  failed: "scheduled.lastFailed",
  stalled: "scheduled.lastFailed",
  interrupted: "scheduled.lastInterrupted",
};

/**
 * Judged by the last run, not by the task's own status, and it takes precedence over queued and
 * running wherever both are asked.
 */
const isInDoubt = ({ lastRun }: ListedTask) =>
  lastRun?.status === "dispatch_unknown" || lastRun?.status === "promoted";

/** What runs next comes first; what is paused or over has no next run. */
const soonestFirst = (one: ListedTask, other: ListedTask): number =>
  Number(isOver(one)) - Number(isOver(other)) || turnOf(one).localeCompare(turnOf(other));

/**
 * A time that begins with a digit, such as "2030-01-05", sorts before the word "paused", so tasks
 * without a next run go last among those that are not over. A disabled task counts as paused even
 * if it still has a time. Two paused tasks tie, and the stable sort leaves them in the order of
 * the answer.
 */
const turnOf = ({ enabled, nextRunAt }: ListedTask): string => (enabled && nextRunAt) || "paused";

/** The tasks of the workspace on screen, or of all. */
export class TaskList {
  #scope: keyof typeof SCOPES = "workspace";
  /** Null until the first answer. */
  #tasks: readonly ListedTask[] | null = null;
  #resting: RestingTasks = { ofDevice: 0, ofAccounts: 0 };
  #waiting: readonly WaitingCards[] = [];
  /**
   * Empty after a good answer. While it is set, the note that there are no tasks is held back,
   * since that is not known.
   */
  #failure = "";
  /** Tasks for which a request is under way. */
  readonly #busy = new Set<string>();
  /**
   * Tells a load whether a later one has begun since.
   */
  readonly #loads = createLatest();
  readonly #draw: () => void;
  readonly #openSession: (sessionId: string) => void;
  readonly #openAccount: () => void;

  readonly #edit: (task: ListedTask) => void;

  constructor(
    draw: () => void,
    openSession: (sessionId: string) => void,
    openAccount: () => void,
    edit: (task: ListedTask) => void,
  ) {
    this.#edit = edit;
    this.#draw = draw;
    this.#openSession = openSession;
    this.#openAccount = openAccount;
  }

  /** When it fails, the rows stay and the list says so. */
  async refresh(): Promise<void> {
    // The user can switch the scope or a turn can end while a load is under way. A slower, older
    // answer is then dropped before it touches any field.
    const isCurrent = this.#loads.begin();
    const projectId = this.#scope === "all" ? null : store.get("activeProjectId");
    const answer = await client.listScheduledTasks({ sessionId: null, projectId }).catch(asRefusal);
    if (!isCurrent()) return;
    if (answer.ok) {
      this.#tasks = answer.tasks.toSorted(soonestFirst);
      this.#resting = answer.resting;
      this.#waiting = answer.waiting;
      this.#failure = "";
    } else if (store.get("activeSessionId"))
      this.#failure = refusalSentence(answer, t("scheduled.listFailed"));
    else this.#failure = t("scheduled.needScope");
    this.#draw();
    refreshTaskCards();
  }

  /**
   * `request` is a function so that nothing is sent when the task is already busy; other tasks can
   * be acted on meanwhile. `done` is a text key, left out where the refreshed row itself shows the
   * outcome.
   */
  async #act(task: ListedTask, request: () => Promise<{ ok: true } | Refusal>, done = ""): Promise<void> {
    if (this.#busy.has(task.id)) return;
    this.#busy.add(task.id);
    const answer = await request().catch(asRefusal);
    const known = !answer.ok && REFUSALS[answer.error];
    if (!answer.ok)
      showToast(known ? t(known) : refusalSentence(answer, t("scheduled.actionFailed")), "error");
    else if (done) showToast(t(done), "info");
    // Refreshes after a refusal too, as the row may have been out of date. The task stays busy
    // until then: a second press on pause would otherwise send the same value again, because the
    // row still holds the old `enabled`.
    await this.refresh();
    this.#busy.delete(task.id);
  }

  view(): TemplateResult {
    // Nothing is redrawn until the answer comes, so the rows of the former scope stay visible for
    // that time.
    const choose = (scope: keyof typeof SCOPES) => {
      this.#scope = scope;
      void this.refresh();
    };
    // Before the first answer `#tasks` is null and the comparison is false, so an unloaded list is
    // not called empty.
    const isEmpty = this.#tasks?.length === 0 && !this.#failure;
    // Rows are keyed by task id, so their elements follow the tasks when the order changes.
    return html`
      <div class="scheduled-list-header">
        <h3>${t("scheduled.workspaceTasks")}</h3>
        ${(["workspace", "all"] as const).map(
          (scope) => html`<label><input type="radio" name="scheduledTaskScope" data-scheduled-scope=${scope}
            .checked=${scope === this.#scope} @change=${() => choose(scope)} /> ${t(SCOPES[scope])}</label>`,
        )}
      </div>
      <div id="scheduledTaskList">
        ${this.#failure ? html`<p class="scheduled-problem" role="alert">${this.#failure}</p>` : nothing}
        ${this.#waiting.map((cards) => this.#openCards(cards))}
        ${isEmpty ? html`<p class="scheduled-note">${t("scheduled.empty")}</p>` : nothing}
        ${repeat(
          this.#tasks ?? [],
          ({ id }) => id,
          (task) => this.#item(task),
        )}
        ${restingTaskNotes(this.#resting).map(
          (note) => html`<p class="scheduled-resting">${note}
            <button type="button" class="btn" @click=${this.#openAccount}>${t("scheduled.openAccount")}</button></p>`,
        )}
      </div>`;
  }

  /** Who has confirmed only a part of what belongs together finds the rest here. */
  #openCards(cards: WaitingCards): TemplateResult {
    const open = () => this.#openSession(cards.sessionId);
    return html`<p class="scheduled-resting">${t("scheduled.waiting", { count: cards.count })} ${placeOf(cards)}
      <button type="button" class="btn" @click=${open}>${t("scheduled.openSession")}</button></p>`;
  }

  #item(task: ListedTask): TemplateResult {
    const { id, sessionId, projectId, enabled } = task;
    // The task's own place, not the one on screen: with the scope "all" the two can differ.
    const scope = { sessionId, projectId };
    // Switches off running and removing while a run is queued or under way. A task in doubt is
    // exempt, or it could be neither run again nor removed for as long as the doubt lasts.
    const isActive = !isInDoubt(task) && (task.status === "queued" || task.status === "running");
    const button = (action: string, key: string, isOff: boolean, act: () => unknown) =>
      html`<button type="button" class="btn" data-action=${action} ?disabled=${isOff} @click=${act}>${t(key)}</button>`;
    const run = () => this.#act(task, () => client.runScheduledTaskNow(id, scope), "scheduled.runQueued");
    const toggle = () => this.#act(task, () => client.setScheduledTaskEnabled(id, !enabled, scope));
    const remove = async () => {
      const question = {
        title: t("scheduled.removeTitle", { title: task.title }),
        message: `${scheduleInWords(task)}\n${t("scheduled.removeMessage")}`,
        confirmText: t("scheduled.remove"),
      };
      // The task is marked busy only after the user has agreed; a refusal here sends nothing.
      if (await confirmDialog({ ...question, danger: true, isAbove: true }))
        await this.#act(task, () => client.removeScheduledTask(id, scope));
    };
    const kind = task.reminds ? [t("message.reminder")] : [];
    return html`<article class="scheduled-task-item" data-task-id=${id}>
      <h4 title=${task.prompt}><bdi>${drawWords(task.title)}</bdi></h4>
      <p>${[...kind, scheduleInWords(task), ...standingOf(task)].join(" · ")}</p>
      <p class="scheduled-note">${placeOf(task)}${task.characterName ? html` · <bdi>${drawWords(task.characterName)}</bdi>` : nothing}</p>
      ${lastRunOf(task)}
      <div class="scheduled-item-actions">
        ${button("open-session", "scheduled.openSession", !task.hasConversation, () => this.#openSession(sessionId))}
        ${button("run", "scheduled.runNow", isActive, run)}
        ${button("edit", "scheduled.edit", false, () => this.#edit(task))}
        ${button("toggle", enabled ? "scheduled.pause" : "scheduled.resume", false, toggle)}
        ${button("remove", "scheduled.remove", isActive, remove)}
      </div>
    </article>`;
  }
}

/**
 * Gives the parts that the row joins with " · ". Doubt is tested first, then the task's status,
 * and only then what holds between runs.
 */
function standingOf(task: ListedTask): string[] {
  // The task itself goes on: without its next run it would seem to have ended.
  if (isInDoubt(task)) return [t("scheduled.inDoubt"), ...standingBetweenRuns(task)];
  // A single date stays the next run while it runs.
  const next = task.nextRunAt && task.schedule.type !== "once" ? nextOf(task) : "";
  // A weekly task that waits without an obstacle yields "", which is filtered out so that no empty
  // separator appears: queued, then the next run.
  if (task.status === "queued") return [t("scheduled.queued"), obstacleOf(task), next].filter(Boolean);
  if (task.status === "running") return [t("scheduled.running"), next].filter(Boolean);
  return standingBetweenRuns(task);
}

/**
 * The first match wins, so a task that is over is called spent even if it is also paused or its
 * conversation is gone. An enabled task without a next run counts as spent too.
 */
function standingBetweenRuns(task: ListedTask): string[] {
  if (isOver(task)) return [t("scheduled.spent")];
  if (!task.hasConversation) return [t("scheduled.conversationGone")];
  if (!task.enabled) return [t("scheduled.paused")];
  return task.nextRunAt ? [t("scheduled.enabled"), nextOf(task)] : [t("scheduled.spent")];
}

/**
 * With a condition the time is only that of the next check, since a run need not follow.
 */
const nextOf = ({ schedule, nextRunAt }: ListedTask): string =>
  `${t(schedule.onlyIf ? "scheduled.nextCheck" : "scheduled.nextRun")} ${timeInWords(nextRunAt)}`;

/** Why its run cannot start, as when the workspace's folder is missing. It may wait for days. */
function obstacleOf({ sessionId, lastRun }: ListedTask): string {
  // Without a runtime record for the conversation the queue counts as empty, and no obstacle is
  // reported.
  const queue = runtimeStore.peekRuntimeSession(sessionId)?.queue ?? [];
  const obstacle = queue.find(({ id }) => id === lastRun?.queueItemId)?.obstacle;
  return (obstacle && sentenceFor(obstacle)) ?? "";
}

/**
 * Workspace and conversation are looked up separately, so either can be unknown while the other is
 * named. A conversation that is not found reads differently from one without a title. `bdi` keeps
 * a name's writing direction from disturbing the text around it.
 */
export function placeOf({
  projectId,
  sessionId,
}: Pick<ListedTask, "projectId" | "sessionId">): TemplateResult {
  const projects = store.get("projects");
  const workspace = projects.find(({ id }) => id === projectId)?.name || t("taskCenter.unknownWorkspace");
  const found = findConversation(projects, sessionId);
  const conversation = found
    ? found.session.title || t("taskCenter.untitledSession")
    : t("scheduled.notListed");
  return html`<bdi>${drawWords(workspace)}</bdi> / <bdi>${drawWords(conversation)}</bdi>`;
}

/** A run that went wrong while nobody looked must not pass for one that went well. */
function lastRunOf({ lastRun }: ListedTask): TemplateResult | typeof nothing {
  const key = lastRun && RUN_ENDS[lastRun.status];
  if (!lastRun || !key) return nothing;
  // A code without a text of its own adds no reason, rather than showing a raw key.
  const reason = hasText(`code.${lastRun.error}`) ? t(`code.${lastRun.error}`) : "";
  const look = lastRun.status === "succeeded" ? "scheduled-note" : "scheduled-problem";
  return html`<p class=${look}>${t(key, { time: timeInWords(lastRun.finishedAt) })} ${reason}</p>`;
}
