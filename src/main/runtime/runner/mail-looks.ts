/* What the user has to hear of a mail before they allow it, as far as somebody has to look for that. */

import path from "node:path";
import { spellCorrespondents } from "../../../shared/addresses/index.ts";
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import type { KnownMarks, MisplacedFile } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { UNSEEN_KINDS, wordsOfMail } from "../../../shared/turn/index.ts";
import { distinct, fieldsOf, firstNames, recordsOf, textOf } from "../../../shared/values/index.ts";
import { realPathOf } from "../../base/index.ts";
import { findMakers, readEveryPart } from "../../documents/index.ts";
import type { YesOrNoQuestion } from "../../evidence/index.ts";
import {
  findBlackened,
  findMailedPrivate,
  findMisplaced,
  findPrivatePlaces,
  findSources,
  findUnwilling,
  knowsPrivate,
  uncheckedMail,
} from "../../files/index.ts";
import { addressingOf } from "../../mail/index.ts";
import { SENDING_TOOLS, TELLS_MAIL } from "../policy/index.ts";
import { failureText, log } from "./background.ts";
import { attachedFiles } from "./file-stamps.ts";
import { findWrongDates } from "./mail-dates.ts";
import { attachmentsAnswered, showMailsRead } from "./mails-read.ts";
import {
  type DoubtfulAddresses,
  doubtfulAddresses,
  findInFiles,
  readOfAddresses,
} from "./named-recipients.ts";
import { findMarked } from "./own-marks.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { CardFacts, PermissionSubject } from "./types.ts";

export const mailFactsOf = (
  { collaborators, sessionId }: RunningTurn,
  { toolName, input }: PermissionSubject,
) => (SENDING_TOOLS.includes(toolName) ? collaborators.mailFactsOf?.(input, sessionId) : undefined);

/** A call that sends a mail names the one that it answers, and one that asks for a private mail names that. Null for any other. */
function namingMail({ toolName, input }: PermissionSubject) {
  if (toolName === TELLS_MAIL) return { ...input, replyToUid: input.uid };
  return SENDING_TOOLS.includes(toolName) ? input : null;
}

/** Reads the mail that its card has to name, where that was only listed. Null where there is nothing to read. */
export function readMailNamed({ collaborators }: RunningTurn, subject: PermissionSubject) {
  const named = namingMail(subject);
  return (named && collaborators.readAnswered?.(named)) ?? null;
}

/** The mail that the conversation wants to read. */
export function privateMailOf(
  { collaborators }: RunningTurn,
  subject: PermissionSubject,
): Pick<CardFacts, "mailAnswered"> {
  const named = subject.toolName === TELLS_MAIL ? namingMail(subject) : null;
  const mailAnswered = named && collaborators.answeredBy?.(named);
  return mailAnswered ? { mailAnswered } : {};
}

type Doubts = Pick<PermissionSubject, "raised" | "mistypedTo" | "readFromPicture">;

/** The user waits for the card. */
const LONGEST_LOOK_MS = 3000;

export async function doubtsAboutRecipients(
  run: RunningTurn,
  subject: PermissionSubject,
): Promise<Doubts & Pick<PermissionSubject, "lateDoubts">> {
  const facts = mailFactsOf(run, subject);
  const strangers = facts?.introducesStrangers ? [{ fault: "strangers" as const, name: "" }] : [];
  const neverSeen = (facts?.neverSeen ?? []).filter(isOfModel(run, subject));
  if (neverSeen.length === 0 || !run.engine.view) return { raised: strangers };
  const looking = doubtfulAddresses(run.engine.view, neverSeen, subject.subagent);
  const lateDoubts = looking.then((found) => found && tellDoubts(found));
  const found = await withinTime(lateDoubts, LONGEST_LOOK_MS, () => null);
  return found ? { ...found, raised: [...found.raised, ...strangers] } : { raised: strangers, lateDoubts };
}

function tellDoubts({ unnamed, mistypedTo, fromPicture }: DoubtfulAddresses) {
  return {
    raised: unnamed.map(({ address, known }) => ({
      ...{ fault: "unnamed" as const, name: known ? `${address} (${known}?)` : address },
    })),
    ...(mistypedTo.length > 0 && { mistypedTo }),
    ...(fromPicture.length > 0 && {
      readFromPicture: {
        to: firstNames(fromPicture.map(({ address }) => address)),
        known: firstNames(fromPicture.flatMap(({ known }) => known || [])),
      },
    }),
  };
}

