/* Excel and WPS can keep a picture within a cell, and LibreOffice shows an error there. In its copy, the picture lies over the cell. */
import { DOMParser, type Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { addLink, linksOf, targetOf } from "../package-links.ts";
import { sharp } from "../picture.ts";
import { drawingOf } from "./charts.ts";
import { readRange } from "./growing-ranges.ts";
import { EMU_PER_CM, widthBefore } from "./page-width.ts";
import { pathFrom } from "./parts-of-sheets.ts";
import { heightsAbove } from "./row-heights.ts";
import { attributeOf, cellText, edited, type SheetCell, scanSheet, sheetParts } from "./sheet-text.ts";

const FORMATS = "http://schemas.openxmlformats.org";
const LINKS = `${FORMATS}/officeDocument/2006/relationships`;
/** Of WPS, whose formulas name its pictures. */
const NAMED = "xl/cellimages.xml";
/** Of Excel, whose cells lead to theirs by numbers. */
const NUMBERED = "xl/richData/richValueRel.xml";
/**
 * The formula is matched as it stands in the XML, where a quote may be written as an entity.
 * `DISPIMG("ID_1",1)` gives ID_1.
 */
const NAME = /\bDISPIMG\(\s*(?:"|&quot;)([^"&]+)/i;
/** Leaves a cell's lines free. */
const MARGIN_CM = 0.05;

/** Answers whether there are any. */
export async function showPicturesInCells(workbook: OfficePackage): Promise<boolean> {
  const [named, numbered] = [await namedPictures(workbook), await numberedPictures(workbook)];
  if (!named.size && !numbered.length) return false;
  // `vm` counts from 1 and the list from 0, so `vm="1"` takes the first entry. A cell without a
  // usable number finds nothing.
  const pictureIn = (cell: SheetCell) =>
    named.get(NAME.exec(cell.formula)?.[1] ?? "") ?? numbered[Number(attributeOf(cell, "vm")) - 1];
  for (const sheet of (await sheetParts(workbook)).values()) {
    const xml = await workbook.text(sheet);
    const found: { cell: SheetCell; picture: string }[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        const picture = pictureIn(cell);
        // An empty text stands for a value that leads to no picture, and such a cell keeps what it
        // has.
        if (picture) found.push({ cell, picture });
      },
    });
    if (!found.length) continue;
    // Otherwise the error or formula text would still show behind the picture.
    const emptied = found.map(({ cell }) => ({ ...cell, text: cellText(cell, "n", "") }));
    // This comes before the drawing is asked for. Written later, this older text would undo
    // whatever `drawingOf` had put into the sheet.
    workbook.write(sheet, edited(xml, emptied));
    const drawing = await drawingOf(workbook, sheet);
    // The anchors are added to this parsed document itself and no write follows, so the package
    // has to hold on to the same document until it is saved.
    const page = await workbook.part(drawing);
    // The text from before the change will do here, since emptying cells alters no widths, heights
    // or joined areas.
    const roomOf = roomsIn(xml);
    for (const { cell, picture } of found) {
      const target = pathFrom(drawing, picture);
      const id = await addLink(workbook, drawing, { type: `${LINKS}/image`, target });
      const text = anchorText(cell, id, roomOf(cell), await sizeOf(workbook, picture));
      const anchor = new DOMParser().parseFromString(text, "text/xml").documentElement;
      // The anchor was parsed as a document of its own, so it has to be imported before it can be
      // appended to this one.
      if (anchor) page.documentElement?.appendChild(page.importNode(anchor, true));
    }
  }
  return true;
}

/** The parts to which the ids in a part lead. */
async function targetsIn(workbook: OfficePackage, part: string): Promise<(named: Element) => string> {
  const links = elementsIn(await linksOf(workbook, part), "Relationship");
  const targets = new Map(links.map((link) => [link.getAttribute("Id"), targetOf(part, link)]));
  // A `blip` of WPS has its id in `r:embed`, a `rel` of Excel in `r:id`. An unknown id gives an
  // empty text.
  return (named) => targets.get(named.getAttribute("r:embed") ?? named.getAttribute("r:id")) ?? "";
}

async function namedPictures(workbook: OfficePackage): Promise<ReadonlyMap<string, string>> {
  if (!workbook.has(NAMED)) return new Map();
  const targetFor = await targetsIn(workbook, NAMED);
  return new Map(
    elementsIn(await workbook.part(NAMED), "pic").map((picture) => [
      elementsIn(picture, "cNvPr")[0]?.getAttribute("name") ?? "",
      elementsIn(picture, "blip").map(targetFor)[0] ?? "",
    ]),
  );
}

