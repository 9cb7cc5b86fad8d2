import { readToolInput } from "../../../shared/turn/index.ts";
import { type LooseRecord, textOf } from "../../../shared/values/index.ts";

/** Fields that change nothing about what the call does. */
const SILENT_FIELDS: ReadonlySet<string> = new Set(["description", "timeout"]);

/** Signs that show nothing or turn the text around them, and so could hide what a command does. */
const HIDDEN_SIGNS =
  /\r(?!\n)|[^\P{Cc}\t\n\r]|[\u061C\u200B\u200E\u200F\u202A-\u202E\u2060\u2066-\u2069\uFEFF]/gu;

/**
 * What a request would allow, whole: first the command, path, address or search, then whatever else the call was
 * given.
 */
export function permissionSubject(input: LooseRecord = {}): string[] {
  const main =
    readToolInput(input, "command") ||
    textOf(input.url) ||
    readToolInput(input, "filePath") ||
    textOf(input.query);
  const others = Object.entries(input)
    .filter(([name, value]) => value !== main && !SILENT_FIELDS.has(name) && value !== "" && value != null)
    .map(([name, value]) => [name, readable(value)] as const)
    .map(([name, text]) => `${name}:${text.includes("\n") ? "\n" : " "}${text}`);
  return [main, others.join("\n")].filter(Boolean).map(showHiddenSigns);
}

/** Lists of texts, such as folders, stand one below the other. */
function readable(value: unknown): string {
  if (typeof value === "string") return value;
  const isList = Array.isArray(value) && value.every((item) => typeof item === "string");
  return isList ? value.join("\n") : JSON.stringify(value, null, 2);
}

const showHiddenSigns = (text: string): string =>
  text.replace(HIDDEN_SIGNS, (sign) => `\\u{${(sign.codePointAt(0) ?? 0).toString(16).toUpperCase()}}`);
