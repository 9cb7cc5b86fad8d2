import { decodeAsDeclared, isPlainText } from "../../../shared/charsets/index.ts";
import { errorText, type HttpAnswer, type Log, send } from "../../base/index.ts";

const MAX_REQUESTS = 10;
const LIMITS = { timeoutMs: 30_000, maxBytes: 10 * 1024 * 1024 };
/** Browsers look at the first 1,024 bytes, but real pages often declare their charset after long comments. */
const CHARSET_SEARCH_BYTES = 8192;

export type Fetched = { readonly url: string } & ({ readonly html: string } | { readonly leavesTo: string });

/**
 * Asks over HTTPS first. A page that can't be had so is read as its address says, over plain HTTP, which others on the
 * way can read and change.
 */
export async function requestPage(address: URL, log: Log): Promise<Fetched> {
  if (address.protocol === "https:") return await followPage(address, log);
  const secure = new URL(address);
  secure.protocol = "https:";
  try {
    return await followPage(secure, log);
  } catch (error) {
    log("debug", `Not over HTTPS: ${errorText(error)}`);
    const page = await followPage(address, log);
    log(
      "warn",
      `${address.host} gave this page over plain HTTP only, so it may have been changed on its way.`,
    );
    return page;
  }
}

/** Follows redirections on the first host only: whether another host is to be trusted is the agent's decision. */
async function followPage(start: URL, log: Log): Promise<Fetched> {
  let url = start.href;
  for (let hop = 1; hop <= MAX_REQUESTS; hop++) {
    const answer = await send({ url, redirect: "manual", ...LIMITS });
    const { status, headers } = answer;
    if (status >= 400) throw new Error(`HTTP ${status} at ${url}. ${adviceOn(status)}`);
    if (status < 300) return { url, html: htmlOf(answer, url) };
    const location = headers.get("location");
    if (!location) throw new Error(`Redirect (${status}) without Location header at ${url}`);
    const target = new URL(location, url);
    if (target.hostname !== start.hostname) return { url, leavesTo: target.href };
    log("info", `Redirect hop ${hop}: ${url} -> ${target.href}`);
    url = target.href;
  }
  throw new Error(`Too many redirects (>${MAX_REQUESTS}) starting from ${start.href}`);
}

function adviceOn(status: number): string {
  if (status === 404 || status === 410) return "There is no such page. Search for its present address.";
  if (status === 429) return "The site wants fewer requests. Try again later, or use another source.";
  if (status >= 500) return "The site has a fault. Try again later, or use another source.";
  return "The site turns programs away, or wants a login. A browser tool may be let in; else say that it could not be read.";
}

/** Some servers name no type, and some call each file a page. */
function htmlOf({ headers, body }: HttpAnswer, url: string): string {
  const type = headers.get("content-type") ?? "";
  const metaTags = body.toString("latin1", 0, CHARSET_SEARCH_BYTES).match(/<meta\s[^>]*>/gi) ?? [];
  const html = decodeAsDeclared(body, [type, ...metaTags]);
  if (/text\/html|application\/xhtml|^$/i.test(type) && isPlainText(html) && !html.startsWith("%PDF-"))
    return html;
  throw new Error(
    `Unsupported content type: ${type} at ${url}. This is a file and no page: save it with curl, then read it with $TOVIX_EXTRACT_SCRIPT --text or as a picture.`,
  );
}
