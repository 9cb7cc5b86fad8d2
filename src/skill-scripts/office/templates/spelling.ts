/* A translation keeps the format of the text in whose place it stands, and so the language by which its spelling is checked. */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { nearest, piecesOf } from "./paragraphs.ts";
import { set, settingsOf } from "./turned-text.ts";

const EAST_ASIAN = ["Hans", "Hant", "Jpan", "Kore"];
/** Word counts the other scripts among its complex ones. */
const PLAIN = ["Latn", "Cyrl", "Grek", "Armn", "Geor"];

/** Such as "de-DE" for "de", as Office programs write it. */
export function languageNamed(written: string): Intl.Locale {
  try {
    const language = new Intl.Locale(written).maximize();
    // A word such as "German" is taken for an unknown language, which has no country.
    if (language.region) return language;
  } catch {
    // It isn't even written like one.
  }
  throw refusal("NO_SUCH_LANGUAGE", `"${written}" names no language. Write it as de-DE.`);
}

export function checkSpellingIn(
  { language, script = "", region }: Intl.Locale,
  changed: readonly Element[],
): void {
  const name = [language, region].filter(Boolean).join("-");
  // Word keeps a language for each kind of script.
  const kind = EAST_ASIAN.includes(script) ? "w:eastAsia" : PLAIN.includes(script) ? "w:val" : "w:bidi";
  for (const run of changed.flatMap(piecesOf).map((piece) => nearest(piece, ["r", "fld"]))) {
    if (run?.prefix === "w") set(settingsOf(run, "rPr"), "lang", name, kind);
    else if (run?.prefix === "a") settingsOf(run, "rPr").setAttribute("lang", name);
  }
}
