import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, nearest, paragraphsIn, piecesOf, textPartsOf } from "./paragraphs.ts";

/** What Word shows to nobody, by paragraphs, and whoever gets the file can read all the same. */
export async function hiddenTexts(file: OfficePackage): Promise<string[]> {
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
  const isHidden = (run: Element | null, paragraph: Element) =>
    run !== null &&
    // Word takes a second style that hides for one that shows.
    (hidingIn(run) ??
      isStyledSo(childOf(run, "rPr"), "rStyle") !== isStyledSo(childOf(paragraph, "pPr"), "pStyle"));
  const paragraphs = (await textPartsOf(file)).flatMap(paragraphsIn);
  return paragraphs
    .map((paragraph) =>
      piecesOf(paragraph)
        .filter((piece) => isHidden(nearest(piece, ["r"]), paragraph))
        .map((piece) => piece.textContent)
        .join("")
        .trim(),
    )
    .filter(Boolean);
}

const namedBy = (element: Element | undefined, name: string) =>
  (element && childOf(element, name)?.getAttribute("w:val")) ?? null;

/** Null where it says nothing of it. */
function hidingIn(element: Element): boolean | null {
  const format = childOf(element, "rPr");
  const setting = format && childOf(format, "vanish");
  return setting ? !["0", "false", "off"].includes(setting.getAttribute("w:val") ?? "") : null;
}
