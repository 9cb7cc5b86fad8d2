import type { EarlierMail } from "../../shared/records/index.ts";
import { numberOf, plainText, recordsOf, textOf, uniqueStrings } from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument, sha256Hex } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { readRecipients } from "./addresses.ts";
import { sentFieldsOf } from "./requests.ts";

interface StartedMail extends EarlierMail {
  /** To whom a mail may go before the user has heard of this one, if that is in doubt. */
  readonly to: readonly string[];
  /** Of its recipients and subject. */
  readonly head: string;
  readonly words: string;
}

/** Who comes back after a weekend still wonders whether Friday's mail went out. */
const REMEMBERED_MS = 4 * 24 * 60 * 60_000;

/**
 * What was sent lately, or may have been. After a crash neither the provider nor the folder for sent mail tells whether
 * a message went out, so whoever sends it again has to hear that it may be the second one.
 */
export class SentMails {
  readonly #document: JsonDocument<StartedMail[]>;

  constructor(file = () => userDataPath("sent-mails.json")) {
    this.#document = new JsonDocument({ file, parse: parseMails });
  }

  /** Notes that this message is on its way. Call what it answers with the outcome, or not at all when nobody knows it. */
  begin(message: unknown): (outcome: "sent" | "failed") => void {
    const mail = { ...marksOf(message), at: Date.now(), isConfirmed: false };
    this.#change((others) => [...others, mail]);
    return (outcome) =>
      this.#change((mails) =>
        outcome === "failed"
          ? mails.filter(({ head, at }) => head !== mail.head || at !== mail.at)
          : // The user knew of the doubtful ones before when they agreed to this one.
            [
              ...mails
                .filter(({ head, isConfirmed }) => head !== mail.head || isConfirmed)
                .map((other) => ({ ...other, to: other.to.filter((address) => !mail.to.includes(address)) })),
              { ...mail, isConfirmed: true },
            ],
      );
  }

  /** The last one that was the same. One in doubt may come again in other words, so it need only have gone to the same people. */
  earlier(message: unknown): EarlierMail | undefined {
    const { to, head, words, subject } = marksOf(message);
    const found = this.#document
      .readOr([])
      .findLast(
        (mail) =>
          isRecent(mail) &&
          (mail.isConfirmed
            ? mail.head === head && mail.words === words
            : mail.head === head || mail.to.some((address) => to.includes(address))),
      );
    return found && { subject: found.subject || subject, at: found.at, isConfirmed: found.isConfirmed };
  }

  /** A mail need not wait for a disk that is full. */
  #change(next: (mails: StartedMail[]) => StartedMail[]): void {
    try {
      this.#document.update((mails = []) => next(mails.filter(isRecent)));
    } catch (error) {
      getLogger("mail").warn("a mail that is sent is not noted: %s", errorMessage(error));
    }
  }
}

const isRecent = ({ at }: EarlierMail): boolean => Date.now() - at < REMEMBERED_MS;

function marksOf(message: unknown): Omit<StartedMail, "at" | "isConfirmed"> {
  const { text, html, attachments, ...head } = sentFieldsOf(message);
  const to = readRecipients(head.to)
    .people.map(({ address }) => address.toLowerCase())
    .sort();
  const subject = plainText(head.subject).trim();
  const markOf = (...parts: unknown[]) => sha256Hex(JSON.stringify(parts));
  return {
    ...{ to, subject },
    head: markOf(to, subject),
    words: markOf(plainText(text).trim(), textOf(html), ...attachments.map(({ path }) => path)),
  };
}

const parseMails = (content: unknown): StartedMail[] | undefined =>
  Array.isArray(content)
    ? recordsOf(content).map((mail) => ({
        ...{ head: textOf(mail.head), words: textOf(mail.words), subject: textOf(mail.subject) },
        to: uniqueStrings(mail.to),
        ...{ at: numberOf(mail.at) ?? 0, isConfirmed: mail.isConfirmed === true },
      }))
    : undefined;
