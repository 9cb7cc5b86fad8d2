import { type LostTurnCode, lostTurnNoteIn } from "../../../shared/runtime-events/index.ts";
import { isMailInDoubt } from "../../../shared/turn/index.ts";
import {
  type CodedMessage,
  firstText,
  paramsOf,
  recordOf,
  recordsOf,
  type TurnNote,
  textOf,
} from "../../../shared/values/index.ts";
import { detailOf, sentenceFor } from "../../base/index.ts";
import {
  type LiveTurn,
  lastTimelineText,
  wasStoppedAtWork,
  withLeadingTexts,
  wordsBeforeStop,
} from "../model/index.ts";

/*
 * The stored answer of a turn that went wrong holds our own words, in whatever language they were written in. The
 * page leaves those out and says the same by their codes.
 */

export interface EndingLine {
  readonly sentence: string;
  /** What a service or the system said, as it said it. */
  readonly detail: string;
}

export interface TurnEnding {
  /** The stored answer without our own words; null while the turn runs. */
  readonly answer: string | null;
  readonly lines: readonly EndingLine[];
}

/** The event of such an end has no note. The first code stands for an end without words. */
const DISPATCH_CODES: Readonly<Record<string, readonly [LostTurnCode, ...LostTurnCode[]]>> = {
  "turn.dispatch_outcome_unknown": [
    "DISPATCH_OUTCOME_UNKNOWN",
    "UNASKED_OUTCOME_UNKNOWN",
    "WORK_BROKEN_OFF",
    "ANSWER_BROKEN_OFF",
  ],
  "turn.dispatch_blocked": ["DISPATCH_BLOCKED", "UNASKED_BLOCKED"],
};

export function endingOf(turn: LiveTurn): TurnEnding {
  if (!turn.final) return { answer: null, lines: [] };
  const { type, payload } = turn.final;
  const stored = typeof payload.assistant === "string" ? payload.assistant : null;
  const failure = { code: firstText(payload.errorCode, payload.code), params: paramsOf(payload.errorParams) };
  const isToldByCode = type === "turn.failed" && sentenceFor(failure) !== null;
  const wordsAtWork = wordsBeforeStop(turn);
  const known = notesOf(turn.final, stored ?? "").filter((note) => sentenceFor(note) !== null);
  const notes: TurnNote[] =
    wasStoppedAtWork(turn) && known.length === 0 ? [{ code: "STOPPED_AT_WORK", text: "" }] : known;
  const open = notes.filter(({ code }) => code !== "MAIL_CUT_OFF" || hasMailInDoubt(turn));
  const lines = [...(isToldByCode ? [failure] : []), ...open].map(lineOf);
  if (stored === null) return { answer: null, lines };
  const elsewhere = [...notes.map(({ text }) => text), ...(wordsAtWork ?? [])];
  const rest = elsewhere.reduce<string>((left, text) => (text ? left.replace(text, "") : left), stored);
  if (!isToldByCode) return { answer: rest, lines };
  const said = lastTimelineText(turn) ?? "";
  return { answer: rest.includes(said) ? said : "", lines };
}

const hasMailInDoubt = ({ timeline, tools }: LiveTurn): boolean =>
  timeline.some((entry) => isMailInDoubt(entry) && tools.get(entry.id)?.metadata?.refused !== true);

function notesOf({ type, payload }: NonNullable<LiveTurn["final"]>, stored: string): TurnNote[] {
  const given = recordsOf(payload.notes ?? recordOf(payload.record?.meta)?.notes).map(
    ({ code, params, text }) => ({ code: textOf(code), params: paramsOf(params), text: textOf(text) }),
  );
  if (given.length > 0) return given;
  const notes = Object.entries(DISPATCH_CODES).map(
    ([end, codes]) =>
      codes.map((code) => lostTurnNoteIn(stored, code)).find((note) => note !== null) ??
      (end === type ? { code: codes[0] } : null),
  );
  return notes.filter((note) => note !== null);
}

const lineOf = (message: CodedMessage): EndingLine => ({
  sentence: sentenceFor(message) ?? "",
  detail: detailOf(message),
});

/** The end of a turn as it is read, for the clipboard. */
export function endingAsText(turn: LiveTurn): string {
  const { answer, lines } = endingOf(turn);
  const paragraphs = [
    withLeadingTexts(turn, answer?.trim() ?? ""),
    ...lines.flatMap(({ sentence, detail }) => [sentence, detail]),
  ];
  return paragraphs.filter(Boolean).join("\n\n");
}