/**
 * For a new recipient. What a command has put into a list of them comes from the user's own, and the model may never have seen it. Doubtful
 * there is only what the model has written itself, or where the user's mails know better.
 */
function isOfModel({ turn }: RunningTurn, { input }: PermissionSubject) {
  const listed = new Set(listedIn(input));
  const written = listed.size > 0 ? JSON.stringify([...turn.endedCalls.values()]).toLowerCase() : "";
  return ({ address, isLikelier }: { readonly address: string; readonly isLikelier?: boolean }) =>
    !listed.has(address) || isLikelier === true || written.includes(address);
}

const listedIn = ({ bcc, bccList }: PermissionSubject["input"]): string[] =>
  bccList ? addressingOf({ bcc }).bcc.map(({ address }) => address.toLowerCase()) : [];

/**
 * Which mails in doubt to the same people, from another conversation, or in answer to the same email, this one is hardly once more, and
 * which ones the user wants to go once more, by the times when they were sent. Who is warned of them all the same soon reads no such line.
 */
export async function findOtherMatters(
  run: RunningTurn,
  subject: PermissionSubject,
): Promise<readonly number[]> {
  const { turn } = run;
  const earlier = (mailFactsOf(run, subject)?.mailsBefore ?? []).filter(
    ({ isConfirmed, isFromElsewhere, answersSame, isSame, mayGoAgain }) =>
      !isConfirmed || isFromElsewhere || answersSame || (isSame && !mayGoAgain),
  );
  if (earlier.length === 0) return [];
  const attached = recordsOf(subject.input.attachments).map(
    ({ path: file, filename }) => textOf(filename) || path.basename(textOf(file)),
  );
  const verdicts = await askTogether(run, {
    texts: {
      user_request: requestOf(turn),
      mail: [wordsOfMail(subject.input), ...attached].join("\n"),
    },
    statements: earlier.map(({ subject, answersSame, isSame }) => {
      if (isSame) return IS_ORDERED_AGAIN;
      return answersSame ? BRINGS_NEWS : `${OF_OTHER_MATTER} ${JSON.stringify(subject)}. ${UNLESS_SAME}`;
    }),
  });
  return earlier.flatMap(({ at }, index) => (verdicts?.[index] ? at : []));
}

const OF_OTHER_MATTER =
  "`mail` is about something else than an earlier one to the same person, whose subject was";
const IS_ORDERED_AGAIN =
  "`mail` has gone to the same people before, and `user_request` knows that and asks to send it once more. (False where `user_request` may only be what " +
  "it was sent for the first time.)";
const BRINGS_NEWS =
  "Its recipients have had an answer to the same email before, and `mail` follows it with news that `user_request` now wants them to have, such as " +
  "another date or what was promised. (False where `mail` may be that first answer in other words.)";
const UNLESS_SAME =
  "(False where `mail` may be that one in other words, or where `user_request` asks to send again what may not have arrived.)";

/** Of what is attached, and of what the words tell. */
export async function lookAtContents(
  run: RunningTurn,
  { input }: PermissionSubject,
): Promise<
  Required<
    Pick<
      PermissionSubject,
      "blackened" | "outdated" | "madeFrom" | "toldPrivate" | "tellsPrivate" | "knownMarks"
    >
  >
> {
  const files = attachedFiles(input);
  const folder = run.engine.cwd ?? "";
  const [blackened, made, told, knownMarks] = await Promise.all([
    findBlackened(files, folder),
    findSources(files, folder),
    findPrivateIn(run, input),
    findKnownMarks(run, input, files),
  ]);
  return { blackened, ...made, ...told, knownMarks };
}

/**
 * Whoever sends a draft round among its authors would be warned of their comments each time, or of a talk's notes, and soon read
 * no warning.
 */
