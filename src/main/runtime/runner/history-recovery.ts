import { withinTime } from "../../../shared/time-limit/index.ts";
import { fieldsOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { getLogger, isPlainRecord } from "../../base/index.ts";
import { isTodoTool } from "../../tools/index.ts";
import { assistantTextFromOpenCodeMessageItem } from "../events/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText } from "./background.ts";
import { nextCursor } from "./engine-history.ts";
import type { HistoryAnswer, HistoryRecovery, HistoryRecoveryOptions, RunnerDonePayload } from "./types.ts";

const log = getLogger("opencode-history-recovery");

const PAGE_SIZE = 16;
/** The engine's clock and ours may differ a little, and the prompt is sent some time after the turn began. */
const START_TOLERANCE_MS = 10_000;

/** What the model has answered in one turn. */
interface TurnAnswers {
  /** To the prompts before the last, since a message may be added to the turn, and before a tick on the to-do list. */
  readonly earlier: readonly HistoryAnswer[];
  /** To the last prompt. */
  readonly last: HistoryAnswer | null;
}

/**
 * Finds the answer of the running turn in the engine's own message history. The event stream can lose events;
 * the history can't. All that the model has answered in the turn belongs to it.
 */
export function createOpencodeHistoryRecovery(options: HistoryRecoveryOptions): HistoryRecovery {
  async function readAnswers(requireCurrentPrompt: boolean): Promise<TurnAnswers> {
    const none = { earlier: [], last: null };
    const server = options.getServer();
    const turnStart = options.getTurnStartedAt();
    if (!server || turnStart === 0) return none;
    const messages = await readSince(server, turnStart);
    if (!requireCurrentPrompt)
      return { ...none, last: latestAnswer(messages, turnStart - START_TOLERANCE_MS, 0) };

    const expected = server.lastPromptText;
    if (!expected.trim()) return none;
    const prompt = latestBy(
      messages.filter(
        (message) =>
          message.role === "user" && message.createdAt >= turnStart && promptText(message) === expected,
      ),
      (message) => message.createdAt,
    );
    if (!prompt) return none;
    const last = latestAnswer(messages, prompt.createdAt, prompt.createdAt);
    const answers = answersIn(messages.filter(({ createdAt }) => createdAt >= turnStart));
    return { last, earlier: answers.filter((answer) => answer.engineMessageId !== last?.engineMessageId) };
  }

  async function latestAssistant({
    requireCurrentPrompt,
  }: {
    readonly requireCurrentPrompt: boolean;
  }): Promise<HistoryAnswer | null> {
    const { earlier, last } = await readAnswers(requireCurrentPrompt);
    return last && joined([...earlier, last], last);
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
      try {
        const { earlier, last } = await readAnswers(true);
        // To a prompt of ours the model need not say anything more.
        const latest = last ?? earlier.at(-1);
        return latest ? reconcile(payload, joined(last ? [...earlier, last] : earlier, latest)) : payload;
      } catch (error) {
        log.warn("opencode final history sync failed: %s", failureText(error));
        return payload;
      }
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

/** An answer that a later one repeats whole is not given twice. */
function joined(answers: readonly HistoryAnswer[], latest: HistoryAnswer): HistoryAnswer {
  const texts = answers.map(({ output }) => output);
  const kept = texts.filter((text, index) => !texts.slice(index + 1).some((later) => later.includes(text)));
  return { ...latest, output: kept.join("\n\n") };
}

/** The newest messages, at least back to the start of the turn. */
async function readSince(server: EngineSessionView, turnStart: number): Promise<HistoryMessage[]> {
  const messages: HistoryMessage[] = [];
  let before: string | null = null;
  do {
    const page: unknown = await server.messages({ limit: PAGE_SIZE, ...(before && { before }) });
    messages.unshift(...readMessages(page));
    before = nextCursor(page);
  } while (before && !messages.some(({ createdAt }) => createdAt > 0 && createdAt < turnStart));
  return messages;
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
  return latest && { ...answerOf(latest), completed: latest === newest && isWholeAnswer(latest) };
}

/** What the model says before it works on is no answer. A tick on its to-do list is no work. */
function answersIn(messages: readonly HistoryMessage[]): HistoryAnswer[] {
  const answers: HistoryMessage[] = [];
  let beforeTick: HistoryMessage[] = [];
  for (const message of messages) {
    const tools = toolsOf(message);
    if (tools.some((tool) => !isTodoTool(tool))) beforeTick = [];
    else if (isWholeAnswer(message)) {
      answers.push(...beforeTick, message);
      beforeTick = [];
    } else if (tools.length > 0 && answerText(message)) beforeTick.push(message);
  }
  return answers.map(answerOf);
}

const toolsOf = ({ item }: HistoryMessage): string[] =>
  recordsOf(item.parts)
    .filter(({ type }) => type === "tool")
    .map(({ tool }) => textOf(tool).toLowerCase());

function answerOf(message: HistoryMessage): HistoryAnswer {
  return {
    output: answerText(message),
    engineMessageId: typeof message.info.id === "string" ? message.info.id : null,
    completed: true,
    completedAt: message.completedAt || null,
    createdAt: message.createdAt || null,
  };
}

function isWholeAnswer(message: HistoryMessage): boolean {
  const { role, completedAt, info } = message;
  const isAtEnd = completedAt > 0 && info.finish !== "tool-calls" && !info.error;
  return role === "assistant" && isAtEnd && !isSummary(message) && answerText(message) !== "";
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
