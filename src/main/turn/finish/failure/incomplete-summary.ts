import type { ToolRecord } from "../../../../shared/records/index.ts";
import { fieldsOf, firstUnits } from "../../../../shared/values/index.ts";
import type { RunnerDone, TurnState } from "../../model/index.ts";
import { collectFailureTextFromState, compactFailureDetail, cut } from "./failure-text.ts";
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
const FAILED = /^(?:failed|error|cancell?ed|timeout)$/i;

const DONE_PREVIEW_CHARS = 1200;
const OTHER_PREVIEW_CHARS = 420;
const LABEL_CHARS = 72;
const PREVIEW_LINES = 24;
const MOST_UNFINISHED = 6;
const MOST_FINISHED = 4;

const NO_TOOL_NAME = "工具";
const LABEL_FIELDS = ["description", "title", "prompt", "command", "url", "path"] as const;
const RESULT_FIELDS = ["output", "content", "text", "summary", "message", "error"] as const;

const NOTHING_CAME =
  "当前模型没有返回任何可用内容，所以本轮没有形成回答。常见原因：模型网关对本次请求返回了错误页（内容不是模型输出，多见于自建/代理网关处理不了携带工具的请求）、模型名称/API 地址/密钥/兼容参数不正确。可在模型设置里重新保存该模型触发兼容性检测；如果刚修改过模型配置，请重新发起一次。";
const NO_FINAL_ANSWER = "本轮没有形成完整最终回答。系统已停止继续等待，避免会话一直卡在处理中。";
const WAITED_FOR_USER =
  "本轮中止时仍在等待你确认授权或回复：有操作需要你点击允许才能继续。重新发送任务，并在弹出确认卡片时及时处理（或切换到全自主模式自动允许）。";
const TOOLS_UNFINISHED = "原因：有子任务或工具未完成/失败，父任务没有进入最终回答阶段。";
const SUMMARY_MISSING = "原因：子任务已有执行结果，但父任务没有完成最终汇总。";
const HOW_TO_GO_ON = "可以直接继续提问，我会基于上面的已完成结果补齐汇总，并优先只重跑未完成/失败的部分。";

const HOLDS_SUMMARY = /本轮没有形成(?:完整)?最终回答/;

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
  const told = LABEL_FIELDS.map((field) => fieldsOf(input)[field]).find(Boolean);
  return cut(String(told || name || id || NO_TOOL_NAME), LABEL_CHARS) || NO_TOOL_NAME;
}

export function compactToolResultPreview(result: unknown, limit = 900): string {
  const text = resultText(result)
    .replaceAll("\r", "")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
  return text.length > limit ? `${firstUnits(text, limit).trimEnd()}…` : text;
}

function resultText(result: unknown): string {
  if (typeof result === "string") return result;
  if (typeof result !== "object" || result === null) return "";
  if (Array.isArray(result))
    return result.map((item) => (typeof item === "string" ? item : jsonText(item))).join("\n");
  const record = fieldsOf(result);
  return joinLines(...RESULT_FIELDS.map((field) => record[field])) || jsonText(result);
}

/** Tells the user what the turn's tools finished, what they left unfinished, and what went wrong last. */
export function buildIncompleteTurnSummary(state: TurnState, payload: RunnerDone): string {
  const { done, failed, running, count } = collectToolCompletionSnapshot(state);
  const { error, errorText, message } = payload;
  const raw = collectFailureTextFromState(state) || [error, errorText, message].find(isText);
  const detail = compactFailureDetail(raw ?? "");
  if (count === 0 && !detail) return NOTHING_CAME;
  const unfinished = [...failed, ...running];
  return [
    NO_FINAL_ANSWER,
    state.pendingPermissions.size + state.pendingQuestions.size > 0 && WAITED_FOR_USER,
    unfinished.length > 0 ? TOOLS_UNFINISHED : done.length > 0 && SUMMARY_MISSING,
    detail && `最后错误/提示：${detail}`,
    toolList("未完成或失败的子任务", unfinished, MOST_UNFINISHED),
    toolList("已完成的子任务和已保留结果", done, MOST_FINISHED),
    HOW_TO_GO_ON,
  ]
    .filter(Boolean)
    .join("\n\n");
}

function toolList(title: string, items: readonly ToolItem[], most: number): string {
  if (items.length === 0) return "";
  const lines = items.slice(0, most).flatMap(({ label, name, resultPreview }) => {
    const preview = resultPreview.split("\n").slice(0, PREVIEW_LINES);
    const named = name && name !== label ? `${label}（${name}）` : label;
    return [`- ${named}`, ...(resultPreview ? preview.map((line) => `  ${line}`) : [])];
  });
  const left = items.length - most;
  return [`${title}：`, ...lines, ...(left > 0 ? [`- 另外 ${left} 个`] : [])].join("\n");
}

/** Once only: an answer that holds such a summary stays as it is. */
export function appendIncompleteTurnSummary(answer: string, state: TurnState, payload: RunnerDone): string {
  const text = answer.trim();
  if (HOLDS_SUMMARY.test(text)) return text;
  const summary = buildIncompleteTurnSummary(state, payload);
  return text ? `${text}\n\n---\n\n${summary}` : summary;
}