async function findKnownMarks(
  run: RunningTurn,
  input: PermissionSubject["input"],
  files: readonly string[],
): Promise<KnownMarks[]> {
  const { view, cwd } = run.engine;
  const marked = view ? await findMarked(view, files, cwd ?? "") : [];
  const inDoubt = marked.filter(({ others }) => others?.length !== 0);
  const verdicts =
    inDoubt.length > 0
      ? await askTogether(run, {
          texts: { user_request: requestOf(run.turn), mail: wordsOfMail(input) },
          statements: inDoubt.map(({ file, code, others }) => {
            const has = `${JSON.stringify(path.basename(file))} has ${UNSEEN_KINDS[code]}`;
            return others ? `${has} by ${firstNames(others)}. ${ARE_KNOWN}` : `${has}. ${ARE_NO_SECRET}`;
          }),
        })
      : null;
  const unknown = inDoubt.filter((_, index) => !verdicts?.[index]);
  return marked.flatMap((one) => (unknown.includes(one) ? [] : { file: one.file, code: one.code }));
}

const ARE_KNOWN =
  "The user means to send these along: `mail` or `user_request` speaks of them, or everybody who gets `mail` has made some of them. " +
  "(False where only some of its recipients have, as when a journal gets it too, where another file is said to have them, and for comments " +
  "where only marked changes are spoken of.)";

const ARE_NO_SECRET =
  "Those who get `mail` may read these too: `mail` or `user_request` speaks of them, or they are no strangers to the work on these slides, as " +
  "co-authors and colleagues. (Whoever is written to like a colleague is one, unless something speaks against it. False for customers, " +
  "organisers, pupils, an audience or a journal.)";

/** In bytes, of each file. */
const MOST_HELD_AGAINST = 4000;

/**
 * Those of the changed files from which a mail may have something that no longer stands there. All mails of a turn rest on what it has
 * read, most of which concerns only one of them. What can't be held against the mail counts, unless another one is known to bring what was made from it.
 */
export async function findBehind(
  run: RunningTurn,
  { input }: PermissionSubject,
  changed: readonly string[],
  isOfOtherMail: (file: string) => boolean,
): Promise<readonly string[]> {
  if (changed.length === 0) return changed;
  const inDoubt = changed.filter((file) => !isOfOtherMail(file));
  try {
    const [attached, files] = await Promise.all([
      readOpen(run, attachedFiles(input)),
      readOpen(run, changed),
    ]);
    const readable = files.filter(({ text }) => text);
    // A letter that a script has filled in may have all that it tells from there.
    if (readable.length === 0 || attached.some(({ text }) => !text)) return inDoubt;
    const question = {
      texts: {
        mail: [wordsOfMail(input), ...attached.map(({ text }) => text)].join("\n\n"),
        ...Object.fromEntries(readable.map(({ text }, index) => [`file_${index + 1}`, text])),
      },
      statements: readable.map((_, index) => `\`file_${index + 1}\` ${LEAVES_MAIL_RIGHT}`),
    };
    const verdicts = await askTogether(run, question);
    if (!verdicts) return inDoubt;
    const told = readable.flatMap(({ file }, index) => (verdicts[index] ? [] : file));
    const unread = inDoubt.filter((file) => !readable.some((one) => one.file === file));
    return [...told, ...unread];
  } catch (error) {
    log.warn("not known whether a mail has something from a changed file: %s", failureText(error));
    return inDoubt;
  }
}

const askTogether = ({ turn, sessionId, collaborators }: RunningTurn, question: YesOrNoQuestion) =>
  turn.aboutMails.ask(question, async (all) => (await collaborators.askYesOrNo?.(sessionId, all)) ?? null);

function closedTo({ sessionId, engine }: RunningTurn): (file: string) => boolean {
  const { places } = findPrivatePlaces(engine.cwd ?? "", sessionId);
  return (file) => places.some((closed) => isPathIn(closed, realPathOf(file)));
}

/** Empty for what is private, or no text. */
function readOpen(run: RunningTurn, files: readonly string[]) {
  const isClosed = closedTo(run);
  const read = files.map(async (file) => {
    const { text } = isClosed(file) ? { text: "" } : await readEveryPart(file, MOST_HELD_AGAINST);
    return { file, text: text && `${path.basename(file)}\n\n${text}` };
  });
  return Promise.all(read);
}

/** Somebody may have changed another line than the one that the mail has from there. */
const LEAVES_MAIL_RIGHT =
  "leaves `mail` as it is: either `mail` has nothing from there, since it is about another matter, or the same for somebody else; or all that " +
  "`mail` tells of what the file is about stands there just so, in whatever words. (True also where both only name the same people or place. " +
  "False where something of that stands there otherwise, with another figure, or no longer, and where `mail` passes on a whole list that now " +
  "has more: somebody has just changed the file, and `mail` may have what stood there before.)";

