import type { OfficialCharacterSummary } from "../../../shared/channels/index.ts";

export type CatalogueLocale = OfficialCharacterSummary["locale"];

/** Everything in the catalogues is written in Chinese and English, and some of it in Arabic. */
export type Localized<Copy> = { readonly "zh-CN": Copy; readonly en: Copy; readonly ar?: Copy };

function localeKey(tag: string): CatalogueLocale {
  const lowerCase = tag.toLowerCase();
  if (lowerCase.startsWith("zh")) return "zh-CN";
  return lowerCase.startsWith("ar") ? "ar" : "en";
}

/** The copy for a locale tag, else the English one. `locale` names the one that was taken. */
export function chooseCopy<Copy>(
  copies: Localized<Copy>,
  tag: string,
): { locale: CatalogueLocale; copy: Copy } {
  const locale = localeKey(tag);
  const copy = copies[locale];
  return copy ? { locale, copy } : { locale: "en", copy: copies.en };
}
