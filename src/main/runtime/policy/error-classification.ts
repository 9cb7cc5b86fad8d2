import { getSystemErrorMap } from "node:util";
import { firstUnits } from "../../../shared/values/index.ts";
import { redactSecrets } from "../../base/index.ts";
import { ERROR_PATTERNS } from "./error-patterns.ts";
import { httpStatusOf, isUnreachableModel, withoutGuessedStatus } from "./failure-text.ts";
import type { ErrorClassification, ErrorCode } from "./types.ts";

/** Gateways may answer with whole pages; what went wrong stands at their beginning. */
const MAX_READ = 20_000;
const MAX_SHOWN = 200;

/** Texts for the user name no maker of a model. */
export function scrubVendorNames(text: string | null | undefined): string {
  return (text ?? "").replace(/\bclaude\b/gi, "assistant").replace(/\banthropic\b/gi, "service");
}

/** What kind of failure a text of the engine, a model gateway or the system tells of; null for an unknown one. */
export function classifyAssistantError(text: string | null | undefined): ErrorClassification | null {
  const raw = scrubVendorNames(text?.slice(0, MAX_READ)).replace(/^Request failed:\s*/i, "");
  const decided = codeByTransport(raw);
  const status = httpStatusOf(raw);
  // What a model service answers says nothing about the engine, its session or this computer.
  const rows = status ? ERROR_PATTERNS.filter(({ category }) => category === "model") : ERROR_PATTERNS;
  const found =
    (raw.trim() && rows.find(({ code, test }) => (decided ? code === decided : test.test(raw)))) ||
    (status && status < 500 && rows.find(({ code }) => code === "MODEL_REQUEST_REFUSED"));
  if (!found) return null;
  const { code, category, message, retryable } = found;
  return { code, category, message, retryable };
}

const matches = (code: ErrorCode, raw: string) =>
  ERROR_PATTERNS.some((row) => row.code === code && row.test.test(raw));

/** An empty account is answered with 429 too. "Quota" alone is also said of a limit for each minute. */
const EMPTY_ACCOUNT = /insufficient|billing|balance|credit|余额|欠费/i;

const tellsOfUsedUpAccount = (raw: string) => EMPTY_ACCOUNT.test(raw) && matches("QUOTA_EXCEEDED", raw);

/** Services word their answers as they like, so the status goes before the words. */
function codeByTransport(raw: string): ErrorCode | null {
  switch (httpStatusOf(raw)) {
    case 401:
      return (
        (["MANAGED_MODEL_AUTH_INVALID", "MANAGED_MODEL_AUTH_MISSING"] as const).find((code) =>
          matches(code, raw),
        ) ?? "AUTH_FAILED"
      );
    case 413:
      return "CONTEXT_LIMIT";
    case 429:
      return tellsOfUsedUpAccount(raw) ? "QUOTA_EXCEEDED" : "RATE_LIMITED";
    case 502:
    case 504:
      return "MODEL_CONNECTION_FAILED";
    case 529:
      return "MODEL_OVERLOADED";
    default:
      return isUnreachableModel(raw) ? "MODEL_CONNECTION_FAILED" : null;
  }
}

export type RetryReason = "unreachable" | "unanswered" | "usedUp" | "rateLimited" | "overloaded" | "error";

/** Why the engine asks the model again. It names no status there, only the service's words. */
export function retryReasonOf(text: string): RetryReason {
  const raw = text.slice(0, MAX_READ);
  if (isUnreachableModel(raw)) return "unreachable";
  if (tellsOfUsedUpAccount(raw)) return "usedUp";
  if (matches("RATE_LIMITED", raw)) return "rateLimited";
  if (matches("MODEL_OVERLOADED", raw)) return "overloaded";
  return matches("MODEL_CONNECTION_FAILED", raw) ? "unanswered" : "error";
}

/** The failure as the user reads it; never empty. */
export function sanitizeError(text: string | null | undefined): string {
  const classified = classifyAssistantError(text);
  if (classified) return classified.message;
  const detail = redactSecrets(scrubVendorNames(withoutGuessedStatus(text ?? "")).trim());
  if (!detail) return "An error occurred while processing the request. Please try again.";
  if (/^request failed:/i.test(detail)) return detail;
  return `Request failed: ${detail.length > MAX_SHOWN ? `${firstUnits(detail, MAX_SHOWN)}…` : detail}`;
}

/** Why the system could not connect. The engine's own words around that are meant for its programmers. */
export function systemWords(raw: string): string {
  const reason = [...getSystemErrorMap().values()].find(([code]) => raw.includes(`${code}: `));
  return reason ? `${reason[1]} (${reason[0]})` : "";
}

/** What a service said, fit to be shown below our own sentence. */
export function serviceWords(raw: string): string {
  const words = redactSecrets(scrubVendorNames(withoutGuessedStatus(raw.slice(0, MAX_READ))))
    .replace(/\s+/g, " ")
    .trim();
  return words.length > MAX_SHOWN ? `${firstUnits(words, MAX_SHOWN)}…` : words;
}

/** An answer stays one, whatever it says: a text that reads like an error doesn't fail the turn. */
export function normalizeAssistantOutput(output: string | null | undefined): {
  readonly text: string;
  readonly failed: false;
} {
  return { text: (output ?? "").trim(), failed: false };
}
