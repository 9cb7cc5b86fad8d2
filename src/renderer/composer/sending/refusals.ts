import { refusalSentence, store, t } from "../../base/index.ts";

/** Why a message was not taken, in words for the person. */
export function sendErrorMessage(refusal: Parameters<typeof refusalSentence>[0]): string {
  // That says what exactly keeps the model from being used.
  const lacksModel = refusal.error === "NO_API_KEY" || refusal.error === "SERVICE_MODEL_CONFIG_UNAVAILABLE";
  const hint = lacksModel ? store.get("setupHint") : null;
  return refusalSentence(hint ? { error: hint.code, params: hint.params } : refusal, t("send.error.GENERIC"));
}
