import type { Page } from "playwright-core";
import {
  isUrlAllowed,
  type StorageItem,
  type StorageState,
  type StoredCookie,
} from "../../../shared/web-systems/index.ts";
import { type PageStorage, readPage } from "../in-page/storage.ts";
import { keepAllowed } from "./captured-state.ts";
import { writeSessionFileSecure } from "./session-file.ts";

const placeOf = ({ name, domain, path }: StoredCookie) => `${name} ${domain} ${path}`;

/** Only items that the login had are taken over, and none is lost: the last page may have cleared its storage. */
export function renewedState(
  state: StorageState,
  cookies: readonly StoredCookie[],
  read: PageStorage | null,
): StorageState {
  const renewed = (origin: string, stored: readonly StorageItem[], shown: readonly StorageItem[] = []) =>
    stored.map(
      (item) =>
        (origin === read?.origin && shown.find(({ name, value }) => name === item.name && value)) || item,
    );
  return {
    cookies: [...new Map([...state.cookies, ...cookies].map((one) => [placeOf(one), one])).values()],
    origins: state.origins.map(({ origin, localStorage }) => ({
      origin,
      localStorage: renewed(origin, localStorage, read?.localStorage),
    })),
    tovixSessionStorage: (state.tovixSessionStorage ?? []).map(({ origin, sessionStorage }) => ({
      origin,
      sessionStorage: renewed(origin, sessionStorage, read?.sessionStorage),
    })),
  };
}

/** A system that has renewed a cookie or a token while it was visited may no longer take the stored one. */
export async function saveRenewedSession(
  page: Page,
  state: StorageState,
  { sessionFile, allowedDomains }: { sessionFile: string; allowedDomains: readonly string[] },
): Promise<void> {
  const read = isUrlAllowed(page.url(), allowedDomains)
    ? await page.evaluate(readPage).catch(() => null)
    : null;
  const { cookies } = keepAllowed({ cookies: await page.context().cookies(), origins: [] }, allowedDomains);
  await writeSessionFileSecure(sessionFile, renewedState(state, cookies, read));
}
