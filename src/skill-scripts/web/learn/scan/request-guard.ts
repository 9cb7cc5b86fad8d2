import {
  choosesAction,
  isDisguisedWrite,
  isReadMethod,
  isUrlAllowed,
  pageOnlyReads,
  parametersOf,
} from "../../../../shared/web-systems/index.ts";
import type { OutgoingRequest } from "../../browser/index.ts";
import { isRecordId, normalizeUrl, operationKey } from "../common/addresses.ts";
import { mayOpen, type Scope } from "../common/scope.ts";
import { ASSET_URL, PAGING_NAME, QUIET_WRITE_PATH, READING_NAME } from "./vocabulary.ts";

const WRITE_METHOD = /^(?:put|patch|delete)$/i;
const OPERATION_PARAMETER = /^(?:action|cmd|method|op)$/i;

/** Many systems read by POST. It shows in the request's name, or in that it asks for one page of a list. */
function showsReading(request: OutgoingRequest): boolean {
  const parameters = parametersOf(request);
  const names = [
    new URL(request.url).pathname.split("/").findLast((segment) => segment && !isRecordId(segment)) ?? "",
    ...parameters.flatMap(([name, value]) => (OPERATION_PARAMETER.test(name) ? value : [])),
  ];
  return (
    pageOnlyReads(request) ||
    names.some((name) => READING_NAME.test(name.replace(/(?<=[a-z])(?=[A-Z])|_/g, " "))) ||
    parameters.some(([name]) => PAGING_NAME.test(name))
  );
}

function isRefused(request: OutgoingRequest, { baseUrl, allowedDomains }: Scope): boolean {
  const { url, method, isDocument, isPagePart } = request;
  if (WRITE_METHOD.test(method) || isDisguisedWrite(request)) return true;
  // Without its libraries, which often come from another host, a page would show nothing.
  if (!isPagePart && !isUrlAllowed(url, allowedDomains)) return true;
  // "save.png" and "delete-dialog.js" change nothing, and the user has chosen the entry page.
  const isEntry = url === normalizeUrl(new URL(baseUrl).href).replace(/#.*/s, "");
  if (isReadMethod(method) && (ASSET_URL.test(url) || isEntry)) return false;
  return (
    !mayOpen(baseUrl, { url, isLink: isDocument && isReadMethod(method) }) ||
    parametersOf(request).some(([name, value]) => choosesAction(name, value)) ||
    (method === "POST" && QUIET_WRITE_PATH.test(new URL(url).pathname))
  );
}

/**
 * A POST needs a sign that it only reads, unless the entry page sends it by itself: it has done so at the user's
 * login too, and without it many systems do not start.
 */
export function requestJudge(scope: Scope, isAtEntry: () => boolean): (request: OutgoingRequest) => boolean {
  const sentByEntry = new Set<string>();
  return (request) => {
    if (isRefused(request, scope)) return false;
    if (request.method !== "POST" || showsReading(request)) return true;
    const key = `${operationKey("POST", request.url, scope.baseUrl)} ${parametersOf(request).map(([name]) => name)}`;
    if (isAtEntry()) sentByEntry.add(key);
    return sentByEntry.has(key);
  };
}
