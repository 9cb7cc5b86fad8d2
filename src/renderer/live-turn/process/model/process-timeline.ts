import { FAILED_STEP } from "../../../../shared/engine-plugins/index.ts";
import type { NoticeEntry, TimelineEntry, ToolEntry } from "../../../../shared/records/index.ts";
import {
  isLearnedSystemTool,
  MODEL_WAIT_CODES,
  readToolInput,
  runsSkillScript,
  webLookUpIn,
} from "../../../../shared/turn/index.ts";
import { fieldsOf, parseJson, textOf } from "../../../../shared/values/index.ts";
import {
  classifyToolCategory,
  getRenderableTimeline,
  LIVENESS_NOTICE_CODES,
  type LiveTurn,
} from "../../model/index.ts";
import { isNotRun, isQuestionEntry, isTodoEntry, type ProcessEntry, type ReadGroupEntry } from "./entries.ts";

const SEND_MAIL = "mail_send_mail";

/** What the process section shows of a turn, in its order. */
export function timelineForProcessView(turn: LiveTurn, sealed: boolean): ProcessEntry[] {
  const timeline = getRenderableTimeline(turn);
  const entries = sealed ? finishedTimeline(turn, timeline) : runningTimeline(turn, timeline);
  return collapseRepeatedReadTools(entries.map((entry) => withMailEnd(withTrueStatus(entry, turn), turn)));
}

/** Whoever stops a turn, or sees it break off, asks first whether its mail went out, and no answer says it. */
const MAIL_ENDS: Readonly<Record<string, string>> = { done: "sent", failed: "notSent", stopped: "notSent" };

function withMailEnd(entry: TimelineEntry, { final }: LiveTurn): TimelineEntry {
  if (entry.kind !== "tool" || entry.name !== SEND_MAIL) return entry;
  if (!final || final.type === "turn.completed") return entry;
  return { ...entry, status: MAIL_ENDS[entry.status] ?? entry.status };
}

/** By what the user said when asked about the call. */
const NOT_RUN: Readonly<Record<string, string>> = {
  none: "unanswered",
  words: "answered",
  notAsked: "notTaken",
  outdated: "outdated",
  staged: "staged",
  private: "private",
  names: "done",
  unasked: "ruledOut",
};

/** The ends of turns that the user or a crash has stopped. */
const CUT_SHORT = ["turn.interrupted", "turn.dispatch_outcome_unknown"];

const waitsForPermission = (id: string, { permissions }: LiveTurn): boolean =>
  [...permissions.values()].some(({ callId }) => callId === id);

/**
 * To the engine a call runs while its card asks, has failed when it was refused or stopped, and is done when its
 * command was killed, its tool server answered that it could not do the work, or our script found nothing on the web. Whether a command that ended with a code
 * has failed or found nothing, only its output says, which the assistant reads.
 */
function withTrueStatus(entry: TimelineEntry, turn: LiveTurn): TimelineEntry {
  if (entry.kind !== "tool") return entry;
  const metadata = turn.tools.get(entry.id)?.metadata ?? entry.metadata ?? {};
  if (entry.status === "running") {
    if (waitsForPermission(entry.id, turn)) return { ...entry, status: "waiting" };
    // No mail goes out unasked. Recipients and files are looked at before its card, and what takes longer while that stands.
    if (entry.name !== SEND_MAIL || metadata.isAnswered) return entry;
    return { ...entry, status: metadata.isAllowed ? "allowed" : "checking" };
  }
  if (metadata.refused === true)
    return { ...entry, status: NOT_RUN[textOf(metadata.userAnswer)] ?? "refused" };
  const wasCutShort = metadata.exit === null || (entry.status === "failed" && !entry.result);
  if (wasCutShort && reachesOthers(entry)) return { ...entry, status: "unconfirmed" };
  if (wasCutShort && CUT_SHORT.includes(turn.final?.type ?? "")) return { ...entry, status: "stopped" };
  if (metadata.exit === null) return { ...entry, status: "failed" };
  const command = readToolInput(entry.input, "command");
  const reported = reportedOutcome(entry);
  if (reported) return { ...entry, status: reported, metadata };
  if (metadata.exit) return { ...entry, status: webLookUpIn(command) ? "failed" : "ended", metadata };
  const failedStep = command && failedStepIn(answerOf(entry));
  if (!failedStep && !PASSES_OVER_FAILURE.test(command)) return entry;
  return { ...entry, status: "ended", metadata: { ...metadata, failedStep } };
}

/** Such a command ends well whatever has become of its work, so its end says nothing of that. */
const PASSES_OVER_FAILURE = /\|\| *(?:true|:) *(?:[;)}\n]|$)/;

/** The code of a step that has failed on the way to a command's good end, as the shell tells it below the output. */
const failedStepIn = (answer: string): string =>
  (answer.includes("[exit code ") && FAILED_STEP.exec(answer)?.[0].match(/\d+/)?.[0]) || "";

const answerOf = ({ result }: ToolEntry): string => textOf(fieldsOf(result).content ?? result);

/** What such a call had sent when it was cut short may have arrived. */
const reachesOthers = ({ name }: ToolEntry) => name === SEND_MAIL || isLearnedSystemTool(name);

type Outcome = "failed" | "unconfirmed" | "partial" | "replied";

/**
 * Only tool servers and our own scripts answer in such records; what another command prints or a file holds may be
 * anything, but for the record with which the mail script says that a mail did not go, or may not have gone.
 */
