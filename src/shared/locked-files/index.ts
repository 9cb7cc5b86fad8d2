/*
 * A password must stand in no command and no record of one, so the model never passes it on. A program that opens a locked
 * file gets the text in which it stands, such as the user's messages, and the file tells which of the words opens it.
 */

import { namesPassword } from "../secret-values/index.ts";

/** The environment variable in which the programs that open documents find that text. */
export const PASSWORD_TEXT_VARIABLE = "TOVIX_PASSWORD_TEXT";
/** A longer variable may keep a program from starting. */
const MAX_PASSWORD_TEXT = 20_000;

/** Of a PDF, each takes a few milliseconds. */
const MOST_TRIES = 1000;
const LONGEST_PASSWORD = 127;

const LOCKED = "The file is locked with a password";
const ASK = "tell them that the file is locked, and that they can write its password here.";
const NOT_OPENED =
  `${LOCKED}, and no password was found in what the user has written in this conversation that opens it. If they gave one in ` +
  "a message of its own, tell them that it is a wrong one. If it stood among other words, ask them to write it alone. " +
  `Otherwise ${ASK} Then run this again, without the password in the command: it is found in their words.`;

/** What a program gets of all these messages: the last ones and, where they are too long, the earlier lines around a password. */
export function passwordTextOf(messages: readonly string[]): string {
  // No program starts with this sign in a variable. Pasted text may hold it.
  const text = messages.join("\n").replaceAll("\0", "");
  if (text.length <= MAX_PASSWORD_TEXT) return text;
  const lines = text.split(/[\r\n]+/);
  // It may stand on the next line, or in the next message.
  const isNear = (at: number) => [at - 1, at, at + 1].some((near) => namesPassword(lines[near] ?? ""));
  const named = lines.filter((_, at) => isNear(at)).join("\n");
  const early = named.slice(-MAX_PASSWORD_TEXT / 2);
  return `${early}\n${text.slice(early.length + 1 - MAX_PASSWORD_TEXT)}`;
}

/** Where not the whole conversation was tried. */
export const LOCKED_FILE =
  `${LOCKED}. If the user has written it earlier in this conversation, open the file by a command that names the program ` +
  `itself, such as \`node "$TOVIX_EXTRACT_SCRIPT" --text FILE\`, and not the password: it is found in their words. ` +
  `Otherwise ${ASK}`;

/** By an old Word, Excel or PowerPoint. */
export const LOCKED_OFFICE_FILE = `${LOCKED} in a way that can't be opened here. Tell the user so, and ask for a copy that is saved without a password.`;

export const lockedMessage = (passwordText: string | undefined): string =>
  passwordText === undefined ? LOCKED_FILE : NOT_OPENED;

/** For the `onPassword` of a PDF's loading, which is called until one opens the file. */
export function triesOf(passwordText = ""): (tryNext: (password: string | Error) => void) => void {
  const passwords = passwordsIn(passwordText);
  return (tryNext) => tryNext(passwords.shift() ?? new Error(LOCKED));
}

const OPENING = /^["'`„“”‘’«»「『(（[*_]+/u;
const CLOSING_QUOTE = /["`“”»」』]/;
const PUNCTUATION_AT_END = /[\p{P}*_`]$/u;

/** Statements are often locked with a day of birth, in digits alone. */
function digitsOfDay(word: string): string[] {
  const [, day = "", month = "", year = ""] =
    /(?<!\d)(\d{1,2})[./-](\d{1,2})[./-](\d{4}|\d\d)(?!\d)/.exec(word) ?? [];
  if (!year) return [];
  const [first, second] = [day, month].map((one) => one.padStart(2, "0"));
  const short = year.slice(-2);
  return [`${first}${second}${year}`, `${first}${second}${short}`, `${year}${second}${first}`];
}

const SENTENCE_SIGNS = /(?:[\s,;:"]|(?![!-~])\p{P})+/u;
/** Chinese and Japanese have no blanks between words, so that each sign may begin the password. */
const STARTS = /(?=[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}])/gu;
/** What follows a number or a foreign word, as in "密码青石沟2027发给他", may be the sentence again. */
const ENDS = /(?<=[!-~])(?=[^!-~])|(?=[!-/:-@]*$)/gu;

function amongUnspacedWords(text: string): string[] {
  const parts = text
    .split(/[\r\n]+/)
    .reverse()
    .flatMap((line) => line.split(SENTENCE_SIGNS));
  return parts.flatMap((part) => {
    const starts = Array.from(part.matchAll(STARTS), ({ index }) => index);
    return Array.from(part.matchAll(ENDS)).flatMap(({ index: end }) =>
      starts
        .filter((start) => start < end && end - start <= LONGEST_PASSWORD)
        .map((start) => part.slice(start, end)),
    );
  });
}

const CLAUSE_ENDS = /(?:[\r\n,;]|(?![!-~])\p{P})+|(?<=[.!?])\s+/u;

/** The parts of sentences that speak of a password, last, behind those beside them, as in "Add a password. Take Sommer24." */
function aboutPasswords(text: string): string {
  const clauses = text.split(CLAUSE_ENDS);
  const isNamed = clauses.map((clause) => namesPassword(clause));
  const beside = clauses.filter((_, at) => !isNamed[at] && (isNamed[at - 1] || isNamed[at + 1]));
  return [...beside, ...clauses.filter((_, at) => isNamed[at])].join("\n");
}

const ROWS_OF_TABLES = /^.*[\t|].*$/gm;
/** Most passwords are one word with a digit. */
const LIKELY = /^\S*\p{N}\S*$/u;

/** What could be a password, the likeliest first, since not all of a long conversation can be tried. */
export function passwordsIn(conversation: string, most = MOST_TRIES): string[] {
  const text = conversation.trim();
  // It may answer a question for the password.
  const latest = wordsIn(text.slice(text.lastIndexOf("\n") + 1));
  const named = amongAllWords(aboutPasswords(text));
  const others = [text.replace(ROWS_OF_TABLES, ""), text].flatMap(amongAllWords);
  const likely = [...named, ...others.filter((one) => LIKELY.test(one))];
  return [...new Set([...inTurn(latest, likely), ...others])].slice(0, most);
}

const amongAllWords = (text: string) => inTurn(wordsIn(text), amongUnspacedWords(text));

/** So that many of one kind don't keep back the other. */
const inTurn = (some: readonly string[], others: readonly string[]): string[] =>
  Array.from({ length: Math.max(some.length, others.length) }, (_, at) => [some[at], others[at]])
    .flat()
    .filter((one) => one !== undefined);

/** Each word from the last line on, and what begins with it, since a password may have blanks. */
function wordsIn(text: string): string[] {
  const found = new Set<string>();
  const add = (words: string) => {
    if (words.length > LONGEST_PASSWORD) return;
    found.add(words);
    // "4711." may end a sentence, and "4711!" may end so itself.
    for (let rest = words; PUNCTUATION_AT_END.test(rest); found.add(rest)) rest = rest.slice(0, -1);
  };
  for (const line of text.split(/[\r\n]+/).reverse())
    for (const { 0: word, index } of line.matchAll(/\S+/g)) {
      const start = line.slice(index).trim().replace(OPENING, "");
      const named = word.slice(word.search(/[:=：]/) + 1);
      // Chinese has no blank before it.
      const ascii = word.match(/[!-~]+/g) ?? [];
      for (const words of [
        word,
        named,
        ...ascii,
        ...digitsOfDay(word),
        start,
        start.split(CLOSING_QUOTE)[0] ?? "",
      ])
        add(words);
      add(word.replace(OPENING, ""));
    }
  found.delete("");
  return [...found];
}
