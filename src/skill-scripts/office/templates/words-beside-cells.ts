/*
 * A workbook also shows words that stand in no cell: behind a number ("20 Portionen"), in the printed margins, and as help
 * where a value is entered. While phrases are replaced, they stand in paragraphs of a sheet.
 */
import type { Attr, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { sheetParts } from "../sheets/sheet-text.ts";
import { textOfParagraph } from "./paragraphs.ts";
import { asWritten, MARGIN_CODES } from "./unseen-texts.ts";

/**
 * Words in a number format stand between quotes: 0" Portionen" gives " Portionen" with its blank,
 * and what is outside the quotes stays untouched.
 */
const OF_FORMAT = /"(?<words>[^"]*)"/g;
/**
 * A doubled ampersand belongs to the words. A match on the second branch, a code, leaves `words`
 * unset and is kept as it is written.
 */
const OF_MARGIN = new RegExp(`(?<words>(?:&&|[^&])+)|${MARGIN_CODES.source}`, "gi");
const OF_HELP = /(?<words>.+)/gs;
const MARGINS = ["odd", "even", "first"].flatMap((pages) => [`${pages}Header`, `${pages}Footer`]);
const HELP = ["promptTitle", "prompt", "errorTitle", "error"];
/** Excel takes a file for damaged that has longer ones. */
const [LONGEST, LONGEST_TITLE] = [255, 32];

interface Place {
  readonly holder: Attr | Element;
  readonly pattern: RegExp;
}

/** Answers what puts them back. */
export async function openWordsBesideCells(workbook: OfficePackage): Promise<() => void> {
  const parts = workbook.has("xl/workbook.xml") ? [...(await sheetParts(workbook)).values()] : [];
  const sheets = await Promise.all(parts.map((name) => workbook.part(name)));
  const root = sheets[0]?.documentElement;
  if (!root) return () => undefined;
  const styles = workbook.has("xl/styles.xml") ? await workbook.part("xl/styles.xml") : null;
  const attributesOf = (elements: readonly Element[], names: readonly string[]) =>
    elements.flatMap((one) => names.flatMap((name) => one.getAttributeNode(name) ?? []));
  const formats = attributesOf(styles ? elementsIn(styles, "numFmt") : [], ["formatCode"]);
  const margins = sheets.flatMap((sheet) => MARGINS.flatMap((name) => elementsIn(sheet, name)));
  const help = attributesOf(
    sheets.flatMap((sheet) => elementsIn(sheet, "dataValidation")),
    HELP,
  );
  const places: Place[] = [
    ...formats.map((holder) => ({ holder, pattern: OF_FORMAT })),
    ...margins.map((holder) => ({ holder, pattern: OF_MARGIN })),
    ...help.map((holder) => ({ holder, pattern: OF_HELP })),
  ];
  const opened = places.map((place) => {
    const paragraphs: Element[] = [];
    // Run only for its effect: each wording gets a paragraph at the end of the first sheet, while
    // the holder keeps its text.
    withWords(place, (words) => {
      const paragraph = elementLike(root, "is");
      paragraph.appendChild(elementLike(root, "t", words));
      root.appendChild(paragraph);
      paragraphs.push(paragraph);
      return words;
    });
    return { place, paragraphs };
  });
  // Until this runs, the added paragraphs are part of the first sheet, so it has to run before the
  // workbook is saved.
  return () => {
    for (const { place, paragraphs } of opened) {
      remove(...paragraphs);
      const fresh = paragraphs.map(textOfParagraph);
      const { holder } = place;
      // The same pattern goes over the same unchanged text, so the nth match takes the nth
      // paragraph. An empty new wording stays empty, since ?? falls back only on undefined or
      // null.
      const written = withWords(place, (words) => fresh.shift() ?? words);
      // This comes before the length is measured, so an unchanged text that is already over the
      // limit causes no refusal.
      if (written === holder.textContent) continue;
      const longest = /Title$/.test(holder.localName ?? "") ? LONGEST_TITLE : LONGEST;
      if (written.length > longest)
        throw refusal("TOO_LONG", `Nothing was written. Excel takes at most ${longest} letters here.`, {
          text: written,
        });
      holder.textContent = written;
    }
  };
}

function withWords({ holder, pattern }: Place, change: (words: string) => string): string {
  const whole = holder.textContent ?? "";
  return whole.replace(pattern, (written: string, ...found) => {
    // How many groups come first depends on the pattern, but the offset, the whole text and the
    // named groups are the last three.
    const [at, , { words = "" }] = found.slice(-3);
    // Wordings without a letter, such as " - ", are passed over both when opening and when putting
    // back, which keeps paragraphs and matches in step.
    if (!/\p{L}/u.test(words)) return written;
    if (pattern === OF_HELP) return change(words);
    // A quote within the new words would end the literal early, so it is dropped.
    if (pattern === OF_FORMAT) return `"${change(words).replaceAll('"', "")}"`;
    return asWritten("margin", change(words.replaceAll("&&", "&")), whole.slice(0, at));
  });
}
