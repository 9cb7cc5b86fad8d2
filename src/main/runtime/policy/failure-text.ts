import { isPlainRecord } from "../../base/index.ts";

/** What a cause says, in whichever shape the engine, its client or the system threw it. */
export function failureCauseText(cause: unknown): string {
  if (typeof cause === "string") return cause;
  if (cause instanceof Error) return cause.message;
  if (!isPlainRecord(cause)) return "";
  const messages = [cause, cause.data, cause.cause].map((place) => isPlainRecord(place) && place.message);
  return messages.find((message) => typeof message === "string") || "";
}

/** The text to classify a failure by. The cause has the engine's own words, the message only what users read. */
export function transientClassificationText(message: unknown, cause: unknown): string {
  return failureCauseText(cause) || String(message ?? "");
}

/** An error out of an error event of the engine, with the event's own record as `details`. */
export function errorCauseFromEffect(
  effect: { readonly cause?: unknown; readonly error?: unknown },
  message: string,
): Error {
  const cause = effect.cause || effect.error;
  if (cause instanceof Error) return cause;
  const error = new Error(message || "Engine error");
  if (!isPlainRecord(cause)) return error;
  return Object.assign(error, { details: cause, ...(cause.code !== undefined && { code: cause.code }) });
}

/** The status that the engine's failures begin with when a model service answered one; otherwise null. */
export function httpStatusOf(raw: string): number | null {
  return Number(/^HTTP (\d{3})\??:/.exec(raw)?.[1]) || null;
}

/** The text without a status that no service has said. */
export const withoutGuessedStatus = (raw: string): string => raw.replace(/^HTTP \d{3}\?: /, "");

/** The engine's words for a request that got no answer from the model service. */
export const isUnreachableModel = (raw: string): boolean => raw.startsWith("Cannot connect to API");
