import type { Attachment, TaskContract, ToolRecord } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { firstText, type LooseRecord, shorten } from "../../../shared/values/index.ts";
import INTENT from "./execution-intent.json" with { type: "json" };

/** A detached copy of a turn's end, for continuing its task after the turn's state was cleared. */
export interface ParentClosureSource {
  readonly turnId: string | null;
  readonly taskContract: TaskContract | null;
  readonly taskCoreFingerprint: string;
  /** The user's own words. */
  readonly objective: string;
  readonly files: readonly Attachment[];
  /** What the turn was allowed, as options of a send. Its continuation is allowed no more. */
  readonly limits: LooseRecord;
  readonly tools: readonly ToolRecord[];
  readonly end: "completed" | "interrupted" | "incomplete";
  readonly errorCode: string;
  readonly hasPendingUserInput: boolean;
  readonly wasRescueAttempt: boolean;
  /** The turn was itself such a continuation, or went over an answer that the user already has. */
  readonly wasFurtherPass: boolean;
}

export type ClosureRefusal =
  | "MISSING_TURN_IDENTITY"
  | "NON_EXECUTION_TASK"
  | "INTERRUPTED"
  | "SPECIALIZED_RESCUE"
  | "NOT_INCOMPLETE"
  | "WAITING_FOR_USER"
  | "NO_EXECUTION_EVIDENCE"
  | "ALREADY_ATTEMPTED";

type ByOutcome<Value> = Readonly<Record<"done" | "failed" | "running", Value>>;
export type ToolCounts = ByOutcome<number>;
type CompactTool = Readonly<Record<"id" | "name" | "status" | "label", string>>;

export const MAX_OBJECTIVE_LENGTH = 1200;
const TOOLS_OF_AN_OUTCOME = 32;
const DONE: ReadonlySet<string> = new Set(["done", "completed", "success"]);
const FAILED: ReadonlySet<string> = new Set(["failed", "error", "cancelled", "canceled", "timeout"]);

/** Why the turn's task is not continued; null when it is. */
export function refuseParentClosure(source: ParentClosureSource): ClosureRefusal | null {
  if (!source.turnId) return "MISSING_TURN_IDENTITY";
  if (!hasExecutionIntent(source.taskContract)) return "NON_EXECUTION_TASK";
  if (source.end === "interrupted") return "INTERRUPTED";
  if (source.errorCode === "TRUNCATED_TURN_END" && !source.wasRescueAttempt) return "SPECIALIZED_RESCUE";
  if (source.end === "completed") return "NOT_INCOMPLETE";
  if (source.hasPendingUserInput) return "WAITING_FOR_USER";
  if (source.tools.length === 0) return "NO_EXECUTION_EVIDENCE";
  return source.wasFurtherPass ? "ALREADY_ATTEMPTED" : null;
}

function hasExecutionIntent(contract: TaskContract | null): boolean {
  if (!contract?.active) return false;
  const hasCategory = (names: readonly string[]) => contract.categories.some((name) => names.includes(name));
  if (INTENT.taskTypes.includes(contract.taskType) || hasCategory(INTENT.categories)) return true;
  const operation = contract.semanticIntent?.operation ?? "";
  return INTENT.mutatingOperations.includes(operation) && hasCategory(INTENT.categoriesWhenMutating);
}

export function toolEvidenceSnapshot(tools: readonly ToolRecord[]): ByOutcome<CompactTool[]> {
  const compact = tools.map(compactTool);
  const last = (fits: (status: string) => boolean) =>
    compact.filter(({ status }) => fits(status)).slice(-TOOLS_OF_AN_OUTCOME);
  return {
    done: last((status) => DONE.has(status)),
    failed: last((status) => FAILED.has(status)),
    running: last((status) => !DONE.has(status) && !FAILED.has(status)),
  };
}

function compactTool({ id, name = "", status, input = {} }: ToolRecord): CompactTool {
  const [command, file] = [readToolInput(input, "command"), readToolInput(input, "filePath")];
  const label = firstText(input.description, input.title, command, file, name, id, "tool");
  return {
    id: id.slice(0, 120),
    name: name.slice(0, 80),
    status: status?.toLowerCase() || "running",
    label: shorten(label, 120),
  };
}

export function buildParentClosurePrompt(objective: string, { done, failed, running }: ToolCounts): string {
  return [
    "[Tovix parent-task closure recovery]",
    "继续完成原始任务。上一轮已经执行过工具，但父任务没有形成最终回答；请基于当前会话中已有的工具结果接着做。",
    `原始任务：${objective.slice(0, MAX_OBJECTIVE_LENGTH)}`,
    `已完成工具 ${done} 个，失败 ${failed} 个，运行中 ${running} 个。`,
    "不要只返回计划，也不要重复已经完成的检查。先确认当前文件和状态，再完成剩余的修改、构建、打包、部署或验证步骤。",
    "如果原任务是检索、研究或分析，优先基于已有搜索和读取结果完成综合结论；只补充确实缺失的证据，不要重新抓取已经完成的来源。",
    "结束前必须给出实际完成内容、验证证据和仍然存在的硬阻塞；没有完成就明确说明，不能把计划当成结果。",
  ].join("\n");
}
