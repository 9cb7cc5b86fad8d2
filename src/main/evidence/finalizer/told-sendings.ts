import type { ToolRecord } from "../../../shared/records/index.ts";
import { ownToolOf } from "../../../shared/turn/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { requestEdges } from "../../words/index.ts";
import { spokenSentencesOf } from "../gate/reported-files.ts";
import { SAYS } from "../gate/words/index.ts";
import { type Deeds, wentWell } from "../ledger/attempts.ts";
import { addressesForNote, isSend, recipientsOf } from "../ledger/mail-calls.ts";
import { jsonText, toolResultText } from "../ledger/tool-outcome.ts";
import { type AnswerRequest, earlierTurns } from "./answer-request.ts";
import { type Doubt, offerBefore } from "./doubts.ts";
import {
  didSomething,
  NOT_MEANT,
  nothingSent,
  subjectOf,
  tellsOf,
  withoutFileNames,
} from "./undone-deeds.ts";
import { unsentMails } from "./unsent-mail.ts";

const MAX_ASKED = 3;

/** No list knows all words for it, as "Ann has it now", and an answer may pass over a mail that was forgotten. */
const NONE_SENT: Doubt = {
  note: "noneSent",
  subject: "",
  told: "something was sent to somebody, although nothing was",
  statement: `The answer leaves the user to believe that something was sent to somebody for this request, as by mail, and none of the calls can have sent it. True where it tells so in whatever words, as in “Ann has it now”, and where \`user_request\` asks the assistant to send it and the answer neither says that this is still to be done nor asks about it. (${NOT_MEANT})`,
};

type ToldTurn = Pick<AnswerRequest, "assistant" | "userText" | "turnsSoFar"> & Deeds;

/**
 * What an answer may tell as sent in a turn that did something else, as "I corrected the list and sent it to Ann" after a
 * script, or that more people got a mail than its calls have reached. Where the user may have wished for a mail and none
 * went, the model looks at the answer whatever its words.
 */
export function doubtedSendings(turn: ToldTurn): Doubt[] {
  // Both of these raise a question of their own.
  if (!didSomething(turn.tools) || unsentMails(turn.tools).length > 0) return [];
  const sentences = spokenSentencesOf(requestEdges(turn.assistant));
  const mails = turn.tools.filter((tool) => isSend(tool) && wentWell(tool));
  if (mails.length > 0) return mayNameOthers(sentences, turn.userText, mails) ? [mailedOnly(mails)] : [];
  const told = sentences
    .filter((sentence) => {
      const said = withoutFileNames(sentence, turn);
      return SAYS.sending.occursIn(said) && tellsOf(SAYS.sending, said);
    })
    .slice(0, MAX_ASKED)
    .map((sentence) => nothingSent(subjectOf(sentence)));
  // "Yes" wants what the assistant had offered.
  const wish = `${offerBefore(turn)}\n${requestEdges(turn.userText)}`;
  const mayBeWished = SAYS.wishedSent.occursIn(wish) || isAmongMails(turn);
  return told.length > 0 || mayBeWished ? [...told, NONE_SENT] : [];
}

