import { domainOf, mailAddressesIn } from "../addresses/index.ts";
import { type CalendarEntry, tellEntry } from "../calendar/index.ts";
import type { FileContents } from "../channels/index.ts";
import { distinct, firstNames, type LooseRecord, textOf } from "../values/index.ts";
import { mailRecipients } from "./tool-input.ts";

/** All that tells who a mail is from, and of whom it speaks. */
export const wordsOfMail = (mail: LooseRecord, from = ""): string =>
  [from, mailRecipients(mail), ...[mail.subject, mail.text, mail.html].map(textOf)].join("\n");

const wordsIn = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** A letterhead has one or two. */
const FEWEST_LISTED = 3;

/** By the codes of their sentences, in words for the model, which may not know the file's own. */
export const UNSEEN_KINDS = {
  FILE_ENTRIES: "a calendar entry",
  FILE_ENTRIES_CANCELED: "the cancellation of a calendar entry",
  FILE_ENTRIES_ACCEPTED: "the acceptance of an invitation",
  FILE_ENTRIES_DECLINED: "the refusal of an invitation",
  FILE_ENTRIES_TENTATIVE: "the tentative acceptance of an invitation",
  FILE_ADDRESSES: "email addresses of people who do not get this email",
  FILE_ADDRESSES_BESIDE: "email addresses of others at the domain of those who get this email",
  FILE_COMMENTS: "comments",
  FILE_COMMENTS_BY: "comments",
  FILE_HIDDEN_TEXT: "hidden text",
  FILE_CHANGES: "tracked changes",
  FILE_HIDDEN_SHEETS: "hidden sheets",
  FILE_HIDDEN_COLUMNS: "hidden columns",
  FILE_HIDDEN_ROWS: "hidden rows",
  FILE_HIDDEN_SLIDES: "hidden slides",
  FILE_NOTES: "speaker notes",
  FILE_PLACE: "the place where the photo or video was taken, in its metadata",
  FILE_PHOTO_PLACES: "photos or videos with the place where they were taken, in their metadata",
  FILE_CROPPED: "pictures whose cropped parts are still in the file",
  FILE_PROPERTIES: "file properties such as an author or keywords",
  FILE_PEOPLE_WITHIN: "photos, workbooks or other files within it that name their author",
  FILE_UNREAD: "contents that could not be checked",
} as const;

interface UnseenPart {
  readonly code: keyof typeof UNSEEN_KINDS;
  readonly params: Record<string, string | number>;
}

/** What becomes of it for those who get it. */
function codeOfEntry({ answer, isCanceled }: CalendarEntry) {
  if (answer) return `FILE_ENTRIES_${answer}` as const;
  return isCanceled ? "FILE_ENTRIES_CANCELED" : "FILE_ENTRIES";
}

/**
 * What a file holds that its sender may not think of, but its recipients may find. What `mail` names, its sender and the file's own name among
 * it, they know anyway. The times are told in the language and by the clock of whoever reads it.
 */
export function tellUnseen(
  {
    sheets = [],
    entries = [],
    mailAddresses = [],
    comments,
    properties = [],
    people = [],
    peopleWithin = [],
    ...file
  }: FileContents,
  mail: string,
  locale: string,
  joinParts?: Parameters<typeof tellEntry>[2],
): UnseenPart[] {
  const told = (code: UnseenPart["code"], params: UnseenPart["params"] = {}) => [{ code, params }];
  const hiddenOf = (all: readonly { name: string; isHidden?: boolean }[]) =>
    all.filter(({ isHidden }) => isHidden).map(({ name }) => name);
  const hiddenSheets = hiddenOf(sheets);
  const hiddenColumns = hiddenOf(sheets.flatMap(({ isHidden, columns }) => (isHidden ? [] : columns)));
  const { count = 0, authors = [] } = comments ?? {};
  const named = new Set(wordsIn(mail));
  const unknown = (texts: readonly string[]) =>
    texts.filter((text) => !wordsIn(text).every((word) => named.has(word)));
  const texts = unknown([...people, ...properties]);
  const namesWithin = unknown(peopleWithin);
  const known = mailAddressesIn(mail);
  const others = mailAddresses.filter((address) => !known.includes(address));
  const domains = distinct(others.map(domainOf));
  // A firm's people know each other's. Those of a large mail service do not, so they are still told.
  const areBeside = domains.every((domain) => known.map(domainOf).includes(domain));
  const entriesOf = (code: UnseenPart["code"]) =>
    firstNames(
      entries
        .filter((entry) => codeOfEntry(entry) === code)
        .map((entry) => tellEntry(entry, locale, joinParts)),
    );
  return [
    ...distinct(entries.map(codeOfEntry)).flatMap((code) => told(code, { entries: entriesOf(code) })),
    ...(others.length >= FEWEST_LISTED
      ? told(areBeside ? "FILE_ADDRESSES_BESIDE" : "FILE_ADDRESSES", {
          count: others.length,
          domains: firstNames(domains),
        })
      : []),
    ...(count && authors.length ? told("FILE_COMMENTS_BY", { count, authors: firstNames(authors) }) : []),
    ...(count && !authors.length ? told("FILE_COMMENTS", { count }) : []),
    ...(file.hasHiddenText ? told("FILE_HIDDEN_TEXT") : []),
    ...(file.hasChanges ? told("FILE_CHANGES") : []),
    ...(hiddenSheets.length ? told("FILE_HIDDEN_SHEETS", { names: firstNames(hiddenSheets) }) : []),
    ...(hiddenColumns.length ? told("FILE_HIDDEN_COLUMNS", { names: firstNames(hiddenColumns) }) : []),
    ...(file.hiddenRows ? told("FILE_HIDDEN_ROWS", { count: file.hiddenRows }) : []),
    ...(file.hiddenSlides ? told("FILE_HIDDEN_SLIDES", { count: file.hiddenSlides }) : []),
    ...(file.slidesWithNotes ? told("FILE_NOTES", { count: file.slidesWithNotes }) : []),
    ...(file.hasPlace ? told("FILE_PLACE") : []),
    ...(file.hasPhotoWithPlace ? told("FILE_PHOTO_PLACES") : []),
    ...(file.hasCroppedPicture ? told("FILE_CROPPED") : []),
    ...(texts.length ? told("FILE_PROPERTIES", { texts: firstNames(texts) }) : []),
    ...(namesWithin.length ? told("FILE_PEOPLE_WITHIN", { names: firstNames(namesWithin) }) : []),
    ...(file.isUnread ? told("FILE_UNREAD") : []),
  ];
}
