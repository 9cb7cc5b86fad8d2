/** The address, or null for a text that is none. */
export function parseUrl(text: string, base?: string): URL | null {
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}

/** In place of `URL.canParse`: after some thousand calls, Node's refuses addresses with an umlaut or an accent. */
export function isUrl(text: string, base?: string): boolean {
  return parseUrl(text, base) !== null;
}

/** Whether an address leads to this machine. False for a text that is no address. */
export function isLoopbackUrl(url: string): boolean {
  return isUrl(url) && /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/.test(new URL(url).hostname);
}

/** Whether an address names a file of this machine. False for anything else that a call may give. */
export function isFileUrl(url: unknown): url is string {
  const named = typeof url === "string" ? parseUrl(url) : null;
  return named?.protocol === "file:" && named.hostname === "";
}

/** For an address from which code comes, or to which secrets go: plain http is for this machine only. */
export function isSecureAddress(address: string): boolean {
  if (!isUrl(address)) return false;
  const url = new URL(address);
  return url.protocol === "https:" || (url.protocol === "http:" && isLoopbackUrl(address));
}

/**
 * Up to where Chinese or Arabic punctuation takes the sentence up again, or its words: "C语言" may be a page, but no host and no
 * file ends in ".html这里".
 */
const WRITTEN_ADDRESS =
  /^(?:https?:\/\/|www\.)(?:(?!(?!\p{sc=Latin})\p{L}(?<=[.:][a-z\d]+\p{L}))[^\s\u3001-\u3003\u3008-\u3011\uff01-\uff0f\uff1a-\uff1f“”‘’«»،؛؟])*/iu;

/** The web address with which a text begins. Undefined for one that begins otherwise. */
export const addressAtStart = (text: string): string | undefined => WRITTEN_ADDRESS.exec(text)?.[0];

/** Whom a mail comes from or goes to. */
export interface Correspondent {
  /** Empty when none is given. */
  readonly name: string;
  readonly address: string;
}

/** Chinese and Arabic words may touch one. */
const MAIL_ADDRESS =
  /(?<![\p{sc=Latin}\p{N}_.+-])[\p{sc=Latin}\p{N}_.+-]+@(?:[\p{sc=Latin}\p{N}-]+\.)+\p{sc=Latin}{2,}/gu;

/** Each once. */
export const mailAddressesIn = (text: string): string[] => [
  ...new Set(text.toLowerCase().match(MAIL_ADDRESS)),
];

/** Of a mail address. */
export const domainOf = (address: string): string =>
  (/@([^@]*)$/.exec(address)?.[1] ?? "").trim().toLowerCase();

/** Chinese and Arabic keyboards have signs of their own for those in and between addresses. */
const SIGNS = new Map(
  Object.entries({ "，": ",", "、": ",", "،": ",", "；": ";", "؛": ";", "＜": "<", "＞": ">", "＠": "@" }),
);

/** Of a list of recipients. A quoted name keeps all its signs. */
export const withUsualSigns = (recipients: string): string =>
  recipients.replace(/"(?:\\.|[^"\\])*"|[，、،；؛＜＞＠]/gs, (part) => SIGNS.get(part) ?? part);

/** As a mail to it goes out, whichever keyboard has typed it. */
export const usualAddress = (address: string): string => address.normalize("NFKC").replaceAll("。", ".");

/** As mail spells them: without the quotation marks, "Berg, Ingrid" would read as two people. */
export const spellCorrespondents = (people: readonly Correspondent[]): string =>
  people
    .map(({ name, address }) => {
      if (!name || !address || name === address) return address || name;
      const isPlain = /^[\p{L}\p{M}\p{N} '’-]*$/u.test(name);
      return `${isPlain ? name : `"${name.replace(/["\\]/g, "\\$&")}"`} <${address}>`;
    })
    .filter(Boolean)
    .join(", ");
