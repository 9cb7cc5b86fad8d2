/* Numbers and dates as they stand in a scanned record. */

/** The first number in it: 15 of "15×10^9/L", 3.2 of "3.2↓ (3.5-9.5)". */
export function numberIn(text: string): number | null {
  const plain = text.normalize("NFKC").replace(/(?<=\d),(?=\d)/g, "");
  const found = /[-+]?(?:\d+(?:\.\d+)?|\.\d+)/.exec(plain);
  return found ? Number(found[0]) : null;
}

/** Null unless the text is a number and nothing else. */
export const exactNumber = (text: string) => (text && Number.isFinite(Number(text)) ? Number(text) : null);

const DATE = /^(\d{4})[-/.年](\d{1,2})[-/.月](\d{1,2})(?!\d)日?(?:[T\s]*(\d{1,2}):(\d\d))?/;

/** In milliseconds. Null for a text that is no date, and for a day that the calendar lacks. */
export function timeOf(text: string): number | null {
  const parts = DATE.exec(text)?.slice(1);
  if (!parts) return null;
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0] = parts.map((part) => Number(part ?? 0));
  const date = new Date(Date.UTC(year, month - 1, day));
  return date.getUTCMonth() === month - 1 ? date.setUTCHours(hour, minute) : null;
}

/** Earliest first, after those without a date. Entries of one date keep their order. */
export function inOrderOfDates<Entry extends { readonly date: string }>(entries: readonly Entry[]): Entry[] {
  const place = ({ date }: Entry) => timeOf(date) ?? Number.MIN_SAFE_INTEGER;
  return [...entries].sort((one, other) => place(one) - place(other));
}
