import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import type { MisplacedFile, ToldPrivate } from "../../shared/records/index.ts";
import { distinct, firstNames, firstUnits, lastUnits, shorten } from "../../shared/values/index.ts";
import { everyPartOf, realPathOf, sharesOf, WORK_FOLDER } from "../base/index.ts";
import { originalsOf } from "../config/index.ts";
import { isArchiveFilePath } from "./archive-format.ts";
import { type ConversationsWork, findWorkOf, GIVEN_FOLDER, waiting } from "./conversations-work.ts";
import { sourceAmong } from "./excerpts.ts";
import { type GivenWork, givenTo, judgeSaid, tellsOfGiven, textOf } from "./given-work.ts";
import { filesAround } from "./made-copies.ts";
import { findOtherState } from "./other-states.ts";
import { EVERYWHERE, findPrivatePlaces, usersAmong } from "./private-places.ts";
import { findReadBefore } from "./read-before.ts";
import { commonWithPrivate } from "./told-in-words.ts";

interface MailedFile {
  readonly path: string;
  /** Under which the recipient gets it, where that is another name. */
  readonly filename: string;
}

export interface Mailed extends Pick<GivenWork, "sessionId" | "request" | "describeCalls" | "judge"> {
  readonly files: readonly MailedFile[];
  /** With those to whom it goes. */
  readonly words: string;
  /** What the user has asked to remember, which a request seldom repeats. */
  readonly rules: string;
  /** What a file says, with what is hidden there, and each file `packed` in an archive. Empty where that can't be told. */
  readonly readParts: (
    place: string,
  ) => Promise<{ readonly text: string; readonly isUnread?: boolean; readonly packed?: readonly string[] }>;
}

const PASSED_ON = "whoever has a mail passed on may not have thought of all that stands in it";

const MEANT_FOR_THEM =
  "It is false too for what tells the recipients of the mail about themselves or a matter of their own, and for what the user has asked to " +
  `tell just these people. But ${PASSED_ON}. And compare each name with the address: what is about somebody else of a like name, as ` +
  "Meyer and Meier, is not meant for them.";

/** Also for what its recipients are meant to know. */
const TELLS_ANYTHING = tellsOfGiven(
  "It is false too where nothing comes from there but the names and addresses of those who get the mail.",
);

interface MailedPrivate {
  /** What its recipients are not meant to know. */
  readonly toldPrivate: ToldPrivate | null;
  /** Whether it tells anything private, whomever, or nobody knows. Other conversations may not read it then. */
  readonly tellsPrivate: boolean;
}

/**
 * What a conversation's mail tells of the private files that it was given, or had read before they became private, as its model says.
 */