async function findPrivateIn(run: RunningTurn, input: PermissionSubject["input"]) {
  const { engine, turn } = run;
  try {
    return await findMailedPrivate(engine.cwd ?? "", {
      ...mailedBy(run, input),
      judge: async (question) => (await askTogether(run, question))?.map(Boolean) ?? null,
      describeCalls: () => [...turn.endedCalls.values()].map((call) => JSON.stringify(call.input)).join("\n"),
    });
  } catch (error) {
    log.warn("not known whether a mail tells of private files: %s", failureText(error));
    return { toldPrivate: null, tellsPrivate: knowsPrivate(run.sessionId) };
  }
}

/** With what they have said since, as on an earlier card of the mail. */
const requestOf = ({ userRequest, added }: RunningTurn["turn"]): string =>
  [userRequest, ...added.words].join("\n\n");

/** Also of a copy that the assistant has locked with a password that the user has written in this conversation. */
const partsReader =
  ({ sessionId, turn, collaborators }: RunningTurn, due?: AbortSignal) =>
  (place: string) => {
    const told = [...(collaborators.userTextsOf?.(sessionId) ?? []), requestOf(turn)].join("\n");
    return readEveryPart(place, Infinity, due, told);
  };

/** What the model judges a mail's files by. */
const mailedBy = (run: RunningTurn, input: PermissionSubject["input"]) => ({
  sessionId: run.sessionId,
  files: recordsOf(input.attachments).map((file) => ({
    ...{ path: textOf(file.path), filename: textOf(file.filename) },
  })),
  words: wordsOfMail(input),
  request: requestOf(run.turn),
  rules: run.collaborators.rulesOf?.(run.sessionId) ?? "",
  readParts: partsReader(run),
  judge: async (question: YesOrNoQuestion) =>
    (await run.collaborators.askYesOrNo?.(run.sessionId, question)) ?? null,
});

/**
 * A mail may bring what belongs to another, which the turn may write only later, or other sums than it names. The card stands while the
 * model reads both, and is shown again if there is something to say.
 */
export function lookForMisplaced(run: RunningTurn, requestId: string): void {
  const { pendingPermissions, misplacedLooks } = run.turn;
  const subject = pendingPermissions.get(requestId)?.subject;
  if (!subject || !SENDING_TOOLS.includes(subject.toolName)) return;
  const due = whenDue(run, requestId);
  const looking = misplacedIn(run, subject, due.signal)
    .finally(due.end)
    .then(({ misplaced, ...doubts }) => {
      // A file has changed since, and is looked at anew.
      if (misplacedLooks.get(requestId) !== looking) return;
      misplacedLooks.set(requestId, null);
      const pending = pendingPermissions.get(requestId);
      if (!pending || (misplaced.length === 0 && Object.keys(doubts).length === 0)) return;
      const news = { ...doubts, misplaced, renewedAt: Date.now() };
      const request = { ...pending.request, payload: { ...pending.request.payload, ...news } };
      pendingPermissions.set(requestId, { ...pending, request, facts: { ...pending.facts, ...news } });
      run.ingest([request]);
    });
  misplacedLooks.set(requestId, looking);
}

/** Whether words that the user has written since they allowed a mail may be meant to stop or change it. */
export async function mayHold(
  { sessionId, collaborators }: RunningTurn,
  { input }: PermissionSubject,
  words: string,
): Promise<boolean> {
  const verdicts = await collaborators.askYesOrNo?.(sessionId, {
    texts: { mail: wordsOfMail(input), words },
    statements: [HOLDS_MAIL],
  });
  return verdicts?.[0] !== false;
}

const HOLDS_MAIL =
  "`words`, which the user has written just after they allowed `mail`, ask to stop or change this very mail. (False where they speak of another mail or of something else.)";

const LOOK_EVERY_MS = 1000;

/** Comes when nobody waits any more for what a mail's scans say. One that the user has allowed goes out when they are read to their end. */
function whenDue({ turn }: RunningTurn, requestId: string) {
  const due = new AbortController();
  const timer = setInterval(() => {
    if (!turn.pendingPermissions.has(requestId)) due.abort();
  }, LOOK_EVERY_MS);
  return { signal: due.signal, end: () => clearInterval(timer) };
}

