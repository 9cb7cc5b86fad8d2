import { chooseCopy, type Localized } from "../locales.ts";

export interface TemplateLocaleCopy {
  readonly name: string;
  readonly tagline: string;
  readonly summary: string;
}

export interface TemplateRow<Copy extends TemplateLocaleCopy> {
  readonly id: string;
  readonly version: number;
  readonly categoryId: string;
  readonly locales: Localized<Copy>;
}

/** The list item of a row, and the content of the same copy, which the caller owns. Without a locale, English. */
export function localizeTemplate<Copy extends TemplateLocaleCopy>(
  { id, version, categoryId, locales }: TemplateRow<Copy>,
  tag: string | null | undefined,
) {
  const { locale, copy } = chooseCopy(locales, tag || "en");
  const { name, tagline, summary, ...content } = structuredClone(copy);
  const official = true as const;
  return {
    item: { id, version, locale, categoryId, displayName: name, name, tagline, summary, official },
    content,
  };
}
