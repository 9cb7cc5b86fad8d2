import { createHash } from "node:crypto";
import { isSensitiveName } from "../../model/index.ts";

const LONG_RUN = /[a-z\d]{20,}/gi;
const isRandom = (run: string) => /\d/.test(run) && /[a-z]/i.test(run);

/** No word or number is a run of twenty mixed letters and digits, and nearly every key is. */
export const looksLikeToken = (text: string) => (text.match(LONG_RUN) ?? []).some(isRandom);

export const REDACTED = "<redacted>";

export const withoutTokens = (text: string) =>
  text.replace(LONG_RUN, (run) => (isRandom(run) ? REDACTED : run));

/** Beside "Authorization" and the usual ones against forgery, systems make up their own, such as "X-Auth". */
export const namesSignIn = (name: string) => isSensitiveName(name) || /[cx]srf|jwt|auth(?!or\b)/i.test(name);

/** Stands for a header's value in a recording: its source can still be found, but nobody can send it. */
export const digestOf = (value: string) => `sha256:${createHash("sha256").update(value).digest("hex")}`;

/** A record's id may look like a token too, so for ids only the name counts. */
export function isSecretParameter(name: string, value: string): boolean {
  return isSensitiveName(name) || /^sid$|sessid/i.test(name) || (looksLikeToken(value) && !/id$/i.test(name));
}

/** Feeds, exports and older systems carry the user's key in their links. */
export function withoutSecrets(url: string): string {
  const isKept = (pair: string) => {
    const [name = "", value = ""] = pair.split("=");
    return !isSecretParameter(name, value);
  };
  return url.replace(/;jsessionid=[^/?#]*/i, "").replace(/\?([^#]*)/g, (_, query: string) => {
    const kept = query.split("&").filter(isKept).join("&");
    return kept && `?${kept}`;
  });
}
