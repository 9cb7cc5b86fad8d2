import type { MailFailureReason, Refusal } from "../../../../shared/channels/index.ts";
import { sentenceFor, showToast, t } from "../../../base/index.ts";
import type { Status } from "../../sheet/controls.ts";

export interface Surroundings {
  redraw(): void;
  reloadAccounts(): Promise<void>;
}

export type Answer = { ok: true } | (Refusal & { message?: string; reason?: MailFailureReason });

const OWN_SENTENCES = ["OAUTH_NOT_CONNECTED", "OAUTH_NOT_CONFIGURED"];

/** Shows the toast of an answer, and gives its status line, which also says why it failed. */
export function tellOutcome(answer: Answer, doneKey: string, failedKey: string): Status {
  if (answer.ok) {
    showToast(t(doneKey), "success");
    return { kind: "success", text: () => t(doneKey) };
  }
  showToast(t(failedKey));
  const { error, params, reason = OWN_SENTENCES.find((code) => code === error), message } = answer;
  // A server's own words are shown as they came.
  const why = () =>
    reason ? t(`connectors.reason.${reason}`) : message || sentenceFor({ code: error, params });
  return { kind: "error", text: () => [t(failedKey), why()].filter(Boolean).join(" ") };
}

export function tellRemoval({ ok }: { ok: boolean }): void {
  if (ok) showToast(t("settings.connectors.removed"), "success");
  else showToast(t("settings.connectors.removeFailed"));
}
