import path from "node:path";
import { fileURLToPath } from "node:url";
import { ARTIFACT_EXTENSIONS } from "./file-kinds.ts";

const MAX_CANDIDATES = 64;
const MAX_STRING_SCAN = 65_536;
const MAX_DEPTH = 8;

/** What may stand in a path: everything up to a blank, a quote, a bracket or a bar. */
const WORD = /[^\s"'`<>|]+/g;
const FILE_END = new RegExp(`\\.(?:${ARTIFACT_EXTENSIONS.join("|")})(?![a-z0-9_])`, "gi");
const NAME_CHARACTER = /[\w@.-]/;
const DRIVE = /[a-z]/i;

/** Texts in a tool's result or input that look like the path of a file that a turn can hand over. */
export function collectPathLikeStrings(value: unknown, found = new Set<string>()): Set<string> {
  collect(value, found, 0);
  return found;
}

function collect(value: unknown, found: Set<string>, depth: number): void {
  if (found.size >= MAX_CANDIDATES || depth > MAX_DEPTH) return;
  if (typeof value === "string") scanText(value.slice(0, MAX_STRING_SCAN), found);
  else if (typeof value === "object" && value !== null)
    for (const item of Object.values(value)) collect(item, found, depth + 1);
}

/** Goes through each word once, however long it is: results hold encoded files, too. */
function scanText(text: string, found: Set<string>): void {
  for (const [word] of text.matchAll(WORD)) {
    let from = 0;
    let slash = slashFrom(word, 0);
    for (const { 0: ending, index } of word.matchAll(FILE_END)) {
      if (slash < 0) break;
      if (slash > index) continue;
      const start = pathStart(word, from, slash);
      from = index + ending.length;
      if (start >= 0) found.add(word.slice(start, from));
      if (found.size >= MAX_CANDIDATES) return;
      slash = slashFrom(word, from);
    }
  }
}

function slashFrom(word: string, position: number): number {
  const slash = /[/\\]/g;
  slash.lastIndex = position;
  return slash.exec(word)?.index ?? -1;
}

/** Where the path with this first slash begins; -1 for the address of a web page. */
function pathStart(word: string, from: number, slash: number): number {
  if (word.startsWith("://", slash - 1)) return word.slice(from, slash).endsWith("file:") ? slash - 5 : -1;
  if (slash - from >= 2 && word[slash - 1] === ":" && DRIVE.test(word.charAt(slash - 2))) return slash - 2;
  let start = slash;
  while (start > from && NAME_CHARACTER.test(word.charAt(start - 1))) start -= 1;
  return start;
}

/** The absolute path that a text names; "" when it names none. */
export function resolveCandidatePath(candidate: string, workspacePath: string): string {
  const text = candidate.trim().replace(/[),，。；;:：]+$/, "");
  if (!text) return "";
  if (/^file:\/\//i.test(text)) {
    try {
      return fileURLToPath(text);
    } catch {
      // A share or another computer: no file of this one.
      return "";
    }
  }
  if (/^[a-z]:[\\/]/i.test(text) || path.isAbsolute(text)) return path.resolve(text);
  return workspacePath ? path.resolve(workspacePath, text) : "";
}

export function isInsidePath(parent: string, child: string): boolean {
  const relative = path.relative(path.resolve(parent), path.resolve(child));
  return !relative.startsWith("..") && !path.isAbsolute(relative);
}
