import type { Element } from "@xmldom/xmldom";
import { elementsIn, OfficePackage, remove } from "../office-package.ts";
import { childrenOf, nearest } from "../templates/paragraphs.ts";

const OF_PAGES = /^\s*(?:PAGE|NUMPAGES|SECTIONPAGES)\b/;
/** What a workbook has on the left, in the middle and on the right of a page's head or foot. */
const PARTS_OF_LINE = /(?=&amp;[LCR])/;

/** An Office file as a part of a longer PDF, whose pages are counted together. What stands between two tabs with its number goes too. */
export async function withoutPageNumbers(content: Uint8Array): Promise<Uint8Array> {
  // LibreOffice also reads older files, which keep theirs.
  const file = await OfficePackage.open(content, "document").catch(() => null);
  if (!file) return content;
  for (const name of file.names(/^word\/(?:header|footer)\d*\.xml$/))
    for (const line of elementsIn(await file.part(name), "p")) {
      const pieces: Element[][] = [[]];
      for (const one of elementsIn(line, "r").flatMap(childrenOf))
        if (["tab", "ptab", "br"].includes(one.localName ?? "")) pieces.push([]);
        else if (one.localName !== "rPr") pieces.at(-1)?.push(one);
      const fieldOf = (one: Element) => nearest(one, ["fldSimple"]);
      const isNumber = (one: Element) =>
        OF_PAGES.test(
          one.localName === "instrText"
            ? (one.textContent ?? "")
            : (fieldOf(one)?.getAttribute("w:instr") ?? ""),
        );
      // LibreOffice fills an empty field anew.
      const gone = pieces.filter((piece) => piece.some(isNumber)).flat();
      remove(...gone.map((one) => fieldOf(one) ?? one));
    }
  for (const name of file.names(/^xl\/worksheets\/[^/]+\.xml$/)) {
    const sheet = await file.text(name);
    const without = sheet.replace(/(?<=<(?:odd|even|first)(?:Header|Footer)>)[^<]*/g, (line) =>
      line
        .split(PARTS_OF_LINE)
        .filter((part) => !/&amp;[PN]/.test(part))
        .join(""),
    );
    if (without !== sheet) file.write(name, without);
  }
  for (const name of file.names(/^ppt\/slides\/slide\d+\.xml$/))
    remove(
      ...elementsIn(await file.part(name), "fld").filter((one) => one.getAttribute("type") === "slidenum"),
    );
  return file.save({ isPacked: false });
}
