import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { ListedTask } from "../../../shared/channels/index.ts";
import { saysMore } from "../../../shared/conversation/index.ts";
import type { ScheduledTaskDraft } from "../../../shared/records/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { $, client, drawWords, refusalSentence, removeToast, showToast, store, t } from "../../base/index.ts";
import { scheduleInWords, timeInWords } from "../../conversation/index.ts";
import { asRefusal, placeOf } from "./task-list.ts";

const EXAMPLES = {
  daily: "scheduled.exampleDaily",
  weekly: "scheduled.exampleWeekly",
  interval: "scheduled.exampleInterval",
};

const TITLE_CHARS = 60;
const NEWER_CHARS = 400;

type Status = { readonly type: "info" | "warning" | "success" | "error"; readonly text: string };

/** What the fields hold. The next one takes its place when the user writes on, so a late answer only meets its own words. */
interface Entry {
  /** Where it was written, and where a new task will run. */
  readonly scope: { readonly projectId: string; readonly sessionId: string } | null;
  readonly text: string;
  /** The task that is edited; a new one is made without it. */
  readonly edited: ListedTask | null;
  /** The words for the time of the edited task. They have a field of their own, so that all of `text` is the task's. */
  readonly when: string;
  draft: ScheduledTaskDraft | null;
  status: Status | null;
  /** While the model is asked. Null when it gave no draft that can be saved unseen. */
  reading: Promise<ScheduledTaskDraft | null> | null;
  isSaving: boolean;
  /** Says that it could not be saved, until its words are seen again. */
  notice: HTMLElement | null;
}

const UNREAD = { draft: null, status: null, reading: null };

function newEntry(text: string, edited: ListedTask | null = null): Entry {
  const projectId = store.get("activeProjectId");
  const sessionId = store.get("activeSessionId");
  return {
    scope: projectId && sessionId ? { projectId, sessionId } : null,
    ...{ text, edited, when: edited ? scheduleInWords(edited) : "" },
    ...{ ...UNREAD, isSaving: false, notice: null },
  };
}

/**
 * What the user wanted to make of a task, for the task as it stands now: it may have changed since. A field that they had
 * left alone follows it, and of one that they had changed as well they are told.
 */
function ontoTask(task: ListedTask, unsaved: Entry): Entry {
  const former = newEntry(unsaved.edited?.prompt ?? "", unsaved.edited);
  const standing = newEntry(task.prompt, task);
  const newer = (["when", "text"] as const).filter((field) => standing[field] !== former[field]);
  if (newer.length === 0) return unsaved;
  const isLeftAlone = (field: "when" | "text") => unsaved[field].trim() === former[field].trim();
  const overtaken = newer.filter((field) => !isLeftAlone(field)).map((field) => standing[field]);
  const now = shorten(overtaken.join(" · "), NEWER_CHARS);
  return {
    ...standing,
    ...(!isLeftAlone("when") && { when: unsaved.when }),
    ...(!isLeftAlone("text") && { text: unsaved.text }),
    status: now ? { type: "warning", text: t("scheduled.taskIsNewer", { now }) } : null,
    notice: unsaved.notice,
  };
}

/** What the model reads. */
function requestOf({ text, edited, when }: Entry): string {
  return edited && when.trim() ? `${when.trim()}: ${text.trim()}` : text.trim();
}

interface Screen {
  draw(): void;
  /** Also called when the dialog has closed meanwhile. */
  onSaved(text: string): void;
}

/**
 * From the user's words to a task, by way of a preview. It outlives the dialog: what the user has pressed the button for is
 * finished, whatever they look at next.
 */
export class DraftForm {
  #entry = newEntry("");
  /** What the user has pressed the button for and that is not saved, the latest last. */
  readonly #unsaved = new Set<Entry>();
  #screen: Screen | null = null;
  #isOpen = false;

