import type { NoticeEntry, TextEntry, TimelineEntry } from "../../../shared/records/index.ts";
import {
  buildTimelineFromLegacy,
  ownToolOf,
  REMEMBER_TOOL,
  SCHEDULE_CARD_TOOL,
} from "../../../shared/turn/index.ts";
import { sentenceFor, t } from "../../base/index.ts";
import { isTokenCountDetail } from "./activity.ts";
import type { LiveTurn } from "./live-turn.ts";
import { isTodoTool, mediaPreviewLabels } from "./tool-model.ts";

/**
 * Whether two entries are pieces of one text. A notice, such as the sign of life of a long answer, parts the words
 * around it; the end of their message closes all pieces at the same moment.
 */
const isOneText = (one: TextEntry, other: TextEntry): boolean =>
  one.status === other.status && (one.status === "streaming" || one.ts === other.ts);

/** The timeline with each text in one piece, in the place where it began. */
function joinTexts(timeline: readonly TimelineEntry[]): TimelineEntry[] {
  const joined: TimelineEntry[] = [];
  for (const entry of timeline) {
    const place = joined.findLastIndex(({ kind }) => kind !== "notice");
    const before = joined[place];
    if (entry.kind === "text" && before?.kind === "text" && isOneText(before, entry))
      joined[place] = { ...entry, id: before.id, text: before.text + entry.text };
    else joined.push(entry);
  }
  return joined.filter((entry, index) => !isSaidBeside(entry, joined[index - 1], joined[index + 1]));
}

/**
 * An answer that broke off is given anew from its beginning. Of the two, the one that says it all stands: the earlier
 * one while the new one still grows, and both when the later one only begins alike.
 */
function isSaidBeside(
  entry: TimelineEntry,
  before: TimelineEntry | undefined,
  next: TimelineEntry | undefined,
): boolean {
  if (entry.kind !== "text") return false;
  if (next?.kind === "text" && next.text.startsWith(entry.text)) return true;
  const isGrowing = entry.status === "streaming" && before?.kind === "text";
  return isGrowing && before.text.startsWith(entry.text) && before.text !== entry.text;
}

/** The turn's last words make up its answer. */
const answerOf = (timeline: readonly TimelineEntry[]): TextEntry | undefined =>
  timeline.findLast((entry) => entry.kind === "text");

/** A tick on the to-do list, or something that is put to the user below the answer: no work that parts the answer. */
const isAside = (entry: TimelineEntry): boolean =>
  entry.kind === "tool" &&
  (isTodoTool(entry.name) || ASKING_TOOLS.includes(ownToolOf(entry.name ?? "")?.tool ?? ""));
const ASKING_TOOLS = [REMEMBER_TOOL, SCHEDULE_CARD_TOOL];

/**
 * The texts before the last one that only such calls follow. The to-do list keeps the place of its first call, so the
 * texts around a later one stand side by side.
 */
function leadingTextsOf(timeline: readonly TimelineEntry[]): TextEntry[] {
  if (!timeline.some(isAside)) return [];
  const end = timeline.findLastIndex(({ kind }) => kind === "text");
  const before = timeline.slice(0, Math.max(end, 0));
  return before
    .slice(before.findLastIndex((entry) => entry.kind === "tool" && !isAside(entry)) + 1)
    .filter((entry): entry is TextEntry => entry.kind === "text");
}

/**
 * What the agent said before the step that it is at stands above that step, like all that it did in that order. So it
 * does when the step was the last one because the turn was stopped: "I'll add the totals" is no answer then.
 */
const isBackAtWork = (turn: CutTurn): boolean =>
  isCutAtStep(turn, (entry) => isAside(entry) || (turn.final !== null && hasCard(entry)));

type CutTurn = Pick<LiveTurn, "timeline" | "final">;

function isCutAtStep({ timeline, final }: CutTurn, isPassedOver: (entry: TimelineEntry) => boolean): boolean {
  const latest = timeline.findLast((entry) => entry.kind !== "notice" && !isPassedOver(entry));
  const isCut = !final || final.type === "turn.interrupted";
  return isCut && (latest?.kind === "tool" || latest?.kind === "thinking");
}

/** What is said with a mail or a question, as that a bill is wrong, the user reads while they decide about its card. */
const hasCard = (entry: TimelineEntry): boolean =>
  entry.kind === "tool" && ["mail_send_mail", "question"].includes(entry.name);

export const wasStoppedAtWork = (turn: CutTurn): boolean => turn.final !== null && isCutAtStep(turn, isAside);

