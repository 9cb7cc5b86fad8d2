import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { ListedTask, Refusal } from "../../../shared/channels/index.ts";
import { saysMore } from "../../../shared/conversation/index.ts";
import type { ScheduledTaskDraft } from "../../../shared/records/index.ts";
import {
  $,
  client,
  createLatest,
  drawWords,
  refusalSentence,
  showToast,
  store,
  t,
} from "../../base/index.ts";
import { scheduleInWords, timeInWords } from "../../conversation/index.ts";

const EXAMPLES = {
  daily: "scheduled.exampleDaily",
  weekly: "scheduled.exampleWeekly",
  interval: "scheduled.exampleInterval",
};

type Status = { readonly type: "info" | "warning" | "success" | "error"; readonly text: string };

export const asRefusal = (): Refusal => ({ ok: false, error: "" });

function activeScope(): { projectId: string; sessionId: string } | null {
  const projectId = store.get("activeProjectId");
  const sessionId = store.get("activeSessionId");
  return projectId && sessionId ? { projectId, sessionId } : null;
}

const scopeOf = ({ projectId, sessionId }: ListedTask) => ({ projectId, sessionId });

/** From the user's words to a task, by way of a preview. */
export class DraftForm {
  text: string;
  #draft: ScheduledTaskDraft | null = null;
  #status: Status | null = null;
  #isCreating = false;
  /** The task that is edited; a new one is made without it. */
  #edited: ListedTask | null = null;
  /** The words for the time of the edited task. They have a field of their own, so that all of `text` is the task's. */
  #when = "";
  readonly #parses = createLatest();
  readonly #draw: () => void;
  readonly #onCreated: (text: string) => void;

  constructor(text: string, draw: () => void, onCreated: (text: string) => void) {
    this.text = text;
    this.#draw = draw;
    this.#onCreated = onCreated;
  }

  /** An answer that is still on its way no longer counts. */
  forget(): void {
    this.#parses.begin();
  }

  /** Puts a task and its time into their fields. */
  edit(task: ListedTask): void {
    this.#edited = task;
    this.#when = scheduleInWords(task);
    this.text = task.prompt;
    this.forget();
    this.#show(null, { type: "info", text: t("scheduled.editing", { title: task.title }) });
    $("scheduledTaskPrompt")?.focus();
  }

