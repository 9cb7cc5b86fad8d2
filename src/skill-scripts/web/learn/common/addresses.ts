import { joinUrl } from "../../../../shared/web-systems/index.ts";
import { withoutSecrets } from "./secrets.ts";

/** "#/orders" and "#!/orders" name a page of a single-page application; any other fragment a place in a page. */
export const hashRouteOf = (url: string) => /#!?\/.*/s.exec(url)?.[0] ?? "";

/** Without its fragment, unless that is a route. */
export function normalizeUrl(url: string): string {
  return url.trim().replace(/#.*/s, "") + hashRouteOf(url.trim());
}

/** Empty for no reference, and for one that only runs a script. */
export function resolveReference(pageUrl: string, reference: string): string {
  const isAddress = reference.trim() && !/^\s*javascript:/i.test(reference);
  return isAddress ? normalizeUrl(joinUrl(pageUrl, reference.trim())) : "";
}

/** Origin and path. A text that is no absolute address stays as it is. */
export function stripQuery(url: string): string {
  if (!URL.canParse(url)) return url;
  const { origin, pathname } = new URL(withoutSecrets(url));
  return origin + pathname;
}

export const isRecordId = (segment: string) => /^(?:\d+|[\da-f]{8,}|[\da-f-]{20,})$/i.test(segment);

const isParameter = (segment: string) => /^(?::|\{|%7B)/i.test(segment);

function pathPattern(path: string): string {
  const segments = path.split("/").filter(Boolean);
  return `/${segments.map((segment) => (isRecordId(segment) || isParameter(segment) ? ":id" : segment)).join("/")}`;
}

/** The same for the pages of all records of one kind, and for a template of them. */
export function urlPattern(url: string): string {
  if (!URL.canParse(url)) return url;
  const { origin, pathname } = new URL(withoutSecrets(url));
  const route = hashRouteOf(url).replace(/^#!?|\?.*/gs, "");
  return origin + pathPattern(pathname) + (route && `#${pathPattern(route)}`);
}

/** The same for every record of one operation, whoever wrote it down. */
export function operationKey(method: string, endpoint: string, baseUrl: string): string {
  return `${method.toUpperCase()} ${urlPattern(joinUrl(baseUrl, endpoint).replace(/#.*/s, ""))}`;
}
