/** The languages of the interface. */
export const LOCALES = ["zh-CN", "en", "ar"] as const;
export type Locale = (typeof LOCALES)[number];

/** Writes the values in place of a text's `{name}`. A placeholder without a value stays. */
export function fillPlaceholders(text: string, values: Readonly<Record<string, unknown>>): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name] ?? placeholder) : placeholder,
  );
}
