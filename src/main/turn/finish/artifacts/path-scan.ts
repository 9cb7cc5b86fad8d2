import path from "node:path";
import { localPathOf } from "../../../base/index.ts";
import { ARTIFACT_EXTENSIONS } from "./file-kinds.ts";

const MAX_CANDIDATES = 64;
const MAX_STRING_SCAN = 65_536;
const MAX_DEPTH = 8;
const MAX_PATH_LENGTH = 1024;

/** Takes the place of a blank that is part of a path, while the text is cut into words. */
const KEPT_BLANK = "\0";
/** By the sign that closes a quotation, or the address of a link. */
const OPENERS: Readonly<Record<string, string>> = {
  '"': '"',
  "'": "'",
  "`": "`",
  "”": "“",
  "’": "‘",
  "」": "「",
  "》": "《",
  ">": "<",
  ")": "(",
};

/** What may stand in a path: everything up to a blank, a quote, a bracket or a bar. */
const WORD = /[^\s"'`<>|]+/g;
const FILE_END = new RegExp(`\\.(?:${ARTIFACT_EXTENSIONS.join("|")})(?![a-z0-9_])`, "gi");
const NAME_CHARACTER = /[\w@.\0-]/;
const DRIVE = /[a-z]/i;

/** Texts in a tool's result or input that look like the path of a file that a turn can hand over. */
export function collectPathLikeStrings(
  value: unknown,
  workspacePath = "",
  found = new Set<string>(),
): Set<string> {
  const collect = (item: unknown, depth: number): void => {
    if (found.size >= MAX_CANDIDATES || depth > MAX_DEPTH) return;
    if (typeof item === "string") {
      for (const candidate of pathsIn(item.slice(0, MAX_STRING_SCAN), workspacePath)) {
        if (found.add(candidate).size >= MAX_CANDIDATES) return;
      }
    } else if (typeof item === "object" && item !== null) {
      for (const member of Object.values(item)) collect(member, depth + 1);
    }
  };
  collect(value, 0);
  return found;
}

/** A blank ends a path, unless it belongs to the workspace's own path, is escaped, or stands between quotes. */
function* pathsIn(text: string, workspacePath: string): Iterable<string> {
  const workspace = workspacePath.replaceAll(" ", KEPT_BLANK);
  const plain = text.replaceAll("\\ ", KEPT_BLANK);
  const marked = workspacePath ? plain.replaceAll(workspacePath, () => workspace) : plain;
  for (const candidates of [pathsInWords(marked), pathsWithBlanks(marked, workspace)]) {
    for (const candidate of candidates) yield candidate.replaceAll(KEPT_BLANK, " ");
  }
}

/** From each file ending back to its opening quote, and to the workspace's path, within its line. */
function* pathsWithBlanks(text: string, workspace: string): Iterable<string> {
  for (const { 0: ending, index } of text.matchAll(FILE_END)) {
    const end = index + ending.length;
    const before = text.slice(Math.max(0, end - MAX_PATH_LENGTH), end);
    const line = before.slice(before.lastIndexOf("\n") + 1);
    const inWorkspace = workspace ? line.lastIndexOf(workspace) : -1;
    if (
      inWorkspace >= 0 &&
      line.slice(inWorkspace).search(FILE_END) === line.length - inWorkspace - ending.length
    )
      yield line.slice(inWorkspace);
    const opener = OPENERS[text.charAt(end)];
    const opened = opener ? line.lastIndexOf(opener) : -1;
    const quoted = line.slice(opened + 1);
    if (opened >= 0 && !quoted.includes("://")) yield quoted;
  }
}

/** Goes through each word once, however long it is: results hold encoded files, too. */
function* pathsInWords(text: string): Iterable<string> {
  for (const [word] of text.matchAll(WORD)) {
    let from = 0;
    let slash = slashFrom(word, 0);
    for (const { 0: ending, index } of word.matchAll(FILE_END)) {
      if (slash < 0) break;
      if (slash > index) continue;
      const start = pathStart(word, from, slash);
      from = index + ending.length;
      if (start >= 0) yield word.slice(start, from);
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
  if (/^file:\/\//i.test(text)) return localPathOf(text);
  if (/^[a-z]:[\\/]/i.test(text) || path.isAbsolute(text)) return path.resolve(text);
  return workspacePath ? path.resolve(workspacePath, text) : "";
}
