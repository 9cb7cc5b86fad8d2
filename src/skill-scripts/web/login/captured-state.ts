import { isUrl } from "../../../shared/addresses/index.ts";
import {
  bareDomain,
  isHostAllowed,
  type StorageItem,
  type StorageState,
} from "../../../shared/web-systems/index.ts";
import type { PageStorage } from "../in-page/storage.ts";

const AUTH_LIKE_NAME = /token|auth|session|jwt|access|refresh|csrf|xsrf|user|account|profile/i;
const JSON_WEB_TOKEN = /^eyJ[\w-]+\.[\w-]+\./;
const SHORTEST_KEY = 24;

/** Either of them replaces the guess at whether the user has signed in. */
export interface ExactTests {
  readonly sessionCookie: string;
  readonly successUrlContains: string;
}

function isAuthLike({ name, value }: StorageItem): boolean {
  const looksLikeKey = value.length >= SHORTEST_KEY && /[a-z]/i.test(value) && /\d/.test(value);
  return value !== "" && (AUTH_LIKE_NAME.test(name) || JSON_WEB_TOKEN.test(value) || looksLikeKey);
}

export function authSignalsFromStorageState({ cookies, origins, tovixSessionStorage = [] }: StorageState) {
  const local = origins.flatMap(({ localStorage }) => localStorage);
  const session = tovixSessionStorage.flatMap(({ sessionStorage }) => sessionStorage);
  return {
    cookieCount: cookies.length,
    localStorageCount: local.length,
    sessionStorageCount: session.length,
    authSignalCount: cookies.length + [...local, ...session].filter(isAuthLike).length,
  };
}

export function mergeCapturedStorage(state: StorageState, read: PageStorage | null): StorageState {
  if (!read) return state;
  const { origin, localStorage, sessionStorage } = read;
  const isOther = (entry: { origin: string }) => entry.origin !== origin;
  return {
    ...state,
    ...(localStorage.length > 0 && { origins: [...state.origins.filter(isOther), { origin, localStorage }] }),
    ...(sessionStorage.length > 0 && {
      tovixSessionStorage: [...(state.tovixSessionStorage ?? []).filter(isOther), { origin, sessionStorage }],
    }),
  };
}

function keepWhere(
  state: StorageState,
  isWanted: (host: string) => boolean,
  isSent: (domain: string) => boolean,
): StorageState {
  const isWantedOrigin = ({ origin }: { origin: string }) =>
    isUrl(origin) && isWanted(new URL(origin).hostname);
  return {
    cookies: state.cookies.filter(({ domain }) => isSent(bareDomain(domain))),
    origins: state.origins.filter(isWantedOrigin),
    tovixSessionStorage: state.tovixSessionStorage?.filter(isWantedOrigin) ?? [],
  };
}

/** Whether a browser sends such a cookie to an allowed host. That of a shared sign-on belongs to the whole company. */
const isSentTo = (allowedDomains: readonly string[]) => (domain: string) =>
  isHostAllowed(domain, allowedDomains) || allowedDomains.some((host) => isHostAllowed(host, [domain]));

/** The browser also holds the storage of the company's sign-on service, and of whatever else the user opened. */
export const keepAllowed = (state: StorageState, allowedDomains: readonly string[]) =>
  keepWhere(state, (host) => isHostAllowed(host, allowedDomains), isSentTo(allowedDomains));

/** Systems on different hosts may have been given one id, and so one file. Each of them finds only its own login there. */
export function withLoginsOfOthers(
  state: StorageState,
  earlier: StorageState,
  allowedDomains: readonly string[],
): StorageState {
  const isSent = isSentTo(allowedDomains);
  const others = keepWhere(
    earlier,
    (host) => !isHostAllowed(host, allowedDomains),
    (domain) => !isSent(domain),
  );
  return {
    cookies: [...others.cookies, ...state.cookies],
    origins: [...others.origins, ...state.origins],
    tovixSessionStorage: [...(others.tovixSessionStorage ?? []), ...(state.tovixSessionStorage ?? [])],
  };
}

/** Without an exact test this is true for an anonymous session too: the caller must also look at the page. */
export function loginComplete(url: string, state: StorageState, tests: ExactTests): boolean {
  if (tests.sessionCookie)
    return state.cookies.some(({ name, value }) => name === tests.sessionCookie && value);
  if (tests.successUrlContains) return url.includes(tests.successUrlContains);
  return authSignalsFromStorageState(state).authSignalCount > 0;
}
