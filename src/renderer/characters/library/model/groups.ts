/*
 * Decides which groups a library item belongs to, and from that counts, filters and sorts the
 * items. `groupMatches` is the single rule behind both the counts and the filter, so with nothing
 * else set a group shows as many cards as its count says. Official cards are searched by the
 * graded `search`, local ones by plain text inclusion. No function here changes the list it is
 * given.
 */
import type { TextOrder } from "../../../../shared/values/index.ts";
import CATEGORY_ORDER from "./category-order.json";
import type { LibraryItem, LibrarySource } from "./items.ts";
import { folded, search } from "./search.ts";

/** One button of the rail. */
export interface LibraryGroup {
  readonly id: string;
  readonly isCategory: boolean;
  /**
   * Counted over all items, whatever query, tag or source is set.
   */
  readonly count: number;
}

export interface LibraryFilter {
  readonly query: string;
  readonly tag: string;
  readonly groupId: string;
  /** Empty for all sources. */
  readonly source: LibrarySource | "";
}

/**
 * An empty or unreadable date parses to NaN and means "never used".
 */
const isRecent = (item: LibraryItem): boolean => !Number.isNaN(Date.parse(item.recentlyUsedAt));

/**
 * "archived" is not in this map, because `groupMatches` settles it before looking here.
 */
const LIBRARY_GROUPS = new Map<string, (item: LibraryItem) => boolean>([
  ["featured", (item) => item.featured || (item.source === "local" && isRecent(item))],
  ["all", () => true],
  ["industry", (item) => item.source === "official" && !item.featured],
  ["official", (item) => item.source === "official"],
  ["my", (item) => item.source === "local"],
  ["recent", isRecent],
]);

export function groupMatches(item: LibraryItem, groupId: string): boolean {
  // Must come first: otherwise an archived card would also show in "all", in its category and in
  // the other groups.
  if (groupId === "archived" || item.archived) return groupId === "archived" && item.archived;
  // The category is compared only when the map has no such group. A `false` from the map stands,
  // as `??` passes over undefined alone.
  return LIBRARY_GROUPS.get(groupId)?.(item) ?? item.categoryId === groupId;
}

/** Every known category has its group, also while it is empty. */
export function deriveLibraryGroups(items: readonly LibraryItem[], compareNames: TextOrder): LibraryGroup[] {
  // Archived cards count here too, so a category may appear with a count of 0.
  const unknown = [...new Set(items.map((item) => item.categoryId))]
    .filter((id) => !CATEGORY_ORDER.includes(id))
    .sort(compareNames);
  const groups = (ids: readonly string[], isCategory: boolean) =>
    ids.map((id) => ({ id, isCategory, count: items.filter((item) => groupMatches(item, id)).length }));
  return [
    ...groups(["featured", "all", "industry", "official"], false),
    ...groups([...CATEGORY_ORDER, ...unknown], true),
    ...groups(["my", "recent", "archived"], false),
  ];
}

export function filterLibraryItems(items: readonly LibraryItem[], filter: LibraryFilter): LibraryItem[] {
  const query = folded(filter.query.trim());
  const tag = folded(filter.tag.trim());
  // The library opens with a few featured characters. Whoever types there looks for one, and not for a featured one.
  const groupId = filter.groupId === "featured" && query ? "all" : filter.groupId;
  const official = items.filter(({ source }) => source === "official");
  // Null means that nothing is searched for; an empty set means that no official card was found.
  // The search sees all official cards at once, since its grade depends on what the others match,
  // and the group narrows the result afterwards.
  const found = query ? new Set(search(official, query)) : null;
  return items.filter(
    (item) =>
      groupMatches(item, groupId) &&
      (!filter.source || filter.source === item.source) &&
      (!found || (item.source === "official" ? found.has(item) : item.searchText.includes(query))) &&
      (!tag || item.tags.some((own) => folded(own).includes(tag))),
  );
}

/** What was used last comes first, then the editors' order, then the names. */
export function sortLibraryItems(
  items: readonly LibraryItem[],
  { now, compareNames }: { now: number; compareNames: TextOrder },
): LibraryItem[] {
  // A date in the future gives age 0, as if used just now. Cards never used share the largest age,
  // so they come last and the next two criteria order them.
  const ageOf = (item: LibraryItem) =>
    isRecent(item) ? Math.max(0, now - Date.parse(item.recentlyUsedAt)) : Number.MAX_SAFE_INTEGER;
  return items
    .map((item) => ({ item, age: ageOf(item) }))
    .sort(
      (one, other) =>
        one.age - other.age ||
        one.item.editorialOrder - other.item.editorialOrder ||
        compareNames(one.item.name, other.item.name),
    )
    .map(({ item }) => item);
}
