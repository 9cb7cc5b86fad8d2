import type { JsonSchema, PaginationHint } from "../../../../shared/web-systems/index.ts";
import NAMES from "./paging-names.json" with { type: "json" };

const firstOf = (names: readonly string[], known: readonly string[]) =>
  names.find((name) => known.includes(name.toLowerCase()));

/** `param` keeps its recorded spelling: a server that knows "pageNo" ignores "pageno". */
export function detectPagination(
  { properties = {} }: JsonSchema,
  queryKeys: readonly string[],
): PaginationHint | undefined {
  const lists = Object.keys(properties).filter((name) => properties[name]?.type === "array");
  const itemsPath = firstOf(lists, NAMES.items) ?? (lists.length === 1 ? lists[0] : undefined);
  if (!itemsPath) return undefined;
  const nextPath = firstOf(Object.keys(properties), NAMES.nextCursor);
  const [cursor, page, offset] = [NAMES.cursor, NAMES.page, NAMES.offset].map((known) =>
    firstOf(queryKeys, known),
  );
  if (cursor && nextPath) return { mode: "cursor", param: cursor, itemsPath, nextPath };
  if (page) return { mode: "page", param: page, itemsPath, start: 1 };
  if (offset) return { mode: "offset", param: offset, itemsPath, start: 0 };
  return nextPath ? { mode: "cursor", param: "cursor", itemsPath, nextPath } : undefined;
}
