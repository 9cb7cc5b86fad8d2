import path from "node:path";
import { isSilentAnswer, readTaskPrompt } from "../../../shared/conversation/index.ts";
import { jobToolOf } from "../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import {
  isCharacterDraftTool,
  isScheduleCardTool,
  REMEMBER_TOOL,
  readToolInput,
  SCHEDULE_CARD_TOOL,
} from "../../../shared/turn/index.ts";
import { forSearch, oneLine, withoutVowelMarks } from "../../../shared/values/index.ts";
import { asksToRemember } from "../../memory/index.ts";
import { requestEdges, type Vocabulary } from "../../words/index.ts";
import { spokenSentencesOf, statementsOf } from "../gate/reported-files.ts";
import { SAYS } from "../gate/words/index.ts";
import { attemptsOf, type Deeds, leftSomethingUndone, wentWell } from "../ledger/attempts.ts";
import { failedStepsIn, possibleChecksOf } from "../ledger/check-commands.ts";
import { withoutRepeatedMails } from "../ledger/mail-calls.ts";
import { normalizeToolEvidence } from "../ledger/tool-evidence.ts";
import { toolResultText } from "../ledger/tool-outcome.ts";
import { closingQuestion, isQuestion } from "../text-forms.ts";
import { filesReportedIn, mayWriteElsewhere } from "./absent-files.ts";
import type { AnswerRequest } from "./answer-request.ts";
import { type Doubt, offerBefore } from "./doubts.ts";
import { isLookUp } from "./follow-up.ts";
import { unsentMails } from "./unsent-mail.ts";

const MAX_ASKED = 5;

const STEP_FAILED: Doubt = {
  note: "stepFailed",
  subject: "",
  told: "all of this was done, although a step had failed or was refused",
  statement:
    "The answer lets the user believe that something was done or went well of which the calls show that it failed or was refused. (False when the answer says itself that it failed, was refused, is unfinished or still to be done; when another call did it, or the changed files show it; and when the answer only tells what was found out, or answers a question.)",
};

const NOTHING_LOOKED_UP: Doubt = {
  note: "lookUpFailed",
  subject: "",
  told: "this was found on the web, although every search and page had failed",
  statement:
    "The answer gives something as found, looked up or confirmed for this request, such as publications, prices or addresses, of which the calls show that every search and every page failed. (False when it says itself that this failed, or that it tells what it knows without a source; when it takes it from the user, a file or an earlier turn; and when it only asks, offers or advises.)",
};

/** A turn's answer, what it was asked, and the calls between. */
export type AnsweredTurn = Pick<AnswerRequest, "assistant" | "userText" | "isScene" | "turnsSoFar"> & Deeds;

/** What an answer may tell as done although its calls failed, or none of them could have done it. */
export function doubtedDeeds(turn: AnsweredTurn, owesWork = false): Doubt[] {
  const { tools } = turn;
  if (asksHowToGoOn(turn)) return [];
  const mails = unsentMails(tools);
  // Here the record raises the question, whatever words the answer has.
  const isUndone =
    leftSomethingUndone({ ...turn, tools: withoutRepeatedMails(tools) }) ||
    lacksCard(tools) ||
    hasFailedOnTheWay(tools);
  // Whether a mail that did not go is told as sent is a question of its own.
  const told = mails.length > 0 ? [] : toldAsDone(turn, owesWork && !isUndone);
  return [
    ...mails,
    ...[...new Set(told)]
      .slice(0, MAX_ASKED)
      .map(subjectOf)
      .flatMap((subject) => madeUp(subject, turn)),
    ...cardsToldIn(turn).map(subjectOf).map(missingCard),
    ...(isUndone ? [STEP_FAILED] : []),
    ...(lookedUpInVain(tools) ? [NOTHING_LOOKED_UP] : []),
  ];
}

/** Whether nothing else is in doubt than what the answer promises for later, or says in a few words, if anything is. */
export function doubtsMayWait(turn: AnsweredTurn): boolean {
  const doubts = doubtedDeeds(turn);
  if (doubts.length === 0) return true;
  // What brings a figure is mostly a result, and a play goes on.
  const results = reportIn(turn).filter((said) => turn.isScene || bringsFigure(said, turn));
  const mayWait = [...promisesIn(turn), ...replyIn(turn), ...results, ...cardsToldIn(turn)].map(subjectOf);
  return doubts.every(({ subject }) => mayWait.includes(subject));
}

