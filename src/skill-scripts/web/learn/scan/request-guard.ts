import {
  actsOnRecord,
  bodyCallsOf,
  choosesAction,
  isDisguisedWrite,
  isReadMethod,
  isUrlAllowed,
  pageOnlyReads,
  parametersOf,
  type ShownCall,
  shownCallOf,
  showsRecord,
} from "../../../../shared/web-systems/index.ts";
import type { OutgoingRequest } from "../../browser/index.ts";
import { normalizeUrl, operationKey } from "../common/addresses.ts";
import { mayOpen, type Scope } from "../common/scope.ts";
import { ASSET_URL, PAGING_NAME, QUIET_WRITE_PATH } from "./vocabulary.ts";

const WRITE_METHOD = /^(?:put|patch|delete)$/i;

/** Many systems read by POST. It shows in the request's name, or in that it asks for one page of what the address lists. */
function showsReading(request: OutgoingRequest): boolean {
  if (pageOnlyReads(request)) return true;
  const asksForPage = parametersOf(request).some(
    ([name, value]) => PAGING_NAME.test(name) && /^\d+$/.test(value),
  );
  return asksForPage && bodyCallsOf(request.body).length === 0 && showsRecord(request.url);
}

function isRefused(
  request: OutgoingRequest,
  { baseUrl, allowedDomains }: Scope,
  isAdvised: (url: string) => boolean,
): boolean {
  const { url, method, isDocument, isPagePart } = request;
  if (WRITE_METHOD.test(method) || isDisguisedWrite(request)) return true;
  const calls = bodyCallsOf(request.body);
  // Without its libraries, which often come from another host, a page would show nothing.
  if (!isPagePart && !isUrlAllowed(url, allowedDomains)) return true;
  // "save.png" and "delete-dialog.js" change nothing, and the user has chosen the entry page.
  const isEntry = url === normalizeUrl(new URL(baseUrl).href).replace(/#.*/s, "");
  if (isReadMethod(method) && (ASSET_URL.test(url) || isEntry || (isDocument && isAdvised(url))))
    return false;
  // Such a body names the operation, and its address may be "/graphql/execute" for all of them.
  if (calls.length > 0)
    return calls.some(
      ({ name, reads, isMutation }) =>
        isMutation || (!reads && !mayOpen(baseUrl, { url: "", text: name.replace(/.*[./:#]/, "") })),
    );
  return (
    !mayOpen(baseUrl, { url, isLink: isDocument && isReadMethod(method) }) ||
    parametersOf(request).some(([name, value]) => choosesAction(name, value)) ||
    (method === "POST" && QUIET_WRITE_PATH.test(new URL(url).pathname))
  );
}

/**
 * A POST needs a sign that it only reads, or somebody who understands it and says so, unless the entry page sends it by
 * itself: it has done so at the user's login too, and without it many systems do not start.
 */
export function requestJudge(
  scope: Scope,
  isAtEntry: () => boolean,
  wasClicked = () => false,
  isAdvised: (url: string) => boolean = () => false,
  allowsCall: (call: ShownCall) => boolean = () => false,
): (request: OutgoingRequest) => boolean {
  const sentByEntry = new Set<string>();
  return (request) => {
    if (isRefused(request, scope, isAdvised)) return false;
    // A page that opens also asks for "/orders/3/customer". After a click it may be what the control does to the record.
    if (
      wasClicked() &&
      isReadMethod(request.method) &&
      !ASSET_URL.test(request.url) &&
      actsOnRecord(request.url)
    )
      return false;
    if (request.method !== "POST" || showsReading(request)) return true;
    const calls = bodyCallsOf(request.body).map(({ name }) => name);
    const names = calls.length > 0 ? calls : parametersOf(request).map(([name]) => name);
    const key = `${operationKey("POST", request.url, scope.baseUrl)} ${names}`;
    if (isAtEntry()) sentByEntry.add(key);
    return sentByEntry.has(key) || allowsCall(shownCallOf(request));
  };
}
