import { folded, type Searchable, spaced } from "./search.ts";

const MAX_NAME_CHARS = 256;
const MAX_SUMMARY_CHARS = 1024;
const MAX_SEARCH_CHARS = 2 * MAX_SUMMARY_CHARS;
const MAX_TAGS = 32;
const MAX_TAG_CHARS = 96;

export const UNCATEGORIZED = "uncategorized";
export const AGENT_DRAFT_SOURCE_KIND = "agent_draft";

export type LibrarySource = "official" | "local";

/** One card of the library: an official character, or one of the user's own. */
export interface LibraryItem extends Searchable {
  /** "official:" and the catalogue's id for an entry of the catalogue, else the stored character's id. */
  readonly id: string;
  readonly name: string;
  readonly tagline: string;
  readonly summary: string;
  readonly categoryId: string;
  readonly source: LibrarySource;
  /** Where the current revision came from. */
  readonly sourceKind: string;
  readonly officialId: string;
  /** The stored copy of an official character; empty while it is not installed. */
  readonly installedCharacterId: string;
  /** Empty for an official character that is not installed. */
  readonly currentRevisionId: string;
  readonly tags: readonly string[];
  readonly editorialOrder: number;
  readonly recentlyUsedAt: string;
  readonly archived: boolean;
  readonly featured: boolean;
  /** It speaks in the conversation on screen. */
  readonly active: boolean;
  readonly updateAvailable: boolean;
  /** Why it cannot answer here; empty for one that can. */
  readonly unavailable: string;
  /** The address of the picture that its card came in, or empty. */
  readonly portrait: string;
}

export type LibraryRow = Pick<LibraryItem, "id" | "name"> &
  Partial<Omit<LibraryItem, "source" | keyof Searchable>> & {
    /** Of an official character, in all languages. */
    readonly searchWords?: readonly string[];
    readonly searchText?: string;
  };

/** A card's texts are a stranger's, and each may be a megabyte long. */
export function boundedTexts({ summary = "", tags = [] }: Pick<LibraryRow, "summary" | "tags">) {
  return {
    summary: summary.slice(0, MAX_SEARCH_CHARS),
    tags: tags
      .filter(Boolean)
      .slice(0, MAX_TAGS)
      .map((tag) => tag.slice(0, MAX_TAG_CHARS)),
  };
}

export function normalizeLibraryItem(row: LibraryRow): LibraryItem {
  const name = row.name.slice(0, MAX_NAME_CHARS);
  const tagline = (row.tagline ?? "").slice(0, MAX_SUMMARY_CHARS);
  const { summary, tags } = boundedTexts(row);
  // The tags come first, so that a long description does not push them out.
  const searched = [name, tagline, ...tags, summary].filter(Boolean).join(" ");
  const search = row.officialId
    ? {
        searchWords: spaced([searched, ...(row.searchWords ?? [])].join(" ")),
        searchText: spaced(row.searchText ?? ""),
      }
    : { searchWords: "", searchText: folded(searched.slice(0, MAX_SEARCH_CHARS)) };
  return {
    id: row.id,
    name,
    tagline,
    summary: summary.slice(0, MAX_SUMMARY_CHARS),
    categoryId: row.categoryId || UNCATEGORIZED,
    source: row.officialId ? "official" : "local",
    sourceKind: row.sourceKind ?? "",
    officialId: row.officialId ?? "",
    installedCharacterId: row.installedCharacterId ?? "",
    currentRevisionId: row.currentRevisionId ?? "",
    tags,
    editorialOrder: row.editorialOrder ?? Number.MAX_SAFE_INTEGER,
    recentlyUsedAt: row.recentlyUsedAt ?? "",
    archived: row.archived ?? false,
    featured: row.featured ?? false,
    active: row.active ?? false,
    updateAvailable: row.updateAvailable ?? false,
    unavailable: row.unavailable ?? "",
    portrait: row.portrait ?? "",
    ...search,
  };
}

/** An item that has not changed stays the same record, so that its card is not drawn again. */
export function renewItems(items: readonly LibraryItem[], rows: readonly LibraryRow[]): LibraryItem[] {
  const known = new Map(items.map((item) => [item.id, item]));
  return rows.map(normalizeLibraryItem).map((item) => {
    const before = known.get(item.id);
    return before && isSameItem(before, item) ? before : item;
  });
}

function isSameItem(one: LibraryItem, other: LibraryItem): boolean {
  const values = Object.values(other);
  return Object.values(one).every((value, at) => String(value) === String(values[at]));
}

/** By whichever of its ids the caller knows. */
export function findCharacterLibraryItem(
  items: readonly LibraryItem[],
  identifier: string | undefined,
): LibraryItem | undefined {
  if (!identifier) return undefined;
  return items.find((item) =>
    [item.id, item.currentRevisionId, item.officialId, item.installedCharacterId].includes(identifier),
  );
}
