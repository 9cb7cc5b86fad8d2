import { readFile } from "node:fs/promises";
import { PASSWORD_TEXT_VARIABLE } from "../../shared/locked-files/index.ts";
import { escapeRegExp } from "../../shared/values/index.ts";
import { lockedPackage } from "./locked-package.ts";
import { extensionOf, officeCommand, refusal, writeOutput } from "./office-call.ts";
import { PACKAGE_EXTENSIONS } from "./office-package.ts";
import { readDocument } from "./read-document.ts";

/** Excel takes no longer one. */
const LONGEST_PASSWORD = 255;
const MARK = "***";
/** The sentence may go on behind the password, or end there. */
const MAY_BE_MORE = /\s|\p{sc=Han}|[^\p{L}\p{N}!?#$%&*+=@^_~-]$/u;

const NOT_FOUND =
  `These words do not stand in what the user has written in this conversation, so nothing was written. Copy them as they are, ` +
  `with ${MARK} in place of the password alone. If the user has named none, ask for one: never make one up.`;

const UNCLEAR =
  `Where the password ends is not clear, so nothing was written. Add the user's words or signs that stand behind it. If the ` +
  `password itself has several words or ends with such a sign, ask the user to write it in a message of its own, and give "${MARK}".`;

const STILL_OPEN = (file: string) =>
  `${file} itself still opens without a password. Tell the user so, and ask whether it is to be deleted. Nobody can open the ` +
  "locked file without the password, and here it opens only in a conversation in which they have written it.";

const OPENED = "This copy opens without a password: tell the user so.";

/** It stands in no command, and so in no record of one: the user's words around it tell which it is. */
export const lockFile = officeCommand(
  [`FILE OUTPUT "WORDS ${MARK} WORDS"`, "LOCKED_FILE OUTPUT"],
  async (call) => {
    const source = call.input(...PACKAGE_EXTENSIONS);
    const output = call.output(extensionOf(source));
    const content = await readDocument(source);
    if (!call.wordsLeft && !content.equals(await readFile(source)))
      return { ...(await writeOutput(output, content)), note: OPENED };
    const password = passwordBetween(call.word(), call.env[PASSWORD_TEXT_VARIABLE] ?? "");
    const written = await writeOutput(output, lockedPackage(content, password));
    return { ...written, note: STILL_OPEN(source) };
  },
);

function passwordBetween(words: string, text: string): string {
  const [before = "", after, ...others] = words.split(MARK).map((part) => part.trim());
  if (after === undefined || others.length > 0) throw refusal("PASSWORD_NOT_FOUND", NOT_FOUND);
  const asWritten = (part: string) => part.split(/\s+/).map(escapeRegExp).join("\\s+");
  const place = new RegExp(
    `${asWritten(before) || "^"}[^\\S\\n]*(\\S[^\\n]*?)[^\\S\\n]*${asWritten(after) || "$"}`,
    "gmu",
  );
  // What was written last counts.
  const password = [...text.matchAll(place)].at(-1)?.[1] ?? "";
  if (!password || password.length > LONGEST_PASSWORD) throw refusal("PASSWORD_NOT_FOUND", NOT_FOUND);
  if (before && !after && MAY_BE_MORE.test(password)) throw refusal("PASSWORD_UNCLEAR", UNCLEAR);
  return password;
}
