import { firstUnits } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { ModelQuestion } from "../../models/index.ts";
import type { JudgeGateway } from "./semantic-judge.ts";

const log = getLogger("evidence-judge");

const REPLY_TOKENS = 2000;

/** What `read` finds in the first reply in which it finds anything. Null without one. Never rejects. */
export async function askForClearReply<Reply>(
  gateway: Pick<JudgeGateway, "ask">,
  sessionId: string,
  question: Omit<ModelQuestion, "maxTokens">,
  read: (reply: string) => Reply | null,
): Promise<Reply | null> {
  try {
    const answer = await gateway.ask(sessionId, { ...question, maxTokens: REPLY_TOKENS });
    const replies = answer.ok ? answer.texts.map(read) : [];
    return replies.find((reply) => reply !== null) ?? null;
  } catch (error) {
    log.warn("judge unavailable: %s", errorMessage(error));
    return null;
  }
}

/** Each text between tags with its name. */
export const inTags = (texts: Readonly<Record<string, string>>, mostChars: number): string[] =>
  Object.entries(texts).map(([name, text]) => `<${name}>\n${firstUnits(text, mostChars)}\n</${name}>`);
