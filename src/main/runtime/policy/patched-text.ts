import path from "node:path";
import { realPathOf } from "../../base/index.ts";
import { readTextIfAny } from "../../files/index.ts";

/* Lines end with "\n" only: "^" would also match behind other signs, such as U+2028, in the middle of a name. */
const SECTION = /(?<![^\n])(?=\*\*\* (?:Add|Update|Delete) File:)/;
const HEAD = /^\*\*\* (Add|Update|Delete) File:(.*)(?:\n\*\*\* Move to:(.*))?/;
const CHUNK = /(?<![^\n])@@/;

/**
 * What a patch of the engine leaves in a file, line by line and without the spaces around each. Null where the lines that it
 * replaces aren't there, or stand there twice: spaces or a mark of the file's end may lead the engine to either.
 */
export function textAfterPatch(file: string, patch: string, cwd: string): string | null {
  const isMeant = (name: string) => realPathOf(path.resolve(cwd, name)) === file;
  let text: string | null = readTextIfAny(file);
  for (const section of patch.split(SECTION)) {
    const [head = "", kind, name = "", target = name] = HEAD.exec(section) ?? [];
    const isTarget = isMeant(target.trim());
    if (!head || !(isTarget || isMeant(name.trim()))) continue;
    const body = section.slice(head.length);
    if (kind === "Delete" || !isTarget) text = "";
    else if (kind === "Add") text = signedLines(body, "+").join("\n");
    else text = changed(readTextIfAny(path.resolve(cwd, name.trim())), body);
  }
  return text;
}

const signedLines = (text: string, signs: string): string[] =>
  text.split("\n").flatMap((line) => (line && signs.includes(line.charAt(0)) ? line.slice(1).trim() : []));

function changed(text: string, body: string): string | null {
  const lines = text.split("\n").map((line) => line.trim());
  const [, ...chunks] = body.split(CHUNK);
  const before: string[] = [];
  const atEnd: string[] = [];
  let next = 0;
  for (const chunk of chunks) {
    const [heading = ""] = chunk.split("\n", 1);
    const from = heading.trim() ? lines.indexOf(heading.trim(), next) + 1 : next;
    if (heading.trim() && from === 0) return null;
    const changes = chunk.slice(heading.length);
    const replaced = signedLines(changes, " -");
    const written = signedLines(changes, " +");
    if (replaced.length === 0) {
      atEnd.push(...written);
      continue;
    }
    const isThere = (at: number) => replaced.every((line, offset) => lines[at + offset] === line);
    const [start, another] = [...lines.keys()].filter((at) => at >= from && isThere(at));
    if (start === undefined || another !== undefined) return null;
    before.push(...lines.slice(next, start), ...written);
    next = start + replaced.length;
  }
  return [...before, ...lines.slice(next), ...atEnd].join("\n");
}
