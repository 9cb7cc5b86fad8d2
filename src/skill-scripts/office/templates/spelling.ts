/* A translation keeps the format of the text in whose place it stands, and so the language by which its spelling is checked. */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { childOf, nearest, piecesOf } from "./paragraphs.ts";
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

/** As Office programs name it. Word keeps a language for each kind of script. */
function settingOf({ language, script = "", region }: Intl.Locale) {
  const kind = EAST_ASIAN.includes(script) ? "w:eastAsia" : PLAIN.includes(script) ? "w:val" : "w:bidi";
  return { name: [language, region].filter(Boolean).join("-"), kind };
}

const runsOf = (paragraph: Element) => piecesOf(paragraph).map((piece) => nearest(piece, ["r", "fld"]));

/** As an earlier part of a translation is. */
export function isCheckedIn(language: Intl.Locale, paragraph: Element): boolean {
  return runsOf(paragraph).every((run) => isLookCheckedIn(language, run ? childOf(run, "rPr") : undefined));
}

export function isLookCheckedIn(language: Intl.Locale, look: Element | undefined): boolean {
  const { name, kind } = settingOf(language);
  return [look?.getAttribute("lang"), look && childOf(look, "lang")?.getAttribute(kind)].includes(name);
}

/** Of Word. */
export function checkLookIn(language: Intl.Locale, look: Element): void {
  const { name, kind } = settingOf(language);
  set(look, "lang", name, kind);
}

export function checkSpellingIn(language: Intl.Locale, changed: readonly Element[]): void {
  const { name } = settingOf(language);
  for (const run of changed.flatMap(runsOf)) {
    if (run?.prefix === "w") checkLookIn(language, settingsOf(run, "rPr"));
    else if (run?.prefix === "a") settingsOf(run, "rPr").setAttribute("lang", name);
  }
}
