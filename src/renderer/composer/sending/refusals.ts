import type { Refusal } from "../../../shared/channels/index.ts";
import { t } from "../../base/index.ts";

/** Why a message was not taken, in words for the person. */
export function sendErrorMessage({ error, detail }: Partial<Pick<Refusal, "error" | "detail">>): string {
  if (detail) return detail;
  const key = `send.error.${error}`;
  const message = t(key);
  return message === key ? t("send.error.GENERIC") : message;
}
