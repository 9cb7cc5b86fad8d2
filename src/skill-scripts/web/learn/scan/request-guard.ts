import type { Browser } from "playwright-core";
import { fieldsOf, parseJson, textOf } from "../../../../shared/values/index.ts";
import { isReadMethod, isUrlAllowed } from "../../../../shared/web-systems/index.ts";
import { normalizeUrl } from "../common/addresses.ts";
import { mayOpen, type Scope } from "../common/scope.ts";
import { ASSET_URL } from "./vocabulary.ts";

export interface OutgoingRequest {
  readonly url: string;
  readonly method: string;
  readonly isDocument: boolean;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string;
}

const WRITE_METHOD = /^(?:put|patch|delete)$/i;

/** A POST that stands for another method, or a GraphQL mutation. */
function isDisguisedWrite({ url, headers, body }: OutgoingRequest): boolean {
  const overrides = [
    ...Object.entries(headers).flatMap(([name, value]) => (/^x-(?:http-)?method/i.test(name) ? value : [])),
    ...new URLSearchParams(body).getAll("_method"),
    ...new URL(url).searchParams.getAll("_method"),
  ];
  const queries = [parseJson(body)].flat().map((operation) => textOf(fieldsOf(operation).query));
  return (
    overrides.some((method) => WRITE_METHOD.test(method)) ||
    queries.some((query) => /(?:^|\})\s*mutation\b/m.test(query))
  );
}

/** Any other POST passes, since many systems read by POST and name those requests as they like. */
export function maySend(request: OutgoingRequest, { baseUrl, allowedDomains }: Scope): boolean {
  const { url, method, isDocument } = request;
  if (WRITE_METHOD.test(method) || isDisguisedWrite(request)) return false;
  if (isDocument && !isUrlAllowed(url, allowedDomains)) return false;
  // "save.png" and "delete-dialog.js" change nothing, and the user has chosen the entry page.
  const isEntry = url === normalizeUrl(new URL(baseUrl).href).replace(/#.*/s, "");
  if (isReadMethod(method) && (ASSET_URL.test(url) || isEntry)) return true;
  return mayOpen(baseUrl, { url, isLink: isDocument && isReadMethod(method) });
}

/**
 * Judges every request of the browser before it leaves. The library's own routes are not asked about the address that
 * a redirect names; the browser's protocol is, and about frames, workers and new windows too.
 */
export async function guardRequests(
  browser: Browser,
  scope: Scope,
  onBlocked: (request: OutgoingRequest) => void,
): Promise<void> {
  const session = await browser.newBrowserCDPSession();
  session.on(
    "Fetch.requestPaused",
    ({ requestId, resourceType, request: { url, method, headers, postData } }) => {
      const request = { url, method, isDocument: resourceType === "Document", headers, body: postData ?? "" };
      const isBlocked = /^https?:/.test(url) && !maySend(request, scope);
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
