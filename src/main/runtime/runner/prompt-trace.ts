import { listOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { isReplaySafeTool } from "../../tools/index.ts";
import { engineFailureText } from "../events/index.ts";
import { failureText, log } from "./background.ts";
import type { RunningTurn } from "./running-turn.ts";

const HISTORY_LIMIT = 50;

/** What the engine's own history says became of the turn's prompt. Events can get lost; the history can't. */
export interface PromptTrace {
  /** The engine holds the prompt. */
  readonly arrived: boolean;
  /** The model has begun to work on it. */
  readonly worked: boolean;
  /** The newest message is the user's: the engine has yet to begin on it. */
  readonly isWaiting: boolean;
  /** A tool ran that must not run twice. */
  readonly ranUnsafeTool: boolean;
  /** What the engine noted as the reason why its latest reply broke off; empty without one. */
  readonly failure: string;
}

/** Null when the history can't be read: then nothing may be sent again. */
export async function tracePrompt(run: RunningTurn): Promise<PromptTrace | null> {
  const { turn, engine } = run;
  if (!engine.view) return null;
  try {
    const page = await engine.view.messages({ limit: HISTORY_LIMIT });
    const messages = page.data.filter(isPlainRecord).filter((message) => {
      const { id, time } = infoOf(message);
      const createdAt = isPlainRecord(time) ? Number(time.created) : 0;
      return createdAt >= turn.turnStartedAt && !turn.earlierMessageIds.has(String(id));
    });
    const replies = messages.filter((message) => infoOf(message).role === "assistant");
    return {
      arrived: messages.some((message) => infoOf(message).role === "user"),
      worked: replies.length > 0,
      isWaiting: infoOf(messages.at(-1)).role === "user",
      // A page full of the turn's messages hides what ran before them.
      ranUnsafeTool: messages.length >= HISTORY_LIMIT || replies.some(ranUnsafeTool),
      failure: failureOf(replies.at(-1)),
    };
  } catch (error) {
    log.warn("opencode prompt acceptance history read failed: %s", failureText(error));
    return null;
  }
}

type Message = Readonly<Record<string, unknown>>;

function infoOf(message: Message | undefined): Message {
  return isPlainRecord(message?.info) ? message.info : {};
}

function failureOf(message: Message | undefined): string {
  const { error } = infoOf(message);
  if (!isPlainRecord(error)) return "";
  return engineFailureText(error);
}

function ranUnsafeTool(message: Message): boolean {
  const parts = listOf(message.parts);
  return parts.some(
    (part) => isPlainRecord(part) && part.type === "tool" && !isReplaySafeTool(String(part.tool)),
  );
}
