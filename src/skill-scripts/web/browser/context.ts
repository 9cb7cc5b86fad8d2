import type { Browser, BrowserContext, BrowserContextOptions } from "playwright-core";
import type { StorageState } from "../../../shared/web-systems/index.ts";
import { restoreSessionStorage } from "../in-page/storage.ts";

/** What a cookie lacks when the main process merged it into the file, after a login without a browser. */
const COOKIE_DEFAULTS = { expires: -1, httpOnly: false, secure: false, sameSite: "Lax" } as const;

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
