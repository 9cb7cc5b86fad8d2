import type { Refusal } from "../../../shared/channels/index.ts";
import { sentenceFor, t } from "../../base/index.ts";

/**
 * Why a change was refused. The main process may know of running work that the page does not, and its "BUSY" gets
 * the same words. A code with a sentence, a full disk or a locked key store for instance, adds it.
 */
export function changeRefusedText({ error, params }: Refusal, failedKey: string, busyKey: string): string {
  if (error === "BUSY") return t(busyKey);
  return [t(failedKey), sentenceFor({ code: error, params })].filter(Boolean).join(" ");
}
