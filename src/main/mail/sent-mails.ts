import type { EarlierMail } from "../../shared/records/index.ts";
import { numberOf, plainText, recordsOf, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument, sha256Hex } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { normalizeRecipients } from "./addresses.ts";
import { sentFieldsOf } from "./requests.ts";

interface StartedMail extends EarlierMail {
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
              ...mails.filter(({ head, isConfirmed }) => head !== mail.head || isConfirmed),
              { ...mail, isConfirmed: true },
            ],
      );
  }

  /** The last one that was the same. One in doubt need only have had the same recipients and subject. */
  earlier(message: unknown): EarlierMail | undefined {
    const { head, words } = marksOf(message);
    const found = this.#document
      .readOr([])
      .findLast(
        (mail) => isRecent(mail) && mail.head === head && (!mail.isConfirmed || mail.words === words),
      );
    return found && { at: found.at, isConfirmed: found.isConfirmed };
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

function marksOf(message: unknown): { head: string; words: string } {
  const { to, subject, text, html, attachments } = sentFieldsOf(message);
  const recipients = normalizeRecipients(to).addresses.map((address) => address.toLowerCase());
  const markOf = (...parts: unknown[]) => sha256Hex(JSON.stringify(parts));
  return {
    head: markOf(recipients.sort(), plainText(subject).trim()),
    words: markOf(plainText(text).trim(), textOf(html), ...attachments.map(({ path }) => path)),
  };
}

const parseMails = (content: unknown): StartedMail[] | undefined =>
  Array.isArray(content)
    ? recordsOf(content).map((mail) => ({
        ...{ head: textOf(mail.head), words: textOf(mail.words) },
        ...{ at: numberOf(mail.at) ?? 0, isConfirmed: mail.isConfirmed === true },
      }))
    : undefined;
