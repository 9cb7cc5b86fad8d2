import { decodeAsDeclared } from "../../../shared/charsets/index.ts";
import { type HttpAnswer, type Log, send } from "../../base/index.ts";

const MAX_REQUESTS = 10;
const LIMITS = { timeoutMs: 30_000, maxBytes: 10 * 1024 * 1024 };
/** Browsers look at the first 1,024 bytes, but real pages often declare their charset after long comments. */
const CHARSET_SEARCH_BYTES = 8192;

export type Fetched = { readonly url: string } & ({ readonly html: string } | { readonly leavesTo: string });

/** Follows redirections on the first host only: whether another host is to be trusted is the agent's decision. */
export async function requestPage(start: URL, log: Log): Promise<Fetched> {
  let url = start.href;
  for (let hop = 1; hop <= MAX_REQUESTS; hop++) {
    const answer = await send({ url, redirect: "manual", ...LIMITS });
    const { status, headers } = answer;
    if (status >= 400) throw new Error(`HTTP ${status} at ${url}`);
    if (status < 300) return { url, html: htmlOf(answer, url) };
    const location = headers.get("location");
    if (!location) throw new Error(`Redirect (${status}) without Location header at ${url}`);
    const target = new URL(location, url);
    if (target.hostname !== start.hostname) return { url, leavesTo: target.href };
    log("debug", `Redirect hop ${hop}: ${url} -> ${target.href}`);
    url = target.href;
  }
  throw new Error(`Too many redirects (>${MAX_REQUESTS}) starting from ${start.href}`);
}

function htmlOf({ headers, body }: HttpAnswer, url: string): string {
  const type = headers.get("content-type") ?? "";
  if (!/text\/html|application\/xhtml/i.test(type))
    throw new Error(`Unsupported content type: ${type} at ${url}`);
  const metaTags = body.toString("latin1", 0, CHARSET_SEARCH_BYTES).match(/<meta\s[^>]*>/gi) ?? [];
  return decodeAsDeclared(body, [type, ...metaTags]);
}
