/*
 * Carries out one OAuth sign-in: a short-lived server on this machine catches the browser's
 * redirect, and the code in it is exchanged for tokens. The state ties the redirect to this run,
 * the PKCE verifier ties the exchange to it. Once a callback has come, the browser gets its page
 * before the promise settles, and the server is closed on success, refusal and timeout alike.
 */
import { createHash, randomBytes } from "node:crypto";
import { createServer, type ServerResponse } from "node:http";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { isSameSecret, LOOPBACK, listenOnLoopback, makeSecret } from "../../../shell/loopback/index.ts";
import { MailError } from "../mail-error.ts";
import type { Fetch, OAuthClient, OAuthTokenSet } from "../types.ts";
import { buildAuthorizationUrl, exchangeOAuthCode } from "./tokens.ts";

export interface LoopbackOptions {
  readonly fetch: Fetch;
  /** Opens an address in the user's own browser. */
  openExternal(url: string): Promise<void>;
}

const CALLBACK_PATH = "/oauth/callback";
const CONSENT_TIMEOUT_MS = 180_000;
const DONE_PAGE =
  "<!doctype html><title>Tovix Workbench</title><p>Authorization complete. You can close this window.</p>";

/** Asks the user for consent in the browser, which brings the answer to a server that lives as long as this call. */
export async function startOAuthLoopback(
  account: OAuthClient,
  { fetch, openExternal }: LoopbackOptions,
): Promise<OAuthTokenSet> {
  const server = createServer();
  const { port, close } = await listenOnLoopback(server);
  // Microsoft overlooks the port of a registered address for this name only.
  const host = account.provider === "gmail" ? LOOPBACK : "localhost";
  const redirectUri = `http://${host}:${port}${CALLBACK_PATH}`;
  const flow = { redirectUri, state: randomBytes(18).toString("base64url"), ...createPkcePair() };
  // A promise resolves once, so the first visit to the callback path decides. Other paths, such as
  // a browser's request for an icon, get 404 and the wait goes on.
  const callback = new Promise<[URLSearchParams, ServerResponse]>((resolve) => {
    server.on("request", ({ url = "" }, response) => {
      // The group keeps all that follows the first question mark, further question marks included.
      // Without one, query is undefined and the parameters are empty.
      const [route, query] = url.split(/\?(.*)/s);
      if (route === CALLBACK_PATH) resolve([new URLSearchParams(query), response]);
      else void reply(response, 404, "Not found");
    });
  });

  try {
    await openExternal(buildAuthorizationUrl(account, flow));
    const [parameters, response] = await withinTime(callback, CONSENT_TIMEOUT_MS, () => {
      throw new MailError("consent", "OAuth authorization timed out");
    });
    // Replies first and throws afterwards, so the browser has its page before the server closes.
    const refuse = async (status: number, shown: string, error: unknown = new Error(shown)) => {
      await reply(response, status, shown);
      throw error;
    };
    const { state = "", code, error, error_description: description } = Object.fromEntries(parameters);
    // State is checked before anything else in the callback is used. The await matters: without
    // it, finally would close the server while the reply is still under way.
    if (!isSameSecret(state, flow.state)) return await refuse(400, "Invalid OAuth state");
    if (error) return await refuse(400, "Authorization failed", new Error(description || error));
    if (!code) return await refuse(400, "Missing authorization code");
    // The browser sees a general sentence, the caller gets the actual failure.
    const token = await exchangeOAuthCode(account, code, flow, fetch).catch((failure) =>
      refuse(500, "Authorization failed", failure),
    );
    await reply(response, 200, DONE_PAGE, "text/html");
    return token;
  } finally {
    await close();
  }
}

function createPkcePair() {
  const verifier = makeSecret();
  return { verifier, challenge: createHash("sha256").update(verifier).digest("base64url") };
}

/** Resolves once the browser has the answer, or has gone. */
function reply(response: ServerResponse, status: number, body: string, type = "text/plain"): Promise<void> {
  return new Promise((resolve) => {
    // A destroyed response may have emitted "close" already, and waiting for it would then never
    // end.
    if (response.destroyed) return resolve();
    response
      .once("close", resolve)
      .writeHead(status, { "content-type": `${type}; charset=utf-8` })
      .end(body);
  });
}
