import { createRequire } from "node:module";
import type AddressParser from "nodemailer/lib/addressparser";
import { type Correspondent, usualAddress, withUsualSigns } from "../../shared/addresses/index.ts";
import { decodeMail } from "../../shared/charsets/index.ts";
import { plainText } from "../../shared/values/index.ts";

/** Loaded by the first mail, since the application's start waits for this file. */
const addressParser = (): typeof AddressParser =>
  createRequire(import.meta.url)("nodemailer/lib/addressparser");

const MAX_ADDRESS_LENGTH = 320;

export const isMailAddress = (text: string): boolean =>
  text.length <= MAX_ADDRESS_LENGTH && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

/** The SMTP library reads these as the borders of further addresses, which no card has shown as such. */
const ADDRESS_SYNTAX = /[,;:<>()"]/;

/** Takes a list, or one text of entries. `rejected` holds the words of those that name no address. */
export function readRecipients(value: unknown): { people: Correspondent[]; rejected: string[] } {
  const parse = addressParser();
  const lists = (Array.isArray(value) ? value : [value]).map((entry) => withBorders(plainText(entry)));
  const read = (text: string): Correspondent[] =>
    parse(text, { flatten: true }).map(({ name, address }) => ({
      name: decodeWords(name),
      address: usualAddress(address),
    }));
  const entries = lists.flatMap(read);
  const parts = lists.flatMap((list) => list.split(/[,;]/));
  // The parser leaves out what stands in brackets, as in "li(at)a.test".
  const asWritten = (name: string) =>
    parts.find((part) => read(part).some((entry) => entry.name === name))?.trim() ?? name;
  const isRecipient = ({ address }: Correspondent) => isMailAddress(address) && !ADDRESS_SYNTAX.test(address);
  return {
    people: entries.filter(isRecipient),
    rejected: entries
      .filter((entry) => !isRecipient(entry))
      .map(({ name, address }) => address || (name && asWritten(name)))
      .filter(Boolean),
  };
}

/**
 * Where to leave a mailing list, from the header that names its ways. Only the page where there is one: the address of a
 * mail for it holds a mark of the reader, and such marks look like passwords to whoever checks what the model gets.
 */
export function wayOutOf(listUnsubscribe: string): string {
  const ways = listUnsubscribe.replace(/\s+/g, "").match(/(?<=<)[^<>]+/g) ?? [];
  return ways.find((way) => /^https?:/i.test(way)) ?? ways[0] ?? "";
}

/** Some write no comma between addresses. */
const withBorders = (recipients: string): string =>
  withUsualSigns(recipients).replace(/"(?:\\.|[^"\\])*"|>\s*(?=["<\p{L}\p{N}])/gsu, (part) =>
    part.startsWith(">") ? ">," : part,
  );

/** A name that was copied from a mail's source. */
const decodeWords = (name: string): string =>
  name.replace(/=\?([\w-]+)\?([bq])\?([^?]*)\?=(?:\s+(?==\?))?/gi, (_word, charset, form, code: string) => {
    const signs = code
      .replaceAll("_", " ")
      .replace(/=([\da-f]{2})/gi, (_sign, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
    const bytes = /b/i.test(form) ? Buffer.from(code, "base64") : Buffer.from(signs, "latin1");
    return decodeMail(bytes, [`charset=${charset}`]);
  });