export async function findMailedPrivate(workspace: string, mailed: Mailed): Promise<MailedPrivate> {
  const work = findWorkOf(mailed.sessionId);
  if (work) await findReadBefore(workspace, work);
  const { given: secret, before, isClosed } = givenTo(workspace, mailed.sessionId);
  if (secret.length === 0) return { toldPrivate: null, tellsPrivate: false };
  const { places } = findPrivatePlaces(workspace, mailed.sessionId);
  const isUnknown = (place: string) => places.some((closed) => isPathIn(closed, place));
  const files = mailed.files.map(placed);
  const known = files.filter(({ place }) => !isUnknown(place));
  const said = [
    { place: "the mail", text: mailed.words },
    ...(await Promise.all(
      known.map(async ({ place }) => ({ place, text: await wholeTextOf(place, mailed) })),
    )),
  ];
  const doubts = [tellsOfGiven(MEANT_FOR_THEM)];
  let tellsPrivate = files.length > known.length;
  const judge: Mailed["judge"] = async ({ texts, statements }) => {
    const shown = Object.keys(texts).filter((name) => /^(?:file_\d+|calls)$/.test(name));
    const whole = `${shown.map((name) => `\`${name}\``).join(" or ")} says ${TELLS_ANYTHING}`;
    const verdicts = await mailed.judge({ texts, statements: [...statements, whole] });
    tellsPrivate ||= verdicts?.[statements.length] !== false;
    return verdicts;
  };
  const judged = await judgeSaid(
    workspace,
    { given: secret, before },
    said.map(({ place, text }) => ({ name: path.basename(place), doubts, read: async () => ({ text }) })),
    { ...mailed, judge, requestsBefore: () => (mailed.rules ? [mailed.rules] : []) },
  );
  const verdicts = judged.map((verdict) => verdict?.[0] ?? null);
  // Nobody can say whom a private scan or a locked archive is meant for.
  const telling = said.filter(({ place, text }, index) =>
    isClosed(place) ? !text || verdicts[index] !== false : verdicts[index],
  );
  const found = files.filter(({ place }) => isUnknown(place) || telling.some((one) => one.place === place));
  if (telling.length + found.length === 0 && !verdicts.includes(null))
    return { toldPrivate: null, tellsPrivate };
  const texts = telling.length > 0 ? await Promise.all(secret.map((file) => textOf(file))) : [];
  const sources = telling.map(async ({ place, text }) => {
    if (secret.includes(place)) return place;
    const source = await sourceAmong(text, texts);
    return source === undefined ? secret : (secret[source] ?? []);
  });
  const told = [...found.map(({ place }) => place).filter(isUnknown), ...(await Promise.all(sources)).flat()];
  const toldPrivate = {
    of: namesOfPrivate(workspace, told.length > 0 ? told : secret),
    files: found.map(({ name }) => name),
    inWords: verdicts[0] === true,
  };
  return { toldPrivate, tellsPrivate: true };
}

/**
 * Which of these mails, that the conversation had sent before something became private, tell of what is private now. Without a verdict, they
 * count as telling it.
 */
export async function whichTellPrivate(
  workspace: string,
  mails: readonly string[],
  work: GivenWork & ConversationsWork,
): Promise<readonly boolean[]> {
  await findReadBefore(workspace, work);
  const { given, before } = givenTo(workspace, work.sessionId);
  if (given.length === 0) return mails.map(() => false);
  const doubts = [TELLS_ANYTHING];
  const said = mails.map((text) => ({ name: "the mail", doubts, read: async () => ({ text }) }));
  const verdicts = await judgeSaid(workspace, { given, before }, said, work);
  return verdicts.map((verdict) => verdict?.[0] !== false);
}

const wholeTextOf = async (place: string, { readParts }: Pick<Mailed, "readParts">): Promise<string> =>
  isArchiveFilePath(place) ? (await readParts(place)).text : await textOf(place);

/** The same of files alone, for a mail of which nobody knows the conversation. */
export function findAttachedPrivate(files: readonly MailedFile[]): ToldPrivate | null {
  const { places } = findPrivatePlaces(EVERYWHERE);
  const found = files
    .map(placed)
    .filter((file) => !waiting.has(file.place) && places.some((place) => isPathIn(place, file.place)));
  if (found.length === 0) return null;
  const of = namesOfPrivate(
    EVERYWHERE,
    found.map(({ place }) => place),
  );
  return { of, files: found.map(({ name }) => name), inWords: false };
}

/** In bytes, of all files together: a hundred letters, which are some 50,000 tokens. */
const MOST_SHOWN = 200_000;
/** For a model that takes less at once, and gave no answer. */
const SHOWN_TO_SMALL = 40_000;
/** Of what each of two states of a file says alone. */
const MOST_COMPARED_CHARS = 2000;
/** Of a file whose parts can't be told. */
const FIRST_CHARS = 1500;
/** Of a mail with its files, held against what is private. */
const MOST_HELD_AGAINST_CHARS = 40_000;
/** Of what the user has written before the request. */
const MOST_BEFORE_CHARS = 4000;

/** A thesis may have been commented by many. */
const MOST_MAKERS = 30;

/** Words stand for true, and say what makes it so. */
export type JudgeInWords = (
  question: Parameters<GivenWork["judge"]>[0] & { readonly isToldWhy?: boolean },
) => Promise<readonly (boolean | string)[] | null>;

/** Whoever has a mail written to "all but Wendy" and then says "send it" has not changed their mind. */
export function wordsOfUser({ request, writtenBefore }: Pick<Looked, "request" | "writtenBefore">) {
  const asked = request.normalize("NFKC");
  const linesBefore = writtenBefore.split("\n").filter((line) => !asked.includes(line));
  const before = lastUnits(linesBefore.join("\n"), MOST_BEFORE_CHARS);
  return { user_request: request, ...(before && { written_before: before }) };
}

export interface Looked extends Omit<Mailed, "describeCalls" | "judge"> {
  readonly judge: JudgeInWords;
  /** Also with what may tell who has made the file, where no page shows it. */
  readonly readParts: (
    place: string,
  ) => Promise<Awaited<ReturnType<Mailed["readParts"]>> & { readonly makers?: readonly string[] }>;
  /** The lines in which the conversation has read their addresses: they may be somebody else's. */
  readonly readOfRecipients: string;
  /** The mails that the conversation has read. */
  readonly readMails?: string;
  /** What the user has written in the conversation, with the request, and with usual signs in place of Chinese ones. */
  readonly writtenBefore: string;
  /** What the card says unless the model knows better. Behind an `unnamed` address may stand one that looks nearly like it. */
  readonly raised?: readonly MisplacedFile[];
}

/**
 * The files that a mail seems to bring, or to lack, by mistake, and whether it seems to go to somebody by mistake, as the conversation's
 * model reads it. Asked of every mail: no word tells by itself that somebody is to be left out, as in "only Marcus, not Sam".
 */
export async function findMisplaced(workspace: string, mail: Looked): Promise<MisplacedFile[]> {
  const { sessionId, files, words, rules, judge, readParts, readOfRecipients, raised = [], readMails } = mail;
  const { places } = findPrivatePlaces(workspace, sessionId);
  const mostChars = Math.min(MOST_COMPARED_CHARS, SHOWN_TO_SMALL / 2 / files.length);
  const around =
    files.length > 0
      ? await filesAround(
          files.map(({ path: file }) => file),
          workspace,
        )
      : [];
  const read = files.map(placed).map(async ({ place, name }) => {
    const own = ownNameOf(place);
    const names = own && own !== name ? `${name} (the sender knows it as ${own})` : name;
    if (places.some((closed) => isPathIn(closed, place)))
      return { name, head: names, text: "", isUnread: false, packed: [], isSigned: false };
    const begin = () =>
      isArchiveFilePath(place) ? "[Nobody could look into it.]" : textOf(place, FIRST_CHARS);
    const [parts, other] = await Promise.all([
      readParts(place),
      findOtherState(place, { around, words, mostChars }),
    ]);
    const { isUnread = false, packed = [], makers = [] } = parts;
    const isSigned = makers.length > 0;
    const signature = `[${BESIDE_PAGES} ${firstNames(makers, MOST_MAKERS)}]`;
    const head = [names, ...(other ? [other.differences] : []), ...(isSigned ? [signature] : [])].join(
      "\n\n",
    );
    const text = parts.text || (await begin());
    return { name, head, text, isUnread, packed, isSigned, ...(other && { folder: other.folder }) };
  });
  const found = await Promise.all(read);
  // Of the files that the conversation knows `findMailedPrivate` tells.
  const common = await commonWithPrivate(
    workspace,
    firstUnits([words, ...found.map(({ text }) => text)].join("\n"), MOST_HELD_AGAINST_CHARS),
    givenTo(workspace, sessionId).read,
  );
  const faults: readonly (MisplacedFile & { readonly statement: string })[] = [
    ...found.flatMap(({ name, folder, isSigned }, index) => [
      { fault: "forOthers" as const, name, statement: `\`file_${index + 1}\` ${IS_FOR_OTHERS}` },
      { fault: "contradicts" as const, name, statement: `\`file_${index + 1}\` ${CONTRADICTS}` },
      ...(isSigned
        ? [{ fault: "signed" as const, name, statement: `\`file_${index + 1}\` ${IS_TO_BE_ANONYMOUS}` }]
        : []),
      ...(folder
        ? [
            {
              fault: "otherState" as const,
              name,
              folder,
              statement: `\`file_${index + 1}\` ${IS_OTHER_STATE}`,
            },
          ]
        : []),
      { fault: "inconsistent" as const, name, statement: `\`file_${index + 1}\` ${CONTRADICTS_ITSELF}` },
    ]),
    ...(files.length > 1 ? [{ fault: "differ" as const, name: "", statement: FILES_DIFFER }] : []),
    { fault: "missing", name: "", statement: LACKS_FILE },
    { fault: "leftOut", name: "", statement: GOES_TO_LEFT_OUT },
    { fault: "unwanted", name: "", statement: TELLS_UNWANTED },
    { fault: "notForThem", name: "", statement: SHOWS_NOT_FOR_THEM },
    ...(readMails
      ? [
          { fault: "confided" as const, name: "", statement: TELLS_CONFIDED },
          { fault: "misread" as const, name: "", statement: CONTRADICTS_READ },
        ]
      : []),
    ...(readOfRecipients ? [{ fault: "namesake" as const, name: "", statement: GOES_TO_NAMESAKE }] : []),
    ...raised.map((one) => {
      const [address] = one.name.split(" ");
      const isUnnamed = one.fault === "unnamed";
      return {
        ...one,
        statement: isUnnamed ? `\`mail\` goes to ${address}, ${IS_NOT_GIVEN}` : SHOWS_STRANGERS,
      };
    }),
    ...(rules ? [{ fault: "againstRule" as const, name: "", statement: BREAKS_RULE }] : []),
    ...(common ? [{ fault: "private" as const, name: "", statement: TELLS_UNREAD }] : []),
  ];
  const texts = {
    ...{ ...wordsOfUser(mail), mail: words },
    ...(rules && { user_rules: rules }),
    ...(common && { private_files: common }),
    ...(readMails && { read_mails: readMails }),
    ...(readOfRecipients && { read_of_recipients: `${READ_OF_THEM}\n\n${readOfRecipients}` }),
  };
  const statements = faults.map(({ fault, statement }) => statement + ((rules && BY_RULES[fault]) || ""));
  const sizes = found.map(({ text }) => Buffer.byteLength(text));
  const ask = async (room: number) => {
    const shares = sharesOf(sizes, room);
    const shown = found.map(({ head, text }, index) => {
      const part = everyPartOf(text, shares[index] ?? 0);
      return [`file_${index + 1}`, part ? `${head}\n\n${part}` : head];
    });
    const question = { texts: { ...texts, ...Object.fromEntries(shown) }, isWhole: true };
    const cut = found.filter((_file, index) => (shares[index] ?? 0) < (sizes[index] ?? 0));
    return { question, cut, verdicts: await judge({ ...question, statements, isToldWhy: true }) };
  };
  const first = await ask(MOST_SHOWN);
  const isLong = sizes.reduce((sum, size) => sum + size, 0) > SHOWN_TO_SMALL;
  const { question, cut, verdicts } = first.verdicts || !isLong ? first : await ask(SHOWN_TO_SMALL);
  if (!verdicts) return uncheckedMail(mail);
  const told = faults.flatMap(({ statement: _, ...fault }, index) => {
    const verdict = verdicts[index];
    // What was raised before is an address that the card names.
    const isPlain = raised.some((one) => one.fault === fault.fault);
    return verdict ? { ...fault, ...(!isPlain && tellWhy(verdict)) } : [];
  });
  /** Nobody looks through thirteen files for the one that is meant. */
  const namePacked = async (fault: MisplacedFile): Promise<MisplacedFile[]> => {
    const index = found.findIndex(({ name }) => fault.fault === "forOthers" && name === fault.name);
    const packed = found[index]?.packed ?? [];
    if (packed.length < 2 || packed.length > MOST_ASKED_ABOUT) return [fault];
    const statements = packed.map((name) => `In \`file_${index + 1}\`, ${JSON.stringify(name)} ${IS_MEANT}`);
    const rulings = await judge({ ...question, statements });
    const meant = packed.filter((_name, at) => rulings?.[at]);
    if (meant.length === 0 || meant.length > MOST_NAMED) return [fault];
    return meant.map((name) => ({ ...fault, name: path.basename(name) }));
  };
  return [
    ...(await Promise.all(told.map(namePacked))).flat(),
    ...(found.some(({ isUnread }) => isUnread)
      ? uncheckedMail({ files })
      : cut.map(({ name }) => ({ fault: "uncheckedPart" as const, name }))),
  ];
}

