import type { RestingTasks } from "../../shared/channels/index.ts";
import { t } from "./texts/index.ts";

/** Where the scheduled tasks are that left the list when somebody signed in or out, and how they come back. */
export function restingTaskNotes({ ofDevice, ofAccounts }: RestingTasks): string[] {
  return [
    ofDevice > 0 ? t("restingTasks.ofDevice", { count: ofDevice }) : "",
    ofAccounts > 0 ? t("restingTasks.ofAccounts", { count: ofAccounts }) : "",
  ].filter(Boolean);
}