function reportedOutcome(entry: ToolEntry): Outcome | null {
  const { name, input } = entry;
  const answer = answerOf(entry);
  // Only who reads the answer knows whether the system has taken what was sent.
  if (isLearnedSystemTool(name) && /^[^{]*\{"unconfirmed":/.test(answer)) return "replied";
  // The mail server took the message, but not for all addresses.
  if (name === SEND_MAIL && /"rejected": ?\[/.test(answer)) return "partial";
  // Asked of every call at every drawing, so most answers are not parsed.
  if (!/"ok": ?false/.test(answer)) return null;
  const isOurs = name.includes("_") || runsSkillScript(readToolInput(input, "command"));
  if (!isOurs && !answer.includes('"error": "SEND_')) return null;
  const { ok, error, mayHaveWritten } = fieldsOf(parseJson(answer));
  if (ok !== false) return null;
  return error === "SEND_UNCONFIRMED" || mayHaveWritten ? "unconfirmed" : "failed";
}

/** What a finished turn did becomes one line, unless it is one line already. */
export function shouldCollapseProcessGroups(turn: LiveTurn, sealed: boolean): boolean {
  if (!sealed) return false;
  const timeline = getRenderableTimeline(turn);
  const tools = timeline.filter((entry) => entry.kind === "tool" && !isQuestionEntry(entry)).length;
  return tools >= 1 && timeline.length >= 2;
}

function runningTimeline(turn: LiveTurn, timeline: readonly TimelineEntry[]): TimelineEntry[] {
  const isStillTrue = livenessOf(turn, timeline);
  return timeline.filter(
    (entry) => entry.kind !== "notice" || (entry.level === "progress" && isStillTrue(entry)),
  );
}

/** Tells whether what a sign of life says still holds: that a tool runs, that the model is awaited. */
function livenessOf(turn: LiveTurn, timeline: readonly TimelineEntry[]): (notice: NoticeEntry) => boolean {
  const shown = new Set(timeline);
  // The answer counts too, though it is shown elsewhere: who reads it need not be told to wait.
  const newestStep = turn.timeline.findLastIndex((entry) =>
    entry.kind === "text" ? entry.text.trim() !== "" : shown.has(entry) && isStep(entry),
  );
  // A question, and the call of a sub-agent that asks one, wait for the user.
  const hasRunningTool =
    turn.questions.size === 0 &&
    [...turn.tools.values()].some(({ id, status }) => status === "running" && !waitsForPermission(id, turn));
  return (notice) => {
    if (notice.code === "toolProgress") return hasRunningTool;
    return !MODEL_WAIT_CODES.has(notice.code) || turn.timeline.indexOf(notice, newestStep + 1) >= 0;
  };
}

const isStep = (entry: TimelineEntry): boolean =>
  entry.kind !== "thinking" && !(entry.kind === "notice" && LIVENESS_NOTICE_CODES.has(entry.code));

function finishedTimeline(turn: LiveTurn, timeline: readonly TimelineEntry[]): TimelineEntry[] {
  const lastTodo = timeline.findLast(isTodoEntry);
  return timeline
    .filter((entry) =>
      isTodoEntry(entry) ? entry === lastTodo : entry.kind !== "notice" || !isOver(entry, turn),
    )
    .map((entry) => settled(entry, turn));
}

const isOver = (notice: NoticeEntry, { final }: LiveTurn): boolean =>
  LIVENESS_NOTICE_CODES.has(notice.code) ||
  isDiscardSink(notice) ||
  // What was under way in a turn that was cut short has ended with it.
  (notice.level === "progress" && !notice.done && CUT_SHORT.includes(final?.type ?? ""));

/** Older turns took a command that threw its output away for a download. */
const DISCARD_SINK = /^Download: (?:\/dev\/null|nul:?|\$null)$/i;

const isDiscardSink = ({ code, level, progress, detail }: NoticeEntry): boolean =>
  code === "workProgress" && level === "progress" && !progress && DISCARD_SINK.test(detail);

/** Nothing runs in a turn that is over, whatever its last events said. */
function settled(entry: TimelineEntry, turn: LiveTurn): TimelineEntry {
  if (entry.kind === "notice") return entry;
  if (entry.kind !== "tool") return { ...entry, status: "done" };
  return { ...entry, status: settledStatus(entry.status, turn) };
}

export function settledStatus(status: string | undefined, { final }: Pick<LiveTurn, "final">): string {
  if (status && status !== "running") return status;
  return !final || final.type === "turn.completed" ? "done" : "failed";
}

/** Puts files that were read one after the other together, from so many on. */
export function collapseRepeatedReadTools(timeline: readonly ProcessEntry[], minCount = 2): ProcessEntry[] {
  const folded: ProcessEntry[] = [];
  let run: ToolEntry[] = [];
  const endRun = () => {
    if (run.length >= minCount) folded.push(readGroup(run));
    else folded.push(...run);
    run = [];
  };
  for (const entry of timeline) {
    if (isPlainRead(entry)) {
      run.push(entry);
      continue;
    }
    endRun();
    folded.push(entry);
  }
  endRun();
  return folded;
}

const isPlainRead = (entry: ProcessEntry): entry is ToolEntry =>
  entry.kind === "tool" &&
  classifyToolCategory(entry.name) === "read" &&
  !entry.parentToolUseId &&
  !isNotRun(entry.status);

function readGroup(tools: readonly ToolEntry[]): ReadGroupEntry {
  const [first, last] = [tools[0], tools.at(-1)];
  const someAre = (status: string) => tools.some((tool) => tool.status === status) && status;
  return {
    kind: "toolGroup",
    id: `read_group_${first?.id || "first"}_${last?.id || tools.length}`,
    name: "read",
    category: "read",
    status: someAre("running") || someAre("failed") || last?.status || "done",
    startTs: first?.startTs ?? first?.ts ?? 0,
    ts: last?.ts ?? 0,
    tools,
  };
}
