/*
 * Puts a resume notice before the user's text when the engine session lacks the conversation or
 * its older part. The history is split at the first engine answer, the split and the start flags
 * decide whether a notice is due, and the chosen messages are written into a block of limited
 * size. If no notice is due, or there is nothing to tell, the text comes back as it was. The
 * result also says whether older history was involved, which bears on the resume id that the
 * session carries into later calls.
 */
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import {
  addLayersToEngineText,
  extractUserOriginalRequest,
  hasLayeredEngineText,
} from "../../engine-text/index.ts";
import type { ProjectRecord } from "../../projects/index.ts";
import { defaultSessionTitle, type SessionRecord } from "../../sessions/index.ts";
import { historyLines, isUnfinished, messageText, writeHistoryBlock } from "./history-block.ts";

export interface RehydrationQuestion {
  /** The runner was started for this turn. */
  readonly coldStart: boolean;
  /** It goes on with a stored engine session. */
  readonly usedResume: boolean;
  /**
   * The last field names the engine session that was already given the older history. While it
   * equals the current resume id, that history alone is no reason for another notice.
   */
  readonly session: Pick<SessionRecord, "title" | "agentResumeId" | "legacyContextHydratedAgentResumeId">;
  /** The latest stored messages, without those of this turn. */
  readonly messages: readonly ConversationMessage[];
  readonly project: Pick<ProjectRecord, "name" | "path"> | null;
  /** The engine text so far. */
  readonly userText: string;
}

export interface Rehydration {
  readonly text: string;
  readonly rehydrated: boolean;
  /** The text holds messages from before the conversation ran on the engine, which each engine session gets once. */
  readonly legacyContextHydrated: boolean;
}

/**
 * Counts written lines, so messages with neither text nor files take up no place.
 */
const MAX_HISTORY_MESSAGES = 18;
const ENGINE_MESSAGES_BESIDE_LEGACY = 6;
const MAX_BOOTSTRAP_CHARS = 12_000;

const RESUME_NOTICE = [
  "[Session Resume Notice]",
  "This is a new session resume: the original session could not be resumed or has no resume ID available.",
  'Treat the following content only as background to continue work. Do NOT repeat this notice, and do NOT respond to the "resume notice" itself.',
  "If a conclusion or completed item already exists in history, continue directly from it. Do NOT ask the user to re-explain context unless information is truly insufficient.",
  'Reply to the user\'s actual question directly. Do NOT emit an internal status/handoff report ("Objective / Work State / Completed / Active / Blocked / Next Move" sections) — that is internal state-tracking, never the user-facing answer.',
];

/** Gives an engine session that does not know the conversation its latest messages and its summary. */
export function withSessionRehydratePrefix(question: RehydrationQuestion, summaryText: string): Rehydration {
  const { coldStart, usedResume, session, messages, userText } = question;
  const unchanged = { text: userText, rehydrated: false, legacyContextHydrated: false };
  const { legacy, engine } = splitHistory(messages);
  // A cold start that resumes a stored session is not fresh: that session still holds its own
  // messages.
  const isFresh = coldStart && !usedResume;
  // Older history is owed when there is some, the engine has a session in play, and that session
  // was not given it yet. The literal stands in for a missing resume id, so that the comparison
  // also works before one is known.
  const lacksLegacy =
    legacy.length > 0 &&
    (engine.length > 0 || usedResume) &&
    session.legacyContextHydratedAgentResumeId !== (session.agentResumeId || "fresh-opencode-session");
  if (!isFresh && !lacksLegacy) return unchanged;
  // With 40 older and 10 engine messages, 46 are chosen, and the limit of 18 lines then leaves 12
  // older ones and 6 of the engine's if each yields a line. Without the cut to 6, a long engine
  // history would push out the older part that this notice is for.
  const shown = isFresh ? messages : [...legacy, ...engine.slice(-ENGINE_MESSAGES_BESIDE_LEGACY)];
  const notice = buildSessionRehydratePrompt({ ...question, messages: shown }, summaryText);
  if (!notice) return unchanged;
  const text = addLayersToEngineText(userText, { platformContext: notice });
  // Also true for a fresh session whose history includes an older part, since that notice draws on
  // the whole history.
  return { text, rehydrated: true, legacyContextHydrated: legacy.length > 0 };
}

/**
 * An engine id on the message or its archived record is enough, and so is either source saying
 * "opencode".
 */
function isEngineAnswer({ role, engineMessageId, meta, record }: ConversationMessage): boolean {
  const sources = [meta?.canonicalSource, record?.meta?.canonicalSource];
  return (
    role === "assistant" &&
    Boolean(engineMessageId || record?.engineMessageId || sources.includes("opencode"))
  );
}

/** Legacy history counts only with an answer in it: the engine has seen the request that it answered first. */
function splitHistory(messages: readonly ConversationMessage[]) {
  const first = messages.findIndex(isEngineAnswer);
  // Without any engine answer, everything counts as before.
  const before = first < 0 ? messages : messages.slice(0, first);
  // A failed or empty answer does not count, so a first turn that broke off early is not taken for
  // older history.
  const hasAnswer = before.some(
    (each) => each.role === "assistant" && !isUnfinished(each) && messageText(each),
  );
  // The cut goes by before.length even when legacy is empty. For a request and its first engine
  // answer, engine holds just the answer, and the request stands in neither list.
  return { legacy: hasAnswer ? before : [], engine: messages.slice(before.length) };
}

function buildSessionRehydratePrompt(
  { session, messages, project, userText }: RehydrationQuestion,
  summaryText: string,
): string {
  // Layers added earlier are peeled off, or the notice would quote them as the user's question.
  const said = hasLayeredEngineText(userText) ? extractUserOriginalRequest(userText) : userText;
  // A message that consists of files alone has no words, and the closing lines still need
  // something to name.
  const request = shorten(said, 1000) || "(stands in the attached files)";
  // Cut from the end after the lines are made, which keeps the newest.
  const lines = historyLines(messages, "(failed/incomplete)").slice(-MAX_HISTORY_MESSAGES);
  const opening = [
    ...RESUME_NOTICE,
    "",
    `Current Tovix session: ${shorten(session.title || defaultSessionTitle(), 120)}`,
    ...(project ? [`Current workspace: ${shorten(project.name, 120) || "(unnamed)"}`] : []),
    ...(project?.path ? [`Workspace path: ${shorten(project.path, 300)}`] : []),
  ];
  return writeHistoryBlock(
    {
      opening,
      summary: { title: "Session scroll summary:", text: summaryText },
      history: { title: "Recent session history:", lines },
      closing: ["", "The actual question the user is sending:", request, "", "[End resume notice]"],
    },
    MAX_BOOTSTRAP_CHARS,
  );
}
