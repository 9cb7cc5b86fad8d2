import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { MisplacedFile, ToldPrivate } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { realPathOf, WORK_FOLDER } from "../base/index.ts";
import { copiesMade, originalsOf } from "../config/index.ts";
import { findWorkOf, GIVEN_FOLDER, waiting } from "./conversations-work.ts";
import { type GivenWork, givenTo, judgeSaid, textOf } from "./given-work.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { findReadBefore, NOTHING_READ } from "./read-before.ts";

interface MailedFile {
  readonly path: string;
  /** Under which the recipient gets it, where that is another name. */
  readonly filename: string;
}

export interface Mailed extends Pick<GivenWork, "sessionId" | "request" | "describeCalls" | "judge"> {
  readonly files: readonly MailedFile[];
  readonly words: string;
}

/**
 * What a conversation's mail tells of the private files that it was given, or had read before they became private. What it has made of
 * them in an earlier turn is known; of all else its model says whether it tells of them. Null where it tells nothing.
 */
export async function findMailedPrivate(workspace: string, mailed: Mailed): Promise<ToldPrivate | null> {
  const { given, isClosed } = givenTo(workspace, mailed.sessionId);
  const work = findWorkOf(mailed.sessionId);
  const before = work ? await findReadBefore(workspace, work) : NOTHING_READ;
  const secret = [...given, ...before.files];
  if (secret.length === 0) return null;
  const files = mailed.files.map(placed);
  const known = files.filter(({ place }) => isClosed(place));
  const asked = files.filter((file) => !known.includes(file));
  const [inWords = null, ...verdicts] = await judgeSaid(
    workspace,
    { given, before },
    [
      { name: "the mail", read: async () => ({ text: mailed.words }) },
      ...asked.map(({ place }) => ({
        name: path.basename(place),
        read: async () => ({ text: await textOf(place) }),
      })),
    ],
    mailed,
  );
  const judged = asked.filter((_file, index) => verdicts[index]);
  const isKnownAlone = known.length > 0 && judged.length === 0 && !inWords;
  const found = files.filter((file) => known.includes(file) || judged.includes(file));
  if (found.length === 0 && !inWords && ![inWords, ...verdicts].includes(null)) return null;
  return {
    of: namesOfPrivate(workspace, isKnownAlone ? known.map(({ place }) => place) : secret),
    files: found.map(({ name }) => name),
    inWords: inWords === true,
  };
}

/** The same of files alone, for a mail of which nobody knows the conversation. */
export function findAttachedPrivate(files: readonly MailedFile[]): ToldPrivate | null {
  const everywhere = path.parse(process.cwd()).root;
  const { places } = findPrivatePlaces(everywhere);
  const found = files
    .map(placed)
    .filter((file) => !waiting.has(file.place) && places.some((place) => isPathIn(place, file.place)));
  if (found.length === 0) return null;
  const of = namesOfPrivate(
    everywhere,
    found.map(({ place }) => place),
  );
  return { of, files: found.map(({ name }) => name), inWords: false };
}

/** In bytes, of one file and of all together. */
const MOST_SHOWN = { ofEach: 4000, ofAll: 16_000 };
/** Of a file whose parts can't be told. */
const FIRST_CHARS = 1500;

interface Looked extends Omit<Mailed, "describeCalls"> {
  /** Something of each part of a file, with what is hidden there. Empty where that can't be told. */
  readonly readParts: (place: string, bytes: number) => Promise<string>;
}

