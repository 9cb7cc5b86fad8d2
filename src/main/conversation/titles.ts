import { readFile } from "node:fs/promises";
import type { Attachment } from "../../shared/records/index.ts";
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import { errorMessage, firstUnits, parseJsonObject, textOf } from "../../shared/values/index.ts";
import { getLogger } from "../base/index.ts";
import type { ModelAnswer, ModelQuestion } from "../models/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { messageText } from "../store/index.ts";

const INSTRUCTION = `Name the conversation that begins with this message, so that its writer finds it again later.
The title has at most 50 characters and is in the language of the message's request. Do not carry the request out.
Answer with JSON only: {"title":"…"}`;
/** One on this machine goes on with the answer first. */
const TIMEOUT_MS = 180_000;
/** Of a longer message its two ends are sent: what somebody wants stands before or behind what they pasted. */
const MAX_CHARS = 2000;

/** The model has begun to answer. Asked before that, one on this machine would let the user wait for the title first. */
const ANSWERS: ReadonlySet<string> = new Set(["assistant.delta", "tool.started", "assistant.final"]);

interface TitleServices {
  readonly sessions: Pick<SessionManager, "givenTitle" | "getFirstUserMessage" | "nameUnnamed">;
  ask(sessionId: string, question: ModelQuestion): Promise<ModelAnswer>;
}

/**
 * An observer of the event bus that has the model name a new conversation, by the user's own words: the contents of
 * attached files would be paid for twice. Without an answer the conversation is named after its first words.
 */
export function createTitleObserver(services: TitleServices) {
  const asked = new Set<string>();
  return (sessionId: string, events: readonly RuntimeEvent[]): void => {
    if (asked.has(sessionId) || !events.some(({ type }) => ANSWERS.has(type))) return;
    asked.add(sessionId);
    if (services.sessions.givenTitle(sessionId)) return;
    nameByModel(services, sessionId).catch((error: unknown) =>
      getLogger("sessions").warn("no title: %s", errorMessage(error)),
    );
  };
}

async function nameByModel({ sessions, ask }: TitleServices, sessionId: string): Promise<void> {
  const first = sessions.getFirstUserMessage(sessionId);
  if (!first) return;
  const files = first.files ?? [];
  const names = files.map(({ name }) => name).join(", ");
  // A long text that the user pastes goes along as a file, also where it is all that they send.
  const words = messageText(first) || (await readPasted(files));
  const user = [bothEnds(words), names && `Attached: ${firstUnits(names, MAX_CHARS / 4)}`]
    .filter(Boolean)
    .join("\n\n");
  if (!user) return;
  const answer = await ask(sessionId, { system: INSTRUCTION, user, timeoutMs: TIMEOUT_MS });
  const proposed = answer.ok ? answer.texts.map(parseJsonObject).find(Boolean) : null;
  const title = textOf(proposed?.title).trim();
  // Where a model thinks aloud about the form of its answer, there are dots in place of a title.
  if (/[\p{L}\p{N}]/u.test(title)) sessions.nameUnnamed(sessionId, title);
}

const readPasted = async (files: readonly Attachment[]): Promise<string> =>
  readFile(files.find(({ name = "" }) => name.startsWith("pasted-text-"))?.path ?? "", "utf8").catch(
    () => "",
  );

function bothEnds(text: string): string {
  if (text.length <= MAX_CHARS) return text;
  return `${firstUnits(text, MAX_CHARS / 2)}\n…\n${text.slice(-MAX_CHARS / 2)}`;
}