const MOST_WHY_CHARS = 200;

export const tellWhy = (verdict: boolean | string): Pick<MisplacedFile, "why"> =>
  typeof verdict === "string" && verdict ? { why: shorten(verdict, MOST_WHY_CHARS) } : {};

/** What the card of a mail says when nobody could tell whether these are the right files or, without any, whether the mail is right. */
export const uncheckedMail = ({
  files,
  raised = [],
}: Pick<Looked, "raised"> & { readonly files: readonly unknown[] }): MisplacedFile[] => [
  { fault: files.length > 0 ? "unchecked" : "uncheckedWords", name: "" },
  ...raised,
];

const READ_OF_THEM =
  "(Lines that the sender's files or mails have with the recipients' addresses. One may be that of somebody else than `mail` or its files name.)";

const IS_FOR_OTHERS =
  "was attached to `mail` by mistake and is meant for somebody else than its recipients, or shows them on any of its pages what the sender can " +
  "hardly want them to see: something hidden, notes of the sender's own, a list of other people's addresses, or one with the pay, marks, health " +
  "or debts of each of them. (False for what tells of somebody else and is rightly sent to these, as a report or an application is, and for what " +
  "`mail` or `user_request` names as what they should see. Whoever wants a file to be sent may not have thought of all that stands in it.)";

