import { randomUUID } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import path from "node:path";
import type { Correspondent } from "../../shared/addresses/index.ts";
import { readCalendar } from "../../shared/calendar/index.ts";
import { decodeText } from "../../shared/charsets/index.ts";
import type { AnsweredMail, EarlierMail } from "../../shared/records/index.ts";
import {
  distinct,
  fieldsOf,
  numberOf,
  plainText,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument, sha256Hex } from "../base/index.ts";
import { readingLeaves, userDataPath } from "../config/index.ts";
import { keepsPrivate, sourcesOfTold } from "../files/index.ts";
import { readRecipients } from "./addresses.ts";
import { placePictures } from "./composition.ts";
import { passesOn } from "./quoted-words.ts";
import { tellsOfFailure } from "./read-mails.ts";
import { addressingOf, sentFieldsOf } from "./requests.ts";
import { findMoved, findUntold, type SentEntry, tellStrayEntries } from "./sent-invitations.ts";

/** The turn that sends a mail. */
export interface MailSender {
  readonly sessionId: string;
  readonly turnId: string;
  /** The mail tells something that the user keeps private, whoever gets it. */
  readonly tellsPrivate?: boolean;
}

/** The mail that a message answers, as far as it was read. */
type Answered = Pick<AnsweredMail, "date"> | null;

/** What its own fields do not tell of a mail that is on its way. */
interface Sending {
  readonly messageId?: string;
  readonly answered?: Answered;
  /** What its recipients read, also where only its HTML says that. */
  readonly text?: string;
}

/** A mail as the conversation knows it that has sent it. */
export interface OwnMail extends EarlierMail {
  readonly turnId: string;
  /** It went out, but its turn has not heard of that: the user had stopped it, or the application was closed. */
  readonly isLate: boolean;
}

interface StartedMail extends OwnMail {
  /** The conversation that has sent it, and the copies of that. Empty for one that a script has sent. */
  readonly sessionIds: readonly string[];
  /** Of its recipients and subject. */
  readonly head: string;
  readonly words: string;
  /** Of each of its files, by its name and by what it holds, or else of its text: they tell it again under another subject. */
  readonly contents: readonly string[];
  /** The mail that it answers, or empty. */
  readonly answers: string;
  /** By which an answer to it names it. Empty where its provider chooses that. */
  readonly messageId: string;
  /** In To and Cc, who see each other's addresses. */
  readonly seen: readonly string[];
  /** All of them. */
  readonly recipients: readonly string[];
  /** What it puts into their calendars, or takes out of these. */
  readonly entries: readonly SentEntry[];
  /** For one that tells something private: the conversations that may read it afterwards. */
  readonly readers?: readonly string[];
  /** The private files that it may have that from. Whoever may read them all may read the mail too. */
  readonly sources?: readonly string[];
  /** What it says, for one that tells something private, since answers and copies quote it, and for those that may yet turn out to. */
  readonly text?: string;
  /** To whom another mail has gone since, before which the user has heard that this one is in doubt. */
  readonly toldTo: readonly string[];
}

/** As the status of the step that was to send it. */
export type MailEnd = "done" | "failed" | "stopped";

/** A mail that a turn has begun to send since the start of the application. Whoever has stopped the turn has not stopped that. */
interface OwnSend {
  readonly turnId: string;
  readonly marks: string;
  /** Never known where nobody has confirmed it. */
  readonly isSent: Promise<boolean>;
}

const DAY_MS = 24 * 60 * 60_000;
/** Reminders go out every week or month, and nobody is to get the same one twice. */
const REMEMBERED_MS = 62 * DAY_MS;
/** Who comes back after a weekend still wonders what Friday's conversation has sent. */
const TOLD_UNASKED_MS = 4 * DAY_MS;
/** From so many mails on, a conversation has written to a list of people. Its user may forget that, and order it anew elsewhere. */
const FEWEST_OF_MAILING = 3;
const MAX_SUBJECTS = 3;
/** Only those of a turn that ends just now are asked for. */
const MAX_SENDS = 200;

