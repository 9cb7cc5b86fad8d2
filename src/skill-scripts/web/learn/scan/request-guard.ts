import type { Browser } from "playwright-core";
import { isDisguisedWrite, isReadMethod, isUrlAllowed } from "../../../../shared/web-systems/index.ts";
import { judgeRequests, type OutgoingRequest } from "../../browser/index.ts";
import { normalizeUrl } from "../common/addresses.ts";
import { mayOpen, type Scope } from "../common/scope.ts";
import { ASSET_URL } from "./vocabulary.ts";

const WRITE_METHOD = /^(?:put|patch|delete)$/i;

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

export function guardRequests(browser: Browser, scope: Scope, onBlocked: (request: OutgoingRequest) => void) {
  return judgeRequests(browser, (request) => maySend(request, scope), onBlocked);
}
