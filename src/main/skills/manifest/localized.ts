import { getActiveLocale } from "../personas/index.ts";
import type { SkillGuide, SkillManifest } from "./manifest.ts";

type Translations<Value> = Readonly<Record<string, Value | undefined>> | null | undefined;

type Localized<Field extends string> = { readonly [Name in Field]?: string | null | undefined } & {
  readonly [Name in `${Field}_i18n`]?: Translations<string>;
};

export const baseLocale = (locale: string): string => locale.split(/[-_]/)[0] ?? locale;

/** Whether a text, or the JSON text of anything else, holds a Chinese character. */
export function containsCjk(value: unknown): boolean {
  return /[\u4e00-\u9fff]/.test(typeof value === "string" ? value : (JSON.stringify(value) ?? ""));
}

/** A manifest's guide in a language. A guide that exists in Chinese alone reaches no other language. */
export function manifestGuide(
  manifest: SkillManifest | null | undefined,
  locale: string = getActiveLocale(),
): SkillGuide | null {
  return inLanguage(manifest?.guideMd ?? manifest?.claudeMd, manifest?.guideMd_i18n, locale) ?? null;
}

/** A text of a manifest, a registry entry or a category, by the same rule. Empty when there is none. */
export function resolveLocalized<Field extends string>(
  record: Localized<NoInfer<Field>> | null | undefined,
  field: Field,
  locale: string,
): string {
  const fields: Readonly<Record<string, unknown>> = record ?? {};
  const translations = fields[`${field}_i18n`] as Translations<string>;
  return inLanguage(fields[field] as string | null | undefined, translations, locale) ?? "";
}

function inLanguage<Value>(
  plain: Value | null | undefined,
  translations: Translations<Value>,
  locale: string,
): Value | null | undefined {
  const own = translations?.[locale] || translations?.[baseLocale(locale)];
  if (own) return own;
  if (locale.startsWith("zh")) return plain;
  return translations?.en || (containsCjk(plain) ? null : plain);
}