/**
 * What was sent lately, or may have been, whatever became of the conversation that did it. After a crash a message may have
 * gone out and be missing in the folder for sent mail, so whoever sends it again has to hear that it may be the second one.
 * Only a copy in that folder and an answer to it are proofs.
 */
export class SentMails {
  readonly #document: JsonDocument<StartedMail[]>;
  #sends: readonly OwnSend[] = [];
  readonly #endedTurns = new Set<string>();

  constructor(file = () => userDataPath("sent-mails.json")) {
    this.#document = new JsonDocument({ file, parse: parseMails });
  }

  /** Notes that this message is on its way. Call what it answers with each outcome, or not at all when nobody knows it. */
  begin(
    message: unknown,
    sender?: MailSender | null,
    { messageId = "", answered = null, text = plainText(fieldsOf(message).text) }: Sending = {},
  ): (outcome: "sent" | "late" | "failed") => void {
    const mail = {
      ...{ ...marksOf(message), messageId },
      ...{ at: Date.now(), isConfirmed: false, isLate: false, toldTo: [] },
      ...{ sessionIds: sender ? [sender.sessionId] : [], turnId: sender?.turnId ?? "" },
      ...(sender && { text }),
      ...(sender?.tellsPrivate && {
        ...{ readers: [sender.sessionId], sources: sourcesOfTold(sender.sessionId) },
      }),
    };
    this.#change((others) => [...others, mail]);
    let tell: (isSent: boolean) => void = () => undefined;
    const isSent = new Promise<boolean>((resolve) => {
      tell = resolve;
    });
    const send = { turnId: mail.turnId, marks: mail.head + mail.words, isSent };
    this.#sends = [...this.#sends, send].slice(-MAX_SENDS);
    return (outcome) => {
      tell(outcome !== "failed");
      this.#change((mails) => {
        const others = mails.filter((other) => !isOne(mail, other));
        return outcome === "failed"
          ? others
          : // Before the user agreed to this one, they were told of the doubtful ones that it might repeat.
            [
              ...others
                .filter(
                  (other) =>
                    other.head !== mail.head || other.isConfirmed || isOtherMatter(other, mail, answered),
                )
                .map((other) =>
                  other.isConfirmed || isOtherMatter(other, mail, answered)
                    ? other
                    : { ...other, toldTo: distinct([...other.toldTo, ...mail.to]) },
                ),
              { ...mail, isConfirmed: true, isLate: outcome === "late" },
            ];
      });
    };
  }

  /**
   * For a turn that has ended: settles once it is known what became of this message. One that was not on its way by then does
   * not go any more. Null for one that an earlier run of the application had begun to send, and nobody has confirmed.
   */
  async endOf(message: unknown, turnId: string): Promise<MailEnd | null> {
    this.#endedTurns.add(turnId);
    const marks = marksOf(message);
    const { head, words } = marks;
    const send = this.#sendOf(marks, turnId);
    if (send) return (await send.isSent) ? "done" : "failed";
    const isOfThisRun = (mail: StartedMail) =>
      this.#sends.some((one) => one.turnId === turnId && one.marks === mail.head + mail.words);
    const begun = this.#document
      .readOr([])
      .filter((mail) => mail.turnId === turnId && mail.head === head && !isOfThisRun(mail));
    if (begun.length === 0) return "stopped";
    return begun.some((mail) => mail.words === words && mail.isConfirmed) ? "done" : null;
  }

  /** Whether a turn has begun to send this message since the start of the application. */
  hasBegun(message: unknown, turnId: string): boolean {
    return this.#sendOf(marksOf(message), turnId) !== undefined;
  }

  #sendOf({ head, words }: Marks, turnId: string): OwnSend | undefined {
    return this.#sends.findLast((one) => one.turnId === turnId && one.marks === head + words);
  }

  /** The messages with these ids have gone out: somebody has answered them, or they lie in the folder for sent mail. */
  noteArrival(messageIds: readonly string[]): void {
    const isMeant = (mail: StartedMail) => mail.messageId !== "" && messageIds.includes(mail.messageId);
    if (!this.#document.readOr([]).some((mail) => isMeant(mail) && !mail.isConfirmed)) return;
    this.#change((mails) => mails.map((mail) => (isMeant(mail) ? { ...mail, isConfirmed: true } : mail)));
  }

  mayBegin(sender?: MailSender | null): boolean {
    return !this.#endedTurns.has(sender?.turnId ?? "");
  }

  /**
   * What to tell before this message goes: one that was the same, those in doubt that went to the same people, and what has lately had
   * its subject, has answered the same mail, has brought them all of its files or was another conversation's to a list of people.
   * Whether that was about the same matter in other words, only its reader knows. Mails that one sentence tells of are one here, with
   * all recipients whom they share with this message.
   */
  before(message: unknown, answered: Answered = null, sessionId = ""): EarlierMail[] {
    const marks = marksOf(message);
    const { to, head, words } = marks;
    const isSame = (mail: StartedMail) => mail.head === head && mail.words === words;
    const isOther = (mail: StartedMail) => isOtherMatter(mail, marks, answered);
    const isUntold = (mail: StartedMail) =>
      mail.to.some((one) => to.includes(one) && (!mail.toldTo.includes(one) || holdsSame(mail, marks)));
    const mayBeSecond = (mail: StartedMail) =>
      mail.isConfirmed ? isSame(mail) : !isOther(mail) && (mail.head === head || isUntold(mail));
    const recent = this.#document.readOr([]).filter(isRecent);
    const found = recent.filter(mayBeSecond);
    const latest = found.filter(
      (mail, index) => !found.slice(index + 1).some(({ head }) => head === mail.head),
    );
    const others = recent.filter(
      (mail) => mail.isConfirmed && !isSame(mail) && mail.to.some((address) => to.includes(address)),
    );
    // Who has written since has perhaps asked for it once more.
    const isAskedFor = ({ at }: StartedMail) => marks.answers !== "" && Date.parse(answered?.date ?? "") > at;
    const files = filesBeside(message);
    const broughtAll = ({ contents }: StartedMail) =>
      files.length > 0 && files.every((file) => contents.includes(lookAtFile(file.path).mark));
    const isFromElsewhere = ({ sessionIds }: StartedMail) =>
      sessionId !== "" && sessionIds.length > 0 && !sessionIds.includes(sessionId);
    const ofToday = recent.filter(({ at, answers }) => answers === "" && Date.now() - at < DAY_MS);
    // Not of one turn: whose address was wrong gets theirs in a later one.
    const isOfMailing = (mail: StartedMail) =>
      ofToday.includes(mail) &&
      ofToday.filter(({ sessionIds }) => sessionIds.some((id) => mail.sessionIds.includes(id))).length >=
        FEWEST_OF_MAILING;
    const unlessSame = found.some(isSame) ? [] : others;
    const namedAlike = unlessSame.filter(
      (mail) => mail.subject === marks.subject && isLately(mail) && !isOther(mail) && !isAskedFor(mail),
    );
    let untold = to;
    const tellOnce = (mails: readonly StartedMail[], more?: Partial<EarlierMail>) => {
      const told = joined(mails, untold, more);
      untold = untold.filter((address) => !told.some((mail) => mail.to.includes(address)));
      return told;
    };
    return [
      ...bySubject(latest.filter(({ isConfirmed }) => !isConfirmed)).flatMap((mails) => joined(mails, to)),
      ...joined(
        latest.filter(({ isConfirmed }) => isConfirmed),
        to,
        { isSame: true },
      ),
      ...tellOnce(
        others.filter((mail) => marks.answers !== "" && mail.answers === marks.answers),
        { answersSame: true },
      ),
      ...tellOnce(
        unlessSame.filter((mail) => broughtAll(mail) && !isAskedFor(mail)),
        { sameFiles: files.map(({ filename }) => filename) },
      ),
      ...tellOnce(namedAlike),
      ...byMailing(
        unlessSame.filter((mail) => marks.answers === "" && isFromElsewhere(mail) && isOfMailing(mail)),
      ).flatMap((mails) => joined(mails, untold, { isFromElsewhere: true })),
    ];
  }

  /** In the last days. */
  sentFrom(sessionId: string): OwnMail[] {
    return this.#document.readOr([]).filter((mail) => isLately(mail) && mail.sessionIds.includes(sessionId));
  }

  /** A copy of a conversation has sent what that had, and read what that could. */
  noteCopy(sessionId: string, copyId: string): void {
    const isKnown = ({ sessionIds, readers = [] }: StartedMail) =>
      [...sessionIds, ...readers].includes(sessionId);
    if (!this.#document.readOr([]).some(isKnown)) return;
    const withCopy = (ids: readonly string[]) => (ids.includes(sessionId) ? [...ids, copyId] : ids);
    this.#change((mails) =>
      mails.map((mail) => ({
        ...mail,
        sessionIds: withCopy(mail.sessionIds),
        ...(mail.readers && { readers: withCopy(mail.readers) }),
      })),
    );
  }

  /**
   * Tells the mails that this conversation can't read, since others have told something private there, and those that answer, return or
   * pass on such a mail: most quote it. Null where there are none.
   */
  closedTo(reader: string): ((found: unknown) => boolean) | null {
    const mails = this.#document.readOr([]);
    const isClosed = whetherClosedTo(reader);
    return mails.some(isClosed) && keepsPrivate() ? (found) => sentWith(found, mails).some(isClosed) : null;
  }

  /**
   * What an answer, or the like, may quote of the mails that this conversation can't read. Null for such a mail itself, and where nobody
   * knows what that says.
   */
  quotedIn(found: unknown, reader: string): string | null {
    const mails = this.#document.readOr([]);
    if (mails.some(whetherFound(found))) return null;
    const texts = sentWith(found, mails)
      .filter(whetherClosedTo(reader))
      .map(({ text = "" }) => text);
    return texts.length > 0 && texts.every(Boolean) ? texts.join("\n") : null;
  }

  /** The user lets this conversation read it. */
  letRead(reader: string, found: unknown): void {
    this.#change((mails) => {
      const meant = sentWith(found, mails).filter(whetherClosedTo(reader));
      return mails.map((mail) =>
        meant.includes(mail) ? { ...mail, readers: [...(mail.readers ?? []), reader] } : mail,
      );
    });
  }

  /**
   * For a conversation that has made something private: what it had told of that in the last days is closed as what it tells from then on.
   * `whichTell` says which of these mails do.
   */
  async closeTelling(
    sessionId: string,
    whichTell: (mails: readonly string[]) => Promise<readonly boolean[]>,
  ): Promise<void> {
    const open = this.#document
      .readOr([])
      .filter(({ sessionIds, readers, text }) => sessionIds.includes(sessionId) && !readers && text);
    if (open.length === 0) return;
    const verdicts = await whichTell(open.map(({ subject, text }) => `${subject}\n${text}`));
    const telling = open.filter((_mail, index) => verdicts[index]);
    if (telling.length === 0) return;
    const isTelling = (mail: StartedMail) => telling.some((one) => isOne(one, mail));
    const sources = sourcesOfTold(sessionId);
    this.#change((mails) =>
      mails.map((mail) => (isTelling(mail) ? { ...mail, readers: mail.sessionIds, sources } : mail)),
    );
  }

  /** Also of what is in doubt: the user has agreed to these addresses. */
  recipients(): string[] {
    return this.#document.readOr([]).flatMap(({ recipients }) => recipients);
  }

  /** Of each mail, those who have learned of each other by it. */
  acquainted(): (readonly string[])[] {
    return this.#document.readOr([]).map(({ seen }) => seen);
  }

  /** After this message has gone: who has a meeting of it in the calendar as it was before. */
  untoldOf(message: unknown): string[] {
    return findUntold(marksOf(message).entries, this.#document.readOr([]));
  }

  /** For the model, before it sends an entry that its recipients' calendars would pass over, or take for another meeting. */
  strayEntries(message: unknown): string[] {
    return tellStrayEntries(...this.#entriesOf(message));
  }

  /** For the user, who else takes a meeting that this message moves for a new one. */
  movedFrom(message: unknown): SentEntry[] {
    return findMoved(...this.#entriesOf(message));
  }

  /** With those that the same people have got. */
  #entriesOf(message: unknown) {
    const { entries, recipients } = marksOf(message);
    const toSame = this.#document
      .readOr([])
      .filter((mail) => mail.recipients.some((address) => recipients.includes(address)));
    return [entries, toSame.flatMap((mail) => mail.entries)] as const;
  }

  /** A mail need not wait for a disk that is full. */
  #change(next: (mails: StartedMail[]) => StartedMail[]): void {
    try {
      // Those that are closed to somebody stay so.
      this.#document.update((mails = []) =>
        next(mails.filter((mail) => isRecent(mail) || mail.readers).map(withoutOldText)),
      );
    } catch (error) {
      getLogger("mail").warn("a mail that is sent is not noted: %s", errorMessage(error));
    }
  }
}

