import { readFile } from "node:fs/promises";
import type { Document, Element } from "@xmldom/xmldom";
import { extensionOf, refusal } from "./office-call.ts";
import { elementsIn, OfficePackage, PACKAGE_EXTENSIONS } from "./office-package.ts";
import { shortList } from "./short-list.ts";

const WITH_TEXT = /^word\/(?:document|(?:header|footer)\d*|footnotes|endnotes|comments)\.xml$/;
/** Of the text around it, to find it by. */
const SHOWN_LETTERS = 60;

/** Without its lock. LibreOffice would draw any text under an Office name, and a file that Word refuses would pass as checked. */
export async function readDocument(file: string): Promise<Buffer> {
  const content = await readFile(file);
  if (!PACKAGE_EXTENSIONS.includes(extensionOf(file))) return content;
  const office = await OfficePackage.open(content, file);
  const toMend: string[] = [];
  for (const part of extensionOf(file) === ".docx" ? office.names(WITH_TEXT) : [])
    toMend.push(...faultsIn(await office.part(part)).map((fault) => `${part}: ${fault}`));
  if (toMend.length)
    throw refusal(
      "WORD_REFUSES",
      `Word calls ${file} damaged and does not open it, though other programs do. Mend these places in its XML, in a copy where it is the user's own file, and run this again.`,
      { toMend: shortList(toMend) },
    );
  return Buffer.from(office.content);
}

/** What a script that edits the XML easily leaves behind. */
function faultsIn(part: Document): string[] {
  const lacking = (name: string, needed: string) =>
    elementsIn(part, name).filter((one) => !elementsIn(one, needed).length);
  const kinds: [fault: string, places: Element[]][] = [
    [
      "a cell (w:tc) must end with a paragraph, also an empty one: add <w:p/> at its end",
      elementsIn(part, "tc").filter(lacksParagraph),
    ],
    ["a row (w:tr) without a cell: take it out", lacking("tr", "tc")],
    ["a table (w:tbl) without a row: take it out", lacking("tbl", "tr")],
    [
      "a paragraph (w:p) within another one: put it behind that",
      elementsIn(part, "p").filter((one) => ["p", "r"].includes(one.parentNode?.localName ?? "")),
    ],
  ];
  return kinds.flatMap(([fault, places]) => places.map((place) => `${fault}${beside(place)}`));
}

function lacksParagraph(cell: Element): boolean {
  const blocks = Array.from(cell.childNodes).filter(({ localName }) =>
    ["p", "tbl", "sdt", "customXml", "altChunk", "AlternateContent"].includes(localName ?? ""),
  );
  return !blocks.length || blocks.at(-1)?.localName === "tbl";
}

/** Its own text or that of its row, or else of what stands above it. */
function beside(place: Element): string {
  const around = [place, place.parentNode, place.previousSibling];
  const text = around.map((one) => one?.textContent?.trim()).find(Boolean);
  return text ? `, at "${text.slice(0, SHOWN_LETTERS)}"` : "";
}
