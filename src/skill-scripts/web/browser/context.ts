import type { Browser, BrowserContext, BrowserContextOptions } from "playwright-core";
import type { StorageState } from "../../../shared/web-systems/index.ts";

/** What a cookie lacks when the main process merged it into the file, after a login without a browser. */
const COOKIE_DEFAULTS = { expires: -1, httpOnly: false, secure: false, sameSite: "Lax" } as const;

/** Runs in the page. An item that the page has changed since is kept, such as a renewed token. */
function restoreSessionStorage(entries: NonNullable<StorageState["tovixSessionStorage"]>): void {
  const items = entries.find(({ origin }) => origin === location.origin)?.sessionStorage ?? [];
  try {
    for (const { name, value } of items)
      if (sessionStorage.getItem(name) === null) sessionStorage.setItem(name, value);
  } catch {
    // A sandboxed frame has no storage.
  }
}

/** A context that is signed in as the state was, its session storage included. */
export async function openSignedInContext(
  browser: Browser,
  { cookies, origins, tovixSessionStorage }: StorageState,
  options: BrowserContextOptions = {},
): Promise<BrowserContext> {
  const context = await browser.newContext({
    ...options,
    storageState: {
      cookies: cookies.map((cookie) => ({ ...COOKIE_DEFAULTS, ...cookie })),
      origins: origins.map(({ origin, localStorage }) => ({ origin, localStorage: [...localStorage] })),
    },
  });
  if (tovixSessionStorage) await context.addInitScript(restoreSessionStorage, tovixSessionStorage);
  return context;
}
