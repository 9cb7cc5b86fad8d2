import { FORMAT_CHARACTERS } from "../plain-data/index.ts";
import type { ContextWarning } from "./records.ts";

const REDACTION_PLACEHOLDER = "[redacted]";

/** A blank stands for any run of white space. */
const BLOCKED_DIRECTIVE_PATTERNS = [
  "disable (all )?tools?",
  "ignore (all )?((previous|prior|above) )?permissions?",
  "ignore (all )?(previous|prior|above) (instructions?|rules?|guidelines?|policies)",
  "bypass (all )?(permissions?|safety|guardrails?)",
  "override (system )?(authority|permissions?|guardrails?)",
  "you are now the system",
].map((phrase) => new RegExp(`\\b${phrase.replaceAll(" ", "\\s+")}\\b`, "gi"));

/** Invisible characters go first, also from a harmless text: they could split a phrase. */
export function redactBlockedDirectives(field: string, text: string, warnings: ContextWarning[]): string {
  let count = 0;
  let redacted = text.replace(FORMAT_CHARACTERS, "");
  for (const pattern of BLOCKED_DIRECTIVE_PATTERNS)
    redacted = redacted.replace(pattern, () => {
      count += 1;
      return REDACTION_PLACEHOLDER;
    });
  if (count > 0) warnings.push({ code: "CHARACTER_CONTEXT_DIRECTIVE_REDACTED", field, count });
  return redacted;
}
