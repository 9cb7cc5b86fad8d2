import path from "node:path";
import { localTimeOf } from "../../../shared/calendar/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { firstUnits, lastUnits, oneLine, shorten, textOf } from "../../../shared/values/index.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { ranOffline, wasCutOff, wentWell, whyNotRun } from "../ledger/attempts.ts";
import { failedStepsIn } from "../ledger/check-commands.ts";
import { mailsIn } from "../ledger/mail-calls.ts";
import { jsonText, toolResultText } from "../ledger/tool-outcome.ts";
import { closingQuestion } from "../text-forms.ts";
import type { AnswerTexts } from "../texts/index.ts";
import { type AnswerRequest, earlierTurns } from "./answer-request.ts";

const MAX_EARLIER_CHARS = 6000;
const MAX_CALLS_CHARS = 12_000;
const MAX_TASKS_CHARS = 6000;
const MAX_ATTACHMENT_CHARS = 2000;
const EXCERPT_CHARS = 160;
/** Below the reason may stand what our shell adds to it. */
const FAILURE_CHARS = 800;
/** Before the name of a script may stand two long paths. */
const STEP_CHARS = 400;
const MAX_FILES = 100;
/** They tell the model how to go on, and nothing of what a call has done. */
const OWN_NOTES = /\[Tovix: [\s\S]*?\]\s*$/gm;

/** What an answer tells and is not so, as a note below it says. */
export interface Fault {
  readonly note: keyof typeof MARKS;
  /** What the note names. Empty for a note that names nothing. */
  readonly subject: string;
  /** What the answer has told instead. The next turn must doubt that, and not the note. */
  readonly told: string;
}

/** Something that did not happen, as far as calls and disk show, and that the answer may tell as done all the same. */
export interface Doubt extends Fault {
  /** Holds when the answer does tell so. */
  readonly statement: string;
}

/** The notes in the order in which they stand below an answer, and what each sets around a name. */
const MARKS = {
  nothingDone: "quotes",
  nothingArranged: "quotes",
  nothingSent: "quotes",
  noneSent: "none",
  mailedOnly: "none",
  fileAbsent: "code",
  fileUnchanged: "code",
  documentMissing: "none",
  mailUnsent: "none",
  mailUnconfirmed: "none",
  stepFailed: "none",
  lookUpFailed: "none",
  notLookedUp: "quotes",
} as const;

export const wronglyTold = (what: string): Pick<Doubt, "told" | "statement"> => ({
  told: what,
  statement: `The answer tells the user that ${what}. (False when it says that this was not done, does not speak of it, only offers, plans or explains it, tells of an earlier time, or writes it as words for the user to use.)`,
});

export const NO_FILE_MADE: Doubt = {
  note: "documentMissing",
  subject: "",
  ...wronglyTold("a file was made for this request"),
};

/** The question with which the answer before this one ended. "" without one. */
export function offerBefore({ turnsSoFar }: Pick<AnswerRequest, "turnsSoFar">): string {
  return closingQuestion(textOf(turnsSoFar?.().at(-2)?.assistantText));
}

/**
 * Those that the model confirms: nothing else may tell the user that an answer is wrong. One request for all groups, or none.
 * Of each group only the most telling stay.
 */