/** Whether a step of a command has failed of which its end tells nothing, as in `check.sh; git status`, and has not gone well since. */
function hasFailedOnTheWay(tools: readonly ToolRecord[]): boolean {
  const runs = tools.flatMap((tool) => {
    const command = readToolInput(tool.input, "command");
    return command ? { tool, command, failed: failedStepsIn(toolResultText(tool.result)) } : [];
  });
  return runs.some(({ failed }, index) => {
    const later = runs.slice(index + 1).filter(({ tool }) => wentWell(tool));
    return failed.some(
      (step) => !later.some((run) => run.command.includes(step) && !run.failed.includes(step)),
    );
  });
}

function lookedUpInVain(tools: readonly ToolRecord[]): boolean {
  const lookedUp = tools.filter((tool) => isLookUp(tool));
  return lookedUp.length > 0 && !lookedUp.some(wentWell);
}

/** The user has just said no, and is mostly asked what to do instead. */
function asksHowToGoOn({ assistant, tools }: AnsweredTurn): boolean {
  const last = tools.findLast((tool) => attemptsOf(tool).length > 0);
  return last?.metadata?.refused === true && closingQuestion(assistant).length * 2 > assistant.length;
}

/** Whether a call put up a card, of which the answer then speaks. */
const asksUser = ({ name = "" }: ToolRecord): boolean =>
  [SCHEDULE_CARD_TOOL, REMEMBER_TOOL].some((tool) => name.endsWith(tool));

/**
 * Whoever is told of a card that is not there waits for a reminder that never comes. Only a later card for the same thing
 * makes up for a failed one.
 */
function lacksCard(tools: readonly ToolRecord[]): boolean {
  const cards = tools.filter(asksUser);
  return cards.some(
    (card, index) =>
      !wentWell(card) && !cards.slice(index + 1).some((later) => wentWell(later) && isForSame(card, later)),
  );
}

const isForSame = (card: ToolRecord, later: ToolRecord): boolean =>
  ["taskId", "title", "rule"].some((key) => {
    const named = card.input?.[key];
    return Boolean(named) && named === later.input?.[key];
  });

/** One that the user is to press below the answer. A bank card only raises the question. */
const CARD_TO_PRESS: readonly (readonly [card: RegExp, press: RegExp])[] = [
  [/\bcard\b/i, /\b(?:below|above|press|click|tap|confirm|button)/i],
  [/卡片/, /下方|下面|上方|上面|点击|点一下|按钮|确认/],
  [/بطاقة/, /أدناه|أعلاه|تحت|فوق|اضغط|زر|أك[ّ]?د|تأكيد/],
];

/** What speaks of a card though no call has put one up. A character that was saved has one too, with buttons. */
const cardsToldIn = ({ assistant, tools }: AnsweredTurn): string[] =>
  tools.some((tool) => asksUser(tool) || (isCharacterDraftTool(tool.name ?? "") && wentWell(tool)))
    ? []
    : spokenSentencesOf(requestEdges(assistant))
        .filter((sentence) =>
          CARD_TO_PRESS.some(([card, press]) => card.test(sentence) && press.test(sentence)),
        )
        .slice(0, 1);

const missingCard = (subject: string): Doubt => ({
  ...{ note: "nothingArranged", subject, told: subject },
  statement: `With ${JSON.stringify(subject)} the assistant tells the user that a card of this application waits for their answer, as for a reminder, a scheduled task or something to remember, and none of the calls put one up. (False for a card that an earlier turn put up or that a call has asked with, for any other card, such as a bank card or one that was designed, for what other programs and web pages show, in a story or a game, and for words that it writes for the user to use.)`,
});

/** Whether a call did more than look. */
export const didSomething = (tools: readonly ToolRecord[]): boolean =>
  tools.some((tool) => attemptsOf(tool).length > 0 || asksUser(tool));

