import { isUrl } from "../../../../shared/addresses/index.ts";
import { joinUrl, looksLikeLoginUrl, namesId, queryPairsOf } from "../../../../shared/web-systems/index.ts";
import { withoutSecrets } from "./secrets.ts";

/** "#/orders", "#!/orders" and "#erp/orders" name a page of a single-page application; "#top" a place in a page. */
export const hashRouteOf = (url: string) => /#[^/?#]*\/.*/s.exec(url)?.[0] ?? "";

/**
 * Without its fragment, unless that is a route. A system whose entry page was given as "/#acme" has routes of that
 * form too.
 */
export function normalizeUrl(url: string, entry = ""): string {
  const trimmed = url.trim();
  const document = trimmed.replace(/#.*/s, "");
  const fragment = trimmed.slice(document.length);
  const isRoute = hashRouteOf(trimmed) !== "" || (/#./.test(entry) && !hashRouteOf(entry));
  return document + (isRoute && fragment !== "#" ? fragment : "");
}

/** As "/auth/login" does. "/auth/roles" is where many systems keep their roles. */
export function endsInSignIn(url: string): boolean {
  if (!isUrl(url)) return false;
  const { origin, pathname, hash } = new URL(url);
  const lastOf = (route: string) =>
    route
      .replace(/\?.*|\/$/g, "")
      .split("/")
      .at(-1) ?? "";
  return looksLikeLoginUrl(`${origin}/${lastOf(pathname)}#/${lastOf(hash.slice(1))}`);
}

/** Empty for no reference, and for one that only runs a script. */
export function resolveReference(pageUrl: string, reference: string, entry = ""): string {
  const isAddress = reference.trim() && !/^\s*javascript:/i.test(reference);
  return isAddress ? normalizeUrl(joinUrl(pageUrl, reference.trim()), entry) : "";
}

/** Origin and path. A text that is no absolute address stays as it is. */
export function stripQuery(url: string): string {
  if (!isUrl(url)) return url;
  const { origin, pathname } = new URL(withoutSecrets(url));
  return origin + pathname;
}

export const isRecordId = (segment: string) => /^(?:\d+|[\da-f]{8,}|[\da-f-]{20,})$/i.test(segment);

/** A number at the beginning of a path, or right after "api", is a version or a customer's number. */
export function isRecordSegment(segments: readonly string[], place: number): boolean {
  const isVersion =
    place < segments.findLastIndex(Boolean) &&
    /^(?:api|rest|v|version|.*[.:].*|)$/i.test(segments[place - 1] ?? "");
  return isRecordId(segments[place] ?? "") && !isVersion;
}

/** Those of its path first. */
export function recordIdsIn(url: string): string[] {
  if (!isUrl(url)) return [];
  const segments = new URL(url).pathname.split("/");
  const inQuery = queryPairsOf(url).flatMap(([name, value]) => (namesId(name) && value ? value : []));
  return [...segments.filter((_, place) => isRecordSegment(segments, place)), ...inQuery];
}

/** As "/orders/3/edit" and "/edit.do?orderId=3" do. */
export const namesRecord = (url: string): boolean => recordIdsIn(url).length > 0;

const isParameter = (segment: string) => /^(?::|\{|%7B)/i.test(segment);

function pathPattern(path: string): string {
  const segments = path.split("/").filter(Boolean);
  return `/${segments.map((segment) => (isRecordId(segment) || isParameter(segment) ? ":id" : segment)).join("/")}`;
}

/** The same for the pages of all records of one kind, and for a template of them. */
export function urlPattern(url: string): string {
  if (!isUrl(url)) return url;
  const { origin, pathname } = new URL(withoutSecrets(url));
  const route = hashRouteOf(url).replace(/^#!?|\?.*/gs, "");
  return origin + pathPattern(pathname) + (route && `#${pathPattern(route)}`);
}

/** The same for every record of one operation, whoever wrote it down. */
export function operationKey(method: string, endpoint: string, baseUrl: string, bodyOperation = ""): string {
  return `${bodyOperation && `${bodyOperation} `}${method.toUpperCase()} ${urlPattern(joinUrl(baseUrl, endpoint).replace(/#.*/s, ""))}`;
}