/** The latest subjects, each with its mails. */
const bySubject = (mails: readonly StartedMail[]): StartedMail[][] =>
  distinct(mails.map(({ subject }) => subject))
    .slice(-MAX_SUBJECTS)
    .map((subject) => mails.filter((mail) => mail.subject === subject));

/** Each matter by itself, since only one of them may be that of the next mail. A turn may have put each recipient's name into the subject. */
function byMailing(mails: readonly StartedMail[]): StartedMail[][] {
  const matterOf = ({ turnId }: StartedMail) => mails.findLast((mail) => mail.turnId === turnId)?.subject;
  return distinct(mails.map(matterOf)).map((matter) => mails.filter((mail) => matterOf(mail) === matter));
}

/** Mails of which one sentence tells, with those of the addresses to which they went. */
function joined(
  mails: readonly StartedMail[],
  addresses: readonly string[],
  more?: Partial<EarlierMail>,
): EarlierMail[] {
  const meant = mails.filter(({ to }) => to.some((address) => addresses.includes(address)));
  const to = addresses.filter((address) => meant.some((mail) => mail.to.includes(address)));
  return meant.slice(-1).map(({ subject, at, isConfirmed }) => ({ to, subject, at, isConfirmed, ...more }));
}

type Marks = Pick<
  StartedMail,
  "to" | "subject" | "head" | "words" | "contents" | "answers" | "seen" | "recipients" | "entries"
