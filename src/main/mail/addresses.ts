import { plainText } from "../../shared/values/index.ts";

const MAX_ADDRESS_LENGTH = 320;

export const isMailAddress = (text: string): boolean =>
  text.length <= MAX_ADDRESS_LENGTH && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

/** The SMTP library reads these as the borders of further addresses, which no card has shown as such. */
const ADDRESS_SYNTAX = /[,;:<>()"]/;

/** Takes a list, or one text of entries. An entry with a display name gives the address in its angle brackets. */
export function normalizeRecipients(value: unknown): { addresses: string[]; rejected: string[] } {
  const entries = Array.isArray(value) ? value.map(plainText) : splitEntries(plainText(value));
  const named = entries
    .flatMap((entry) => entry.match(/(?<=<)[^<>]*(?=>)/g) ?? entry)
    // A Chinese keyboard types signs of full width.
    .map((entry) => entry.normalize("NFKC").replaceAll("。", ".").trim())
    .filter(Boolean);
  const isRecipient = (entry: string) => isMailAddress(entry) && !ADDRESS_SYNTAX.test(entry);
  return { addresses: named.filter(isRecipient), rejected: named.filter((entry) => !isRecipient(entry)) };
}

/** A quoted display name may hold a comma. Chinese and Arabic have commas and semicolons of their own. */
const splitEntries = (text: string): string[] => text.replace(/"[^"]*"(?=\s*<)/g, "").split(/[,;，；、،؛]/);
