import type { Plugin } from "@opencode-ai/plugin";
import { fieldsOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { isOff } from "../settings.ts";
import { appendNote, resultText } from "../tool-result.ts";

const WINDOW = 16;
const MAX_SESSIONS = 200;

/** The signatures of each engine session's last calls, oldest first. */
const track = new RecentlyUsed<string[]>(MAX_SESSIONS, () => []);

/** Tells a model that repeats calls with unchanged results to stop that. It never stops a call itself. */
export const LoopDetectorPlugin: Plugin = async () => ({
  "tool.execute.after": failOpen(({ tool, sessionID, args }, result) => {
    if (isOff("TOVIX_LOOP_DETECT") || !tool) return;
    const text = resultText(result) ?? JSON.stringify(result);
    // The same command, explained in other words, is the same call.
    const { description: _words, ...call } = fieldsOf(args);
    const signatures = track.use(sessionID || "default");
    signatures.push(`${tool}|${hash(JSON.stringify(call))}|${hash(text)}`);
    if (signatures.length > WINDOW) signatures.shift();
    const reason = detectLoop(signatures);
    if (reason) appendNote(result, noteFor(reason));
  }),
});

function hash(text: string): string {
  let value = 5381;
  for (let index = 0; index < text.length; index += 1) value = (value * 33 + text.charCodeAt(index)) >>> 0;
  return value.toString(36);
}

/** 0 switches its test off. */
function countSetting(variable: string, fallback: number): number {
  const count = Number.parseInt(process.env[variable] ?? "", 10);
  return count >= 0 ? count : fallback;
}

/** Why the last calls are a loop; empty when they are none. */
function detectLoop(signatures: readonly string[]): string {
  const repeats = countSetting("TOVIX_LOOP_NO_PROGRESS", 3);
  const run = signatures.length - 1 - signatures.findLastIndex((other) => other !== signatures.at(-1));
  if (repeats > 0 && run >= repeats) return `同一操作连续 ${run} 次、结果完全相同`;
  const span = 2 * countSetting("TOVIX_LOOP_PING_PONG", 2);
  if (span === 0 || signatures.length < span) return "";
  const last = signatures.slice(-span);
  const alternates = last[0] !== last[1] && last.every((signature, index) => signature === last[index % 2]);
  return alternates ? "两个操作来回切换、结果不变" : "";
}

const noteFor = (reason: string) =>
  `[loop] 检测到无进展的重复（${reason}）。不要再重复这个调用——先确认是否仍有真实进展；如果有任务在运行或已有产物在更新，继续观察原路径。只有确认前提错误或结果完全不变时，才调整前提、停止并说明卡点，或请求缺失信息；不要因为耗时而降级到更弱方案。`;