/** With what else the card could not wait for. */
async function misplacedIn(run: RunningTurn, subject: PermissionSubject, due: AbortSignal) {
  const { raised = [], ...doubts } = (await subject.lateDoubts) ?? {};
  const known = { ...subject, raised: [...raised, ...(subject.raised ?? [])] };
  const [dates, others] = await Promise.all([findWrongDates(subject), judgedIn(run, known, due)]);
  return { ...doubts, misplaced: [...dates, ...others] };
}

/** Without the addresses that stand in the files behind the mail, such as a form that says where it goes. */
async function stillRaised(
  run: RunningTurn,
  { input, sources, madeFrom = [], subagent, raised = [] }: PermissionSubject,
): Promise<NonNullable<PermissionSubject["raised"]>> {
  const { view, cwd } = run.engine;
  // Where another one is known that looks nearly like it, which is named behind it, the file may have the slip as well.
  const unnamed = raised.flatMap(({ fault, name }) =>
    fault === "unnamed" && !name.includes(" ") ? name : [],
  );
  if (!view || unnamed.length === 0) return raised;
  const attached = attachedFiles(input).map((file) => path.resolve(cwd ?? "", file));
  const isClosed = closedTo(run);
  const files = distinct([...attached, ...madeFrom, ...(sources?.keys() ?? [])]).filter(
    (file) => !isClosed(file),
  );
  const found = await findInFiles(view, unnamed, files, subagent);
  return raised.filter(({ name }) => !found.has(name));
}

async function judgedIn(run: RunningTurn, subject: PermissionSubject, due: AbortSignal) {
  const { input, subagent } = subject;
  const { view, cwd } = run.engine;
  const [lateDoubts, lateSources, earlierSources] = await Promise.all([
    subject.lateDoubts,
    subject.lateSources,
    subject.earlierSources,
  ]);
  const sources = distinct([...(subject.sources?.keys() ?? []), ...(lateSources ?? [])]);
  const isNoRecipients = (file: string) => file !== fieldsOf(input.bccList).path;
  const raised = await stillRaised(run, subject);
  const { to, cc, bcc, repliesTo } = addressingOf(input);
  const people = [...to, ...cc, ...bcc];
  // The lines of a list that a command has made stand nowhere in the conversation.
  const addresses = (input.bccList ? [...to, ...cc] : people).map(({ address }) => address);
  try {
    const { mailsRead, isWhole, ...found } = view
      ? await readOfAddresses(view, addresses, subagent)
      : { readOfRecipients: "", writtenBefore: "", mailsRead: [], isWhole: true };
    const attached = await readOpen(run, attachmentsAnswered(mailsRead, input));
    const known = [...mailsRead, ...attached.map(({ file, text }) => ({ place: file, text }))];
    const recipients = people.map((one) => spellCorrespondents([one]));
    const read = partsReader(run, due);
    // The card reads its files for the same, and has mostly done so by then.
    const readParts = async (place: string) => ({ ...(await read(place)), makers: await findMakers(place) });
    const mail = { ...mailedBy(run, input), recipients, readParts };
    // A mailing may be a mail to each.
    const together = { judge: (question: YesOrNoQuestion) => askTogether(run, question) };
    const [misplaced, unwilling] = await Promise.all([
      findMisplaced(cwd ?? "", {
        ...{ ...mail, ...found, raised, readMails: showMailsRead(known, input) },
        ...(mail.files.length === 0 && together),
      }),
      // Whoever has written gets an answer.
      repliesTo
        ? []
        : findUnwilling(cwd ?? "", {
            ...mail,
            ...(people.length === 1 && together),
            words: [input.subject, input.text, input.html].map(textOf).join("\n"),
            writtenBefore: found.writtenBefore,
            sources: sources.filter(isNoRecipients),
            earlierSources: (earlierSources ?? []).filter(isNoRecipients),
          }),
    ]);
    const isKnown = isWhole && ![lateDoubts, lateSources, earlierSources].includes(null);
    const isTold = (one: MisplacedFile) =>
      misplaced.some(({ fault, name }) => fault === one.fault && name === one.name);
    const others = [...unwilling, ...(isKnown ? [] : uncheckedMail({ files: [] }))];
    return [...misplaced, ...others.filter((one) => !isTold(one))];
  } catch (error) {
    log.warn("not known whether a mail is right: %s", failureText(error));
    return uncheckedMail({ files: attachedFiles(input), raised });
  }
}