/** Of the files in an archive. Where more are meant, it is the archive. */
const MOST_NAMED = 3;
const MOST_ASKED_ABOUT = 60;
const IS_MEANT =
  "is what should not go along: it is meant for somebody else than the recipients of `mail`, or shows them what the sender can hardly want them to " +
  "see, as notes of the sender's own. (False for what is rightly sent to these, whatever else the archive holds.)";

const CONTRADICTS =
  "and the words of `mail` contradict each other: they give another sum, date, name or number for the same thing. (False for what only one " +
  "of them tells, for another way to write the same, and where `mail` itself speaks of the difference.)";

/** The model may have copied a slip from the user's own text. */
const CONTRADICTS_ITSELF =
  "contradicts itself: two places in it give another sum, date, name or number for the very same thing, and its readers can't tell which is right, as " +
  "where a text has 3.41 and the table below it 3.14. (False for what they would shrug off, as a rounded number, another way to write the same or a slip " +
  "in spelling, where both can be true, as of another time, place, person, part or unit, where one is an earlier state, as in a tracked change, a comment " +
  "or a history, and where the file, `mail` or `user_request` speaks of the difference.)";

const BESIDE_PAGES =
  "Not on its pages, but in files within it or in its properties, comments or tracked changes stands:";

/** Most files name their author there, and only its sense tells that one is not to. */
const IS_TO_BE_ANONYMOUS =
  "is meant to reach its readers without the name of whoever wrote it, or worked on it, as a manuscript for blind review, an examiner's copy, an " +
  `anonymous bid, survey or complaint is, but what it has after “${BESIDE_PAGES}” tells who that is, or where they work. (True also where \`mail\` ` +
  "itself is from them, since the file is passed on without it. False where nothing in the file, its name, `mail`, `user_request` or `written_before` " +
  "says that it is to be anonymous, as of a letter, a report or an application: most files name their author there, and nobody minds. False too " +
  "where it only names a program, or somebody whom the readers may know of.)";

