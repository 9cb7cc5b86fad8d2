/*
 * Builds the catalogue of official characters once, when the module loads, and freezes it. Each
 * item holds the profiles of all three languages; a request picks one of them, clones it and
 * shapes it into a summary, a detail or the full entry with its card. As the stored items are
 * shared by all requests, whatever a caller may change has to be copied on the way out.
 */
import type { OfficialCharacterDetail, OfficialCharacterSummary } from "../../../../shared/channels/index.ts";
import { deepFreeze } from "../../plain-data/index.ts";
import { chooseCopy } from "../locales.ts";
import FEATURED_OFFICIAL_CHARACTER_IDS from "./featured.json" with { type: "json" };
import GENERAL_ROLES from "./general-roles.json" with { type: "json" };
import INDUSTRY_ROLES from "./industry-roles.json" with { type: "json" };
import { profileOf } from "./profile.ts";
import type {
  Language,
  OfficialCharacterEntry,
  OfficialCharacterItem,
  RoleCopy,
  RoleRow,
} from "./records.ts";

type RequestedLocale = string | null | undefined;

/** In editorial order. */
const ALL_OFFICIAL_CHARACTERS: readonly OfficialCharacterItem[] = deepFreeze(
  [...GENERAL_ROLES, ...INDUSTRY_ROLES].map(itemOf),
);

/**
 * The rest pattern takes the raw texts out of the row, so the item carries them only as finished
 * profiles and search text.
 */
function itemOf({ zh, en, ar, ...row }: RoleRow & Record<Language, RoleCopy>): OfficialCharacterItem {
  const copies = [zh, en, ar];
  const profile = (copy: RoleCopy, language: Language) => profileOf(copy, language, row.categoryId);
  return {
    ...row,
    locales: { "zh-CN": profile(zh, "zh"), en: profile(en, "en"), ar: profile(ar, "ar") },
    // Of all languages: people search in the one that they think in.
    searchWords: copies.flatMap(({ name, tags, search }) => [name, ...tags, ...search]),
    searchText: copies.map(({ use, output }) => `${use} ${output}`).join(" "),
  };
}

export function listOfficialCharacters(locale?: RequestedLocale): OfficialCharacterSummary[] {
  return ALL_OFFICIAL_CHARACTERS.map((item) => publicOfficialCharacter(localized(item, locale)));
}

/** With the card that an installation stores. The caller owns the answer. */
export function getOfficialCharacter(id: unknown, locale?: RequestedLocale): OfficialCharacterEntry | null {
  // Strict equality on an unknown value: null, another case or an added space simply finds
  // nothing.
  const item = ALL_OFFICIAL_CHARACTERS.find((candidate) => candidate.id === id);
  return item ? localized(item, locale) : null;
}

export function getOfficialCharacterDetail(
  id: unknown,
  locale?: RequestedLocale,
): OfficialCharacterDetail | null {
  const entry = getOfficialCharacter(id, locale);
  return entry && officialCharacterDetail(entry);
}

function localized({ locales, ...row }: OfficialCharacterItem, tag: RequestedLocale): OfficialCharacterEntry {
  // `||` sends an empty tag to Chinese as well as a missing one.
  const { locale, copy } = chooseCopy(locales, tag || "zh-CN");
  // The stored copy is frozen, so the push below would throw on it. The clone also keeps the tag
  // from piling up over repeated calls.
  const profile = structuredClone(copy);
  profile.canonical.tags.push(`official:${row.id}`);
  const featured = FEATURED_OFFICIAL_CHARACTER_IDS.includes(row.id);
  return { ...row, locale, featured, visualKey: row.id, ...profile };
}

function publicOfficialCharacter(entry: OfficialCharacterEntry): OfficialCharacterSummary {
  // Fields are picked by name, so a new field of the entry reaches the list only once it is added
  // here.
  const { id, version, locale, tagline, category, categoryId, editorialOrder, featured, visualKey, tags } =
    entry;
  const labels = { displayName: entry.name, tagline, category, categoryId };
  // `searchWords` still belongs to the frozen item, because only the profile was cloned; hence the
  // copy here and in the detail.
  const search = { searchWords: [...entry.searchWords], searchText: entry.searchText };
  return {
    id,
    version,
    locale,
    ...labels,
    editorialOrder,
    featured,
    visualKey,
    tags,
    ...search,
    official: true,
  };
}

/**
 * Takes the card out of the answer and hands the name on as `displayName`; the remaining fields
 * pass through.
 */
function officialCharacterDetail({
  name,
  canonical,
  searchWords,
  ...shown
}: OfficialCharacterEntry): OfficialCharacterDetail {
  return { ...shown, searchWords: [...searchWords], displayName: name, official: true };
}