/** What the agent had said when the turn was stopped in the middle of its work; null where it ended otherwise. */
export const wordsBeforeStop = (turn: CutTurn): string[] | null =>
  turn.final && isBackAtWork(turn)
    ? joinTexts(turn.timeline).flatMap((entry) => (entry.kind === "text" ? entry.text.trim() : []))
    : null;

/**
 * The answer as far as the timeline tells it: "" while the agent works on after its last words, null when it has not
 * said anything.
 */
export function lastTimelineText(turn: Pick<LiveTurn, "timeline" | "final">): string | null {
  const answer = answerOf(joinTexts(turn.timeline));
  if (!answer) return null;
  return isBackAtWork(turn) ? "" : answer.text.trim();
}

/**
 * Behind an added message: what is said first may still belong to the step that was under way, or only be that the agent
 * looks it up.
 */
const TEXTS_WITH_ANSWER = 2;
const isAdded = (entry: TimelineEntry): boolean => entry.kind === "notice" && entry.code === "turnSteered";

/**
 * The ids of the texts by which the agent had answered before it took up a message that was added to the turn, and of
 * those that may answer such a message: a model often goes on with its task in the same breath.
 */
export function earlierAnswersOf({ timeline }: Pick<LiveTurn, "timeline">): ReadonlySet<string> {
  if (!timeline.some(isAdded)) return new Set();
  const entries = joinTexts(timeline);
  const steps = entries.filter(
    (entry) => entry.kind === "text" || (entry.kind === "tool" && !isAside(entry)),
  );
  const ended = steps.filter(
    (entry, index) =>
      // Of earlier turns it is only known that nothing was done between two texts.
      entry.kind === "text" && (entry.isAnswer || steps[index + 1]?.kind === "text"),
  );
  const answering = entries.flatMap((added, index) =>
    isAdded(added)
      ? entries
          .slice(index + 1)
          .filter(({ kind }) => kind === "text")
          .slice(0, TEXTS_WITH_ANSWER)
      : [],
  );
  return new Set([...ended, ...answering].flatMap((entry) => (entry.kind === "text" ? entry.id : [])));
}

/** A turn that failed tells why in the answer's place. What the agent had said by then stays with its work. */
function isAnswerReplaced(turn: LiveTurn): boolean {
  const told = turn.final?.type === "turn.failed" ? turn.final.payload.assistant : undefined;
  return typeof told === "string" && !told.includes(lastTimelineText(turn) ?? "");
}

/** Puts before the end of an answer what belongs to it and is not in it yet. */
export function withLeadingTexts(turn: LiveTurn, end: string): string {
  if (isAnswerReplaced(turn) || isBackAtWork(turn)) return end;
  const leading = leadingTextsOf(joinTexts(turn.timeline)).map(({ text }) => text.trim());
  return [...leading.filter((text) => !end.includes(text)), end].filter(Boolean).join("\n\n");
}

/** All that happened, also in a turn that was kept before there were timelines. */
export const timelineOf = (turn: LiveTurn): TimelineEntry[] =>
  turn.timeline.length > 0 ? turn.timeline : buildTimelineFromLegacy(turn, mediaPreviewLabels());

/** What the process section shows: all that happened but the answer, which stands for itself. */
export function getRenderableTimeline(turn: LiveTurn): TimelineEntry[] {
  const texts = joinTexts(timelineOf(turn));
  const answer =
    isAnswerReplaced(turn) || isBackAtWork(turn) ? [] : [...leadingTextsOf(texts), answerOf(texts)];
  return texts.filter((entry) => {
    if (entry.kind === "text") return !answer.includes(entry) && entry.text.trim() !== "";
    return entry.kind !== "notice" || isShown(entry);
  });
}

const isShown = (entry: NoticeEntry): boolean =>
  entry.code !== "thinkingProgress" && !isTokenCountDetail(entry.detail) && resolveNoticeDetail(entry) !== "";

/** The words of a notice; "" when there is nothing to show. */
export function resolveNoticeDetail({
  code,
  params,
  detail,
}: Pick<NoticeEntry, "code" | "params" | "detail">): string {
  const words = detail.trim();
  if (code === "turnSteered") return [t("message.steerBadge"), words].filter(Boolean).join(": ");
  // Progress names a file and amounts, which read the same in every language.
  if (code === "workProgress" && words) return words;
  return sentenceFor({ code: code.trim(), params: { detail: words, ...params } }) ?? words;
}