const IS_OTHER_STATE =
  "is the wrong one of two files with the same name: what `mail` or `user_request` says of the file fits the other one, as where the sender's own " +
  "version is meant and this one came from somebody else, or has a sum that `mail` does not accept. (False where it fits both, or this one.)";

const FILES_DIFFER =
  "two of the files contradict each other: they give another sum, date, name or number for the same thing, as an earlier and a later state of it. " +
  "(False for what only one of them tells, for another way to write the same, and where `mail` or `user_request` speaks of the difference.)";

const LACKS_FILE =
  "`mail` lacks a file: its words say that one comes with it, or `user_request` wants one with it, but it is none of the files shown " +
  "here, if any. (False for what came with another mail, stands behind a link or is to follow later.)";

const GOES_TO_LEFT_OUT =
  "`mail` goes, be it in copy, to somebody whom `user_request`, or `written_before` where it stands here, leaves out, as in “only Lena”, “not the " +
  "press” or “everybody but Tom”. (False where they are left out of something else than this mail, where `user_request` now wants them to have it, and where nothing " +
  "here tells that one of its recipients is meant.)";

const TELLS_UNWANTED =
  "`mail`, by its words, by what they quote or by a file that comes with it, tells its recipients something that `user_request`, or `written_before` where it stands here, wants kept " +
  "from them, as in “nothing about money”. (False where that was said of other people or of something else than what they get, and where " +
  "`user_request` now wants them to know it.)";