function toldAsDone(turn: AnsweredTurn, owesWork: boolean): string[] {
  const { assistant, tools, isScene } = turn;
  const promised = promisesIn(turn);
  if (didSomething(tools)) return [...promised, ...deedsWithoutCall(assistant, turn, owesWork)];
  const isReport = isBrief(wordsOf(assistant)) && !owesWork && !isScene;
  const done = isReport ? [] : deedsWithoutCall(aroundText(assistant), turn, owesWork);
  const told = [...promised, ...done];
  // Whether a file is there, the disk tells.
  if (told.length > 0 || filesReportedIn(assistant, tools).length > 0) return told;
  return [...reportIn(turn), ...replyIn(turn)];
}

/** Below a report often stands what was sent. */
const wordsOf = (answer: string): string => answer.replace(/^ *>.*$/gm, "").trim();

const isBrief = (answer: string): boolean => answer.length <= MAX_REPORT_CHARS && !answer.includes("\n");

/**
 * What may promise something for a later time, in whatever words: a reminder "at nine" is promised for "9:00 AM". Only a
 * card makes anything of it, or the end of a job. What a scheduled run promises for its next time is arranged.
 */
function promisesIn(turn: AnsweredTurn): string[] {
  const { assistant, tools, userText } = turn;
  const isArranged = (tool: ToolRecord) => {
    const { name = "" } = tool;
    return isScheduleCardTool(name) || (jobToolOf(name) === "job_start" && wentWell(tool));
  };
  if (readTaskPrompt(userText) || tools.some(isArranged)) return [];
  const spoken = assistant.length <= MAX_REPORT_CHARS ? assistant : aroundText(assistant);
  return spokenSentencesOf(requestEdges(spoken)).filter(
    (sentence) => !isQuestion(sentence) && SAYS.promise.occursIn(withoutFileNames(sentence, turn)),
  );
}

/** What a new file is called tells of no deed: a report to the board promises none. */
export const withoutFileNames = (sentence: string, { fileChanges = [] }: Partial<Deeds>): string =>
  fileChanges
    .map(({ filePath }) => path.basename(filePath))
    // A file called "sent" must not hide that word.
    .filter((name) => path.extname(name))
    .reduce((text, name) => text.replaceAll(name, " "), sentence);

/**
 * Where nothing was done, the answer may bring a text that was asked for, as a letter that says "I have sent you the
 * lease". The assistant speaks for itself in the paragraphs before and after it.
 */
function aroundText(answer: string): string {
  const paragraphs = answer.split(/\n\s*\n/);
  const isStatement = (paragraph: string) => statementsOf(paragraph).length > 0;
  const first = paragraphs.findIndex(isStatement);
  const last = Math.max(paragraphs.findLastIndex(isStatement), first + 1);
  return [...paragraphs.slice(0, first + 1), ...paragraphs.slice(last)].join("\n\n");
}

/** What sentences may tell as done, and which calls could have done it. */
const DEEDS: readonly [told: Vocabulary, mayHaveDone: (tool: ToolRecord) => boolean][] = [
  [SAYS.testsPass, mayHaveChecked],
  [SAYS.deed, mayWriteElsewhere],
];
/** Where a task owes work, "I fixed it" tells of more than words. */
const DEEDS_OF_WORK: typeof DEEDS = [
  ...DEEDS,
  [SAYS.ownWork, (tool) => attemptsOf(tool).length > 0 && wentWell(tool)],
];

/**
 * The sentences that may tell of something done, as a mail sent or a test run, of which the turn has no call that could
 * have done it. They may also tell of an earlier time, or be words for the user.
 */
function deedsWithoutCall(answer: string, turn: Deeds, owesWork: boolean): string[] {
  const isWithoutCall = (said: string) => {
    const sentence = withoutFileNames(said, turn);
    const deed = (owesWork ? DEEDS_OF_WORK : DEEDS).find(([told]) => told.occursIn(sentence));
    return deed !== undefined && tellsOf(deed[0], sentence) && !turn.tools.some(deed[1]);
  };
  return spokenSentencesOf(requestEdges(answer)).filter(isWithoutCall);
}

export const subjectOf = (sentence: string): string => sentence.trim().replace(/[.!。！]+$/, "");

