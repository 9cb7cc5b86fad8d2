export * from "./tree.ts";

const NAMED_CHARACTERS: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
};

/** Fit for an element's content and for an attribute in double quotes. */
export function escapeXml(text: string): string {
  // The ampersand goes first. Replaced last, it would turn the "&lt;" already written into
  // "&amp;lt;".
  return text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");
}

export function decodeXml(text: string): string {
  if (!text.includes("&")) return text;
  // Everything is decoded in one pass, so "&amp;lt;" becomes "&lt;" and not "<".
  return text.replace(
    /&(?:(amp|lt|gt|quot|apos)|#(\d{1,7})|#x([\da-f]{1,6}));/gi,
    (written, name, decimal, hex) => {
      // The pattern ignores case but the table doesn't, so "&AMP;" stays as written.
      if (name) return NAMED_CHARACTERS[name] ?? written;
      const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
      // Seven decimal digits reach past 0x10ffff, where `String.fromCodePoint` throws.
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : written;
    },
  );
}
