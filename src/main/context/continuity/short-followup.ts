/*
 * Gives the model the recent conversation when the user's message is as short as "continue" or
 * "?". The message is tested against a word list and a rule on length and punctuation; if it
 * passes, the last messages and the summary become a block that is layered onto the engine text.
 * The block also says how the previous turn ended, because finished work should be built on and
 * unfinished work picked up. Any other message leaves the text alone.
 */
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { addLayersToEngineText } from "../../engine-text/index.ts";
import { historyLines, isUnfinished, messageText, writeHistoryBlock } from "./history-block.ts";
import TERSE_WORDS from "./terse-words.json";

export interface FollowupQuestion {
  /**
   * Judged by itself, apart from engineText, which may already carry layers and would then never
   * look short.
   */
  readonly userText: string;
  readonly engineText: string;
  readonly messages: readonly ConversationMessage[];
}

const MAX_MESSAGES = 8;
const MAX_BLOCK_CHARS = 4000;
const FOLLOWUP_CHARS = 200;
const REQUEST_CHARS = 600;

/**
 * The anchors demand that the whole message is one listed word with at most one closing mark, or
 * question marks alone, so "Continue." passes and "why not?" does not. The words are joined as
 * pattern text, so a regex sign in one of them would act as such.
 */
const TERSE = new RegExp(`^(?:[?？]+|(?:${Object.values(TERSE_WORDS).flat().join("|")})[.!]?)$`, "i");
/**
 * Spaces between the characters are not counted.
 */
const AT_MOST_THREE_CHARACTERS = /^(?:\S\s*){1,3}$/;

const INTRODUCTION = [
  "[Short Follow-up Continuity]",
  "The user's current message is very short, so treat it as a follow-up to the immediately preceding task, not as a new standalone request.",
];
const COMPLETED =
  "Tovix's turn records show the previous task already COMPLETED. Answer this short follow-up directly and conversationally, building on the finished work — do not restart or re-summarize the completed task.";
const CUT_OFF =
  "A call that was cut off may have done its work all the same. One that sends, pays or changes something elsewhere is not repeated before the user, who knows that, has asked for it.";
/**
 * The warning about repeated calls is part of this text, so it goes along whenever a turn is told
 * as unfinished.
 */
const unfinished = (how: string) =>
  `Tovix's turn records show the previous turn did NOT finish (it ${how}). Silently pick up where it stopped and deliver the missing final result the user was waiting for — do not re-explain or narrate the interruption.\n${CUT_OFF}`;
const RULES = [
  'Reply like a capable assistant continuing the conversation: produce the answer itself. An internal status/handoff report ("Objective / Work State / Completed / Active / Blocked / Next Move" sections) is state-tracking scaffolding — keep it internal, never send it as the user-facing reply.',
  "If the user is challenging a prior answer, identify the exact mismatch and re-check the workspace before answering.",
  "The user's last substantive request and explicit corrections outrank any topic or subsystem invented by a previous assistant answer.",
  "Do not continue a substituted neighboring subsystem unless the user's own words or workspace evidence prove it belongs to the requested scope.",
];

function isTerseFollowup(text: string): boolean {
  const said = text.trim();
  // The second test catches what no list holds: "ok?" has three characters and a question mark,
  // while "ok" has no mark and is left alone.
  return TERSE.test(said) || (AT_MOST_THREE_CHARACTERS.test(said) && /[？?!！。.]/.test(said));
}

/** Tells the model what a message like "continue" or "?" refers to. */
export function withShortFollowupContext(
  { userText, engineText, messages }: FollowupQuestion,
  summaryText: string,
): { readonly text: string; readonly applied: boolean } {
  const base = engineText || userText;
  // An empty block means either that the message is not terse or that there is nothing to tell.
  // Both leave the base text as it is and applied false.
  const block = isTerseFollowup(userText) ? buildShortFollowupContext(userText, messages, summaryText) : "";
  return {
    text: block ? addLayersToEngineText(base, { platformContext: block }) : base,
    applied: block !== "",
  };
}

function buildShortFollowupContext(
  userText: string,
  messages: readonly ConversationMessage[],
  summaryText: string,
): string {
  // The same eight messages serve the line about the previous turn and the history, so the two
  // cannot disagree.
  const recent = messages.slice(-MAX_MESSAGES);
  return writeHistoryBlock(
    {
      opening: [...INTRODUCTION, previousTurnLine(recent), ...RULES],
      summary: { title: "Session summary:", text: summaryText },
      history: { title: "Recent visible conversation:", lines: historyLines(recent, "(incomplete)") },
      closing: [
        "",
        `Current short follow-up: ${shorten(userText, FOLLOWUP_CHARS)}`,
        "[End short follow-up continuity]",
      ],
    },
    MAX_BLOCK_CHARS,
  );
}

/** A request without an answer is what a crash or an early stop leaves behind. */
function previousTurnLine(recent: readonly ConversationMessage[]): string {
  const last = recent.at(-1);
  // With no messages at all this line is chosen too, but it is seen only if a summary gives the
  // block something to tell.
  if (!last || (last.role === "assistant" && !isUnfinished(last))) return COMPLETED;
  // A stalled turn yields "stalled". A lone request has no ending on record, and an answer may be
  // marked failed without one; both fall back to "was interrupted".
  const end = /^turn\.(failed|stalled|interrupted)$/.exec(last.record?.terminal ?? "");
  // Searched from the end, since the last message may be the unfinished answer and the request
  // then stands before it.
  const request = recent.findLast(({ role }) => role === "user");
  // The summary is written when a turn has ended, so it still has the one before for the latest.
  const latest = request
    ? `\nIts request, newer than all in the summary: ${shorten(messageText(request), REQUEST_CHARS)}`
    : "";
  return unfinished(end?.[1] ?? "was interrupted") + latest;
}
