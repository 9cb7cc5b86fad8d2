/*
 * Turns a catalogue row with copies in several languages into a summary and content in one of
 * them. The `locale` in the answer is the one found, not the one asked for: `ar` on a row without
 * Arabic reports `en`.
 */
import { type CatalogueLocale, chooseCopy, type Localized } from "../locales.ts";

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

export interface TemplateSummary extends TemplateLocaleCopy, Omit<TemplateRow<never>, "locales"> {
  readonly locale: CatalogueLocale;
  readonly displayName: string;
  readonly official: true;
}

/** The list item of a row, and the content of the same copy, which the caller owns. Without a locale, English. */
export function localizeTemplate<Copy extends TemplateLocaleCopy>(
  { id, version, categoryId, locales }: TemplateRow<Copy>,
  tag: string | null | undefined,
): { item: TemplateSummary; content: Omit<Copy, keyof TemplateLocaleCopy> } {
  const { locale, copy } = chooseCopy(locales, tag || "en");
  // The catalogues freeze their rows deeply, so without the clone a caller could not change the
  // arrays in `content`.
  const { name, tagline, summary, ...content } = structuredClone(copy);
  return {
    item: { id, version, locale, categoryId, displayName: name, name, tagline, summary, official: true },
    content,
  };
}
