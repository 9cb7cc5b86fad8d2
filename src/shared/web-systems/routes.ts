import { isActionParameter, namesId, queryPairsOf } from "./words.ts";

/** As "17", "A1" and "INV-2030-4". */
export const isRecordNumber = (text: string) =>
  /^(?:[\da-f]{8,}|[\da-f-]{20,}|[a-z]*(?:[-_]?\d+)+)$/i.test(text);

/** The same for the addresses of all records of one kind, but another for each thing that is done to them. */
export function routeOf(url: string): string {
  const { origin, pathname, hash } = new URL(url);
  const names = `${pathname}${hash.replace(/\?.*/s, "")}`
    .split("/")
    .map((name) => (isRecordNumber(name) ? "*" : name));
  const pairs = queryPairsOf(url).map(([name, value]) => {
    // Some systems number their actions.
    if (isActionParameter(name)) return `${name}=${value}`;
    return namesId(name) || isRecordNumber(value) ? `${name}=*` : `${name}=${value.replace(/\d+/g, "*")}`;
  });
  return `${origin}${names.join("/")}?${pairs.sort().join("&")}`;
}
