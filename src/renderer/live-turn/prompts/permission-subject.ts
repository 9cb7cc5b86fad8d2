import type { WebWrite } from "../../../shared/records/index.ts";
import { readToolEdits, readToolInput, showHiddenSigns, writtenPaths } from "../../../shared/turn/index.ts";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";

/** Fields that change nothing about what the call does. */
const SILENT_FIELDS: ReadonlySet<string> = new Set(["description", "timeout", "unnamedAddresses"]);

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
  const others = Object.entries(input).filter(
    ([name, value]) =>
      value !== main &&
      value !== "" &&
      value != null &&
      !SILENT_FIELDS.has(name) &&
      // The engine names the folder of the path above once more.
      !(name === "parentDir" && main.startsWith(textOf(value))),
  );
  return [main, fieldLines(others)].filter(Boolean).map(showHiddenSigns);
}

/** The texts of a drafted character, without the ids around them. */
export const characterSubject = ({ canonical }: LooseRecord = {}): string[] =>
  [fieldLines(Object.entries(fieldsOf(canonical)).filter(([, value]) => String(value ?? "") !== ""))].map(
    showHiddenSigns,
  );

/** The files, and what is to stand in them. */
export function writeSubject(input: LooseRecord = {}): string[] {
  const edits = readToolEdits(input).map(
    ({ oldText, newText }) => `${marked("- ", oldText)}${marked("+ ", newText)}`,
  );
  const texts = edits.length > 0 ? edits : [textOf(input.content) || textOf(input.patchText)];
  return [writtenPaths(input).join("\n"), texts.join("\n")].filter(Boolean).map(showHiddenSigns);
}

const marked = (sign: string, text: string) =>
  (text ? text.split("\n") : []).map((line) => `${sign}${line}\n`).join("");

/** Where it goes, then all that is sent. No field is left out: an empty one may clear what the system holds. */
export function webWriteSubject({ method, url, query, body }: WebWrite): string[] {
  const fields = [query, body].map((members) => fieldLines(Object.entries(members)));
  return [`${method} ${url}`, ...fields].filter(Boolean).map(showHiddenSigns);
}

function fieldLines(fields: readonly (readonly [name: string, value: unknown])[]): string {
  return fields
    .map(([name, value]) => [name, readable(value)] as const)
    .map(([name, text]) => `${name}:${text.includes("\n") ? "\n" : " "}${text}`)
    .join("\n");
}

/** Lists of texts, such as folders, stand one below the other. */
function readable(value: unknown): string {
  if (typeof value === "string") return value;
  const isList = Array.isArray(value) && value.every((item) => typeof item === "string");
  return isList ? value.join("\n") : JSON.stringify(value, null, 2);
}

/**
 * A mail's recipients and files stand first and apart, so that no long text can push them out of sight. Which message
 * it answers only places it in a thread.
 */
export function mailSubject(input: LooseRecord = {}, from = input.accountId): string[] {
  const { to, cc, bcc, attachments, subject, text, ...rest } = input;
  const { accountId: _account, replyToUid: _thread, mailbox: _folder, ...others } = rest;
  const files = recordsOf(attachments).map(({ path, filename }) =>
    filename ? `${path} → ${filename}` : `${path}`,
  );
  const head = { from, to, cc, bcc, attachments: files.join("\n") };
  return [...permissionSubject(head), ...permissionSubject({ subject, text, ...others })];
}
