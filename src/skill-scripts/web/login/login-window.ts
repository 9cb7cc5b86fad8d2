import type { BrowserContext, Page } from "playwright-core";
import { parseUrl } from "../../../shared/addresses/index.ts";
import { isUrlAllowed, looksLikeLoginUrl, type StorageState } from "../../../shared/web-systems/index.ts";
import { errorText, type Terminal } from "../../base/index.ts";
import { readPage } from "../in-page/storage.ts";
import { type ExactTests, loginComplete, mergeCapturedStorage } from "./captured-state.ts";

const POLL_MS = 1000;
const LOAD_LIMIT_MS = 60_000;

/** A page is often seen for a moment before its script sends the user on to the sign-in page. */
const POLLS_IN_A_ROW = 2;

/** Some systems lie below "/auth" or "/sso" as a whole. Their pages are told from those of a sign-in by staying. */
const POLLS_BELOW_SIGN_IN = 6;

export interface LoginWait extends ExactTests {
  readonly loginUrl: string;
  readonly allowedDomains: readonly string[];
  readonly timeoutMs: number;
}

export interface LoginView {
  readonly url: string;
  readonly state: StorageState;
  /** The page is one of the system's own, and does not ask the user to sign in. */
  readonly isInside: boolean;
  /** Its address is like that of a sign-in, but it shows a menu and asks for no password. */
  readonly looksInside?: boolean;
}

const pathOf = (url: string) => parseUrl(url)?.pathname ?? url;

/** Of the newest page, since some systems open in a second window. Null when the user has closed them all. */
async function lookAt(context: BrowserContext, allowedDomains: readonly string[]): Promise<LoginView | null> {
  const page = context.pages().at(-1);
  if (!page) return null;
  const url = page.url();
  const cookies = await context.cookies().catch(() => []);
  // Reading fails while the page navigates.
  const read = isUrlAllowed(url, allowedDomains) ? await page.evaluate(readPage).catch(() => null) : null;
  const asksForNothing = read !== null && !read.mayAskForPassword;
  const isInside = asksForNothing && !looksLikeLoginUrl(url);
  const looksInside = asksForNothing && read.showsMenu;
  return page.isClosed()
    ? null
    : { url, state: mergeCapturedStorage({ cookies, origins: [] }, read), isInside, looksInside };
}

/** Answers the last view. It is null only when the window was closed before the first. */
export async function awaitLogin(
  look: () => Promise<LoginView | null>,
  wait: LoginWait,
  clock: Pick<Terminal, "now" | "pause">,
): Promise<{ completed: boolean; view: LoginView | null }> {
  const isExact = Boolean(wait.sessionCookie || wait.successUrlContains);
  const deadline = clock.now() + wait.timeoutMs;
  let view: LoginView | null = null;
  let goodPolls = 0;
  let signInPath = "";
  while (clock.now() < deadline) {
    await clock.pause(POLL_MS);
    const seen = await look();
    if (!seen) break;
    view = seen;
    const passes = loginComplete(view.url, view.state, wait);
    if (!view.isInside && !view.looksInside) signInPath ||= pathOf(view.url);
    const isBelowSignIn = !view.isInside && view.looksInside === true && pathOf(view.url) !== signInPath;
    goodPolls = passes && (view.isInside || isBelowSignIn) ? goodPolls + 1 : 0;
    const pollsNeeded = isBelowSignIn ? POLLS_BELOW_SIGN_IN : POLLS_IN_A_ROW;
    if (isExact ? passes : goodPolls >= pollsNeeded) return { completed: true, view };
  }
  return { completed: false, view };
}

/**
 * Without `signIn` a person does it. Where that answers false there is nothing to wait for. `signedIn` is false when the wait ended on a sign-in page, whose cookies are those of an anonymous visitor. */
export async function watchLogin(
  context: BrowserContext,
  wait: LoginWait,
  clock: Terminal,
  signIn: (page: Page) => Promise<boolean> = async () => true,
) {
  const page = context.pages()[0] ?? (await context.newPage());
  await page.goto(wait.loginUrl, { waitUntil: "domcontentloaded", timeout: LOAD_LIMIT_MS }).catch((error) => {
    if (!page.isClosed()) throw new Error(`NO_PAGE_READ: ${errorText(error).replace(/\n.*/s, "")}`);
  });
  const timeoutMs = (await signIn(page)) ? wait.timeoutMs : 0;
  const look = () => lookAt(context, wait.allowedDomains);
  const { completed, view } = await awaitLogin(look, { ...wait, timeoutMs }, clock);
  const seen = view?.state ?? { cookies: [], origins: [] };
  // A closed window has taken the browser with it, and then the last view is all there is.
  const whole = await context.storageState().catch(() => seen);
  return {
    state: { ...seen, ...whole },
    completed,
    signedIn: completed || Boolean(view?.isInside),
    url: view?.url ?? "",
  };
}
