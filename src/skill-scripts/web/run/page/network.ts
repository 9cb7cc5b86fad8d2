import type { BrowserContext, Request } from "playwright-core";
import { isPlainRecord, parseJson } from "../../../../shared/values/index.ts";
import type { Transport } from "../api/exchange.ts";
import { redactUrl } from "../run.ts";

const RECORDED_TYPES = ["document", "xhr", "fetch"];

function shapeOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.slice(0, 3).map(shapeOf);
  if (!isPlainRecord(value)) return `<redacted:${typeof value}>`;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, shapeOf(member)]));
}

function shapePostData(body: string | null): unknown {
  if (!body) return null;
  const json = parseJson(body);
  if (json !== undefined) return shapeOf(json);
  // Read as an encoded form, a multipart or plain text body would have its values taken for names.
  const names = /^[^\s=]+=\S*$/.test(body) ? [...new URLSearchParams(body).keys()] : [];
  return { type: "form", fields: Object.fromEntries(names.map((name) => [name, "<redacted>"])) };
}

/** What a run records of a request that the page made: none for an image, a script or a style. */
export function networkEntriesOf(request: Request): object[] {
  const resourceType = request.resourceType();
  if (!RECORDED_TYPES.includes(resourceType)) return [];
  const [method, url] = [request.method(), redactUrl(request.url())];
  return [{ type: "request", method, url, resourceType, postDataShape: shapePostData(request.postData()) }];
}

/** The context sends and keeps the cookies itself. */
export function transportThrough(
  context: BrowserContext,
  { allowedDomains, reads }: Pick<Transport, "allowedDomains" | "reads">,
): Transport {
  return {
    allowedDomains,
    reads,
    jar: { cookies: [] },
    signIn: (request) => request,
    async send({ url, method, headers, body }, timeout) {
      const data = body === undefined ? undefined : Buffer.from(body);
      const answer = await context.request
        .fetch(url, { method, headers, data, timeout, maxRedirects: 0 })
        .catch((error) => {
          // The library's message goes on to list the request's headers, with the cookies.
          throw new Error(String(error.message).split("\n")[0]);
        });
      return {
        status: answer.status(),
        headers: { get: (name) => answer.headers()[name] ?? null, getSetCookie: () => [] },
        body: await answer.body(),
      };
    },
  };
}
