/*
 * Signs in with a saved login where only the page's scripts can do so. The main process alone starts it: the login comes by
 * standard input, and goes into the page of the system that it belongs to.
 */
import type { Frame, Page } from "playwright-core";
import { isUrl } from "../../../shared/addresses/index.ts";
import { fieldsOf, parseJson, textOf, uniqueStrings } from "../../../shared/values/index.ts";
import { isUrlAllowed } from "../../../shared/web-systems/index.ts";
import { type Command, printJson } from "../../base/index.ts";
import { launchChromium, requirePlaywright } from "../browser/index.ts";
import { LOGIN_FIELD, markLogin } from "../in-page/login-fields.ts";
import { authSignalsFromStorageState, keepAllowed } from "./captured-state.ts";
import { watchLogin } from "./login-window.ts";

/** A form may be made long after the page has loaded. */
const FIELDS_MS = 20_000;
const POLL_MS = 250;
const LOGIN_MS = 20_000;
/** A button that has sent nothing by then was another one. */
const ANSWER_MS = 1500;
const MOST_BUTTONS = 4;

interface Login {
  readonly loginUrl: string;
  readonly allowedDomains: readonly string[];
  readonly username: string;
  readonly password: string;
}

function loginOf(input: string): Login {
  const { loginUrl, allowedDomains, username, password } = fieldsOf(parseJson(input));
  return {
    loginUrl: textOf(loginUrl),
    allowedDomains: uniqueStrings(allowedDomains),
    username: textOf(username),
    password: textOf(password),
  };
}

/** The password is never typed into a page of somebody else, nor into one that would send it in the clear. */
const isTrusted = (url: string, { loginUrl, allowedDomains }: Login) =>
  isUrl(url) && isUrlAllowed(url, allowedDomains) && (/^https:/i.test(url) || !/^https:/i.test(loginUrl));

/** What became of a login that did not work. */
type Obstacle = "no fields" | "wants more" | "refused";

async function findFields(page: Page, login: Login): Promise<Frame | Obstacle> {
  for (let waited = 0; waited < FIELDS_MS; waited += POLL_MS) {
    for (const frame of page.frames().filter((one) => isTrusted(one.url(), login))) {
      const state = await frame.evaluate(markLogin, LOGIN_FIELD).catch(() => "waiting");
      if (state !== "waiting") return state === "ready" ? frame : "wants more";
    }
    await page.waitForTimeout(POLL_MS);
  }
  return "no fields";
}

async function signIn(page: Page, login: Login): Promise<Obstacle> {
  const frame = await findFields(page, login);
  if (typeof frame === "string") return frame;
  const marked = (name: string) => frame.locator(`[${LOGIN_FIELD}="${name}"]`);
  await marked("name").fill(login.username);
  await marked("password").fill(login.password);
  let hasSent = false;
  page.on("request", (request) => {
    const mayCarryLogin = request.method() !== "GET" || request.isNavigationRequest();
    hasSent ||= mayCarryLogin && isUrlAllowed(request.url(), login.allowedDomains);
  });
  await marked("password").press("Enter");
  for (let at = 0; at < MOST_BUTTONS; at++) {
    await page.waitForTimeout(ANSWER_MS);
    const button = marked(`button-${at}`);
    if (hasSent || (await button.count().catch(() => 0)) === 0) break;
    await button.click({ timeout: ANSWER_MS }).catch(() => undefined);
  }
  return "refused";
}

/** Prints the session, or what prevented it. */
export const signInOnPage: Command = async (terminal) => {
  const login = loginOf(await terminal.readInput());
  const { loginUrl, allowedDomains } = login;
  const { chromium } = requirePlaywright(terminal.env);
  const browser = await launchChromium(chromium, { headless: true }, terminal.env);
  try {
    const context = await browser.newContext();
    let obstacle: Obstacle = "no fields";
    const tests = { sessionCookie: "", successUrlContains: "" };
    const wait = { loginUrl, allowedDomains, timeoutMs: LOGIN_MS, ...tests };
    const seen = await watchLogin(context, wait, terminal, async (page) => {
      obstacle = await signIn(page, login);
      return obstacle === "refused";
    });
    const state = keepAllowed(seen.state, allowedDomains);
    const ok = seen.signedIn && authSignalsFromStorageState(state).authSignalCount > 0;
    printJson(terminal, ok ? { ok, state } : { ok, obstacle });
  } finally {
    await browser.close();
  }
};
