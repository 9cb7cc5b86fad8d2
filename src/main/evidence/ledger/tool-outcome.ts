import type { ToolRecord } from "../../../shared/records/index.ts";
import { hasFailedExitCode } from "../../../shared/turn/index.ts";
import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";

/** Our scripts and tool servers report a failure in a short record; a long text is a page or a file. */
const MAX_REPORT_CHARS = 8000;
/** What our fetch script prints in place of a page. */
const UNFOLLOWED_REDIRECT = /^Redirect from \S+ to \S+ -- cross-host redirect not followed/;

/** All that a tool answered, also where the page shows only its beginning and end. */
export function toolResultText(result: unknown): string {
  if (typeof result === "string") return result;
  const { fullText, output, content } = fieldsOf(result);
  const whole = [fullText, output, content].find((value) => typeof value === "string");
  if (whole !== undefined) return whole;
  if (Array.isArray(content)) return content.map((piece) => textOf(fieldsOf(piece).text ?? piece)).join("\n");
  return jsonText(result);
}

export function jsonText(value: unknown): string {
  try {
    return value === null || value === undefined ? "" : JSON.stringify(value);
  } catch {
    return "";
  }
}

export function hasSucceeded(tool: ToolRecord): boolean {
  // The engine answers a call that it cannot make through a tool of this name, which always completes.
  if (tool.name === "invalid") return false;
  return !tool.isError && !/fail|error|cancel/i.test(tool.status ?? "") && !hasFailedExitCode(tool);
}

/** Whether what the tool answered says that it could not do its work, whatever its status is. */
export function reportsFailure({ result }: ToolRecord): boolean {
  const text = toolResultText(result);
  if (UNFOLLOWED_REDIRECT.test(text)) return true;
  const report = text.length <= MAX_REPORT_CHARS && parseJson(text);
  return [result, report].map(fieldsOf).some(({ ok, success }) => ok === false || success === false);
}
