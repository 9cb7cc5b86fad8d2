import { $ } from "../../base/index.ts";

/** What the dialog needs of the page around it. */
export interface SchedulesPage {
  /** The composer's text: whoever opens the dialog has often written the task there. */
  readComposer(): string;
  clearComposer(): void;
  openAccountSettings(): void;
}

/** The dialog is loaded when it is first opened. */
export function initScheduledTasks(page: SchedulesPage): void {
  const button = $("scheduledTaskBtn");
  if (!button) return;
  button.hidden = false;
  button.addEventListener("click", async () => (await import("./dialog.ts")).openScheduledTasks(page));
}
