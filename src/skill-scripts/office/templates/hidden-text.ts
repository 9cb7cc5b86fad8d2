import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { childOf, isOn, nearest, PARAGRAPH_NAMES, paragraphsIn, textPartsOf } from "./paragraphs.ts";

const MAX_LISTED = 12;
const MAX_LETTERS = 200;

/** What Word shows to nobody, by paragraphs, and whoever gets the file can read all the same. Also where it was struck out. */
export async function hiddenTexts(file: OfficePackage): Promise<string[]> {
  const isHidden = await hiddenRunsOf(file);
  const paragraphs = (await textPartsOf(file)).flatMap(paragraphsIn);
  const texts = paragraphs
    .map((paragraph) =>
      elementsIn(paragraph, "*")
        .filter(({ localName }) => localName === "t" || localName === "delText")
        .filter((piece) => nearest(piece, PARAGRAPH_NAMES) === paragraph && isHidden(nearest(piece, ["r"])))
        .map((piece) => piece.textContent)
        .join("")
        .trim(),
    )
    .filter(Boolean)
    .map((text) => (text.length > MAX_LETTERS ? `${text.slice(0, MAX_LETTERS)}…` : text));
  return shortList(texts, MAX_LISTED, `${texts.length} paragraphs`);
}

/** Tells of a run of text whether Word hides it. */
export async function hiddenRunsOf(file: OfficePackage): Promise<(run: Element | null) => boolean> {
  const sheets = await Promise.all(file.names(/^word\/styles\.xml$/).map((name) => file.part(name)));
  const styles = new Map(
    sheets
      .flatMap((sheet) => elementsIn(sheet, "style"))
      .map((style) => [style.getAttribute("w:styleId"), style]),
  );
  const isStyledSo = (format: Element | undefined, kind: string) => {
    const seen = new Set<Element>();
    let style = styles.get(namedBy(format, kind));
    // A damaged file may name a style as its own base.
    while (style && !seen.has(style)) {
      const setting = hidingIn(style);
      if (setting !== null) return setting;
      seen.add(style);
      style = styles.get(namedBy(style, "basedOn"));
    }
    return false;
  };
  return (run) => {
    const paragraph = run && nearest(run, ["p"]);
    if (!paragraph) return false;
    // Word takes a second style that hides for one that shows.
    return (
      hidingIn(run) ??
      isStyledSo(childOf(run, "rPr"), "rStyle") !== isStyledSo(childOf(paragraph, "pPr"), "pStyle")
    );
  };
}

const namedBy = (element: Element | undefined, name: string) =>
  (element && childOf(element, name)?.getAttribute("w:val")) ?? null;

/** Null where it says nothing of it. */
function hidingIn(element: Element): boolean | null {
  const format = childOf(element, "rPr");
  const setting = format && childOf(format, "vanish");
  return setting ? isOn(setting) : null;
}