>;

const holdsSame = (mail: StartedMail, { contents }: Marks): boolean =>
  mail.contents.some((mark) => contents.includes(mark));

/**
 * Whether a message is hardly this mail once more: it holds something else, and answers another mail. Within a thread all have
 * one subject, and there only an answer to what has come since is about something else.
 */
const isOtherMatter = (mail: StartedMail, marks: Marks, answered: Answered): boolean =>
  marks.answers !== "" &&
  mail.answers !== marks.answers &&
  !holdsSame(mail, marks) &&
  (mail.head !== marks.head || Date.parse(answered?.date ?? "") > mail.at);

function whetherClosedTo(reader: string): (mail: StartedMail) => boolean {
  let readable: readonly string[] | undefined;
  const isReadable = (file: string) => {
    readable ??= readingLeaves().flatMap((leave) => (leave.sessionId === reader ? leave.file : []));
    return readable.includes(file);
  };
  return ({ readers, sources = [] }) =>
    readers?.includes(reader) === false && (sources.length === 0 || !sources.every(isReadable));
}

/** There would be thousands. */
const withoutOldText = (mail: StartedMail): StartedMail =>
  mail.readers || isLately(mail) ? mail : { ...mail, text: "" };

/** A mail takes so long to its folder, and clocks differ. */
const FILED_WITHIN_MS = 15 * 60_000;
/** Servers try for up to five days to deliver one. */
const RETURNED_WITHIN_MS = 6 * DAY_MS;

