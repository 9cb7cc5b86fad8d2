import { OPEN_DATA } from "../data-folder/index.ts";
import { fieldsOf, recordsOf, textOf } from "../values/index.ts";

/** The folder of the user data folder that holds one session file for each system. */
export const SESSIONS_FOLDER = OPEN_DATA.webSessions;

export interface StoredCookie {
  name: string;
  value: string;
  /** May begin with a dot. */
  domain: string;
  path: string;
  secure?: boolean;
}

export interface StorageItem {
  readonly name: string;
  readonly value: string;
}

/** A saved login. Cookies keep the members that the browser gave them beyond those named here. */
export interface StorageState {
  cookies: StoredCookie[];
  origins: { readonly origin: string; readonly localStorage: readonly StorageItem[] }[];
  /** Session storage, which the browser library's own state leaves out. */
  tovixSessionStorage?: { readonly origin: string; readonly sessionStorage: readonly StorageItem[] }[];
}

const itemsOf = (items: unknown): StorageItem[] =>
  recordsOf(items)
    .map(({ name, value }) => ({ name: textOf(name), value: textOf(value) }))
    .filter(({ name }) => name);

const withOrigin = (entries: unknown) => recordsOf(entries).filter(({ origin }) => textOf(origin));

/** What a session file holds. Anything that is no storage state reads as an empty one. */
export function storageStateOf(stored: unknown): StorageState {
  const { cookies, origins, tovixSessionStorage } = fieldsOf(stored);
  const sessionStorage = withOrigin(tovixSessionStorage).map((entry) => ({
    origin: textOf(entry.origin),
    sessionStorage: itemsOf(entry.sessionStorage),
  }));
  return {
    cookies: recordsOf(cookies)
      .filter(({ name, domain }) => textOf(name) && textOf(domain))
      .map((cookie) => ({
        ...cookie,
        name: textOf(cookie.name),
        value: textOf(cookie.value),
        domain: textOf(cookie.domain),
        path: textOf(cookie.path) || "/",
      })),
    origins: withOrigin(origins).map((entry) => ({
      origin: textOf(entry.origin),
      localStorage: itemsOf(entry.localStorage),
    })),
    ...(sessionStorage.length > 0 && { tovixSessionStorage: sessionStorage }),
  };
}

/** The name of a system's session file and browser profile. */
export function slugifySystem(systemId: string): string {
  const slug = systemId.toLowerCase().replace(/[^a-z0-9]+/g, "-");
  return slug.replace(/^-|-$/g, "").slice(0, 64) || "system";
}

/** The sign-in recipe lies beside the session file. */
export function authRecipePathOf(sessionPath: string): string {
  return `${sessionPath.replace(/\.[^./\\]+$/, "")}.auth-recipe.json`;
}
