import type { OfficialCharacterDetail, OfficialCharacterSummary } from "../../../../shared/channels/index.ts";
import { deepFreeze } from "../../plain-data/index.ts";
import { chooseCopy } from "../locales.ts";
import FEATURED_OFFICIAL_CHARACTER_IDS from "./featured.json" with { type: "json" };
import { ADDITIONAL_OFFICIAL_CHARACTERS, OFFICIAL_CHARACTERS } from "./general.ts";
import { INDUSTRY_OFFICIAL_CHARACTERS } from "./industry.ts";
import type { OfficialCharacterEntry, OfficialCharacterItem } from "./records.ts";

type RequestedLocale = string | null | undefined;

/** In editorial order. */
const ALL_OFFICIAL_CHARACTERS: readonly OfficialCharacterItem[] = deepFreeze([
  ...OFFICIAL_CHARACTERS,
  ...ADDITIONAL_OFFICIAL_CHARACTERS,
  ...INDUSTRY_OFFICIAL_CHARACTERS,
]);

export function listOfficialCharacters(locale?: RequestedLocale): OfficialCharacterSummary[] {
  return ALL_OFFICIAL_CHARACTERS.map((item) => publicOfficialCharacter(localized(item, locale)));
}

/** With the card that an installation stores. The caller owns the answer. */
export function getOfficialCharacter(id: unknown, locale?: RequestedLocale): OfficialCharacterEntry | null {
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
  const { locale, copy } = chooseCopy(locales, tag || "zh-CN");
  const profile = structuredClone(copy);
  profile.canonical.tags.push(`official:${row.id}`);
  const featured = FEATURED_OFFICIAL_CHARACTER_IDS.includes(row.id);
  return { ...row, locale, featured, visualKey: row.id, ...profile };
}

function publicOfficialCharacter(entry: OfficialCharacterEntry): OfficialCharacterSummary {
  const { id, version, locale, tagline, category, categoryId, editorialOrder, featured, visualKey, tags } =
    entry;
  const labels = { displayName: entry.name, tagline, category, categoryId };
  return { id, version, locale, ...labels, editorialOrder, featured, visualKey, tags, official: true };
}

function officialCharacterDetail({
  name,
  canonical,
  ...shown
}: OfficialCharacterEntry): OfficialCharacterDetail {
  return { ...shown, displayName: name, official: true };
}
