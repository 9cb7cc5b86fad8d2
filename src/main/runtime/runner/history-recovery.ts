import { withinTime } from "../../../shared/time-limit/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { getLogger, isPlainRecord } from "../../base/index.ts";
import { assistantTextFromOpenCodeMessageItem } from "../events/index.ts";
import { failureText } from "./background.ts";
import type { HistoryAnswer, HistoryRecovery, HistoryRecoveryOptions, RunnerDonePayload } from "./types.ts";

const log = getLogger("opencode-history-recovery");

const HISTORY_LIMIT = 16;
/** The engine's clock and ours may differ a little, and the prompt is sent some time after the turn began. */
const START_TOLERANCE_MS = 10_000;

/**
 * Finds the answer of the running turn in the engine's own message history. The event stream can lose events;
 * the history can't.
 */
export function createOpencodeHistoryRecovery(options: HistoryRecoveryOptions): HistoryRecovery {
  async function latestAssistant({
    requireCurrentPrompt,
  }: {
    readonly requireCurrentPrompt: boolean;
  }): Promise<HistoryAnswer | null> {
    const server = options.getServer();
    const turnStart = options.getTurnStartedAt();
    if (!server || turnStart === 0) return null;
    const messages = readMessages(await server.messages({ limit: HISTORY_LIMIT }));
    if (!requireCurrentPrompt) return latestAnswer(messages, turnStart - START_TOLERANCE_MS, 0);

    const expected = server.lastPromptText;
    if (!expected.trim()) return null;
    const prompt = latestBy(
      messages.filter(
        (message) =>
          message.role === "user" && message.createdAt >= turnStart && promptText(message) === expected,
      ),
      (message) => message.createdAt,
    );
    return prompt ? latestAnswer(messages, prompt.createdAt, prompt.createdAt) : null;
  }

  return {
    latestAssistant,

    async recoverStalledFinal() {
      const limit = options.getSyncTimeoutMs();
      const answer = await withinTime(latestAssistant({ requireCurrentPrompt: true }), limit, () => null);
      if (!answer || answer.completed) return answer;
      const status = await withinTime(options.getSessionStatus(), limit, () => "unknown");
      return status === "idle" ? answer : null;
    },

    async syncFinalOutput(payload) {
      let answer: HistoryAnswer | null;
      try {
        answer = await latestAssistant({ requireCurrentPrompt: true });
      } catch (error) {
        log.warn("opencode final history sync failed: %s", failureText(error));
        return payload;
      }
      return answer ? reconcile(payload, answer) : payload;
    },
  };

  function reconcile(payload: RunnerDonePayload, answer: HistoryAnswer): RunnerDonePayload {
    const current = (payload.output ?? "").trim();
    const official = answer.output;
    const missing = official.startsWith(current) ? official.slice(current.length) : "";
    if (missing) options.onSupplementalOutput({ official, missing });
    return {
      ...payload,
      output: official,
      engineMessageId: answer.engineMessageId ?? payload.engineMessageId ?? null,
      resultFromOfficialHistory: official !== current,
    };
  }
}

interface HistoryMessage {
  readonly item: Readonly<Record<string, unknown>>;
  readonly info: Readonly<Record<string, unknown>>;
  readonly role: unknown;
  /** Both 0 when the engine names no such time. */
  readonly createdAt: number;
  readonly completedAt: number;
}

function readMessages(page: unknown): HistoryMessage[] {
  const items = isPlainRecord(page) ? page.data : page;
  if (!Array.isArray(items)) return [];
  return items.filter(isPlainRecord).map((item) => {
    const info = fieldsOf(item.info);
    const time = fieldsOf(info.time);
    return {
      item,
      info,
      role: info.role,
      createdAt: timeValue(time.created) || timeValue(info.created),
      completedAt: timeValue(time.completed) || timeValue(info.completed),
    };
  });
}

function timeValue(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : 0;
}

/** The prompt as it was posted: the engine adds parts of its own to a message that carries files. */
function promptText({ item }: HistoryMessage): string {
  const parts = Array.isArray(item.parts) ? item.parts.filter(isPlainRecord) : [];
  return parts
    .filter((part) => part.type === "text" && !part.ignored && !part.synthetic)
    .map((part) => textOf(part.text))
    .join("");
}

function latestAnswer(
  messages: readonly HistoryMessage[],
  earliestCreation: number,
  earliestRank: number,
): HistoryAnswer | null {
  const replies = messages.filter(
    (message) =>
      message.role === "assistant" && (!message.createdAt || message.createdAt >= earliestCreation),
  );
  const newest = latestBy(replies, (message) => message.createdAt);
  // What an engine failure left behind is no answer, and neither is what was said on the way to it.
  if (!newest || newest.info.error) return null;

  const rank = (message: HistoryMessage) => message.completedAt || message.createdAt;
  const answers = replies.filter(
    (message) => !isSummary(message) && rank(message) >= earliestRank && answerText(message),
  );
  const latest = latestBy(answers, rank);
  if (!latest) return null;
  return {
    output: answerText(latest),
    engineMessageId: typeof latest.info.id === "string" ? latest.info.id : null,
    completed: latest === newest && latest.completedAt > 0 && latest.info.finish !== "tool-calls",
    completedAt: latest.completedAt || null,
    createdAt: latest.createdAt || null,
  };
}

function answerText(message: HistoryMessage): string {
  return assistantTextFromOpenCodeMessageItem(message.item).trim();
}

/** The engine's note to itself when it shortens its context. */
function isSummary({ info }: HistoryMessage): boolean {
  return info.summary === true || info.agent === "compaction";
}

/** The message with the highest rank; of equals the last one. */
function latestBy(
  messages: readonly HistoryMessage[],
  rank: (message: HistoryMessage) => number,
): HistoryMessage | null {
  return messages.reduce<HistoryMessage | null>(
    (best, message) => (best && rank(best) > rank(message) ? best : message),
    null,
  );
}