/** Which of these a mail is, or else which it answers, returns or passes on. The surest sign that fits any of them decides. */
function sentWith(found: unknown, mails: readonly StartedMail[]): StartedMail[] {
  const signs = [whetherFound, whetherNamed, whetherFollowed, whetherPassedOn];
  return signs.map((sign) => mails.filter(sign(found))).find((meant) => meant.length > 0) ?? [];
}

function whetherNamed(found: unknown): (mail: StartedMail) => boolean {
  const { inReplyTo, references, text } = fieldsOf(found);
  // Some notes of a failure have the headers of the returned mail in their text.
  const named = [textOf(inReplyTo), ...uniqueStrings(references), textOf(text)].join(" ");
  return ({ messageId }) => messageId !== "" && named.includes(messageId);
}

/** Where no id tells it: a later mail among the same people under "Re:" or the like, or a note that one of them was not reached. */
function whetherFollowed(found: unknown): (mail: StartedMail) => boolean {
  const { subject, from, to, cc, date, text, snippet } = fieldsOf(found);
  const addressesOf = (...lists: unknown[]) =>
    readRecipients(lists).people.map(({ address }) => address.toLowerCase());
  const people = addressesOf(from, to, cc);
  const title = plainText(subject).trim();
  const words = (textOf(text) || textOf(snippet)).toLowerCase();
  const isFailure = tellsOfFailure(addressesOf(from), words);
  const time = Date.parse(textOf(date));
  return ({ at, subject: sent, recipients }) => {
    if (time < at - FILED_WITHIN_MS) return false;
    if (isFailure && time < at + RETURNED_WITHIN_MS && recipients.some((address) => words.includes(address)))
      return true;
    const matter = sent.replace(ANSWER_SIGNS, "");
    return (
      title.endsWith(matter) &&
      /[:：]\s*$/.test(title.slice(0, title.length - matter.length)) &&
      people.some((address) => recipients.includes(address))
    );
  };
}

