/*
 * Shows the modal for scheduled tasks: a draft form above a list, both drawn by one render into
 * the dialog's card. The form is shared by all openings, while the list is made anew for each.
 * Callbacks tie the two together: the list hands a task to the form for editing, and a saved draft
 * makes the list load again. The dialog's answer is the id of a conversation to go to, or an empty
 * string when there is none.
 */
import { html, render } from "lit-html";
import cross from "lucide-static/icons/x.svg?raw";
import { $, drawIcon, openDialog, t } from "../../base/index.ts";
import { focusSession } from "../../conversation/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { DraftForm } from "./draft-form.ts";
import type { SchedulesPage } from "./index.ts";
import "./schedules.css";
import { TaskList } from "./task-list.ts";

/** Also finishes what is under way when the dialog closes. */
const form = new DraftForm();

/** Drafts and makes a task for the conversation on screen, and lists those that there are. */
export async function openScheduledTasks(page: SchedulesPage): Promise<void> {
  let draw = () => undefined as unknown;
  let leave = (_sessionId: string): void => undefined;
  let opensAccount = false;
  const list = new TaskList(
    () => draw(),
    (sessionId) => leave(sessionId),
    () => {
      // Only noted here, because the settings are opened after the dialog has closed.
      opensAccount = true;
      leave("");
    },
    (task) => form.edit(task),
  );
  const screen = {
    draw: () => draw(),
    onSaved(text: string) {
      // Words typed into the composer since then differ from the saved text and are kept.
      if (page.readComposer().trim() === text) page.clearComposer();
      void list.refresh();
    },
  };
  form.open(page.readComposer().trim(), screen);

  const closed = openDialog<string>({
    className: "scheduled-panel tells-by-toast",
    cardClass: "scheduled-card",
    dismissed: "",
    fill(card, answer) {
      leave = answer;
      card.id = "scheduledTaskModal";
      const view = () => html`
        <header class="scheduled-header">
          <div>
            <h2 class="name-prompt-title" data-dialog-title>${t("scheduled.title")}</h2>
            <p class="scheduled-note" data-dialog-message>${t("scheduled.subtitle")}</p>
          </div>
          <button id="scheduledTaskCloseBtn" type="button" class="icon-btn" title=${t("common.close")}
            aria-label=${t("common.close")} @click=${() => answer("")}>${drawIcon(cross)}</button>
        </header>
        ${form.view()} ${list.view()}`;
      draw = () => render(view(), card);
      draw();
      return card.querySelector("textarea");
    },
  });
  void list.refresh();
  const stopListening = runtimeStore.onTurnEnd(() => void list.refresh());
  const sessionId = await closed;
  stopListening();
  form.close(screen);
  if (sessionId) await focusSession(sessionId);
  if (opensAccount) page.openAccountSettings();
  else $("promptInput")?.focus();
}
