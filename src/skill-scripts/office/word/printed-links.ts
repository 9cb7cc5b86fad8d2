import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, nearest } from "../templates/paragraphs.ts";
import { fieldsIn } from "./fields.ts";

const STYLES = "word/styles.xml";
const PARTS = /^word\/(?:document|footnotes|endnotes|header\d*|footer\d*)\.xml$/;
const STYLE = "PrintedLink";
const USUAL_NAME = "Hyperlink";

/**
 * LibreOffice prints a link as plain text where its words have no style, as in files from Google Docs. They get one without
 * a look. Answers whether there were any.
 */
export async function keepLinks(file: OfficePackage): Promise<boolean> {
  let hasAny = false;
  for (const name of file.has(STYLES) ? file.names(PARTS) : []) {
    if (!/hyperlink/i.test(await file.text(name))) continue;
    const part = await file.part(name);
    const fields = fieldsIn(part).filter(({ instruction }) => /^\s*HYPERLINK\s/.test(instruction));
    const runs = new Set([
      ...elementsIn(part, "hyperlink").flatMap((link) => elementsIn(link, "r")),
      ...fields.flatMap(({ pieces }) => pieces.flatMap((piece) => nearest(piece, ["r"]) ?? [])),
    ]);
    for (const run of runs) if (giveStyle(run)) hasAny = true;
  }
  const [styles] = hasAny ? elementsIn(await file.part(STYLES), "styles") : [];
  if (!styles) return false;
  // Each link would look like those of this name, also the lines of a table of contents.
  for (const name of elementsIn(styles, "name"))
    if (name.getAttribute("w:val") === USUAL_NAME) name.setAttribute("w:val", "Link with a look");
  const style = styles.appendChild(elementLike(styles, "style")) as Element;
  style.setAttribute("w:type", "character");
  style.setAttribute("w:styleId", STYLE);
  (style.appendChild(elementLike(styles, "name")) as Element).setAttribute("w:val", USUAL_NAME);
  return true;
}

function giveStyle(run: Element): boolean {
  const format =
    childOf(run, "rPr") ?? (run.insertBefore(elementLike(run, "rPr"), run.firstChild) as Element);
  if (childOf(format, "rStyle")) return false;
  const style = format.insertBefore(elementLike(run, "rStyle"), format.firstChild) as Element;
  style.setAttribute("w:val", STYLE);
  return true;
}