/** Whoever gets a copy from somebody else need not be among its people. */
function whetherPassedOn(found: unknown): (mail: StartedMail) => boolean {
  const isWithin = passesOn(textOf(fieldsOf(found).text));
  return ({ readers, text = "" }) => readers !== undefined && text !== "" && isWithin(text);
}

/** "Re:", "AW:", "回复：" and the like, in any language. */
const ANSWER_SIGNS = /^(?:[^\s:：]{1,5}\s?[:：]\s*)+/;

/** Some providers give a message an id of their own, so there its people, subject and time tell which it is. */
function whetherFound(found: unknown): (mail: StartedMail) => boolean {
  const { messageId, subject, to, date } = fieldsOf(found);
  const people = readRecipients(to).people.map(({ address }) => address.toLowerCase());
  const time = Date.parse(textOf(date));
  return (mail) =>
    (mail.messageId !== "" && mail.messageId === messageId) ||
    (mail.subject === plainText(subject).trim() &&
      Math.abs(time - mail.at) < FILED_WITHIN_MS &&
      people.every((address) => mail.recipients.includes(address)));
}

const isRecent = ({ at }: StartedMail): boolean => Date.now() - at < REMEMBERED_MS;
const isLately = ({ at }: StartedMail): boolean => Date.now() - at < TOLD_UNASKED_MS;

/** The list is read anew each time. */
const isOne = (mail: StartedMail, other: StartedMail): boolean =>
  mail.head === other.head && mail.words === other.words && mail.at === other.at;

function marksOf(message: unknown): Marks {
  const { text, html, attachments, ...head } = sentFieldsOf(message);
  const { repliesTo, ...people } = addressingOf(message);
  const addressesOf = (...lists: Correspondent[][]) =>
    lists.flat().map(({ address }) => address.toLowerCase());
  const seen = addressesOf(people.to, people.cc);
  const named = readRecipients(head.to).people;
  // Who has written to customers has perhaps named none of them.
  const to = (named.length > 0 ? named : readRecipients([head.cc, head.bcc]).people)
    .map(({ address }) => address.toLowerCase())
    .sort();
  const subject = plainText(head.subject).trim();
  const markOf = (...parts: unknown[]) => sha256Hex(JSON.stringify(parts));
  const written = [plainText(text).trim(), textOf(html)];
  const files = attachments.map((file) => file.path);
  const beside = filesBeside(message).map((file) => file.path);
  return {
    ...{ to, subject, answers: repliesTo ? markOf(repliesTo) : "" },
    ...{ seen, recipients: [...seen, ...addressesOf(people.bcc)] },
    entries: files.flatMap((file) => lookAtFile(file).entries),
    head: markOf(to, subject),
    words: markOf(...written, ...files),
    // Between two tries a file may have gone to another folder.
    contents:
      beside.length > 0
        ? beside.flatMap((file) => [
            markOf(path.basename(file), statSync(file, { throwIfNoEntry: false })?.size),
            lookAtFile(file).mark,
          ])
        : [markOf(...written)],
  };
}

