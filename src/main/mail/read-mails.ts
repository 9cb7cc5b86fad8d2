import { domainOf, spellCorrespondents } from "../../shared/addresses/index.ts";
import type { PublicMailAccount } from "../../shared/channels/index.ts";
import type { AnsweredMail, EarlierMail } from "../../shared/records/index.ts";
import {
  distinct,
  fieldsOf,
  type LooseRecord,
  plainText,
  textOf,
  uniqueStrings,
} from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { readRecipients } from "./addresses.ts";
import { knownAddressLike } from "./alike-addresses.ts";
import { isProvider } from "./autoconfig/autodiscover.ts";
import type { OutgoingMail } from "./types.ts";

interface ReadMail {
  readonly subject: string;
  readonly from: string;
  readonly date: string;
  /** The addresses of its sender and its recipients. */
  readonly people: readonly string[];
  /** Its recipients, with their names. */
  readonly recipients: readonly string[];
  /** Those that it only names, in its text or as the one for answers. A form on a website mails in its own name. */
  readonly named: readonly string[];
  /** Where it asks for answers, if that is not its sender. */
  readonly answersTo: readonly string[];
  /** Where a mail of the user's has not arrived, as this one says. */
  readonly failedAt: readonly string[];
}

interface NewRecipient {
  readonly address: string;
  /** One that looks nearly like it and that mail has come from or gone to, or a colleague has named. Or it is empty. */
  readonly known: string;
  /** Others' mails name the known one, or one to the new address has come back. Else the user may have mistyped either. */
  readonly isLikelier?: boolean;
  /** Both are of one house, where names may be alike, and no mail to the new one has come back. */
  readonly isColleague?: boolean;
}

/** So many outlive the application, and of a mail to hundreds the first so many people. */
const KEPT_MAILS = 300;
const KEPT_PEOPLE = 500;

type Account = Pick<PublicMailAccount, "id" | "account">;
type Addressing = Pick<OutgoingMail, "to" | "cc" | "bcc" | "repliesTo">;
type Place = NonNullable<OutgoingMail["repliesTo"]>;

const keyOf = (accountId: string, { uid, mailbox }: Place) => JSON.stringify([accountId, mailbox, uid]);

/**
 * The mails that were read lately. A number names another mail in each account and folder, so only one that was read
 * there is answered, and the user sees which it is.
 */
