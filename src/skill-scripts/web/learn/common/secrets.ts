import { isSensitiveName } from "../../model/index.ts";

const LONG_RUN = /[a-z\d]{20,}/gi;
const isRandom = (run: string) => /\d/.test(run) && /[a-z]/i.test(run);

/** No word or number is a run of twenty mixed letters and digits, and nearly every key is. */
export const looksLikeToken = (text: string) => (text.match(LONG_RUN) ?? []).some(isRandom);

export const withoutTokens = (text: string) =>
  text.replace(LONG_RUN, (run) => (isRandom(run) ? "<redacted>" : run));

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