  /** What the model reads. */
  #request(): string {
    const text = this.text.trim();
    const when = this.#edited && this.#when.trim();
    if (!when) return text;
    // It could take "Ring the landlord" for its own task.
    const kind = this.#edited?.reminds ? `${t("message.reminder")} · ` : "";
    return `${kind}${when}: ${text}`;
  }

  /**
   * Null when the text gave no draft, or has changed meanwhile. Also when no model has read it: the user then has to see
   * first what came of it.
   */
  async parse(): Promise<ScheduledTaskDraft | null> {
    const isCurrent = this.#parses.begin();
    const scope = activeScope();
    if (!scope || !this.text.trim()) {
      this.#show(null, { type: "warning", text: t(scope ? "scheduled.needPrompt" : "scheduled.needScope") });
      $("scheduledTaskPrompt")?.focus();
      return null;
    }
    this.#show(null, { type: "info", text: t("scheduled.parseThinking") });
    const answer = await client
      .parseScheduledTaskDraft({ text: this.#request(), title: this.#edited?.title, ...scope })
      .catch(asRefusal);
    if (!isCurrent()) return null;
    const isUnderstood = answer.ok && answer.source === "model";
    const draft = answer.ok ? this.#inOwnWords(answer.draft, isUnderstood) : null;
    if (answer.ok && !isUnderstood)
      this.#show(draft, { type: "warning", text: t("scheduled.readWithoutModel") });
    else if (answer.ok)
      this.#show(draft, { type: "success", text: this.#edited ? "" : t("scheduled.parseReady") });
    else if (answer.error === "SCHEDULE_NOT_FOUND")
      this.#show(null, { type: "warning", text: t("scheduled.scheduleNotFound") });
    else this.#show(null, { type: "warning", text: refusalSentence(answer, t("scheduled.parseFailed")) });
    return isUnderstood ? draft : null;
  }

  /** An edited task has the text of its field, word for word, and a new name only when the model gave one for new words. */
  #inOwnWords(draft: ScheduledTaskDraft, isUnderstood: boolean): ScheduledTaskDraft {
    if (!this.#edited) return draft;
    const prompt = this.text.trim();
    const isRenamed = isUnderstood && prompt !== this.#edited.prompt.trim();
    return { ...draft, prompt, title: isRenamed ? draft.title : this.#edited.title };
  }

  /** What the preview shows is what is made: the model is not asked again, and might answer otherwise. */
  async #create(): Promise<void> {
    this.#isCreating = true;
    this.#draw();
    const text = this.#request();
    const draft = this.#draft ?? (await this.parse());
    const edited = this.#edited;
    const send = (ready: ScheduledTaskDraft) =>
      edited
        ? client.changeScheduledTask({ ...scopeOf(edited), taskId: edited.id, draft: ready })
        : client.createScheduledTask(ready);
    const answer = draft && (await send(draft).catch(asRefusal));
    this.#isCreating = false;
    if (answer?.ok) {
      this.text = "";
      this.#edited = null;
      const done = t(edited ? "scheduled.changed" : "scheduled.created");
      this.#show(null, { type: "success", text: done });
      showToast(done, "success");
      this.#onCreated(text);
    } else if (answer)
      this.#show(draft, { type: "error", text: refusalSentence(answer, t("scheduled.createFailed")) });
    else this.#draw();
    $("scheduledTaskPrompt")?.focus();
  }

  #write(text: string, when = this.#when): void {
    this.text = text;
    this.#when = when;
    const isEmptied = this.#edited && !`${text}${when}`.trim();
    // Who has emptied both fields writes something new.
    if (isEmptied) this.#edited = null;
    this.forget();
    this.#show(null, null);
    if (isEmptied) $("scheduledTaskPrompt")?.focus();
  }

  #show(draft: ScheduledTaskDraft | null, status: Status | null): void {
    this.#draft = draft;
    this.#status = status;
    this.#draw();
  }

  view(): TemplateResult {
    const canCreate = Boolean(this.text.trim() && activeScope()) && !this.#isCreating;
    const useExample = (key: string) => {
      this.#edited = null;
      this.#write(t(key));
      void this.parse();
    };
    const edited = this.#edited;
    const itsText = edited?.reminds ? "message.reminder" : "scheduled.previewPrompt";
    return html`
      ${
        edited
          ? html`<label class="scheduled-label" for="scheduledTaskWhen">${t("scheduled.previewSchedule")}</label>
            <input id="scheduledTaskWhen" class="field" dir="auto" .value=${live(this.#when)}
              ?readonly=${this.#isCreating}
              @input=${(event: Event) => this.#write(this.text, (event.target as HTMLInputElement).value)}>`
          : nothing
      }
      <label class="scheduled-label" for="scheduledTaskPrompt">${t(edited ? itsText : "scheduled.promptLabel")}</label>
      <textarea id="scheduledTaskPrompt" class="field" rows="3" dir="auto" maxlength="4000"
        placeholder=${edited ? "" : t("scheduled.promptPlaceholder")} .value=${live(this.text)} ?readonly=${this.#isCreating}
        @input=${(event: Event) => this.#write((event.target as HTMLTextAreaElement).value)}></textarea>
      <div class="scheduled-examples" role="group" aria-label=${t("scheduled.examplesLabel")}>
        ${Object.entries(EXAMPLES).map(
          ([name, key]) => html`<button type="button" class="btn" data-scheduled-example=${name}
            ?disabled=${this.#isCreating} @click=${() => useExample(key)}>${t(key)}</button>`,
        )}
      </div>
      ${this.#draft ? previewOf(this.#draft, !edited?.hasConversation) : nothing}
      <div class="scheduled-actions">
        <p id="scheduledTaskStatus" role="status" data-type=${this.#status?.type ?? "info"}>${this.#status?.text}</p>
        <button id="scheduledTaskParseBtn" type="button" class="dialog-btn" ?disabled=${this.#isCreating}
          @click=${() => void this.parse()}>${t("scheduled.parse")}</button>
        <button id="scheduledTaskCreateBtn" type="button" class="dialog-btn dialog-btn--primary"
          ?disabled=${!canCreate} @click=${() => void this.#create()}>${t(edited ? "scheduled.saveChange" : "scheduled.create")}</button>
      </div>`;
  }
}

/** A task that is edited stays in its own conversation, unless that is gone. */
function previewOf(draft: ScheduledTaskDraft, comesHere: boolean): TemplateResult {
  const rows = [
    [draft.reminds ? "message.reminder" : "scheduled.previewTitle", draft.title],
    [draft.reminds ? "reminder.prompt" : "scheduled.previewPrompt", saysMore(draft) ? draft.prompt : ""],
    ["scheduled.previewSchedule", scheduleInWords(draft)],
    [
      draft.reminds ? "reminder.next" : "scheduled.previewNextRun",
      draft.schedule.onlyIf ? "" : timeInWords(draft.nextRunAt),
    ],
    ["scheduled.previewScope", comesHere ? t("scheduled.previewScopeValue") : ""],
  ] as const;
  return html`<dl id="scheduledTaskPreview">
    ${rows.map(([label, value]) => (value ? html`<dt>${t(label)}</dt><dd><bdi>${drawWords(value)}</bdi></dd>` : nothing))}
  </dl>`;
}
