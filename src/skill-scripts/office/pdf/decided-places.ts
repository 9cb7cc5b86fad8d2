import { isBlack, isOver, type NamesOnScans, type PlaceOnScan } from "./names-on-scans.ts";
import { plain } from "./plain-text.ts";
import type { ScannedWord } from "./scanned-words.ts";
import { type Box, UNREAD_SIGN } from "./signs-in-ink.ts";

/** A place on a scan is named by its page and its upper left corner, which the same scan gives again. */
export const numberOf = (page: number, { x, y }: Box) => [page, x, y].map(Math.round).join("-");

export const isAt = (number: string, page: number, { x, y, width, height }: Box) => {
  const [there, left = 0, top = 0] = number.split("-").map(Number);
  return there === page && left + 1 > x && left < x + width - 1 && top + 1 > y && top < y + height - 1;
};

/** With the count of its signs, since a shorter name may begin at the same sign. */
export function numberOfPlace({ page, place }: PlaceOnScan): string {
  const [first] = place;
  if (!first) throw new Error("A place has signs.");
  return `${numberOf(page, first)}-${place.length}`;
}

const signsOf = (number: string) => Number(number.split("-")[3] ?? 1);

/**
 * What stands under a number, of whichever reading told it: its first sign begins there, while one before it may reach over the
 * same point. It may be any name of that length.
 */
export function placeAt(
  number: string,
  readings: readonly (readonly [number, readonly ScannedWord[]])[],
  phrases: readonly string[],
): PlaceOnScan | undefined {
  const [left, count] = [Number(number.split("-")[1]), signsOf(number)];
  const apart = ({ place: [first] }: PlaceOnScan) => Math.abs((first?.x ?? 0) - left);
  const phrase = phrases.filter((one) => [...plain(one)].length === count).join(" ");
  return readings
    .flatMap(([page, words]) =>
      words.flatMap((word, index) =>
        isAt(number, page, word) ? { page, phrase, place: words.slice(index, index + count), words } : [],
      ),
    )
    .sort((one, other) => apart(one) - apart(other))[0];
}

/** A number means what was told under it, and nothing that begins or ends elsewhere. */
const isNamed = (numbers: readonly string[], { page, place }: PlaceOnScan) => {
  const [first] = place;
  return (
    first !== undefined &&
    numbers.some((number) => signsOf(number) === place.length && isAt(number, page, first))
  );
};

const isWithin = ({ page, place }: PlaceOnScan, places: readonly PlaceOnScan[]) =>
  place.every((word) => isBlack(page, word, places));

/** Such a place has as many signs as names that were found nowhere, and may be any of them. */
const isOfUnreadName = (phrase: string) => phrase.endsWith("?");

/** What is within a longer name was only told to be black with it. */
export const blackNames = (places: readonly PlaceOnScan[]): string[] =>
  places
    .filter(
      (one) =>
        !isOfUnreadName(one.phrase) ||
        !places.some((other) => other.place.length > one.place.length && isWithin(one, [other])),
    )
    .flatMap(({ phrase }) => (isOfUnreadName(phrase) ? [phrase, phrase.slice(0, -1)] : phrase));

/** The nearest text on one side, which tells a name from the same signs elsewhere in its line. */
const besideOf = ({ place, words }: PlaceOnScan, side: -1 | 1) => {
  const [first, last] = [place[0], place.at(-1)] as [ScannedWord, ScannedWord];
  const others =
    side < 0 ? words.slice(0, words.indexOf(first)).reverse() : words.slice(words.indexOf(last) + 1);
  const at = others.findIndex(({ text }) => /[\p{L}\p{N}]/u.test(text));
  return { text: others[at]?.text, isNext: !others.slice(0, at).some(({ text }) => text === UNREAD_SIGN) };
};

/** Each reading may place the same signs elsewhere in their line, and leave out those beside them. */
const isSameSign = (one: PlaceOnScan, other: PlaceOnScan): boolean => {
  const [here, there] = [one.place[0], other.place[0]];
  if (one.page !== other.page || one.phrase !== other.phrase || !here || !there) return false;
  if (Math.abs(here.y + here.height / 2 - there.y - there.height / 2) > here.height / 2) return false;
  const sides = ([-1, 1] as const).map((side) => {
    const [beside, otherBeside] = [besideOf(one, side), besideOf(other, side)];
    const isSame = beside.text === otherBeside.text;
    return { isSame, isOther: !isSame && beside.isNext && otherBeside.isNext };
  });
  return sides.some(({ isSame }) => isSame) && !sides.some(({ isOther }) => isOther);
};

