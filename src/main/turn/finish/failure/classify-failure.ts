import { looksLikeLeakedToolCallText } from "../../../engine-text/index.ts";
import { classifyAssistantError, type RunnerFailureFacts, sanitizeError } from "../../../runtime/index.ts";
import type { RunnerDone, TurnFailure, TurnState } from "../../model/index.ts";
import { collectFailureTextFromState, compactFailureDetail } from "./failure-text.ts";
import { isText, joinLines } from "./values.ts";

const retryable = true;

const CHARACTER_NOT_SAVED = "CHARACTER_DRAFT_PERSISTENCE_FAILED";

const MALFORMED_TOOL_CALL: TurnFailure = {
  code: "MALFORMED_TOOL_CALL_TEXT",
  category: "protocol",
  message:
    "The model returned an incomplete tool-call fragment instead of a final answer. Please retry; if it repeats, refresh the model configuration or start a fresh conversation.",
  retryable,
};
const TRUNCATED_END: TurnFailure = {
  code: "TRUNCATED_TURN_END",
  category: "model",
  message:
    "模型响应流在中途被截断，本轮工作没有完成（已完成的步骤结果已保留）。常见原因是模型网关连接不稳定。可以直接重试，或继续提问让我接着做。",
  retryable,
};
const EMPTY_COMPLETION: TurnFailure = {
  code: "EMPTY_ASSISTANT_COMPLETION",
  category: "protocol",
  message:
    "当前模型不可用或没有返回可用内容。本轮没有形成回答。常见原因：模型网关对本次请求返回了错误页（内容不是模型输出，多见于自建/代理网关处理不了携带工具的请求）、模型服务状态/模型名称/API 地址/密钥/兼容参数有问题。可在模型设置里重新保存该模型触发兼容性检测。",
  retryable,
  suppressIncompleteSummary: true,
};
const ENGINE_INTERRUPTED: TurnFailure = {
  code: "ENGINE_INTERRUPTED",
  message: "The assistant engine interrupted this response. Please retry.",
  retryable,
};
const PROCESS_EXITED =
  "Assistant process exited unexpectedly. Please retry. If this persists, restart the application.";

/**
 * Whether a turn that nobody stopped has failed, and why. Null when it hasn't. The first rule that holds decides:
 * what the turn itself says of its failure goes before what its answer looks like.
 */
export function classifyTurnFailure(
  payload: RunnerDone,
  finalOutput: string,
  state: TurnState,
): TurnFailure | null {
  const answer = (finalOutput || state.assistantText).trim();
  const reported = joinLines(payload.error, payload.errorText, payload.message);
  // An engine that recovered from a warning and went on to answer has not failed.
  const endedWell = payload.code === 0 && !reported && answer !== "";
  const raw = joinLines(reported, payload.resultSubtype, !endedWell && collectFailureTextFromState(state));

  if (payload.failureCode === CHARACTER_NOT_SAVED) return characterNotSaved(payload, finalOutput);
  const known = classifyAssistantError(raw);
  if (known) return known;
  if (hasLeakedToolCall(answer, state)) return MALFORMED_TOOL_CALL;
  if (hasUnknownEnd(state) && !hasAnsweredSteps(state) && !wasInterrupted(payload)) return TRUNCATED_END;
  if (isEmptyAssistantCompletion(payload, finalOutput, state)) return EMPTY_COMPLETION;
  if (payload.engineInterrupted) return ENGINE_INTERRUPTED;
  return (payload.code ?? 0) === 0 ? null : engineFailed(payload, raw);
}

/** A runner that names a code has seen the cause itself, of which its message is only the wording. */
export function classifyRunnerError(message: string, facts: RunnerFailureFacts): TurnFailure {
  const { code, category, retried } = facts;
  const failure = code
    ? { code, category, message, retryable: facts.retryable ?? true }
    : (classifyAssistantError(message) ?? {
        code: "ENGINE_ERROR",
        message: sanitizeError(message),
        retryable,
      });
  return retried ? { ...failure, retried } : failure;
}

function characterNotSaved({ errorMessage, error }: RunnerDone, finalOutput: string): TurnFailure {
  return {
    code: CHARACTER_NOT_SAVED,
    category: "workflow",
    message: errorMessage || error || finalOutput || "角色没有保存到角色库，请重试创建。",
    retryable,
    suppressIncompleteSummary: true,
  };
}

function engineFailed({ source }: RunnerDone, raw: string): TurnFailure {
  const detail = compactFailureDetail(raw);
  return {
    code: source === "process.close" ? "ENGINE_PROCESS_EXITED" : "ENGINE_RESULT_FAILED",
    message: detail ? `Assistant engine returned failure: ${detail}` : PROCESS_EXITED,
    retryable,
  };
}

/** A call ends the thoughts that it was written into. What a model only considered is followed by more. */
function hasLeakedToolCall(answer: string, { thinkingText }: TurnState): boolean {
  const [lastThought = ""] = thinkingText.trimEnd().split("\n").slice(-1);
  return [answer, lastThought].some(looksLikeLeakedToolCallText);
}

const wasInterrupted = (payload: RunnerDone): boolean =>
  Boolean(
    payload.interruptedByUser || payload.userInterrupted || payload.stalled || payload.engineInterrupted,
  );

/** The model's service gave a reason for the end of each step until the last one, which may have broken off. */
export const hasUnknownEnd = (state: TurnState): boolean =>
  process.env.TOVIX_TRUNCATED_END_GUARD !== "0" &&
  state.lastStopReason === "unknown" &&
  state.sawRecognizedStopReason &&
  state.tools.size > 0;

/** Words that came after the last step are an answer, even if its end should be missing. */
const hasAnsweredSteps = ({ timeline }: TurnState): boolean =>
  timeline.findLast((entry) => entry.kind === "tool" || (entry.kind === "text" && isText(entry.text)))
    ?.kind === "text";

export const isEmptyAssistantCompletion = (
  payload: RunnerDone,
  finalOutput: string,
  { assistantText }: Pick<TurnState, "assistantText">,
): boolean => !isText(finalOutput || assistantText) && !wasInterrupted(payload) && (payload.code ?? 0) === 0;
