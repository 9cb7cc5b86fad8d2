import type { Attachment, TaskContract, ToolRecord } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { firstText, type LooseRecord, shorten } from "../../../shared/values/index.ts";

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
  readonly failure: ClosureFailure | null;
  readonly hasPendingUserInput: boolean;
  /** The user's next message waits already. After a silence of the model it goes on with the task, whatever has been done. */
  readonly isFollowed: boolean;
  /** The turn was itself such a continuation, or went over an answer that the user already has. */
  readonly wasFurtherPass: boolean;
}

export interface ClosureFailure {
  /** The next request would end the same way: the engine has asked again and again, or the user has to act first. */
  readonly lasts: boolean;
  /** Another recovery repeats the whole turn, and tells the model what went wrong. */
  readonly hasOwnRescue: boolean;
}

export type ClosureRefusal =
  | "MISSING_TURN_IDENTITY"
  | "INTERRUPTED"
  | "SPECIALIZED_RESCUE"
  | "WOULD_FAIL_AGAIN"
  | "NOT_INCOMPLETE"
  | "WAITING_FOR_USER"
  | "NO_EXECUTION_EVIDENCE"
  | "ALREADY_ATTEMPTED";

type ByOutcome<Value> = Readonly<Record<"done" | "failed" | "running", Value>>;
export type ToolCounts = ByOutcome<number>;
type CompactTool = Readonly<Record<"id" | "name" | "status" | "label", string>>;

const TOOLS_OF_AN_OUTCOME = 32;
const DONE: ReadonlySet<string> = new Set(["done", "completed", "success"]);
const FAILED: ReadonlySet<string> = new Set(["failed", "error", "cancelled", "canceled", "timeout"]);

/**
 * Why nothing goes on with the turn's task; null when something does. What the turn did and how it ended decide, whatever
 * the task: tools that ran leave something to go on from.
 */
export function refuseParentClosure(source: ParentClosureSource): ClosureRefusal | null {
  if (!source.turnId) return "MISSING_TURN_IDENTITY";
  if (source.end === "interrupted") return "INTERRUPTED";
  if (source.failure?.hasOwnRescue) return "SPECIALIZED_RESCUE";
  if (source.failure?.lasts) return "WOULD_FAIL_AGAIN";
  if (source.end === "completed") return "NOT_INCOMPLETE";
  if (source.isFollowed && !source.failure) return null;
  if (source.hasPendingUserInput) return "WAITING_FOR_USER";
  if (source.tools.length === 0) return "NO_EXECUTION_EVIDENCE";
  return source.wasFurtherPass ? "ALREADY_ATTEMPTED" : null;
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

export function buildParentClosurePrompt({ done, failed, running }: ToolCounts): string {
  return [
    "[Tovix parent-task closure recovery]",
    "The last turn ran tools for the request below and ended without a final answer. Go on from what is there.",
    `Tool calls so far: ${done} done, ${failed} failed, ${running} unfinished.`,
    "Look at the present state first, then do what is left. Do not repeat what is done, and do not fetch a source again that was read.",
    "Answer in the language of the request. Say what was done, and plainly what was not and why.",
  ].join("\n");
}