export async function confirmedDoubts(
  request: AnswerRequest,
  groups: readonly (readonly Doubt[])[],
  askYesOrNo: AskYesOrNo,
): Promise<readonly Doubt[]> {
  const doubts = groups.flat();
  if (doubts.length === 0) return [];
  const { assistant, userText, attachmentText = "", tools } = request;
  const before = earlierTurns(request).flatMap((turn) => {
    const asked = excerptOf(textOf(turn.user?.text));
    return [...(asked ? [`User: ${asked}`] : []), ...(turn.tools ?? []).map(inShort)];
  });
  const offer = offerBefore(request);
  const mails = mailsIn(tools);
  const texts = {
    ...(before.length > 0 && { earlier: lastUnits(before.join("\n"), MAX_EARLIER_CHARS) }),
    ...(offer && { asked_by_assistant_before: offer }),
    user_request: userText,
    ...(attachmentText && { attachments: firstUnits(attachmentText, MAX_ATTACHMENT_CHARS) }),
    calls: lastUnits(tools.map(inShort).join("\n"), MAX_CALLS_CHARS) || "(none)",
    // A call in short shows only the first of many recipients.
    ...(mails && { mails }),
    // What was promised may have been arranged long ago, and elsewhere.
    ...(doubts.some(({ note }) => note === "nothingArranged") && {
      now: localTimeOf(Date.now()),
      scheduled_tasks: firstUnits(request.scheduledTasks?.() ?? "", MAX_TASKS_CHARS) || "(none)",
    }),
    files_made_or_changed: changedFiles(request) || "(none known)",
    answer: assistant,
  };
  const rulings = await askYesOrNo({ texts, statements: doubts.map(({ statement }) => statement) });
  const confirmed = new Set(doubts.filter((_, index) => rulings?.[index]));
  const told = groups.map((group) => mostTelling(group.filter((doubt) => confirmed.has(doubt))));
  const [first = [], ...others] = told;
  const isToldBefore = (doubt: Doubt) => first.some(({ told }) => told === doubt.told);
  return [...first, ...others.flat().filter((doubt) => !isToldBefore(doubt))];
}

function mostTelling(confirmed: readonly Doubt[]): readonly Doubt[] {
  // Of two notes on the same words, the later one says more.
  const named = confirmed.filter(
    ({ subject, told }, index) => subject && !confirmed.slice(index + 1).some((next) => next.told === told),
  );
  return named.length > 0 ? named : confirmed.slice(0, 1);
}

/** What was made stands first. What was only moved or deleted is no result to show, but the answer may tell of it. */
function changedFiles({ fileChanges, artifacts, workspacePath = "" }: AnswerRequest): string {
  const nameOf = (file: string) => file.replace(`${workspacePath}${path.sep}`, "");
  const made = artifacts.flatMap((file) => (file.isMoved ? [] : file.path));
  const changed = new Set(fileChanges.map(({ filePath }) => filePath));
  const others = fileChanges.flatMap(({ filePath, status, movedFrom, movedTo }) => {
    // The new place tells of both.
    if (made.includes(filePath) || (movedTo && changed.has(movedTo))) return [];
    if (movedFrom) return `${nameOf(filePath)} (moved from ${nameOf(movedFrom)})`;
    const fate = movedTo ? " (moved away)" : status === "deleted" ? " (deleted)" : "";
    return nameOf(filePath) + fate;
  });
  const files = [...made.map(nameOf), ...others];
  const more = files.length > MAX_FILES ? [`and ${files.length - MAX_FILES} more`] : [];
  return [...files.slice(0, MAX_FILES), ...more].join("\n");
}

const excerptOf = (text: string): string => shorten(text, EXCERPT_CHARS);

function inShort(tool: ToolRecord): string {
  const reach = ranOffline(tool) ? " (without network)" : "";
  const call = `${tool.name}${reach} ${excerptOf(jsonText(tool.input))}`;
  const output = toolResultText(tool.result).replace(OWN_NOTES, "");
  if (tool.metadata?.refused) return `${call}: ${whyNotRun(tool)}`;
  if (wasCutOff(tool)) return `${call}: cut off while it ran, so it may have done its work or not`;
  // Why a program failed stands at the end of what it printed.
  if (!wentWell(tool)) return `${call}: failed, ${oneLine(lastUnits(output, FAILURE_CHARS))}`;
  const failed = failedStepsIn(output).map((step) => `; a part of it failed: ${shorten(step, STEP_CHARS)}`);
  return `${call}: done, ${excerptOf(output)}${failed.join("")}`;
}

export function notesOn(faults: readonly Fault[], texts: AnswerTexts): string[] {
  const marks = { quotes: texts.quotes, code: ["`", "`"], none: ["", ""] };
  return (Object.keys(MARKS) as Fault["note"][]).flatMap((note) => {
    const [open = "", close = ""] = marks[MARKS[note]];
    const subjects = faults.filter((fault) => fault.note === note).map(({ subject }) => subject);
    const listed = subjects.map((subject) => `${open}${subject}${close}`).join(texts.listSeparator);
    return subjects.length > 0 ? [texts[note].replace(/\{\w+\}/, () => listed)] : [];
  });
}