/** By the numbers that cells have, from 0. Other things than pictures have none. */
async function numberedPictures(workbook: OfficePackage): Promise<readonly string[]> {
  // A cell's number passes through four lists before it reaches a picture: `rc`, `rvb`, `rv` and
  // `rel`. They are resolved here from the last to the first, so that the caller needs one lookup
  // for each cell.
  if (!workbook.has(NUMBERED)) return [];
  const listOf = async (part: string, name: string) => elementsIn(await workbook.part(part), name);
  const pictures = (await listOf(NUMBERED, "rel")).map(await targetsIn(workbook, NUMBERED));
  const kinds = await listOf("xl/richData/rdrichvaluestructure.xml", "s");
  const values = (await listOf("xl/richData/rdrichvalue.xml", "rv")).map((value) => {
    const kind = kinds[Number(value.getAttribute("s"))];
    const members = kind ? elementsIn(kind, "k").map((member) => member.getAttribute("n")) : [];
    // The structure tells which of the values is the picture's number. With the keys CalcOrigin
    // and _rvRel:LocalImageIdentifier it is the second. A structure without that key gives index
    // -1, and so no number.
    const number = elementsIn(value, "v")[members.indexOf("_rvRel:LocalImageIdentifier")]?.textContent;
    // The number is still a text here, so "0" counts as given and takes the first picture.
    return (number && pictures[Number(number)]) || "";
  });
  const metadata = "xl/metadata.xml";
  const places = (await listOf(metadata, "rvb")).map((place) => values[Number(place.getAttribute("i"))]);
  const [ofCells] = await listOf(metadata, "valueMetadata");
  // Only the `rc` within `valueMetadata` count, as `vm` refers to these. Entries without a picture
  // stay in the list as empty texts, or all later numbers would shift.
  return ofCells ? elementsIn(ofCells, "rc").map((one) => places[Number(one.getAttribute("v"))] ?? "") : [];
}

type Size = readonly [width: number, height: number];

/** In cm. A picture in joined cells has the room of all. */
function roomsIn(xml: string): (cell: SheetCell) => Size {
  const above = heightsAbove(xml);
  const joined = new Map(
    Array.from(xml.matchAll(/<(?:\w+:)?mergeCell ref="(([A-Z]+\d+)[^"]*)"/g), ([, area = "", corner]) => [
      corner,
      readRange(area),
    ]),
  );
  // Joined areas are kept by their upper left cell. For B2:C3, the cell B2 gets the width before
  // column 4 less that before column 2, which is B and C together. Any other cell falls back to
  // its own column and row.
  return ({ column, row, head }) => {
    const { toColumn = column, toRow = row } = joined.get(attributeOf({ head }, "r")) ?? {};
    return [widthBefore(xml, toColumn + 1) - widthBefore(xml, column), above(toRow + 1) - above(row)];
  };
}

/** In pixels. Null for a drawing that can't be measured, which fills its cell. */
async function sizeOf(workbook: OfficePackage, picture: string): Promise<Size | null> {
  const file = sharp()(await workbook.bytes(picture));
  return file.metadata().then(
    ({ width, height }) => [width, height],
    () => null,
  );
}

/** In the middle of its cell, which has this room. */
function anchorText({ column, row }: SheetCell, id: string, room: Size, size: Size | null): string {
  // In a room of 5 by 2 cm, 4.9 by 1.9 are left. A picture of 30 by 40 pixels gets the smaller of
  // 4.9/30 and 1.9/40, 0.0475 cm for each pixel, and is shown at 1.425 by 1.9 cm. It keeps its
  // proportions, and a small one is enlarged.
  const most = room.map((length) => length - 2 * MARGIN_CM) as [number, number];
  const scale = size ? Math.min(most[0] / size[0], most[1] / size[1]) : 1;
  const shown = (size ?? most).map((length) => length * scale);
  // Half of what is left over goes before the picture: 1.7875 cm on the left and 0.05 above in
  // that example.
  const offsets = room.map((length, side) => (length - (shown[side] ?? 0)) / 2);
  const [left, top, width, height] = [...offsets, ...shown].map((length) => Math.round(length * EMU_PER_CM));
  // Drawings count columns and rows from 0, cells from 1. The anchor holds one corner only, so the
  // size comes from `ext`, in the same whole EMU as the offsets.
  return (
    `<xdr:oneCellAnchor xmlns:xdr="${FORMATS}/drawingml/2006/spreadsheetDrawing" xmlns:a="${FORMATS}/drawingml/2006/main">` +
    `<xdr:from><xdr:col>${column - 1}</xdr:col><xdr:colOff>${left}</xdr:colOff><xdr:row>${row - 1}</xdr:row><xdr:rowOff>${top}</xdr:rowOff></xdr:from>` +
    `<xdr:ext cx="${width}" cy="${height}"/><xdr:pic><xdr:nvPicPr><xdr:cNvPr id="${9000 + row}" name="${id}"/><xdr:cNvPicPr/></xdr:nvPicPr>` +
    `<xdr:blipFill><a:blip xmlns:r="${LINKS}" r:embed="${id}"/><a:stretch><a:fillRect/></a:stretch></xdr:blipFill>` +
    `<xdr:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${width}" cy="${height}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr>` +
    `</xdr:pic><xdr:clientData/></xdr:oneCellAnchor>`
  );
}
