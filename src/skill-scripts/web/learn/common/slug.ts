import { normalizeDomain } from "../../../../shared/web-systems/index.ts";

/** Begins with a letter. Empty for a text without Latin letters and digits. */
export function slug(text: string): string {
  const hyphenated = text
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-");
  const cut = hyphenated.replace(/^-|-$/g, "").slice(0, 48);
  return !cut || /^[a-z]./.test(cut) ? cut : `web-${cut}`;
}

/** The host comes before any fixed word, or each system with a Chinese name would replace the one before. */
export function systemIdFrom(names: readonly string[], baseUrl: string): string {
  return [...names, normalizeDomain(baseUrl)].map(slug).find(Boolean) ?? "";
}
