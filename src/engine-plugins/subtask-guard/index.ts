/*
 * After a `task` call that reports completion with an empty result, appends a note telling the
 * model not to take that for success.
 */
import type { Plugin } from "@opencode-ai/plugin";
import { failOpen } from "../fail-open.ts";
import { isOff } from "../settings.ts";
import { appendNote, resultText } from "../tool-result.ts";

const NOTE =
  "[subtask] 该子任务返回了空结果（state=completed 但 task_result 没有任何内容）。这通常意味着子代理的模型调用异常中断，而不是任务真的完成了。不要把空结果当作成功依据。请二选一：1) 用更聚焦、更小范围的提示重新派发一次该子任务（只重派一次，不要循环）；2) 直接自己完成这部分工作。";

/** The engine reports a sub-agent whose model call died as completed, with an empty result. */
export const SubtaskGuardPlugin: Plugin = async () => ({
  "tool.execute.after": failOpen(({ tool }, result) => {
    if (isOff("TOVIX_SUBTASK_GUARD") || tool !== "task") return;
    const text = resultText(result) ?? "";
    // Without the tags this is undefined, which adds no note; whitespace or blank lines between
    // them count as empty.
    const answer = /<task_result>(.*?)<\/task_result>/s.exec(text)?.[1];
    if (text.includes('state="completed"') && answer?.trim() === "") appendNote(result, NOTE);
  }),
});
