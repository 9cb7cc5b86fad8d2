import type { StorageState } from "../../../../shared/web-systems/index.ts";
import { namesSignIn, REDACTED } from "../common/secrets.ts";
import { storageEntries } from "../recipe/header-source.ts";

/**
 * Holds no character of JSON's own, so that a document stays one when it is replaced. An address, such as that of
 * the last page, is none, and a short value is a setting.
 */
const KEY = /^(?!https?[:%]|\/|%2F)(?=.*\d)(?=.*[a-z])[\w.+/=%:|~-]{16,}$/i;

/** Takes the values of the login out of a text, under whatever name a page or an answer repeats them. */
export function secretHider(session: StorageState, baseUrl: string): (text: string) => string {
  const secrets = storageEntries(session)
    .filter(({ place }) => place.source === "cookie" || namesSignIn(`${place.key}.${place.jsonPath ?? ""}`))
    .map(({ value }) => value)
    // A cookie may also name the host or the customer.
    .filter((value) => KEY.test(value) && !baseUrl.includes(value));
  const spellings = new Set(secrets.flatMap((secret) => [secret, encodeURIComponent(secret)]));
  return (text) => [...spellings].reduce((rest, secret) => rest.replaceAll(secret, REDACTED), text);
}
