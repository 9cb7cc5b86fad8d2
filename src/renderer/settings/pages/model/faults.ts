import type { Refusal } from "../../../../shared/channels/index.ts";
import { refusalSentence, t } from "../../../base/index.ts";

export type FieldName = "label" | "model" | "baseUrl" | "apiKey" | "contextWindow";

/** The field that the user has to mend, by the code of a refusal or a warning. */
export const FIELD_AT_FAULT: Readonly<Record<string, FieldName>> = {
  INVALID_LABEL: "label",
  INVALID_MODEL: "model",
  MODEL_NAME_UNKNOWN: "model",
  INVALID_BASE_URL: "baseUrl",
  MODEL_ADDRESS_WRONG: "baseUrl",
  MODEL_CERTIFICATE_REFUSED: "baseUrl",
  INVALID_API_KEY: "apiKey",
  MODEL_KEY_REFUSED: "apiKey",
  API_KEY_OF_OTHER_HOST: "apiKey",
  API_KEY_LOCKED: "apiKey",
  INVALID_CONTEXT_WINDOW: "contextWindow",
};

export function apiErrorMessage(refusal: Refusal): string {
  return refusal.error === "BUSY"
    ? t("toast.modelBusy")
    : refusalSentence(refusal, t("toast.modelApiSaveFailed"));
}
