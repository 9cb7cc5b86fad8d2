/*
 * Words what a turn has to show when it ends without a final answer. The turn's tool records are
 * sorted by status into three groups, with a short label and a cut preview for each record. Those
 * groups and the last failure text then become paragraphs in the current locale's words, joined by
 * blank lines. Appending sets them below the answer there is, unless that answer holds such a
 * summary already.
 */
import type { ToolRecord } from "../../../../shared/records/index.ts";
import { fieldsOf, firstUnits } from "../../../../shared/values/index.ts";
import { getLocale } from "../../../preferences/index.ts";
import type { RunnerDone, TurnState } from "../../model/index.ts";
import { collectFailureTextFromState, compactFailureDetail, cut } from "./failure-text.ts";
import TEXTS from "./summary-texts.json" with { type: "json" };
import { isText, joinLines, jsonText } from "./values.ts";

export interface ToolItem {
  readonly id: string;
  readonly name: string;
  readonly label: string;
  readonly status: string;
  readonly resultPreview: string;
}

export interface ToolCompletionSnapshot {
  readonly done: readonly ToolItem[];
  readonly failed: readonly ToolItem[];
  readonly running: readonly ToolItem[];
  readonly count: number;
}

const DONE = /^(?:done|completed|success)$/i;
/**
 * Both patterns are anchored and share no word, so a status falls into one group at most. What
 * matches neither, such as `pending`, counts as running.
 */
const FAILED = /^(?:failed|error|cancell?ed|timeout)$/i;

const DONE_PREVIEW_CHARS = 1200;
const OTHER_PREVIEW_CHARS = 420;
const LABEL_CHARS = 72;
const PREVIEW_LINES = 24;
const MOST_UNFINISHED = 6;
const MOST_FINISHED = 4;

const LABEL_FIELDS = ["description", "title", "prompt", "command", "url", "path"] as const;
const RESULT_FIELDS = ["output", "content", "text", "summary", "message", "error"] as const;

/** An answer that was stored by an earlier version, or before the user chose another language, counts as well. */
const HOLDS_SUMMARY = /本轮没有形成最终回答/;
const holdsSummary = (text: string) =>
  HOLDS_SUMMARY.test(text) || Object.values(TEXTS).some(({ noFinalAnswer }) => text.includes(noFinalAnswer));

export function collectToolCompletionSnapshot({ tools }: Pick<TurnState, "tools">): ToolCompletionSnapshot {
  const items = [...tools.values()].map(toolItem);
  const isDone = ({ status }: ToolItem) => DONE.test(status);
  const isFailed = ({ status }: ToolItem) => FAILED.test(status);
  return {
    done: items.filter(isDone),
    failed: items.filter(isFailed),
    running: items.filter((item) => !isDone(item) && !isFailed(item)),
    count: items.length,
  };
}

function toolItem(tool: ToolRecord): ToolItem {
  // An empty status becomes `running` too, which puts the record among the unfinished steps.
  const status = tool.status || "running";
  const previewChars = DONE.test(status) ? DONE_PREVIEW_CHARS : OTHER_PREVIEW_CHARS;
  return {
    id: tool.id,
    name: tool.name ?? "",
    label: compactToolLabel(tool),
    status,
    resultPreview: compactToolResultPreview(tool.result, previewChars),
  };
}

function compactToolLabel({ input, name, id }: ToolRecord): string {
  // The order of the fields is the precedence: an input with both `title` and `command` is
  // labelled by its title. An empty string is passed over.
  const told = LABEL_FIELDS.map((field) => fieldsOf(input)[field]).find(Boolean);
  const { tool } = TEXTS[getLocale()];
  return cut(String(told || name || id || tool), LABEL_CHARS) || tool;
}

export function compactToolResultPreview(result: unknown, limit = 900): string {
  // Carriage returns go first, as `\r\n\r\n\r\n` would otherwise hold no three line feeds in a row
  // to shorten.
  const text = resultText(result)
    .replaceAll("\r", "")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
  return text.length > limit ? `${firstUnits(text, limit).trimEnd()}…` : text;
}

function resultText(result: unknown): string {
  if (typeof result === "string") return result;
  if (typeof result !== "object" || result === null) return "";
  // Arrays are objects as well, so they have to be caught before the fields are read.
  if (Array.isArray(result))
    return result.map((item) => (typeof item === "string" ? item : jsonText(item))).join("\n");
  const record = fieldsOf(result);
  // `{ output: "a", error: "b" }` gives two lines; `{ code: 1 }` has none of the fields and comes
  // out as JSON.
  return joinLines(...RESULT_FIELDS.map((field) => record[field])) || jsonText(result);
}

/** Tells the user what the turn's tools finished, what they left unfinished, and what went wrong last. */
export function buildIncompleteTurnSummary(state: TurnState, payload: RunnerDone, goesOn = false): string {
  const { done, failed, running, count } = collectToolCompletionSnapshot(state);
  const { error, errorText, message } = payload;
  const raw = collectFailureTextFromState(state) || [error, errorText, message].find(isText);
  const detail = compactFailureDetail(raw ?? "");
  const texts = TEXTS[getLocale()];
  if (count === 0 && !detail && !goesOn) return texts.nothingCame;
  // Failed steps go first and so survive the cut: of 5 failed and 3 running ones the list shows
  // the 5 and one running, then counts 2 more.
  const unfinished = [...failed, ...running];
  // The detail is put in by a function since `$&` in a plain replacement string would be expanded.
  // Paragraphs that are false or empty drop out before the join.
  return [
    texts.noFinalAnswer,
    state.pendingPermissions.size + state.pendingQuestions.size > 0 && texts.waitedForUser,
    unfinished.length > 0 ? texts.toolsUnfinished : done.length > 0 && texts.summaryMissing,
    detail && texts.lastError.replace("{detail}", () => detail),
    toolList(texts.unfinishedSteps, unfinished, MOST_UNFINISHED),
    toolList(texts.finishedSteps, done, MOST_FINISHED),
    goesOn ? texts.goesOn : texts.goOn,
  ]
    .filter(Boolean)
    .join("\n\n");
}

function toolList(title: string, items: readonly ToolItem[], most: number): string {
  if (items.length === 0) return "";
  const texts = TEXTS[getLocale()];
  const lines = items.slice(0, most).flatMap(({ label, name, resultPreview }) => {
    const preview = resultPreview.split("\n").slice(0, PREVIEW_LINES);
    const named =
      name && name !== label
        ? texts.named.replace("{label}", () => label).replace("{name}", () => name)
        : label;
    // Splitting an empty preview still yields one empty line, hence the check.
    return [`- ${named}`, ...(resultPreview ? preview.map((line) => `  ${line}`) : [])];
  });
  const left = items.length - most;
  return [title, ...lines, ...(left > 0 ? [`- ${texts.more.replace("{count}", String(left))}`] : [])].join(
    "\n",
  );
}

/** Once only: an answer that holds such a summary stays as it is. `goesOn` when the user need not ask for the rest. */
export function appendIncompleteTurnSummary(
  answer: string,
  state: TurnState,
  payload: RunnerDone,
  goesOn = false,
): string {
  const text = answer.trim();
  if (holdsSummary(text)) return text;
  const summary = buildIncompleteTurnSummary(state, payload, goesOn);
  return text ? `${text}\n\n---\n\n${summary}` : summary;
}