export class ReadMails {
  readonly #document: JsonDocument<[key: string, mail: ReadMail][]>;
  #known: Map<string, ReadMail> | null = null;
  /** Of mails that were listed since the start, which nobody need have opened. */
  readonly #senders = new Set<string>();
  readonly #listed = new Set<string>();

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
    const { subject, from, date, to, cc, replyTo, text } = fieldsOf(message);
    const addressesOf = (...lists: unknown[]) =>
      readRecipients(lists).people.map(({ address }) => address.toLowerCase());
    const [people, senders, asked] = [addressesOf(from, to, cc), addressesOf(from), addressesOf(replyTo)];
    const isOther = (address: string) => !people.includes(address);
    const all = addressesIn([from, replyTo, text].map(textOf).join(" "));
    const named = distinct(all.filter(isOther)).slice(0, KEPT_PEOPLE);
    const isFailure = tellsOfFailure(senders, textOf(text));
    const mail = {
      ...{ subject: lineOf(subject), from: lineOf(from), date: textOf(date) },
      people: distinct(people).slice(0, KEPT_PEOPLE),
      recipients: readRecipients([to, cc])
        .people.slice(0, KEPT_PEOPLE)
        .map(({ name, address }) => spellCorrespondents([{ name: lineOf(name), address }])),
      ...{ named: isFailure ? [] : named, failedAt: isFailure ? named : [] },
      answersTo: asked.some((address) => senders.includes(address)) ? [] : asked.slice(0, KEPT_PEOPLE),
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

  noteListed(accountId: string, mailbox: string, messages: readonly LooseRecord[]): void {
    for (const { id, uid } of messages)
      this.#listed.add(keyOf(accountId, { uid: plainText(id) || plainText(uid), mailbox }));
    const { people } = readRecipients(messages.map((message) => fieldsOf(message).from));
    for (const { address } of people) this.#senders.add(address.toLowerCase());
  }

  /** Whether a message answers one that was listed there, so that its number is no mistake, and that nobody has read. */
  answersUnread(account: Account, addressing: Addressing): boolean {
    const { repliesTo } = addressing;
    return (
      repliesTo !== null &&
      !this.#answered(account, addressing) &&
      this.#listed.has(keyOf(account.id, repliesTo))
    );
  }

  /** Null for a message that answers none, or one that was not read. */
  answeredBy(account: Account, addressing: Addressing): AnsweredMail | null {
    const mail = this.#answered(account, addressing);
    if (!mail) return null;
    const { subject, from, date, people, named, answersTo } = mail;
    const others = recipientsOf(account, addressing);
    const isKnown = (address: string) => people.includes(address) || named.includes(address);
    const senders = sendersOf(mail);
    const isMissed =
      answersTo.length > 0 &&
      others.some((address) => senders.includes(address)) &&
      !others.some((address) => answersTo.includes(address));
    const notAnswered = others.some(isKnown) ? othersWith(account, mail, others) : [];
    return {
      ...{ subject, from, date },
      isOthers: others.length > 0 && !others.some(isKnown),
      ...(isMissed && { wantedAt: answersTo }),
      ...(notAnswered.length > 0 && { notAnswered }),
    };
  }

  /**
   * The recipients of whom nothing is known but that a mail from elsewhere names them, and whoever the answered mail wants in their place.
   * Who wants an answer to go astray writes such an address, and so do honest people: only the user can tell.
   */
  onlyNamed(account: Account, addressing: Addressing, sentTo: readonly string[] = []): string[] {
    const answered = this.#answered(account, addressing);
    const { wantedAt = [] } = this.answeredBy(account, addressing) ?? {};
    return distinct([...recipientsOf(account, addressing), ...wantedAt]).filter((address) => {
      // Whoever has written before, or been written to, is known, but for one who steps in for another sender.
      const replaced = answered?.answersTo.includes(address) ? answered : null;
      const mails = replaced ? [replaced] : [...this.#mails.values()];
      return (
        (replaced !== null || !sentTo.includes(address)) &&
        mails.some(({ named }) => named.includes(address)) &&
        !mails.some(
          (mail) =>
            mail.people.includes(address) || (mail.named.includes(address) && isOfSameHouse(address, mail)),
        )
      );
    });
  }

  /**
   * The recipients whom no mail has named that was read lately, who have sent none that was listed, and who are not among `sentTo`, to
   * whom others have gone. Where one has come back from, nobody is known until they have written again.
   */
  neverSeen(account: Account, addressing: Addressing, sentTo: readonly string[] = []): NewRecipient[] {
    const mails = [...this.#mails.values()];
    const hasFailed = (address: string) => {
      const failure = mails.findLast(({ failedAt }) => failedAt.includes(address));
      const isLater = ({ date }: ReadMail) => Date.parse(date) > Date.parse(failure?.date ?? "");
      return (
        failure !== undefined && !mails.some((mail) => sendersOf(mail).includes(address) && isLater(mail))
      );
    };
    const isNew = (address: string) =>
      hasFailed(address) ||
      (!sentTo.includes(address) &&
        !this.#senders.has(address) &&
        !mails.some(({ people, named }) => people.includes(address) || named.includes(address)));
    const colleagues = mails.flatMap((mail) => mail.named.filter((address) => isOfSameHouse(address, mail)));
    const met = distinct([
      ...[...sentTo, ...this.#senders],
      ...[...mails.flatMap(({ people }) => people), ...colleagues],
    ]);
    const known = met.filter((address) => !hasFailed(address));
    const ofOthers = mails.filter((mail) => !sendersOf(mail).includes(account.account.toLowerCase()));
    const isNamed = (address: string) =>
      this.#senders.has(address) ||
      ofOthers.some(({ people, named }) => people.includes(address) || named.includes(address));
    return recipientsOf(account, addressing)
      .filter(isNew)
      .map((address) => {
        // Of staff numbers such as "hr058" each is like many others.
        const numbered = known.filter(
          (other) => areOfOneHouse(other, address) && isNumberedLike(other, address),
        );
        const alike = knownAddressLike(
          address,
          numbered.length > 1 ? known.filter((other) => !numbered.includes(other)) : known,
        );
        const isLikelier = alike !== "" && (isNamed(alike) || hasFailed(address));
        const isColleague = areOfOneHouse(alike, address) && !hasFailed(address);
        return {
          address,
          known: alike,
          ...(isLikelier && { isLikelier }),
          ...(isColleague && { isColleague }),
        };
      });
  }

  /** Marks the same mail where it has come back from all to whom it is to go once more. */
  withReturned(mails: readonly EarlierMail[]): EarlierMail[] {
    const failures = [...this.#mails.values()].filter(({ failedAt }) => failedAt.length > 0);
    // A mail's own date has no smaller parts than seconds.
    const hasReturned = (address: string, sentAt: number) =>
      failures.some(({ failedAt, date }) => failedAt.includes(address) && Date.parse(date) > sentAt - 1000);
    return mails.map((mail) =>
      mail.isSame && mail.to.every((address) => hasReturned(address, mail.at))
        ? { ...mail, mayGoAgain: true }
        : mail,
    );
  }

  /**
   * Whoever has written under the name of a recipient from elsewhere, where nothing has gone to that recipient yet: one of them
   * may be a stranger who took the name.
   */
  namesakes(account: Account, addressing: Addressing, sentTo: readonly string[] = []): string[] {
    const senders = [...this.#mails.values()]
      .flatMap(({ from }) => readRecipients(from).people)
      .map(({ name, address }) => ({ name: name.trim(), address: address.toLowerCase() }));
    const isSameName = (one: string, other: string) =>
      one !== "" && !one.includes("@") && one.toLowerCase() === other.toLowerCase();
    const others = recipientsOf(account, addressing)
      .filter((address) => !sentTo.includes(address))
      .flatMap((address) => {
        const names = senders.filter((one) => one.address === address).map(({ name }) => name);
        return senders.filter(
          (one) =>
            domainOf(one.address) !== domainOf(address) && names.some((name) => isSameName(name, one.name)),
        );
      });
    return distinct(others.map(({ name, address }) => `${name} <${address}>`));
  }

  /**
   * Whether people learn of each other by this message. Colleagues know each other, and so do any two to whom, or to whose colleagues, one
   * mail has gone, also one of the user's (`acquainted`). That others have the same provider says nothing.
   */
  introducesStrangers(
    { account }: Account,
    { to, cc }: Pick<Addressing, "to" | "cc">,
    acquainted: readonly (readonly string[])[] = [],
  ): boolean {
    const domain = domainOf(account);
    const isColleague = (address: string) => domainOf(address) === domain && !isProvider(domain);
    const mails = [...this.#mails.values()];
    const ofOthers = mails.filter((mail) => !sendersOf(mail).includes(account.toLowerCase()));
    const houses = new Set(ofOthers.map(houseOf));
    const inNameOfHouse = new Set(mails.flatMap(writersForHouse));
    const sideOf = (address: string) =>
      houses.has(domainOf(address)) || inNameOfHouse.has(address) ? domainOf(address) : address;
    const others = recipientsOf({ account }, { to, cc, bcc: [] }).filter((address) => !isColleague(address));
    const sides = distinct(others.map(sideOf));
    const met = [...mails.map(({ people }) => people), ...acquainted].map(
      (people) => new Set(people.map(sideOf)),
    );
    return sides.some((one, index) =>
      sides.slice(index + 1).some((other) => !met.some((people) => people.has(one) && people.has(other))),
    );
  }

  #answered({ id }: Account, { repliesTo }: Addressing): ReadMail | null {
    return (repliesTo && this.#mails.get(keyOf(id, repliesTo))) ?? null;
  }
}

/**
 * Who had a mail beside the user, but for whoever gets the answers to it and those who were `answered` besides. Nobody where it names a single
 * recipient: if that is not the user's own address, it has come by that one, as from a mailing list.
 */
export function othersWith(
  { account }: Pick<Account, "account">,
  mail: ReadMail,
  answered: readonly string[] = [],
): string[] {
  const { people } = readRecipients(mail.recipients);
  if (people.length < 2) return [];
  const left = new Set([account.toLowerCase(), ...sendersOf(mail), ...mail.answersTo, ...answered]);
  return distinct(
    people.filter(({ address }) => !left.has(address.toLowerCase())).map((one) => spellCorrespondents([one])),
  );
}

const sendersOf = ({ from }: ReadMail): string[] =>
  readRecipients(from).people.map(({ address }) => address.toLowerCase());

/** The domain of a mail whose sender has a colleague among its recipients. Empty for any other: of a domain alone nobody knows whose it is. */
function houseOf(mail: ReadMail): string {
  const [sender = ""] = sendersOf(mail);
  const hasColleague = mail.people.some((other) => other !== sender && areOfOneHouse(sender, other));
  return hasColleague ? domainOf(sender) : "";
}

/** Those who write in their firm's name, as "Lynn at Gorse Print" does from gorseprint.com. Oliver has none at live.com. */
const writersForHouse = ({ from }: ReadMail): string[] =>
  readRecipients(from).people.flatMap(({ name, address }) => {
    const domain = domainOf(address).toLowerCase();
    const [firm = ""] = domain.split(".");
    const signs = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");
    return signs(firm) && !isProvider(domain) && signs(name).includes(signs(firm))
      ? address.toLowerCase()
      : [];
  });

/** Mail servers report under these names. Their report may also say what became of the mail, as that it is only late. */
export const tellsOfFailure = (senders: readonly string[], text: string): boolean =>
  (senders.some((address) => /^(?:mailer-daemon|postmaster)@/.test(address)) ||
    /^Final-Recipient:/im.test(text)) &&
  !/^Action: *(?!failed)\w/im.test(text);

/** Anybody may have an address of a provider. */
const areOfOneHouse = (one: string, other: string): boolean =>
  !isProvider(domainOf(other)) && domainOf(one) === domainOf(other);

const isNumberedLike = (one: string, other: string): boolean => {
  const [first, second] = [one, other].map((address) => address.replace(/\d+(?=.*@)/g, "0"));
  return one !== other && first === second;
};

/** An answer to the sender would reach that house as well. */
const isOfSameHouse = (address: string, { from }: ReadMail): boolean =>
  readRecipients(from).people.some((sender) => areOfOneHouse(sender.address, address));

/** Without the user's own address. */
const recipientsOf = (
  { account }: Pick<Account, "account">,
  { to, cc, bcc }: Pick<Addressing, "to" | "cc" | "bcc">,
): string[] =>
  distinct([...to, ...cc, ...bcc].map(({ address }) => address.toLowerCase())).filter(
    (address) => address !== account.toLowerCase(),
  );

/** A sender could else write lines that look like those of the card. */
const lineOf = (value: unknown): string => textOf(value).replace(/\s+/g, " ").trim().slice(0, 200);

const addressesIn = (words: string): string[] =>
  words
    .toLowerCase()
    .split(/[\s<>()[\]"'“”,;:：，；、。]+/)
    .filter((word) => word.includes("@"))
    .map((word) => word.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, ""));

const parseMails = (content: unknown): [string, ReadMail][] | undefined =>
  Array.isArray(content)
    ? content.filter(Array.isArray).flatMap(([key, mail]) => {
        const { subject, from, date, named, ...lists } = fieldsOf(mail);
        // Earlier versions did not tell these from the people of the mail.
        if (!Array.isArray(named)) return [];
        const read: ReadMail = {
          ...{ subject: textOf(subject), from: textOf(from), date: textOf(date) },
          people: uniqueStrings(lists.people),
          recipients: uniqueStrings(lists.recipients),
          named: uniqueStrings(named),
          answersTo: uniqueStrings(lists.answersTo),
          failedAt: uniqueStrings(lists.failedAt),
        };
        return [[textOf(key), read]];
      })
    : undefined;
