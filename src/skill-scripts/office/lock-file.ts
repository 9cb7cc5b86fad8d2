/*
 * Writes a copy of an Office document that opens only with a password or, in the shorter call, a
 * copy of a locked one that opens without. The password itself is no argument: the words around it
 * and its two outer signs are, and they are used to find it in text from the environment. What is
 * found locks the content, and the result is opened again in memory and compared with the content
 * before anything is written. Each refusal here is thrown ahead of the write.
 */
import { createDecipheriv, createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { PASSWORD_TEXT_VARIABLE } from "../../shared/locked-files/index.ts";
import { openedWith } from "../../shared/locked-office/index.ts";
import { escapeRegExp } from "../../shared/values/index.ts";
import { lockedPackage } from "./locked-package.ts";
import { isOthersWork, noteSources } from "./made-files.ts";
import { extensionOf, officeCommand, refusal, writeOutput } from "./office-call.ts";
import { PACKAGE_EXTENSIONS } from "./office-package.ts";
import { readDocument } from "./read-document.ts";

/** Excel takes no longer one. */
const LONGEST_PASSWORD = 255;
/**
 * The pattern that reads the signs spells these three asterisks out again, so both have to change
 * together.
 */
const MARK = "***";
/** Between them a sentence may go on behind a password, or come to it. */
const BREAKS = "\\s|[,;:]|(?![!-~])\\p{P}";

const NOT_FOUND =
  "No password that begins and ends with these signs stands right between these words in what the user has written in this " +
  `conversation, so nothing was written. Copy the words as they are, up to the password on both sides, with ${MARK} in its place ` +
  "alone. If the user has named none, ask for one: never make one up.";

/** As where a script of the agent's runs it. */
const NOT_NAMED =
  "The command that runs this does not name it, so it gets nothing of what the user has written, and nothing was written. Run it by a " +
  "command of its own that names lock_file.cjs. The user need not give the password again.";

const UNCLEAR =
  "More than one part of what the user has written may be meant, so nothing was written. Copy more of the words before and behind " +
  "the password. If that is not enough, ask the user for a password without blanks, in a message of its own, and give " +
  `"${MARK}" without words.`;

const DAMAGED =
  "The locked file did not open again with its password, so nothing was written. Tell the user so.";

const STILL_OPENS = (file: string, how: string) =>
  `${file} itself still opens ${how}. If it is a draft of yours, delete it. If it is the user's, tell them so and ask whether it is ` +
  "to be deleted, unless the locked one takes its place. When the locked one takes the place of any file of theirs, or that is " +
  "deleted, tell them that its saved versions, in the folder `.tovix-work` of the workspace, still open without the new " +
  "password, so that folder must not go to anyone else. Nobody can open the locked file without its password, and here it " +
  "opens only in a conversation in which they have written it. This conversation shows it to whoever sits at this computer, also by " +
  "the search. If others use that too, tell the user that they can delete this conversation once they have noted the password.";

const OPENED = "This copy opens without a password: tell the user so.";

/** The whole of it stands in no command, and so in no record of one: the words around it and its ends tell which it is. */
export const lockFile = officeCommand(
  [`FILE OUTPUT "WORDS ${MARK} WORDS" "FIRST_SIGN${MARK}LAST_SIGN"`, "LOCKED_FILE OUTPUT"],
  async (call) => {
    const source = call.input(...PACKAGE_EXTENSIONS);
    const output = call.output(extensionOf(source));
    const content = await readDocument(source);
    // What readDocument returns differs from the bytes on disk only if it had to open them. The
    // answer allows the call without words and picks the closing note.
    const wasLocked = !content.equals(await readFile(source));
    const write = async (whole: Uint8Array) => {
      const isOthers = isOthersWork(source);
      const written = await writeOutput(output, whole);
      // A file that is written over itself gets no entry, as it would be its own source.
      if (output !== source) noteSources(output, [source], { isOthers });
      return written;
    };
    if (!call.wordsLeft && wasLocked) return { ...(await write(content)), note: OPENED };
    const [words, signs] = [call.word(), call.word()];
    // With the flag u, a sign outside the basic plane counts as one. "T***9" gives T and 9, while
    // "Tr***9" matches nothing and is a misuse.
    const [, first, last] = /^(\S)\*{3}(\S)$/u.exec(signs) ?? [];
    if (!first || !last) throw call.misuse();
    const text = call.env[PASSWORD_TEXT_VARIABLE];
    if (text === undefined) throw refusal("NOT_NAMED", NOT_NAMED);
    const password = passwordBetween(words, { first, last }, text);
    const locked = lockedPackage(content, password);
    // A trial in memory: the locked bytes must give back exactly the content, or nobody could rely
    // on the password.
    const opened = openedWith(locked, password, { createDecipheriv, createHash });
    if (!opened || !content.equals(opened)) throw refusal("DAMAGED", DAMAGED);
    return {
      ...(await write(locked)),
      note: STILL_OPENS(source, wasLocked ? "with its old password" : "without a password"),
    };
  },
);

/** Nobody can open a file whose password has a word too many, so all that could be meant must be the same. */
function passwordBetween(words: string, signs: { first: string; last: string }, text: string): string {
  // Exactly one mark gives two parts, each of which may be empty. Without a mark, after is
  // undefined, and a second mark gives a third part. Both are refused.
  const [before, after, ...others] = words.split(MARK).map((part) => part.trim());
  if (before === undefined || after === undefined || others.length > 0)
    throw refusal("PASSWORD_NOT_FOUND", NOT_FOUND);
  // Blanks between the words match any run of blanks, also a line break. An empty part stays
  // empty, so that the border of a line takes its place below.
  const asWritten = (part: string) => part.split(/\s+/).map(escapeRegExp).join("\\s+");
  const [first, last] = [escapeRegExp(signs.first), escapeRegExp(signs.last)];
  // The patterns consist of lookarounds alone, so each match is empty and its index is a position
  // between two signs.
  const placesOf = (place: string) =>
    Array.from(text.matchAll(new RegExp(place, "gmu")), ({ index }) => index);
  const starts = placesOf(`(?<=${asWritten(before) || "^"}[^\\S\\n]*)(?=${first})`);
  const ends = placesOf(`(?<=${last})(?=[^\\S\\n]*${asWritten(after) || "$"})`);
  // Pairs each start with each later end on the same line. In "The password is Tr4il9 thanks",
  // with "password is *** thanks" and "T***9", the start is 16 and the end 22.
  const found = starts.flatMap((start) =>
    ends.flatMap((end) =>
      end > start && !text.slice(start, end).includes("\n") ? text.slice(start, end) : [],
    ),
  );
  // The set makes one of a password that is written several times, so only different ones count as
  // more.
  const [password, ...more] = new Set(found);
  if (!password || password.length > LONGEST_PASSWORD) throw refusal("PASSWORD_NOT_FOUND", NOT_FOUND);
  // Chinese has no blanks. Without words around it, one word may have the same sign twice.
  const around = `(?:${BREAKS}|\\p{sc=Han})`;
  // Looks within the password for another place where it could begin or end. "Ab1z and Ab2z" has a
  // second A behind a blank, so perhaps only one of the two words is meant.
  const hasOthers = new RegExp(`(?<=${around}[!-/]*)${first}|${last}(?=[!-/]*${around})`, "u").test(password);
  // Without words, the password fills a line. If it has no break either, the same sign within it,
  // such as beside a Chinese character, leaves no doubt.
  const isWordAlone = !before && !after && !new RegExp(BREAKS, "u").test(password);
  if (more.length > 0 || (hasOthers && !isWordAlone)) throw refusal("PASSWORD_UNCLEAR", UNCLEAR);
  return password;
}