  /** Begins with `text`, else with a new task that is not saved yet. */
  open(text: string, screen: Screen): void {
    this.#screen = screen;
    this.#isOpen = true;
    const isSame = (entry: Entry) => !entry.edited && entry.text.trim() === text;
    this.#show(text ? ([...this.#unsaved].find(isSame) ?? newEntry(text)) : this.#next());
    if (text && !this.#entry.isSaving) void this.parse();
  }

  /** Does nothing when another dialog has taken the place of this one. */
  close(screen: Screen): void {
    if (this.#screen === screen) this.#isOpen = false;
  }

  /** Puts a task and its time into their fields, or what the user wanted to make of it. */
  edit(task: ListedTask): void {
    const unsaved = [...this.#unsaved].find(({ edited }) => edited?.id === task.id);
    if (unsaved?.isSaving) this.#show(unsaved);
    else {
      // Whoever presses once more wants the task as it stands.
      const kept = unsaved && unsaved !== this.#entry && ontoTask(task, unsaved);
      if (unsaved) this.#unsaved.delete(unsaved);
      if (kept) this.#unsaved.add(kept);
      const entry = kept || newEntry(task.prompt, task);
      entry.status ??= { type: "info", text: t("scheduled.editing", { title: task.title }) };
      this.#show(entry);
    }
    $("scheduledTaskPrompt")?.focus();
  }

  /** A preview that is under way serves the button too. */
  parse(entry = this.#entry): Promise<ScheduledTaskDraft | null> {
    entry.reading ??= this.#read(entry).finally(() => {
      entry.reading = null;
    });
    return entry.reading;
  }

  /** Null also when no model has read the text: the user then has to see first what came of it. */
  async #read(entry: Entry): Promise<ScheduledTaskDraft | null> {
    const { scope, edited } = entry;
    if (!scope || !entry.text.trim()) {
      this.#tell(entry, null, {
        type: "warning",
        text: t(scope ? "scheduled.needPrompt" : "scheduled.needScope"),
      });
      $("scheduledTaskPrompt")?.focus();
      return null;
    }
    this.#tell(entry, null, { type: "info", text: t("scheduled.parseThinking") });
    const answer = await client
      .parseScheduledTaskDraft({ text: requestOf(entry), taskId: edited?.id, ...scope })
      .catch(asRefusal);
    const isUnderstood = answer.ok && answer.source === "model";
    const draft = answer.ok ? inOwnWords(entry, answer.draft, isUnderstood) : null;
    if (answer.ok && !isUnderstood)
      this.#tell(entry, draft, { type: "warning", text: t("scheduled.readWithoutModel") });
    else if (answer.ok)
      this.#tell(entry, draft, { type: "success", text: edited ? "" : t("scheduled.parseReady") });
    else if (answer.error === "SCHEDULE_NOT_FOUND")
      this.#tell(entry, null, { type: "warning", text: t("scheduled.scheduleNotFound") });
    else
      this.#tell(entry, null, {
        type: "warning",
        text: refusalSentence(answer, t("scheduled.parseFailed")),
      });
    return isUnderstood ? draft : null;
  }

  /** What the preview shows is what is made: the model is not asked again, and might answer otherwise. */
  async #save(entry: Entry): Promise<void> {
    const { edited } = entry;
    entry.isSaving = true;
    this.#unsaved.add(entry);
    this.#draw();
    const draft = entry.draft ?? (await this.parse(entry));
    const { sessionId, projectId } = edited ?? {};
    const send = (ready: ScheduledTaskDraft) =>
      edited
        ? client.changeScheduledTask({ sessionId, projectId, taskId: edited.id, draft: ready })
        : client.createScheduledTask(ready);
    const answer = draft && (await send(draft).catch(asRefusal));
    entry.isSaving = false;
    const isSeen = this.#isOpen && this.#entry === entry;
    if (answer?.ok) {
      this.#unsaved.delete(entry);
      const done = saidOf(edited, draft);
      showToast(done.text, done.type);
      if (isSeen) {
        const next = this.#next();
        next.status ??= done;
        this.#show(next);
      }
      this.#screen?.onSaved(requestOf(entry));
    } else {
      if (answer)
        entry.status = { type: "error", text: refusalSentence(answer, t("scheduled.createFailed")) };
      const title = edited?.title ?? shorten(entry.text, TITLE_CHARS);
      const told = { title, reason: entry.status?.text ?? "" };
      const key = edited ? "scheduled.notChanged" : "scheduled.notSaved";
      if (!isSeen) entry.notice = showToast(t(key, told), "error", 0);
    }
    this.#draw();
    if (isSeen) $("scheduledTaskPrompt")?.focus();
  }

  #next(): Entry {
    return [...this.#unsaved].findLast(({ edited }) => !edited) ?? newEntry("");
  }

  #show(entry: Entry): void {
    if (entry.notice) removeToast(entry.notice);
    this.#entry = entry;
    this.#draw();
  }

  #write(text: string, when = this.#entry.when): void {
    const former = this.#entry;
    const isEmptied = !`${text}${when}`.trim();
    // Who has emptied both fields writes something new.
    const entry = isEmptied ? newEntry(text) : { ...former, text, when, ...UNREAD };
    if (this.#unsaved.delete(former) && !isEmptied) this.#unsaved.add(entry);
    this.#show(entry);
    if (isEmptied && former.edited) $("scheduledTaskPrompt")?.focus();
  }

  #tell(entry: Entry, draft: ScheduledTaskDraft | null, status: Status): void {
    entry.draft = draft;
    entry.status = status;
    this.#draw();
  }

  #draw(): void {
    this.#screen?.draw();
  }

  view(): TemplateResult {
    const entry = this.#entry;
    const { edited, isSaving, draft, status } = entry;
    const canSave = Boolean(entry.text.trim() && entry.scope) && !isSaving;
    const useExample = (key: string) => {
      this.#show(newEntry(t(key)));
      void this.parse();
    };
    const itsText = edited?.reminds ? "message.reminder" : "scheduled.previewPrompt";
    return html`
      ${
        edited
          ? html`<label class="scheduled-label" for="scheduledTaskWhen">${t("scheduled.previewSchedule")}</label>
            <input id="scheduledTaskWhen" class="field" dir="auto" .value=${live(entry.when)}
              ?readonly=${isSaving}
              @input=${(event: Event) => this.#write(entry.text, (event.target as HTMLInputElement).value)}>`
          : nothing
      }
      <label class="scheduled-label" for="scheduledTaskPrompt">${t(edited ? itsText : "scheduled.promptLabel")}</label>
      <textarea id="scheduledTaskPrompt" class="field" rows="3" maxlength="4000"
        placeholder=${edited ? "" : t("scheduled.promptPlaceholder")} .value=${live(entry.text)} ?readonly=${isSaving}
        @input=${(event: Event) => this.#write((event.target as HTMLTextAreaElement).value)}></textarea>
      <div class="scheduled-examples" role="group" aria-label=${t("scheduled.examplesLabel")}>
        ${Object.entries(EXAMPLES).map(
          ([name, key]) => html`<button type="button" class="btn" data-scheduled-example=${name}
            ?disabled=${isSaving} @click=${() => useExample(key)}>${t(key)}</button>`,
        )}
      </div>
      ${draft ? previewOf(draft, !edited?.hasConversation) : nothing}
      <div class="scheduled-actions">
        <p id="scheduledTaskStatus" role="status" data-type=${status?.type ?? "info"}>${status?.text}</p>
        <button id="scheduledTaskParseBtn" type="button" class="dialog-btn" ?disabled=${isSaving}
          @click=${() => void this.parse()}>${t("scheduled.parse")}</button>
        <button id="scheduledTaskCreateBtn" type="button" class="dialog-btn dialog-btn--primary"
          ?disabled=${!canSave} @click=${() => void this.#save(entry)}>${t(edited ? "scheduled.saveChange" : "scheduled.create")}</button>
      </div>`;
  }
}

/** A condition stands among the words for the time, so whoever writes another time may not have thought of it. */
function saidOf(edited: ListedTask | null, draft: ScheduledTaskDraft | null): Status {
  if (!edited) return { type: "success", text: t("scheduled.created") };
  const condition = draft?.schedule.onlyIf ? "" : edited.schedule.onlyIf;
  return condition
    ? { type: "warning", text: t("scheduled.changedNoCondition", { condition }) }
    : { type: "success", text: t("scheduled.changed") };
}

/** An edited task has the text of its field, word for word, and a new name only when the model gave one for new words. */
function inOwnWords(
  { text, edited }: Entry,
  draft: ScheduledTaskDraft,
  isUnderstood: boolean,
): ScheduledTaskDraft {
  if (!edited) return draft;
  const prompt = text.trim();
  const isRenamed = isUnderstood && prompt !== edited.prompt.trim();
  return { ...draft, prompt, title: isRenamed ? draft.title : edited.title };
}

/** The place is told of a new task, and of one whose conversation is gone. Any other stays where it is. */
function previewOf(draft: ScheduledTaskDraft, showsPlace: boolean): TemplateResult {
  const isHere = draft.sessionId === store.get("activeSessionId");
  const place = isHere ? t("scheduled.previewScopeValue") : placeOf(draft);
  const nextLabel = draft.schedule.onlyIf
    ? "scheduled.nextCheck"
    : draft.reminds
      ? "reminder.next"
      : "scheduled.previewNextRun";
  const rows = [
    [draft.reminds ? "message.reminder" : "scheduled.previewTitle", draft.title],
    [draft.reminds ? "reminder.prompt" : "scheduled.previewPrompt", saysMore(draft) ? draft.prompt : ""],
    ["scheduled.previewSchedule", scheduleInWords(draft)],
    [nextLabel, timeInWords(draft.nextRunAt)],
    ["scheduled.previewScope", showsPlace ? place : ""],
  ] as const;
  return html`<dl id="scheduledTaskPreview">
    ${rows.map(([label, value]) => (value ? html`<dt>${t(label)}</dt><dd><bdi>${typeof value === "string" ? drawWords(value) : value}</bdi></dd>` : nothing))}
  </dl>`;
}
