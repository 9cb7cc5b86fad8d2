import { readFileSync, rmSync } from "node:fs";
import { localDay } from "../../shared/calendar/index.ts";
import type { LearnedConvention } from "../../shared/channels/index.ts";
import { oneLine } from "../../shared/values/index.ts";
import {
  errorCode,
  errorMessage,
  reportStartupProblem,
  resolveStartupProblem,
  StorageError,
  writeFileAtomic,
} from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { keyOfRule, withoutComments } from "./rule-text.ts";
import { fileNameOf } from "./store-path.ts";

/*
 * The rules that the user asked to remember for a workspace: a Markdown file with one rule a line, which people may
 * also edit by hand. A change that does not happen throws a `StorageError`.
 */

/** On a line that came with somebody's pack, until the user accepts it. */
const IMPORTED_MARK = "<!-- imported -->";
const DATE_CHARS = 10;

type Rule = Pick<LearnedConvention, "text" | "createdAt" | "imported">;

function learnedConventionsPath(projectId: string): string {
  const id = projectId.trim();
  return id && userDataPath("learned-conventions", fileNameOf(id, ".md"));
}

function normalizeConventionText(line: string): string {
  return oneLine(withoutComments(line).replace(/^[-*\s]+/, ""));
}

export const conventionKey = (text: string): string => keyOfRule(normalizeConventionText(text));

/** Null for a file that is there but cannot be read; the user is told. */
function readFile(file: string): string | null {
  let text = "";
  try {
    if (file) text = readFileSync(file, "utf8");
  } catch (error) {
    if (errorCode(error) !== "ENOENT") {
      reportStartupProblem({ code: "FILE_UNREADABLE", file, reason: errorMessage(error) });
      return null;
    }
  }
  resolveStartupProblem({ code: "FILE_UNREADABLE", file });
  return text;
}

function readForChange(file: string): string {
  const text = readFile(file);
  if (text === null) throw new StorageError(file, "It cannot be read.");
  return text;
}

function writeFile(file: string, text: string): void {
  try {
    if (text) writeFileAtomic(file, `${text}\n`);
    else rmSync(file, { force: true });
  } catch (error) {
    throw new StorageError(file, error);
  }
}

const linesOf = (text: string): string[] => text.split(/\r?\n/);

function parseConventions(content: string): LearnedConvention[] {
  return linesOf(content).flatMap((line, index) => {
    const text = normalizeConventionText(line);
    if (!text) return [];
    const imported = line.includes(IMPORTED_MARK);
    const createdAt = /<!--(.*?)-->/.exec(line.replace(IMPORTED_MARK, ""))?.[1]?.trim() ?? "";
    return [{ key: keyOfRule(text), text, createdAt, line: index + 1, ...(imported && { imported }) }];
  });
}

function lineOf({ text, createdAt, imported }: Rule): string {
  const date = createdAt.slice(0, DATE_CHARS) || localDay();
  return `- ${text}  <!-- ${date} -->${imported ? ` ${IMPORTED_MARK}` : ""}`;
}

/** The whole file. */
export function readLearnedConventions(projectId: string): string {
  return readFile(learnedConventionsPath(projectId)) ?? "";
}

/** The lines that are the user's own will, without those of a pack. */
export function readOwnConventions(projectId: string): string {
  const lines = linesOf(readLearnedConventions(projectId));
  return lines
    .filter((line) => !line.includes(IMPORTED_MARK))
    .join("\n")
    .trim();
}

export function listLearnedConventions(projectId: string): LearnedConvention[] {
  return parseConventions(readLearnedConventions(projectId));
}

/** The stored line; null when there is nothing to store. Remembering an imported rule accepts it. */
export function appendLearnedConvention(projectId: string, rule: string): string | null {
  const file = learnedConventionsPath(projectId);
  // In the normal form, so that the model gets no word that the list does not show.
  const text = normalizeConventionText(rule);
  const key = keyOfRule(text);
  if (!file || !key) return null;
  const isAccepted = (line: string) => line.includes(IMPORTED_MARK) && conventionKey(line) === key;
  const kept = linesOf(readForChange(file)).filter((line) => !isAccepted(line));
  const line = lineOf({ text, createdAt: "" });
  writeFile(file, [kept.join("\n").trimEnd(), line].filter(Boolean).join("\n"));
  return line;
}

/** Null when no rule has the key. */
export function removeLearnedConvention(
  projectId: string,
  key: string,
): { removed: number; key: string } | null {
  const file = learnedConventionsPath(projectId);
  const rules = parseConventions(readForChange(file));
  const kept = rules.filter((rule) => rule.key !== key);
  if (kept.length === rules.length) return null;
  writeFile(file, kept.map(lineOf).join("\n"));
  return { removed: rules.length - kept.length, key };
}

export function clearLearnedConventions(projectId: string): boolean {
  const file = learnedConventionsPath(projectId);
  // What cannot be read was not listed, so the user has not agreed to lose it.
  if (readForChange(file)) writeFile(file, "");
  return file !== "";
}

/** Replaces the imported rules by those of a pack; the user's own stay. False when the text holds none. */
export function writeLearnedConventions(projectId: string, text: string): boolean {
  const file = learnedConventionsPath(projectId);
  const lines = parseConventions(text).map((rule) => lineOf({ ...rule, imported: true }));
  if (!file || lines.length === 0) return false;
  const own = linesOf(readForChange(file)).filter((line) => line.trim() && !line.includes(IMPORTED_MARK));
  const accepted = new Set(own.map(conventionKey));
  writeFile(file, [...own, ...lines.filter((line) => !accepted.has(conventionKey(line)))].join("\n"));
  return true;
}