/** What the caller has said of a place holds, whatever it looks like and whichever reading told of it. */
export function decisions(toBlack: readonly string[], toOpen: readonly string[]) {
  const onScans: PlaceOnScan[] = [];
  const unsure: PlaceOnScan[] = [];
  const opened: PlaceOnScan[] = [];
  /** Whatever was decided, since other names are found by these. */
  const all: NamesOnScans = { found: [], unsure: [] };
  /** Answers what is black now and was not before. */
  const decide = (places: NamesOnScans): PlaceOnScan[] => {
    const isOpen = (one: PlaceOnScan) =>
      isNamed(toOpen, one) ||
      // Another reading may place its first sign a little beside.
      isWithin(
        one,
        opened.filter(({ phrase }) => phrase === one.phrase),
      );
    const isKnown = ({ page, phrase, place }: PlaceOnScan) =>
      unsure.some((one) => one.phrase === phrase && place.some((word) => isBlack(page, word, [one])));
    const found = places.found.filter((one) => !isOpen(one));
    opened.push(...[...places.found, ...places.unsure].filter(isOpen));
    all.found.push(...places.found);
    all.unsure.push(...places.unsure);
    onScans.push(...found);
    unsure.push(...places.unsure.filter((one) => !isOpen(one) && !isKnown(one)));
    return found;
  };
  /**
   * What only a later reading finds is never black by itself: it may be a name that the caller left open, or would have, had it
   * been told.
   */
  const askAbout = (places: readonly PlaceOnScan[]) => {
    opened.push(...places.filter((one) => isNamed(toOpen, one)));
    const isOpened = (one: PlaceOnScan) => opened.some((other) => isSameSign(one, other));
    decide({ found: [], unsure: places.filter((one) => !isWithin(one, onScans) && !isOpened(one)) });
  };
  /** What begins within a black name is only asked about from where that name ends. */
  const behindBlack = (one: PlaceOnScan): PlaceOnScan => {
    const start = one.place.findIndex((word) => !isBlack(one.page, word, onScans));
    return start > 0 ? { ...one, place: one.place.slice(start) } : one;
  };
  /**
   * One that shares a sign with a name that is black was cut out wrongly. A longer one may go on behind that name, but what
   * is left of as many signs as a name has is too short for it.
   */
  const isAsked = ({ page, phrase, place }: PlaceOnScan) =>
    !onScans.some(
      (one) =>
        one.page === page &&
        (one.place.length >= place.length || isOfUnreadName(phrase)) &&
        place.some((word) => one.place.some((black) => isOver(black, word))),
    );
  const takeMeant = () => {
    const isMeant = (one: PlaceOnScan) =>
      (toBlack.includes("all") && isAsked(one)) || isNamed(toBlack, behindBlack(one));
    const left = unsure.splice(0);
    const meant = left.filter(isMeant).map(behindBlack);
    unsure.push(...left.filter((one) => !isMeant(one)));
    return meant;
  };
  /** Whoever looks at a place that looks like one name sees whether it is another. */
  const isAskedOnce = ({ page, phrase, place }: PlaceOnScan) => {
    if (!isOfUnreadName(phrase)) return true;
    const others = [...unsure, ...opened].filter((one) => !isOfUnreadName(one.phrase));
    return 2 * place.filter((word) => isBlack(page, word, others)).length < place.length;
  };
  const asked = () =>
    unsure
      .filter((one) => isAsked(one) && isAskedOnce(one))
      .map(behindBlack)
      .filter((one) => !isNamed(toOpen, one));
  /** Names that were recognised, and that an answer to a question about another name has uncovered. */
  const uncovered = () =>
    all.found.filter(
      (one) =>
        isNamed(toOpen, one) &&
        !isWithin(one, onScans) &&
        all.unsure.some(
          (other) => other.phrase !== one.phrase && numberOfPlace(other) === numberOfPlace(one),
        ),
    );
  return { onScans, unsure, all, decide, askAbout, takeMeant, asked, uncovered };
}
