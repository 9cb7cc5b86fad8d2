import type { MailFailureReason, Refusal } from "../../../../shared/channels/index.ts";
import { confirmDialog, sentenceFor, showToast, t } from "../../../base/index.ts";
import type { Status } from "../../sheet/controls.ts";

export interface Surroundings {
  redraw(): void;
  reloadAccounts(): Promise<void>;
}

export type Answer = { ok: true } | (Refusal & { message?: string; reason?: MailFailureReason });

export interface Outcome extends Status {
  readonly reason?: string | undefined;
}

const OWN_SENTENCES = ["OAUTH_NOT_CONNECTED", "OAUTH_NOT_CONFIGURED"];

/** Shows the toast of an answer, and gives its status line, which also says why it failed. */
export function tellOutcome(answer: Answer, doneKey: string, failedKey: string): Outcome {
  if (answer.ok) {
    showToast(t(doneKey), "success");
    return { kind: "success", text: () => t(doneKey) };
  }
  showToast(t(failedKey));
  const { error, params, reason = OWN_SENTENCES.find((code) => code === error), message } = answer;
  // A server's own words are shown as they came.
  const why = () =>
    reason ? t(`connectors.reason.${reason}`) : message || sentenceFor({ code: error, params });
  return { kind: "error", reason, text: () => [t(failedKey), why()].filter(Boolean).join(" ") };
}

/** Asks first, since the password goes too, and only its owner knows it. False when the user keeps the account. */
export async function removeAfterQuestion(
  name: string,
  remove: () => Promise<{ ok: boolean }>,
): Promise<boolean> {
  const question = {
    title: t("settings.connectors.removeTitle"),
    message: t("settings.connectors.removeMessage", { name }),
    confirmText: t("settings.connectors.remove"),
  };
  if (!(await confirmDialog({ ...question, danger: true }))) return false;
  const { ok } = await remove();
  if (ok) showToast(t("settings.connectors.removed"), "success");
  else showToast(t("settings.connectors.removeFailed"));
  return true;
}
