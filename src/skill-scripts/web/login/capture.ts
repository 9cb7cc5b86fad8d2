import path from "node:path";
import type { BrowserContext } from "playwright-core";
import { isUrl } from "../../../shared/addresses/index.ts";
import {
  isUrlAllowed,
  looksLikeLoginPage,
  looksLikeLoginUrl,
  type StorageState,
} from "../../../shared/web-systems/index.ts";
import { errorText, type Flags, jsonProgram, printJson, type Terminal } from "../../base/index.ts";
import { launchPersistentChromiumContext, MissingLibrary, requirePlaywright } from "../browser/index.ts";
import { allowedDomainsOf, fetchResource } from "../model/index.ts";
import { authSignalsFromStorageState, keepAllowed, withLoginsOfOthers } from "./captured-state.ts";
import { type LoginWait, watchLogin } from "./login-window.ts";
import { signInWithSavedLogin } from "./saved-login.ts";
import {
  makePrivateFolder,
  profileStorePath,
  readSessionFile,
  sessionStorePath,
  writeSessionFileSecure,
} from "./session-file.ts";

const DEFAULT_WAIT_MS = 300_000;
const STATUS_WITHOUT_LIBRARY = 3;

const FORM = {
  usage:
    "Usage: capture_session --base-url <url> --system-id <id> [--allow-domain <host>] [--allowlist <hosts>] [--login-url <url>] [--out <file>] [--profile-dir <folder>] [--timeout-ms <ms>] [--success-url-contains <text>] [--session-cookie <name>] [--by-hand] [--dry-run]",
  values: [
    ...[
      "base-url",
      "system-id",
      "allow-domain",
      "allowlist",
      "login-url",
      "out",
      "profile-dir",
      "timeout-ms",
    ],
    ...["success-url-contains", "session-cookie"],
  ],
  switches: ["by-hand", "dry-run"],
  failsInOneLine: true,
};

interface Places {
  readonly systemId: string;
  readonly sessionPath: string;
  readonly profilePath: string;
}

function readSettings(flags: Flags, { env }: Terminal): { places: Places; wait: LoginWait } {
  const baseUrl = flags.required("base-url");
  const systemId = flags.required("system-id");
  const allowedDomains = allowedDomainsOf(flags, baseUrl);
  const loginUrl = flags.text("login-url") || baseUrl;
  if (!isUrlAllowed(loginUrl, allowedDomains))
    throw new Error(`login URL host is not in the allowlist: ${loginUrl}`);
  return {
    places: {
      systemId,
      sessionPath: flags.text("out") || sessionStorePath(systemId, env),
      profilePath: flags.text("profile-dir") || profileStorePath(systemId, env),
    },
    wait: {
      loginUrl,
      allowedDomains,
      timeoutMs: flags.number("timeout-ms") || DEFAULT_WAIT_MS,
      sessionCookie: flags.text("session-cookie"),
      successUrlContains: flags.text("success-url-contains"),
    },
  };
}

/**
 * Many systems give a cookie to anyone, and answer a wrong password with a page that says so. Their own page tells
 * whether the user is signed in.
 */
async function asksForLogin(baseUrl: string, { allowedDomains }: LoginWait, file: string): Promise<boolean> {
  const storageState = await readSessionFile(file);
  const { text } = await fetchResource(baseUrl, { allowedDomains, storageState });
  return !looksLikeLoginUrl(baseUrl) && looksLikeLoginPage(text);
}

/**
 * The page on which the login ended, where that is a route of the same document: without it many single pages ask for
 * the login again. What follows ";" or "?" in a route may be a key of the user, or what they looked at last.
 */