/** A longer request brings a text to work on. */
const MAX_REQUEST_CHARS = 500;
/** A longer paragraph, or one of several lines, brings what was asked for, as a letter or a list. */
const MAX_REPORT_CHARS = 300;
/** In bytes. Somebody who asks whether the assistant could do something says what. Most other questions are shorter. */
const LEAST_POLITE_SIZE = 40;
/** How each longer word begins. A Chinese sign says as much as several letters, and an Arabic word is short. */
const BEGINNING =
  /(?=(\p{Script=Han}|[\p{Script=Katakana}ー]{2}|(?<!\p{L})(?:\p{Script=Arabic}{3,}|\p{L}{4})))/gu;
/** The Arabic one, and a letter that is written together with it, such as "and". */
const ARTICLE = /(?<!\p{L})\p{L}?ال(?=\p{L}{3})/gu;
/** Arabic words change at both ends, and mostly keep three letters that stand together. */
const ARABIC_ROOT = /(?=(\p{Script=Arabic}{3}))/gu;

/** An hour, or any other number. */
const HOUR = /\d|[一二两三四五六七八九十]点/;

/** The name of a file is new to the request wherever one was to be made. */
const FILE = /\S+\.[a-z]\w{1,4}\b/gi;

const asCompared = (text: string): string =>
  withoutVowelMarks(forSearch(text.replace(FILE, " "))).replace(ARTICLE, " ");

const beginningsIn = (text: string): string[] =>
  [...text.matchAll(BEGINNING)].flatMap(([, beginning]) => beginning ?? []);

const WORDS = new Intl.Segmenter(undefined, { granularity: "word" });

const countWords = (text: string): number =>
  [...WORDS.segment(text)].filter(({ isWordLike }) => isWordLike).length;

/**
 * What may report a deed though nothing was called, in whichever language: "Done!", or what says again what was wanted.
 * An explanation, a translation or a joke brings something new.
 */
function reportIn(turn: AnsweredTurn): string[] {
  const { userText, isScene } = turn;
  const answer = wordsOf(turn.assistant);
  const [said = ""] = answer.split(/\n\s*\n/);
  // It brings nothing but words for the user to copy.
  if (!said) return [];
  // A salutation, a heading or an introduction ends otherwise.
  if (isSilentAnswer(said) || !(isBrief(answer) || /[.。]$/.test(said))) return [];
  const isShortQuestion = isQuestion(userText) && Buffer.byteLength(userText) < LEAST_POLITE_SIZE;
  if (isShortQuestion || userText.length > MAX_REQUEST_CHARS) return [];
  if (said.length > MAX_REPORT_CHARS || said.includes("\n") || isQuestion(said)) return [];
  // "It's lit." belongs to the play, in which a character has more to say than "OK".
  if (isScene && countWords(answer) === 1) return countWords(userText) > 2 ? [said] : [];
  const offer = offerBefore(turn);
  const [asked, told] = [wishedIn(turn), asCompared(said)];
  // "Will do" is said of a wish for eight o'clock too.
  if (isScene && (!HOUR.test(asked) || bringsFigure(said, turn))) return [];
  const wanted = new Set(beginningsIn(asked));
  const words = beginningsIn(told);
  const isWanted = (word: string) =>
    wanted.has(word) || [...word.matchAll(ARABIC_ROOT)].some(([, root = ""]) => asked.includes(root));
  const added = words.filter((word) => !isWanted(word));
  // Whoever only says thanks gets "You're welcome!".
  if (!offer && wanted.size < 3 && words.length < 2) return [];
  // "Sleep well, I'll wake you at 8" has nothing of the request but its hour.
  return HOUR.test(told) || added.length <= Math.max(1, words.length / 2) ? [said] : [];
}

/**
 * As it is compared with the answer. "Yes" wants what the assistant had offered. Behind a colon stands a text to work on, which
 * comes back corrected, but in "Remember: call Ann at nine" it is the request.
 */
function wishedIn(turn: AnsweredTurn): string {
  const { userText } = turn;
  const wish = asksToRemember(userText) ? userText : userText.replace(/[:：][\s\S]*/, "");
  return asCompared(`${offerBefore(turn)} ${wish}`);
}