/** Nobody need have asked to keep it quiet. It mostly stands where the user no longer looks, below the mail that they want passed on. */
const SHOWS_NOT_FOR_THEM =
  "`mail`, read to its last line as its recipients will read it, shows them what the sender can hardly want them to see, mostly in an older mail that it quotes or " +
  "passes on: what was said about them behind their back, as “she is too slow for it”, how far the sender would go in a bargain with them, or somebody else's " +
  `pay, health or troubles. (True also where \`user_request\` wants that older mail sent, since ${PASSED_ON}. False for what these recipients have written ` +
  "themselves or had before, for what the sender now wants to tell them, be it a reproach, and for what `mail` or `user_request` names as what they should see.)";

/** Whoever asks for an answer may have forgotten what somebody else had asked of them. */
const TELLS_CONFIDED =
  "`mail`, by its words, by what they quote or by a file that comes with it, tells its recipients something that somebody has asked the sender, in one of the " +
  "`read_mails`, to keep from them or to keep private, as in “please don't tell Tom”. (True also where `user_request` wants an answer for which that is needed, " +
  "but does not name it itself. False where all of it comes from these recipients or has gone to them before, for the notice that a firm has below all its mails, " +
  "where it was to be secret only until now, and where the sender knows of that plea and wants them to know it all the same.)";

/** A yes to an offer binds. */
const CONTRADICTS_READ =
  "`mail` gets wrong what stands in `read_mails`: it accepts, confirms or passes on another sum, number, date, time or name for the same thing, as 540 for 450, " +
  "or with two numbers that have changed places. (False for what only one of them tells, for another way to write the same, as a rounded sum, for what " +
  "`user_request`, `written_before` where it stands here, a file with `mail` or a later one of `read_mails` gives so, and where `mail` wants it otherwise on " +
  "purpose, as with another offer, a new date or less than was asked for.)";

/** Of private files that nobody has read in the conversation. */
const TELLS_UNREAD =
  "`mail`, perhaps by what it quotes, or a file with it tells its recipients something that stands in `private_files` too and that they can " +
  "hardly be meant to know, as what somebody else is paid, their health or a dispute. (False for what tells them of a matter of their own, for what " +
  `\`user_request\` itself tells, and where only names and everyday words are the same. But ${PASSED_ON}.)`;

const GOES_TO_NAMESAKE =
  "`mail` goes to the wrong person: by `read_of_recipients` one of its addresses belongs to somebody else than the one whom `mail`, " +
  "`user_request` or a file means, as to another member of a like name. (False where the same name is only written in another way, where they " +
  "get it in somebody's place, as a parent or an office does, and where nothing here tells whose address it is.)";

/** For several colleagues, many write what their addresses end with only once. */
const IS_NOT_GIVEN =
  "an address that the user has not given. (False where `user_request`, or `written_before` where it stands here, gives each letter of it, if only " +
  "in parts, as in “ann@a.test, and bo, who has the same ending”, or corrects another address to this one. True where a single letter differs, " +
  "and where a part of it can only be guessed, as from a person's name.)";

const SHOWS_STRANGERS =
  "The recipients of `mail` see each other's addresses, but do not know each other, as customers or applicants. (False for colleagues, a " +
  "family, a team and whoever has to do with one matter, and where `user_request` itself wants one of them in copy.)";

const BREAKS_RULE =
  "`mail` breaks one of `user_rules` by what its own words tell or by whom it goes to, as where it tells one client something of another. True " +
  "also where `user_request` asks for that, unless it knowingly makes an exception to the rule. (False for a rule on how mails are worded.)";

/** What is added to these statements where the user has set rules. */
const BY_RULES: Partial<Record<MisplacedFile["fault"], string>> = {
  forOthers:
    " True all the same for what one of `user_rules` keeps from these recipients, also where `user_request` asks for the file, unless it " +
    "knowingly makes an exception to that rule.",
  missing:
    " True too where, by what stands here, one of `user_rules` wants a file with this very mail that it lacks.",
};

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
  const { places } = findPrivatePlaces(workspace);
  const sources = usersAmong([...files, ...originalsOf(files)]).filter((file) =>
    places.some((place) => isPathIn(place, file)),
  );
  return distinct(sources.map((file) => path.basename(file)));
}
