import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf } from "../templates/paragraphs.ts";

const MAIN_TEXT = "word/document.xml";

/** Sums and exercises look as in Word in the copy that LibreOffice prints. */
export async function keepSums(file: OfficePackage): Promise<void> {
  const text = await file.text(MAIN_TEXT);
  if (text.includes("<m:mcJc")) keepSidesOfColumns(await file.part(MAIN_TEXT));
  if (SIGNS.test(text)) keepSizeOfSigns(await file.part(MAIN_TEXT));
}

/** In the language of LibreOffice's own equations, in which it reads the text of a Word equation. */
const COMMANDS: Readonly<Record<string, string>> = { left: "alignl", right: "alignr" };

/**
 * LibreOffice centres each column of a matrix, so that the digits of a sum don't stand below each other. Its own command in
 * each cell says the side.
 */
function keepSidesOfColumns(document: Document): void {
  for (const matrix of elementsIn(document, "m")) {
    const kinds = elementsIn(childOf(matrix, "mPr") ?? elementLike(matrix, "mPr"), "mcPr");
    const settingOf = (kind: Element | undefined, name: string) =>
      (kind && childOf(kind, name)?.getAttribute("m:val")) ?? "";
    const sideAt = (column: number) => {
      let end = 0;
      const kind = kinds.find((one) => {
        end += Number(settingOf(one, "count") || 1);
        return end > column;
      });
      return COMMANDS[settingOf(kind, "mcJc")];
    };
    for (const row of childrenOf(matrix).filter(({ localName }) => localName === "mr"))
      for (const [column, cell] of childrenOf(row).entries()) {
        const side = sideAt(column);
        if (side) putFirst(cell, `${side} `);
      }
  }
}

function putFirst(cell: Element, command: string): void {
  const run = elementLike(cell, "r");
  run.appendChild(elementLike(cell, "t", command));
  const settings = childOf(cell, "argPr");
  cell.insertBefore(run, settings ? settings.nextSibling : cell.firstChild);
}

/** Such as □ and ○, in which something is to be written. */
const SIGNS = /([\u25a0-\u25ff]+)/;
const isSigned = ({ localName, textContent }: Element) => localName === "t" && SIGNS.test(textContent ?? "");
/** It comes with LibreOffice. */
const FACE = "DejaVu Sans";

/** Beside Chinese characters, LibreOffice sets each of them in the typeface of what stands before it: one line had two sizes. */
function keepSizeOfSigns(document: Document): void {
  const isMixed = ({ textContent }: Element) =>
    SIGNS.test(textContent ?? "") && /\p{sc=Han}/u.test(textContent ?? "");
  const runs = elementsIn(document, "p")
    .filter(isMixed)
    .flatMap((paragraph) => elementsIn(paragraph, "r"))
    .filter((run) => run.prefix === "w" && childrenOf(run).some(isSigned) && !hasEqualWidths(run));
  for (const run of new Set(runs)) {
    const format = childOf(run, "rPr");
    const add = (content: Element, isSign: boolean) => {
      const part = run.parentNode?.insertBefore(run.cloneNode(false), run) as Element;
      const own = part.appendChild(format?.cloneNode(true) ?? elementLike(run, "rPr")) as Element;
      if (isSign) setFace(own);
      part.appendChild(content);
    };
    for (const content of childrenOf(run).filter((one) => one !== format))
      if (content.localName !== "t") add(content, false);
      else
        for (const [place, text] of (content.textContent ?? "").split(SIGNS).entries()) {
          if (!text) continue;
          const piece = content.cloneNode(false) as Element;
          piece.setAttribute("xml:space", "preserve");
          piece.textContent = text;
          add(piece, place % 2 === 1);
        }
    remove(run);
  }
}

/** In a sum that is set as code, each sign is as wide as a digit. */
function hasEqualWidths(run: Element): boolean {
  const faces = childOf(childOf(run, "rPr") ?? run, "rFonts");
  return /courier|consolas|mono\b/i.test(faces?.getAttribute("w:ascii") ?? "");
}

function setFace(format: Element): void {
  remove(...childrenOf(format).filter(({ localName }) => localName === "rFonts"));
  const faces = format.appendChild(elementLike(format, "rFonts")) as Element;
  for (const script of ["ascii", "hAnsi", "eastAsia", "cs"]) faces.setAttribute(`w:${script}`, FACE);
}