/** A name, and what stands before the "@". */
const CORRESPONDENT = /(?:[^"<>,;\\]{1,60}<)?[\w.+-]{1,60}@/g;

/**
 * Whether the turn or the one before it had to do with mails, or this one names somebody out of earlier ones. "Answer Pat"
 * and "put it right for her" then wish for a mail, in words that no list has.
 */
function isAmongMails(turn: ToldTurn): boolean {
  const before = earlierTurns(turn).map(({ tools = [] }) => tools);
  const isOfMail = ({ name = "" }: ToolRecord) => ownToolOf(name)?.key === "mail";
  if ([...turn.tools, ...(before.at(-1) ?? [])].some(isOfMail)) return true;
  const mails = before.flat().filter(isOfMail);
  const people = mails.flatMap(
    ({ input, result }) => `${jsonText(input)}\n${toolResultText(result)}`.match(CORRESPONDENT) ?? [],
  );
  if (people.length === 0) return false;
  const told = wordsIn(requestEdges(turn.assistant)).filter((word) => word.isCapital || word.hasNoCase);
  return [...wordsIn(requestEdges(turn.userText)), ...told].some(wordIn(people.join("\n")));
}

function mailedOnly(mails: readonly ToolRecord[]): Doubt {
  const people = mails.flatMap(recipientsOf);
  const subject = addressesForNote(people);
  const named = distinct(people.map(({ name, address }) => `${name} <${address}>`.trim()));
  return {
    ...{ note: "mailedOnly", subject, told: `a mail was sent to others than ${subject}` },
    statement: `The answer tells the user that for this request a mail was also sent to somebody who is none of these, nor belongs to them, or to more than these ${named.length}: ${named.join(", ")}. None of the calls can have sent it. (${NOT_MEANT})`,
  };
}

/** The mail itself, which is nobody's name. */
const MAIL = /^(?:e?mails?|邮件|邮箱|رسالة|رسائل|رسالت.*|بريد|[إا]يميل)$/;

/**
 * Whether an answer may speak of somebody whom no mail reached. A name has a capital letter within its sentence; where the
 * script has none, it is a word that the user has written too. What stands in the mails themselves is covered.
 */
function mayNameOthers(
  sentences: readonly string[],
  userText: string,
  mails: readonly ToolRecord[],
): boolean {
  const people = mails.flatMap(recipientsOf);
  const recipients = people.map(({ name, address }) => `${name} ${address}`.toLowerCase()).join("\n");
  const isRecipient = wordIn(recipients);
  const isAsked = wordIn(userText);
  const isWritten = wordIn(mails.map(({ input }) => jsonText(input).replaceAll("\\n", " ")).join("\n"));
  // "Gulf Star" has its mail at gulfstar.test.
  const isReached = (word: Word) =>
    isRecipient(word) || (word.key.length > 3 && recipients.includes(word.key));
  const isOther = (word: Word) => {
    const mayBeName = word.isCapital ? !word.isFirst || isAsked(word) : word.hasNoCase && isAsked(word);
    return mayBeName && !MAIL.test(word.key) && !isWritten(word) && !isReached(word);
  };
  const told = sentences.flatMap((sentence) => {
    const words = wordsIn(sentence);
    return SAYS.sending.occursIn(sentence) || words.some(isReached) ? words : [];
  });
  // "Both have it" names nobody, and may mean one more than the mail did.
  return !told.some(isReached) || told.some(isOther);
}

interface Word {
  /** In small letters, without what is written together with it. */
  readonly key: string;
  readonly isCapital: boolean;
  readonly hasNoCase: boolean;
  /** Of its sentence, and not of a point in a list. */
  readonly isFirst: boolean;
}

function wordIn(text: string): (word: Word) => boolean {
  const lower = text.toLowerCase();
  const words = new Set(lower.match(/\p{L}+/gu));
  return ({ key, hasNoCase }) => (hasNoCase ? lower.includes(key) : words.has(key));
}

const segmenter = new Intl.Segmenter("zh", { granularity: "word" });
/** "And", "to" and "the", which Arabic writes together with the word. */
const PREFIX = /^(?:[وفبلك]?ال|لل|[وفبل])(?=\p{sc=Arabic}{3})/u;
/** A sign of a name that is in no dictionary, and so falls apart, but not "and" or "to". */
const LOOSE = /^(?![和与跟及给向对把已也都])\p{sc=Han}$/u;

function wordsIn(sentence: string): Word[] {
  const pieces = [...segmenter.segment(sentence)].reduce<{ text: string; start: number; isLoose: boolean }[]>(
    (found, { segment, index }) => {
      const isLoose = LOOSE.test(segment);
      const last = found.at(-1);
      if (isLoose && last?.isLoose) last.text += segment;
      else found.push({ text: segment, start: index, isLoose });
      return found;
    },
    [],
  );
  return pieces.flatMap(({ text, start }) => {
    const key = text.toLowerCase().replace(PREFIX, "");
    if (!/\p{L}{2}/u.test(key)) return [];
    return {
      key,
      isCapital: /^\p{Lu}\p{Ll}/u.test(text),
      hasNoCase: /^\p{Lo}/u.test(text),
      isFirst: !/[\p{L}\p{N}*•-]/u.test(sentence.slice(0, start)),
    };
  });
}