/** Without the pictures that its text shows, such as a logo. */
function filesBeside(message: unknown) {
  const { html, attachments } = sentFieldsOf(message);
  const files = attachments.map(({ path: file, filename }) => ({
    ...{ path: file, filename: filename || path.basename(file), size: 0 },
  }));
  return placePictures(textOf(html), files).attachments.filter(({ contentId }) => !contentId);
}

interface FileLook {
  /** An invitation that was made anew has another id and perhaps another title. What can't be read is like no other file. */
  readonly mark: string;
  readonly entries: readonly SentEntry[];
}

/** Many are asked about several times. */
const looks = new Map<string, FileLook>();
const MOST_LOOKS = 100;
const MOST_CALENDAR_BYTES = 2 ** 20;

function lookAtFile(file: string): FileLook {
  const stats = statSync(file, { throwIfNoEntry: false });
  const key = `${stats?.size}:${stats?.mtimeMs}:${file}`;
  const known = looks.get(key);
  if (known) return known;
  try {
    const content = readFileSync(file);
    const calendar = content.length > MOST_CALENDAR_BYTES ? null : readCalendar(decodeText(content));
    const meetings = calendar?.entries.map(
      ({ uid: _uid, title: _title, sequence: _sequence, ...entry }) => entry,
    );
    const look = {
      mark: sha256Hex(meetings ? JSON.stringify(meetings) : content),
      entries: (calendar?.entries ?? [])
        .filter(({ answer }) => !answer)
        .map(({ uid = "", title, start, isCanceled, sequence = 0 }) => ({
          ...{ uid, title, start, sequence },
          ...(isCanceled && { isCanceled }),
        })),
    };
    for (const old of [...looks.keys()].slice(0, -MOST_LOOKS)) looks.delete(old);
    looks.set(key, look);
    return look;
  } catch (error) {
    getLogger("mail").warn("not known whether a file was sent before: %s", errorMessage(error));
    return { mark: randomUUID(), entries: [] };
  }
}

const parseMails = (content: unknown): StartedMail[] | undefined =>
  Array.isArray(content)
    ? recordsOf(content).map((mail) => ({
        // Earlier versions kept only whom the mail was addressed to.
        ...{ seen: uniqueStrings(mail.seen), recipients: uniqueStrings(mail.recipients ?? mail.to) },
        entries: recordsOf(mail.entries).map(({ uid, title, start, isCanceled, sequence }) => ({
          ...{ uid: textOf(uid), title: textOf(title), start: textOf(start) },
          sequence: numberOf(sequence) ?? 0,
          ...(isCanceled === true && { isCanceled }),
        })),
        ...{ head: textOf(mail.head), words: textOf(mail.words), subject: textOf(mail.subject) },
        ...{ to: uniqueStrings(mail.to), toldTo: uniqueStrings(mail.toldTo) },
        ...{ contents: uniqueStrings(mail.contents), answers: textOf(mail.answers) },
        messageId: textOf(mail.messageId),
        text: textOf(mail.text),
        ...(Array.isArray(mail.readers) && {
          ...{ readers: uniqueStrings(mail.readers), sources: uniqueStrings(mail.sources) },
        }),
        ...{ sessionIds: uniqueStrings(mail.sessionIds), turnId: textOf(mail.turnId) },
        ...{
          at: numberOf(mail.at) ?? 0,
          isConfirmed: mail.isConfirmed === true,
          isLate: mail.isLate === true,
        },
      }))
    : undefined;
