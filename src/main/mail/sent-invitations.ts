/* An entry in somebody's calendar is changed or called off only under the UID with which it came, and by a higher SEQUENCE. */

import type { CalendarEntry } from "../../shared/calendar/index.ts";
import { distinct } from "../../shared/values/index.ts";

/** As the recipients of a mail have got it. */
export type SentEntry = Pick<CalendarEntry, "title" | "start" | "isCanceled"> & {
  /** Empty where the file has none. */
  readonly uid: string;
  readonly sequence: number;
};

const MOST_TOLD = 10;
const MADE_ELSEWHERE = "Only one that went out in another way can have it.";

/**
 * What the model has to hear of the entries that it is about to send: that one calls off nothing, leaves a meeting in place that it
 * seems to move, or is older than what they have. `sent` is what the same people have got, in order.
 */
export function tellStrayEntries(entries: readonly SentEntry[], sent: readonly SentEntry[]): string[] {
  const newestOf = ({ uid }: SentEntry) =>
    sent
      .filter((other) => uid !== "" && other.uid === uid)
      .toSorted((one, other) => one.sequence - other.sequence)
      .at(-1);
  const standing = sent.filter(
    (entry, index) => !entry.isCanceled && !sent.slice(index + 1).some(({ uid }) => uid === entry.uid),
  );
  const list = (some: readonly SentEntry[]) => some.slice(-MOST_TOLD).map(told).join("; ");
  const passedOver = entries.flatMap((entry) => {
    const newest = newestOf(entry);
    if (!newest || entry.sequence > newest.sequence) return [];
    if (entry.sequence === newest.sequence && !isChanged(newest, entry)) return [];
    const known = newest.isCanceled ? "its cancellation" : `it for ${newest.start}`;
    return `Calendars would pass over ${told(entry)}: it has SEQUENCE ${entry.sequence}, and these people have got ${known} with SEQUENCE ${newest.sequence}. Write a higher one.`;
  });
  const fresh = entries.filter((entry) => !newestOf(entry)).slice(0, MOST_TOLD);
  const strays = fresh.flatMap((entry) => {
    if (!entry.isCanceled) {
      const beside = list(standing.filter((other) => mayBeMoved(other, entry)));
      return beside
        ? `${told(entry)} would stand in their calendars beside ${beside}. If it is the same meeting, give it the UID that it has there and a higher SEQUENCE.`
        : [];
    }
    const theirs =
      standing.length > 0
        ? `They have got ${list(standing)}. To call one of these off, write its UID and a higher SEQUENCE.`
        : MADE_ELSEWHERE;
    return `The cancellation of ${told(entry)} would cancel nothing: no invitation with this UID has gone to these people from here. ${theirs}`;
  });
  return [...passedOver.slice(0, MOST_TOLD), ...strays];
}

/** The meetings that these entries move, as they stand in the calendars by now. `sent` is what their recipients have got, in order. */
export const findMoved = (entries: readonly SentEntry[], sent: readonly SentEntry[]): SentEntry[] =>
  entries.flatMap((entry) => {
    const standing = sent.findLast(({ uid }) => uid !== "" && uid === entry.uid);
    return standing && !standing.isCanceled && !entry.isCanceled && isChanged(standing, entry)
      ? standing
      : [];
  });

/** Who has got one of these entries, and has it as it was before it was moved or called off. */
export function findUntold(
  entries: readonly SentEntry[],
  mails: readonly { readonly recipients: readonly string[]; readonly entries: readonly SentEntry[] }[],
): string[] {
  const untold = entries.flatMap((entry) => {
    const theirs = new Map(
      mails.flatMap((mail) => {
        const latest = mail.entries.findLast(({ uid }) => uid !== "" && uid === entry.uid);
        return latest ? mail.recipients.map((address) => [address, latest] as const) : [];
      }),
    );
    return [...theirs].filter(([_address, latest]) => isChanged(latest, entry));
  });
  return distinct(untold.map(([address]) => address));
}

const isChanged = (earlier: SentEntry, later: SentEntry): boolean =>
  Date.parse(earlier.start) !== Date.parse(later.start) || earlier.isCanceled !== later.isCanceled;

/** Only the model knows whether it is another meeting of that name. */
function mayBeMoved(earlier: SentEntry, later: SentEntry): boolean {
  const [one, other] = [earlier.title.toLowerCase(), later.title.toLowerCase()];
  const isAlike = one !== "" && other !== "" && (one.includes(other) || other.includes(one));
  return isAlike && Date.parse(earlier.start) > Date.now();
}

const told = ({ uid, title, start }: SentEntry): string =>
  `${JSON.stringify(title)} (${start}, ${uid ? `UID ${uid}` : "without a UID"})`;
