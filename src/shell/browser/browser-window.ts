import { isUrl } from "../../shared/addresses/index.ts";
import type { BrowserProtocol } from "../internal.ts";
import { MEDIA_SCHEMES, mediaPath } from "../media-address.ts";
import { PAGE_HOST, PAGE_ORIGIN, SECRET_COOKIE } from "../server/access.ts";
import type { ProtocolPipe } from "./protocol-pipe.ts";

const PAGE_ADDRESS = `${PAGE_ORIGIN}/`;

interface TargetInfo {
  targetId: string;
  type: string;
}

interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string };
}

export interface PageTarget {
  targetId: string;
  protocol: BrowserProtocol;
}

/**
 * Finds the window's one page and closes every other that ever opens in this browser: a page of the web has
 * no business in the profile that holds the application's page.
 */
export async function attachToPage(pipe: ProtocolPipe): Promise<PageTarget> {
  const browser = pipe.session();
  const page = new Promise<PageTarget>((resolve) => {
    let own: string | null = null;
    browser.onEvent("Target.targetCreated", ({ targetInfo }: { targetInfo: TargetInfo }) => {
      const { targetId, type } = targetInfo;
      if (type !== "page") return;
      if (own) {
        browser.command("Target.closeTarget", { targetId }).catch(ignoreGone);
        return;
      }
      own = targetId;
      browser
        .command<{ sessionId: string }>("Target.attachToTarget", { targetId, flatten: true })
        .then(({ sessionId }) => resolve({ targetId, protocol: pipe.session(sessionId) }), ignoreGone);
    });
  });
  await browser.command("Target.setDiscoverTargets", { discover: true });
  return page;
}

/** Gives the window its secret and its rules, then loads the page. */
export async function loadPage(
  { protocol, targetId }: PageTarget,
  secret: string,
  onForeignLink: (url: string) => void,
): Promise<void> {
  protocol.onEvent("Fetch.requestPaused", (paused: PausedRequest) => {
    answerPaused(protocol, paused, targetId, onForeignLink).catch(ignoreGone);
  });
  protocol.onEvent("Page.windowOpen", ({ url }: { url: string }) => onForeignLink(url));
  const cookie = {
    name: SECRET_COOKIE,
    value: secret,
    url: PAGE_ADDRESS,
    httpOnly: true,
    sameSite: "Strict",
  };
  // Sent at once, carried out in this order.
  await Promise.all([
    protocol.command("Page.enable"),
    protocol.command("Fetch.enable", {
      patterns: [
        { urlPattern: "*", resourceType: "Document" },
        ...MEDIA_SCHEMES.map((scheme) => ({ urlPattern: `${scheme}:*` })),
      ],
    }),
    protocol.command("Network.setCookie", cookie),
    navigate(protocol),
  ]);
}

async function navigate(protocol: BrowserProtocol): Promise<void> {
  const { errorText } = await protocol.command<{ errorText?: string }>("Page.navigate", {
    url: PAGE_ADDRESS,
  });
  if (errorText) throw new Error(`The window cannot load its page: ${errorText}`);
}

async function answerPaused(
  protocol: BrowserProtocol,
  { requestId, frameId, resourceType, request }: PausedRequest,
  mainFrameId: string,
  onForeignLink: (url: string) => void,
): Promise<void> {
  const { url } = request;
  if (resourceType === "Document" && frameId === mainFrameId && !isOwnAddress(url)) {
    await protocol.command("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    onForeignLink(url);
    return;
  }
  if (MEDIA_SCHEMES.some((scheme) => url.startsWith(`${scheme}:`))) {
    const responseHeaders = [{ name: "Location", value: PAGE_ORIGIN + mediaPath(url) }];
    await protocol.command("Fetch.fulfillRequest", { requestId, responseCode: 302, responseHeaders });
    return;
  }
  await protocol.command("Fetch.continueRequest", { requestId });
}

/** The page itself, whatever its query and fragment. */
export function isOwnAddress(address: string): boolean {
  if (!isUrl(address)) return false;
  const url = new URL(address);
  return (
    url.protocol === "http:" &&
    url.host === PAGE_HOST &&
    url.pathname === "/" &&
    !url.username &&
    !url.password
  );
}

/** A page or window that went away in the meantime needs no answer any more. */
function ignoreGone(): void {
  // Nothing is left to do.
}
