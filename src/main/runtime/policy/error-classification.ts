import { redactSecrets } from "../../base/index.ts";
import { firstUnits } from "../../engine-text/index.ts";
import { ERROR_PATTERNS } from "./error-patterns.ts";
import type { ErrorClassification } from "./types.ts";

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
  const found = raw.trim() && ERROR_PATTERNS.find(({ test }) => test.test(raw));
  if (!found) return null;
  const { code, category, message, retryable } = found;
  return { code, category, message, retryable };
}

/** The failure as the user reads it; never empty. */
export function sanitizeError(text: string | null | undefined): string {
  const classified = classifyAssistantError(text);
  if (classified) return classified.message;
  const detail = redactSecrets(scrubVendorNames(text).trim());
  if (!detail) return "An error occurred while processing the request. Please try again.";
  if (/^request failed:/i.test(detail)) return detail;
  return `Request failed: ${detail.length > MAX_SHOWN ? `${firstUnits(detail, MAX_SHOWN)}…` : detail}`;
}

/** An answer stays one, whatever it says: a text that reads like an error doesn't fail the turn. */
export function normalizeAssistantOutput(output: string | null | undefined): {
  readonly text: string;
  readonly failed: false;
} {
  return { text: (output ?? "").trim(), failed: false };
}
