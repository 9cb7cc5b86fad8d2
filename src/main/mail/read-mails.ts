import type { PublicMailAccount } from "../../shared/channels/index.ts";
import type { AnsweredMail } from "../../shared/records/index.ts";
import { distinct, fieldsOf, textOf, uniqueStrings } from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import type { OutgoingMail } from "./types.ts";

interface ReadMail {
  readonly subject: string;
  readonly from: string;
  readonly date: string;
  /** Of everybody whom the mail names, also in its text: a form on a website mails in its own name. */
  readonly people: readonly string[];
}

/** So many outlive the application, and of a mail to hundreds the first so many people. */
const KEPT_MAILS = 300;
const KEPT_PEOPLE = 500;

type Place = NonNullable<OutgoingMail["repliesTo"]>;

const keyOf = (accountId: string, { uid, mailbox }: Place) => JSON.stringify([accountId, mailbox, uid]);

/**
 * The mails that were read lately. A number names another mail in each account and folder, so only one that was read
 * there is answered, and the user sees which it is.
 */
export class ReadMails {
  readonly #document: JsonDocument<[key: string, mail: ReadMail][]>;
  #known: Map<string, ReadMail> | null = null;

  constructor(file = () => userDataPath("read-mails.json")) {
    this.#document = new JsonDocument({ file, parse: parseMails, isExpendable: true });
  }

  get #mails(): Map<string, ReadMail> {
    if (!this.#known) {
      // A damaged file costs the model one more call, of which the user need not be told.
      const read = this.#document.inspect();
      this.#known = new Map(read.state === "ok" ? read.value : []);
    }
    return this.#known;
  }

  note(accountId: string, place: Place, message: unknown): ReadMail {
    const { subject, from, date, ...others } = fieldsOf(message);
    const words = [from, others.to, others.cc, others.replyTo, others.text].map(textOf).join(" ");
    const mail = {
      ...{ subject: lineOf(subject), from: lineOf(from), date: textOf(date) },
      people: distinct(addressesIn(words)).slice(0, KEPT_PEOPLE),
    };
    const key = keyOf(accountId, place);
    this.#mails.delete(key);
    this.#mails.set(key, mail);
    try {
      this.#document.write([...this.#mails].slice(-KEPT_MAILS));
    } catch (error) {
      getLogger("mail").warn("a mail that was read is not noted: %s", errorMessage(error));
    }
    return mail;
  }

  /** Null for a message that answers none, or one that was not read. */
  answeredBy(
    { id, account }: Pick<PublicMailAccount, "id" | "account">,
    { to, cc, bcc, repliesTo }: Pick<OutgoingMail, "to" | "cc" | "bcc" | "repliesTo">,
  ): AnsweredMail | null {
    const mail = repliesTo && this.#mails.get(keyOf(id, repliesTo));
    if (!mail) return null;
    const { people, ...shown } = mail;
    const others = [...to, ...cc, ...bcc]
      .map(({ address }) => address.toLowerCase())
      .filter((address) => address !== account.toLowerCase());
    return { ...shown, isOthers: others.length > 0 && !others.some((address) => people.includes(address)) };
  }
}

/** A sender could else write lines that look like those of the card. */
const lineOf = (value: unknown): string => textOf(value).replace(/\s+/g, " ").trim().slice(0, 200);

const addressesIn = (words: string): string[] =>
  words
    .toLowerCase()
    .split(/[\s<>()[\]"'“”,;:：，；、。]+/)
    .filter((word) => word.includes("@"))
    .map((word) => word.replace(/\.+$/, ""));

const parseMails = (content: unknown): [string, ReadMail][] | undefined =>
  Array.isArray(content)
    ? content.filter(Array.isArray).map(([key, mail]) => {
        const { subject, from, date, people } = fieldsOf(mail);
        const shown = { subject: textOf(subject), from: textOf(from), date: textOf(date) };
        return [textOf(key), { ...shown, people: uniqueStrings(people) }];
      })
    : undefined;
