import type { Browser } from "playwright-core";
import { pageOnlyReads, type ReadJudge } from "../../../shared/web-systems/index.ts";

export interface OutgoingRequest {
  readonly url: string;
  readonly method: string;
  readonly isDocument: boolean;
  /** A script, a style sheet, a font or a picture. */
  readonly isPagePart: boolean;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string;
}

/** "delete.png" and "save-dialog.js" change nothing. */
const STATIC_FILE = /\.(?:m?js|css|png|jpe?g|gif|svg|webp|ico|woff2?|ttf)(?:\?|$)/i;

/**
 * Judges every request of the browser before it leaves. The library's own routes are not asked about the address that
 * a redirect names; the browser's protocol is, and about frames, workers and new windows too.
 */
export async function judgeRequests(
  browser: Browser,
  maySend: (request: OutgoingRequest) => boolean,
  onBlocked: (request: OutgoingRequest) => void,
): Promise<void> {
  const session = await browser.newBrowserCDPSession();
  session.on(
    "Fetch.requestPaused",
    ({ requestId, resourceType, request: { url, method, headers, postData } }) => {
      const isDocument = resourceType === "Document";
      const isPagePart = ["Script", "Stylesheet", "Font", "Image"].includes(resourceType);
      const request = { url, method, isDocument, isPagePart, headers, body: postData ?? "" };
      const isBlocked = /^https?:/.test(url) && !maySend(request);
      if (isBlocked) onBlocked(request);
      const answered = isBlocked
        ? session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
        : session.send("Fetch.continueRequest", { requestId });
      // The page that made the request may be gone by now.
      answered.catch(() => undefined);
    },
  );
  await session.send("Fetch.enable", {});
}

function changesNothing(request: OutgoingRequest, reads: ReadJudge): boolean {
  if (reads(request)) return true;
  if (request.isDocument) return false;
  return (request.method === "GET" && STATIC_FILE.test(request.url)) || pageOnlyReads(request);
}

/**
 * For a run that the user has not confirmed: an icon, a key or a choice in a list may write, and no label says so.
 * The list that it answers grows by "METHOD address" for each request that is kept back.
 */
export async function forbidWrites(browser: Browser, reads: ReadJudge): Promise<readonly string[]> {
  const blocked: string[] = [];
  await judgeRequests(
    browser,
    (request) => changesNothing(request, reads),
    ({ method, url }) => blocked.push(`${method} ${url.replace(/[?;#].*/s, "")}`),
  );
  return blocked;
}
