import type { PublicMailAccount } from "../../shared/channels/index.ts";
import type { AnsweredMail } from "../../shared/records/index.ts";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import type { OutgoingMail } from "./types.ts";

interface ReadMail {
  readonly subject: string;
  readonly from: string;
  readonly date: string;
  /** Of everybody whom the mail names, also in its text: a form on a website mails in its own name. */
  readonly people: ReadonlySet<string>;
}

type Place = NonNullable<OutgoingMail["repliesTo"]>;

const keyOf = (accountId: string, { uid, mailbox }: Place) => JSON.stringify([accountId, mailbox, uid]);

/**
 * The mails that were read since the start. A number names another mail in each account and folder, so only one that was
 * read there is answered, and the user sees which it is.
 */
export class ReadMails {
  readonly #mails = new Map<string, ReadMail>();

  note(accountId: string, place: Place, message: unknown): ReadMail {
    const { subject, from, date, ...others } = fieldsOf(message);
    const words = [from, others.to, others.cc, others.replyTo, others.text].map(textOf).join(" ");
    const mail = {
      ...{ subject: lineOf(subject), from: lineOf(from), date: textOf(date) },
      people: new Set(addressesIn(words)),
    };
    this.#mails.set(keyOf(accountId, place), mail);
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
      .map((address) => address.toLowerCase())
      .filter((address) => address !== account.toLowerCase());
    return { ...shown, isOthers: others.length > 0 && !others.some((address) => people.has(address)) };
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
