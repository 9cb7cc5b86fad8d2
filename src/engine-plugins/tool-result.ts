/* The engine's own tools answer with `output`, tool servers with `content`. */

import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  parseJson,
  recordsOf,
  textOf,
} from "../shared/values/index.ts";

/** Null for a result that has neither form. */
export function resultText(result: unknown): string | null {
  if (typeof result === "string") return result;
  const { output, content } = fieldsOf(result);
  if (typeof output === "string") return output;
  if (!Array.isArray(content)) return null;
  return recordsOf(content)
    .map((part) => (part.type === "text" ? textOf(part.text) : ""))
    .join("");
}

/** Changes what the model reads, and not what the page shows. */
export function changeText(result: LooseRecord, change: (text: string) => string): void {
  if (typeof result.output === "string") result.output = change(result.output);
  else if (Array.isArray(result.content))
    result.content = recordsOf(result.content).map((part) =>
      part.type === "text" ? { ...part, text: change(textOf(part.text)) } : part,
    );
}

export function appendNote(result: LooseRecord, note: string): void {
  if (typeof result.output === "string") result.output += `\n\n${note}`;
  else if (Array.isArray(result.content)) result.content.push({ type: "text", text: note });
}

/** Adds a member to a result that is the JSON of a record. Whoever reads it as such still can. */
export function addMember(result: LooseRecord, name: string, value: unknown): void {
  const text = JSON.stringify({ ...fieldsOf(parseJson(resultText(result) ?? "")), [name]: value });
  if (typeof result.output === "string") result.output = text;
  else
    result.content = [
      { type: "text", text },
      ...recordsOf(result.content).filter(({ type }) => type !== "text"),
    ];
}

/** As a member of a record, and below any other text. */
export function addRemark(result: LooseRecord, name: string, remark: string): void {
  if (isPlainRecord(parseJson(resultText(result) ?? ""))) addMember(result, name, remark);
  else appendNote(result, remark);
}

export function hasFailed(result: unknown): boolean {
  const { error, isError, status } = fieldsOf(result);
  return Boolean(error || isError) || textOf(status).toLowerCase() === "error";
}

/** As the engine says it. */
export const NOTHING_FOUND = "No files found";

/** What the engine's search has found, without what stands in some of the files. Counts as though they weren't there. */
export function withoutFoundIn(output: string, isLeftOut: (file: string) => boolean): string {
  let isOut = false;
  const shown = output.split("\n").filter((line) => {
    // Each file's name stands above its lines, which are indented.
    if (/^\S/.test(line)) isOut = isLeftOut(line.replace(/:$/, ""));
    return !isOut;
  });
  if (shown.length === output.split("\n").length) return output;
  const [heading = "", ...others] = shown;
  const left = shown.join("\n").trimEnd();
  return /^Found \d+ matches/.test(heading)
    ? withCount(others.join("\n").trim(), heading.includes("more matches"))
    : left || NOTHING_FOUND;
}

/** The matches of a search, below the engine's heading. */
export function withCount(matches: string, hasMore: boolean): string {
  const count = matches.match(/^ {2}Line \d+:/gm)?.length ?? 0;
  return count > 0 || hasMore
    ? `Found ${count} matches${hasMore ? " (more matches available)" : ""}\n${matches}`
    : NOTHING_FOUND;
}