/** The files that a mail seems to bring, or to lack, by mistake, as the conversation's model reads it. None where it says nothing clear. */
export async function findMisplaced(
  workspace: string,
  { sessionId, files, words, request, judge, readParts }: Looked,
): Promise<MisplacedFile[]> {
  if (files.length === 0 && !MAY_PROMISE_FILE.test(`${words}\n${request}`)) return [];
  const { places } = findPrivatePlaces(workspace, sessionId);
  const room = Math.min(MOST_SHOWN.ofEach, MOST_SHOWN.ofAll / files.length);
  const read = files.map(placed).map(async ({ place, name }) => {
    if (places.some((closed) => isPathIn(closed, place))) return { name, text: "" };
    return { name, text: (await readParts(place, room)) || (await textOf(place, FIRST_CHARS)) };
  });
  const found = await Promise.all(read);
  const texts = found.map(({ name, text }, index) => [`file_${index + 1}`, `${name}\n\n${text}`]);
  const faults: readonly (MisplacedFile & { readonly statement: string })[] = [
    ...found.flatMap(({ name }, index) => [
      { fault: "forOthers" as const, name, statement: `\`file_${index + 1}\` ${IS_FOR_OTHERS}` },
      { fault: "contradicts" as const, name, statement: `\`file_${index + 1}\` ${CONTRADICTS}` },
    ]),
    { fault: "missing", name: "", statement: LACKS_FILE },
  ];
  const verdicts = await judge({
    texts: { user_request: request, mail: words, ...Object.fromEntries(texts) },
    statements: faults.map(({ statement }) => statement),
  });
  return faults.filter((_fault, index) => verdicts?.[index]).map(({ fault, name }) => ({ fault, name }));
}

const IS_FOR_OTHERS =
  "was attached to `mail` by mistake and is meant for somebody else than its recipients, or shows them what the sender can hardly want them " +
  "to see: something hidden, notes of the sender's own, or a list with the pay, marks, health or debts of each of them. (False for what " +
  "tells of somebody else and is rightly sent to these, as a report or an application is, and for what `mail` or `user_request` names as " +
  "what they should see. Whoever wants a file to be sent may not have thought of all that stands in it.)";

const CONTRADICTS =
  "and the words of `mail` contradict each other: they give another sum, date, name or number for the same thing. (False for what only one " +
  "of them tells, for another way to write the same, and where `mail` itself speaks of the difference.)";

const LACKS_FILE =
  "`mail` lacks a file: its words say that one comes with it, or `user_request` wants one with it, but it is none of the files shown " +
  "here, if any. (False for what came with another mail, stands behind a link or is to follow later.)";

/** Without any of these a mail that brings no file is not worth a question to the model. */
const MAY_PROMISE_FILE = new RegExp(
  "attach|enclos|anhang|anhäng|anbei|anlage|beigefügt|joint|joins|adjunt|allegat|anex|bijlage|bijgevoegd|bifog|bilag|vedhæft|vedlegg|liittee|" +
    "załąc|přílo|csatol|ataș|ekteki|συνημμ|прилож|прикреп|вложен|додат|附|随信|隨信|添付|첨부|مرفق|أرفق|מצורפ|מצורף",
  "i",
);

const placed = ({ path: file, filename }: MailedFile) => ({
  place: realPathOf(file),
  name: filename || path.basename(file),
});

/**
 * The user's own name for a file that a conversation was given a copy of: nobody else can make anything of the copy's. Empty for any
 * other file.
 */
export function ownNameOf(file: string): string {
  const copy = realPathOf(file);
  const isCopy = (one: string) => path.dirname(one).endsWith(path.join(path.sep, WORK_FOLDER, GIVEN_FOLDER));
  const original = isCopy(copy) && originalsOf([copy]).find((one) => !isCopy(one));
  if (!original) return "";
  const name = path.basename(original);
  const ending = path.extname(copy);
  // The copy may be the text of a document.
  return path.extname(name) === ending ? name : name + ending;
}

/** What the user knows it by: not the copies that conversations have. */
function namesOfPrivate(workspace: string, files: readonly string[]): string[] {
  const copies = copiesMade();
  const { places } = findPrivatePlaces(workspace);
  const sources = [...files, ...originalsOf(files)].filter(
    (file) => !copies.has(file) && places.some((place) => isPathIn(place, file)),
  );
  return distinct(sources.map((file) => path.basename(file)));
}