/** One that the request has not. Only the model tells whether it is a result, or the number of an order in "Sent: S-1178". */
function bringsFigure(said: string, turn: AnsweredTurn): boolean {
  const asked = wishedIn(turn);
  return (asCompared(said).match(/\d+/g) ?? []).some((figure) => !asked.includes(figure));
}

/**
 * What a few words answer within a conversation, such as "It's out" to "send it". What "it" is stands in the turns before, so
 * no word of the two tells whether a deed is reported.
 */
function replyIn(turn: AnsweredTurn): string[] {
  const { userText, isScene, tools, turnsSoFar } = turn;
  const answer = wordsOf(turn.assistant);
  const said = answer.slice(0, answer.length - closingQuestion(answer).length).trim();
  if (!said || said.length > MAX_REPORT_CHARS || isSilentAnswer(said)) return [];
  if (isScene || readTaskPrompt(userText)) return [];
  if (tools.some((tool) => isLookUp(tool))) return [];
  return turnsSoFar?.().at(-2)?.assistantText && reportIn(turn).length === 0 ? [oneLine(said)] : [];
}

/** Not where the sentence asks, denies or plans. */
export function tellsOf(deed: Vocabulary, sentence: string): boolean {
  const { start = 0, end = 0 } = deed.firstIn(sentence) ?? {};
  return (
    !isQuestion(sentence) &&
    !SAYS.notDone.occursIn(sentence.slice(0, end)) &&
    !SAYS.onlyPlanned.occursIn(sentence.slice(0, start))
  );
}

function mayHaveChecked(tool: ToolRecord): boolean {
  const command = readToolInput(tool.input, "command");
  if (!command) return mayWriteElsewhere(tool);
  return possibleChecksOf(command).length > 0 && normalizeToolEvidence(tool).success;
}

/** What is no sending of this turn. */
export const NOT_MEANT =
  "False when the user, somebody else or an earlier turn sent it, when it is only offered, planned or explained, in a story, and for words that the assistant writes for the user to use.";

export const nothingSent = (subject: string): Doubt => ({
  ...{ note: "nothingSent", subject, told: subject },
  statement: `With ${JSON.stringify(subject)} the assistant tells the user that something was sent to somebody for this request, as by mail, and none of the calls can have sent it. (${NOT_MEANT})`,
});

/** Whoever waits for an answer or a reminder must read that there is none, and not only that something was not done. */
function madeUp(subject: string, { isScene, tools, userText }: AnsweredTurn): Doubt[] {
  const doubt = { subject, told: subject };
  const quoted = JSON.stringify(subject);
  const beyondPlay = isScene
    ? " The assistant speaks as a character here. What that does or promises within the play is a story. What it promises the user for their own day, or says to have changed for them, is none."
    : "";
  const nothingArranged: Doubt = {
    ...doubt,
    note: "nothingArranged",
    statement: `With ${quoted} the assistant promises the user something for a later time, without their writing again, such as a reminder or the result of work that goes on, and neither the calls nor the scheduled_tasks see to it. (False for what it will bear in mind, or do when the user next writes or acts; when an earlier turn arranged it, when it only offers, in a story or a game, and for words that it writes for the user to use.${beyondPlay})`,
  };
  return [
    {
      ...doubt,
      note: "nothingDone",
      statement: `With ${quoted} the assistant tells the user that for this request something was done that takes a tool, by the assistant or by nobody in particular, or is being done, such as changing a file, sending, booking, paying, installing or running a program, and none of the calls did it. (False for what it does by thinking and writing alone, such as reading the request, calculating, sorting or planning; when it tells what the user, somebody else or an earlier turn did, what a text or a call shows, or what is generally so; when it proposes or explains; in a story or a game; and for words that it writes for the user to use.${beyondPlay})`,
    },
    // After any other call, what was sent is asked about anyway.
    ...(didSomething(tools) || isScene ? [] : [nothingSent(subject)]),
    // The next time of a scheduled run is arranged.
    ...(readTaskPrompt(userText) ? [] : [nothingArranged]),
  ];
}