function entryRouteOf(endedAt: string, loginUrl: string): string {
  const documentOf = (url: string) => (isUrl(url) ? new URL(url).origin + new URL(url).pathname : "");
  const route = endedAt.replace(/^[^#]*#?/, "").replace(/[;?].*/s, "");
  return route && documentOf(endedAt) === documentOf(loginUrl) ? `${documentOf(endedAt)}#${route}` : "";
}

/** The library's message goes on with the browser's whole log. */
function whyNoWindow(error: unknown): string {
  const text = errorText(error);
  if (/X ?server|\$DISPLAY/i.test(text)) return "There is no screen on which a window could open.";
  if (/ProcessSingleton|existing browser session/i.test(text))
    return "An earlier login window of this system is still open.";
  return text.replace(/\n.*/s, "");
}

/** The profile forgets cookies that end with the browser, though the saved session may still hold. */
async function restoreCookies(context: BrowserContext, { cookies }: StorageState): Promise<void> {
  for (const cookie of cookies) await context.addCookies([cookie]).catch(() => undefined);
}

async function signInByHand(
  terminal: Terminal,
  places: Places,
  wait: LoginWait,
  whyNot: string,
): Promise<void> {
  const { chromium } = requirePlaywright(terminal.env);
  const profile = path.resolve(terminal.cwd, places.profilePath);
  await makePrivateFolder(profile);
  const context = await launchPersistentChromiumContext(
    chromium,
    profile,
    { headless: false },
    terminal.env,
  ).catch((error) => {
    throw new Error(`LOGIN_WINDOW_FAILED: ${whyNot}${whyNoWindow(error)}`);
  });
  const file = path.resolve(terminal.cwd, places.sessionPath);
  const earlier = await readSessionFile(file);
  await restoreCookies(context, keepAllowed(earlier, wait.allowedDomains));
  const login = await watchLogin(context, wait, terminal).finally(() => context.close());

  const state = keepAllowed(login.state, wait.allowedDomains);
  const signals = authSignalsFromStorageState(state);
  if (!login.signedIn || signals.authSignalCount === 0) {
    const message = "No login session was captured. Log in fully, then retry.";
    printJson(terminal, {
      ok: false,
      code: "NO_SESSION_CAPTURED",
      message,
      sessionPath: places.sessionPath,
      ...signals,
    });
    return terminal.markFailed();
  }
  await writeSessionFileSecure(file, withLoginsOfOthers(state, earlier, wait.allowedDomains));
  const entryUrl = entryRouteOf(login.url, wait.loginUrl);
  printJson(terminal, {
    ok: true,
    ...places,
    ...signals,
    completedSignal: login.completed,
    ...(entryUrl && { entryUrl }),
    note: "Reuse this file via --storage-state for scan/discover/execute. Re-run only when a call reports stale/relearn (401/403).",
  });
}

export const captureSession = jsonProgram(FORM, async (flags, terminal) => {
  const { places, wait } = readSettings(flags, terminal);
  const settings = { ...places, loginUrl: wait.loginUrl, allowedDomains: wait.allowedDomains };
  if (flags.has("dry-run")) return printJson(terminal, { ok: true, dryRun: true, ...settings });
  // A saved login gives cookies only, which a system that keeps its token in the page's storage does not take.
  const saved = flags.has("by-hand")
    ? { signedIn: false, whyNot: "" }
    : await signInWithSavedLogin(terminal, wait.loginUrl, places.sessionPath);
  const file = path.resolve(terminal.cwd, places.sessionPath);
  const wasInVain = saved.signedIn && (await asksForLogin(flags.required("base-url"), wait, file));
  if (saved.signedIn && !wasInVain) return printJson(terminal, { ok: true, mode: "credential", ...settings });
  const whyNot = wasInVain
    ? "The saved website login was tried, and the system still asks for one. "
    : saved.whyNot;
  try {
    await signInByHand(terminal, places, wait, whyNot);
  } catch (error) {
    if (!(error instanceof MissingLibrary)) throw error;
    const message = "Browser runtime is not available to capture a login session.";
    printJson(terminal, { ok: false, code: error.code, message, detail: error.message });
    terminal.markFailed(STATUS_WITHOUT_LIBRARY);
  }
});
