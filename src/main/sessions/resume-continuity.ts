import { withinTime } from "../../shared/time-limit/index.ts";
import { fieldsOf, listOf, oneLine, textOf } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import { extractUserOriginalRequest } from "../engine-text/index.ts";

/** Whether an engine's history belongs to the conversation that is about to continue in it. */
export type ContinuityAnswer =
  | {
      ok: true;
      reason:
        | "missing_inputs"
        | "official_history_timeout"
        | "official_history_empty"
        | "known_turn"
        | "recent_user_overlap";
    }
  | { ok: false; reason: "official_history_for_empty_local_session"; officialUserSample: string }
  | {
      ok: false;
      reason: "recent_user_history_mismatch";
      localUserSample: string;
      officialUserSample: string;
    };

interface HistoryPage {
  conversation: readonly unknown[];
  hasMore?: boolean;
  nextBefore?: unknown;
}

interface EngineHistory {
  getConversationPage(options: { limit: number; before?: string | null }): Promise<HistoryPage>;
}

export interface ContinuityInput {
  runner?: EngineHistory | null;
  sessionManager?: {
    getConversationPage(sessionId: string, options: { limit: number; before?: number }): HistoryPage;
    hasTurnMessage?(sessionId: string, turnId: string, role: "user" | "assistant"): boolean;
  } | null;
  sessionId?: string | null;
  timeoutMs?: number;
}

const OFFICIAL_PAGE = 12;
const OFFICIAL_TEXTS = 6;
const LOCAL_TEXTS = 8;
const LOCAL_PAGE = 50;
/** Shorter texts ("ok", "yes") stand in too many prompts to prove anything. */
const MIN_CONTAINED_LENGTH = 6;

/** Passes when the engine doesn't answer in time; a failing request is the caller's to judge. */
export async function verifyRunnerResumeContinuity(input: ContinuityInput): Promise<ContinuityAnswer> {
  const { runner, sessionManager, sessionId, timeoutMs = 3000 } = input;
  if (!runner || !sessionManager || !sessionId) return { ok: true, reason: "missing_inputs" };
  const page = await withinTime(runner.getConversationPage({ limit: OFFICIAL_PAGE }), timeoutMs, () => null);
  if (!page) return { ok: true, reason: "official_history_timeout" };
  // Prompts name their turn. Only those of earlier versions must be recognised by their words.
  const isKnown = ({ turnId }: Record<string, unknown>) =>
    typeof turnId === "string" &&
    (["user", "assistant"] as const).some((role) => sessionManager.hasTurnMessage?.(sessionId, turnId, role));
  if (page.conversation.filter(isPlainRecord).some(isKnown)) return { ok: true, reason: "known_turn" };
  return classifyResumeContinuity({
    localMessages: recentMessages(sessionManager, sessionId),
    officialMessages: page.conversation,
  });
}

/**
 * Whether the clock was set back to before the engine's last message. The engine tells by their times which message is
 * the latest: it would take the next one for an old one, leave it unanswered, and give its last answer once more.
 */
export async function isEngineAheadOfClock(runner: EngineHistory): Promise<boolean> {
  let before: string | null = null;
  do {
    // A page comes without what the engine has noted for itself.
    const page: HistoryPage = await runner.getConversationPage({ limit: 1, before });
    const newest = page.conversation.at(-1);
    if (newest) return Date.parse(textOf(fieldsOf(newest).timestamp)) > Date.now();
    before = textOf(page.nextBefore) || null;
  } while (before);
  return false;
}

export function classifyResumeContinuity(histories: {
  localMessages: readonly unknown[];
  officialMessages: readonly unknown[];
}): ContinuityAnswer {
  const official = userTexts(histories.officialMessages).slice(-OFFICIAL_TEXTS);
  const officialUserSample = official.at(-1);
  if (officialUserSample === undefined) return { ok: true, reason: "official_history_empty" };
  const local = userTexts(histories.localMessages).slice(-LOCAL_TEXTS);
  const localUserSample = local.at(-1);
  if (localUserSample === undefined) {
    return { ok: false, reason: "official_history_for_empty_local_session", officialUserSample };
  }
  return official.some((text) => local.some((known) => overlap(text, known)))
    ? { ok: true, reason: "recent_user_overlap" }
    : { ok: false, reason: "recent_user_history_mismatch", localUserSample, officialUserSample };
}

/** The end of the stored history, as far back as it takes to find enough user messages. */
function recentMessages(
  sessionManager: NonNullable<ContinuityInput["sessionManager"]>,
  sessionId: string,
): unknown[] {
  let messages: unknown[] = [];
  let before: number | undefined;
  for (;;) {
    const page = sessionManager.getConversationPage(sessionId, { limit: LOCAL_PAGE, before });
    messages = [...page.conversation, ...messages];
    const enough = userTexts(messages).length >= LOCAL_TEXTS;
    if (enough || !page.hasMore || typeof page.nextBefore !== "number") return messages;
    before = page.nextBefore;
  }
}

function userTexts(messages: readonly unknown[]): string[] {
  return messages
    .filter(isPlainRecord)
    .filter(({ role }) => role === "user")
    .map((message) => oneLine(userWords(userText(message))).toLowerCase())
    .filter((text) => text !== "");
}

/** The engine's history has the prompt that was built around the words; "Hi" is only found without it. */
function userWords(text: string): string {
  return extractUserOriginalRequest(text) || text;
}

function userText(message: Record<string, unknown>): string {
  const record = fieldsOf(message.record);
  const user = fieldsOf(record.user);
  const candidates = [message.content, message.text, message.message, user.text, record.assistantText];
  const text = candidates.find((value) => typeof value === "string" && value.trim() !== "");
  if (typeof text === "string") return text;
  const parts = listOf(message.parts);
  return parts
    .map((part) => (isPlainRecord(part) ? part.text || part.content : part))
    .filter((part) => typeof part === "string" && part !== "")
    .join("\n");
}

/** The engine holds the user's words inside the prompt that was built around them. */
function overlap(a: string, b: string): boolean {
  if (a === b) return true;
  const [shorter, longer] = a.length <= b.length ? [a, b] : [b, a];
  return shorter.length >= MIN_CONTAINED_LENGTH && longer.includes(shorter);
}
