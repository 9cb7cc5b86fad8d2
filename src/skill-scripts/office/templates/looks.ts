/* What a reader sees of a format, and how other words come to look so. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, linksPartOf } from "../package-links.ts";
import { elementsOfField, fieldsIn } from "../word/fields.ts";
import {
  childOf,
  childrenOf,
  leaveLink,
  linkAround,
  namesOfTextParts,
  nearest,
  PARAGRAPH_NAMES,
} from "./paragraphs.ts";
import { isOwn, markLike, markRemoved, standBeside, type Tracking } from "./tracked-changes.ts";

export interface Look {
  readonly paragraph: Element;
  readonly format: Element | null;
  /** Without its words. */
  readonly link: Element | null;
}

/** A typeface often differs only between scripts, and the size between paragraphs. */
const SEEN =
  "b i u strike dstrike caps smallCaps color highlight shd vertAlign em cap baseline solidFill".split(" ");
export const NOT_SET = /^(?:0|false|none|auto|000000|baseline|noStrike|clear|tx1)?$/;
const OFF_LINE = ["vertAlign", "baseline"];
/** These have their part in it. */
const ALSO_OF_LOOK = ["rStyle", "bCs", "iCs", "hlinkClick", "hlinkMouseOver"];
/** In which Word and PowerPoint want them. */
export const ORDER: Readonly<Record<string, readonly string[]>> = {
  w: [
    ..."rStyle rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint".split(" "),
    ..."noProof snapToGrid vanish webHidden color spacing w kern position sz szCs highlight u".split(" "),
    ..."effect bdr shd fitText vertAlign rtl cs em lang eastAsianLayout specVanish oMath".split(" "),
  ],
  a: [
    ..."ln noFill solidFill gradFill blipFill pattFill grpFill effectLst effectDag highlight".split(" "),
    ..."uLnTx uLn uFillTx uFill latin ea cs sym hlinkClick hlinkMouseOver rtl extLst".split(" "),
  ],
};
const OF_LINKS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

export const formatOf = (piece: Element) => childOf(piece.parentNode as Element, "rPr");

export const isLink = ({ link, format }: Look) =>
  link !== null || Boolean(format && childOf(format, "hlinkClick"));

/** Whether its words are raised or lowered, which is a part of what they say, as in "m2", and no emphasis. */
export const isOffLine = (name: string): boolean => settingsIn(name).some((one) => OFF_LINE.includes(one));

/** As titles and foreign words are, wherever they stand. */
export const isSlanted = (name: string): boolean => settingsIn(name).includes("i");

const settingsIn = (name: string) => (JSON.parse(name) as [[string, string][]])[0].map(([one]) => one);

interface Named {
  readonly name: string;
  readonly words: string;
}

/** Whether new words have a look in the place of the old ones, which may only be what they are compared with now. */
export function isHandedOn(one: Named, old: readonly Named[], now: readonly Named[]): boolean {
  const countOthers = (all: readonly Named[]) =>
    all.filter(({ name, words }) => name === one.name && !words.includes(one.words)).length;
  return countOthers(now) > countOthers(old);
}

export async function looksOf(file: OfficePackage, parts: readonly Document[]) {
  const styles = new Map<string | null, Element | undefined>();
  if (file.has("word/styles.xml"))
    for (const style of elementsIn(await file.part("word/styles.xml"), "style"))
      styles.set(style.getAttribute("w:styleId"), childOf(style, "rPr"));
  const fonts = await fontsOfCells(file, parts);
  const names = new Map(namesOfTextParts(file).map((name, index) => [parts[index], name]));
  const links = new Map<Document | null | undefined, Map<string | null, Element>>();
  for (const [part, name] of names) {
    const all = file.has(linksPartOf(name))
      ? elementsIn(await file.part(linksPartOf(name)), "Relationship")
      : [];
    links.set(part, new Map(all.map((one) => [one.getAttribute("Id"), one])));
  }
  const seenOf = (format: Element | undefined): [string, string][] => {
    if (!format) return [];
    const style = childOf(format, "rStyle")?.getAttribute("w:val");
    return [
      ...(style ? seenOf(styles.get(style)) : []),
      ...[...format.attributes].map(({ name, value }): [string, string] => [name, value]),
      ...childrenOf(format).map((one): [string, string] => [one.localName ?? "", settingOf(one)]),
    ].filter(([name]) => SEEN.includes(name));
  };
  const clickOf = ({ link, format }: Pick<Look, "link" | "format">) =>
    link ?? (format && childOf(format, "hlinkClick"));

  return {
    /** Tells looks apart, also where they come from a style, and links by where they lead. */
    nameOf(piece: Element): string {
      const format = formatOf(piece);
      const font = format ?? fonts.get(nearest(piece, PARAGRAPH_NAMES));
      const seen = [...new Map(seenOf(font))].filter(([, value]) => !NOT_SET.test(value));
      const click = clickOf({ link: linkAround(piece), format: format ?? null });
      const lead = links.get(piece.ownerDocument)?.get(click?.getAttribute("r:id") ?? null);
      const target = click && [lead?.getAttribute("Target"), click.getAttribute("w:anchor")];
      return JSON.stringify([seen.sort(), target]);
    },
    /** In another paragraph words keep their size and typeface, and another part of the file needs the link for itself. */
    async wear(run: Element, look: Look, tracking: Tracking | null) {
      const isHere = nearest(run, PARAGRAPH_NAMES) === look.paragraph;
      const copy = (one: Element | null) => (one ? (one.cloneNode(true) as Element) : null);
      const own = formatOf(elementsIn(run, "t")[0] ?? run) ?? fonts.get(nearest(run, PARAGRAPH_NAMES));
      const other = look.format ?? fonts.get(look.paragraph);
      const format = isHere ? copy(look.format) : formatLike(run, own, other);
      const worn = { format, link: copy(look.link) };
      const [click, part] = [clickOf(worn), run.ownerDocument];
      const id = click?.getAttribute("r:id") ?? null;
      const lead = links.get(look.paragraph.ownerDocument)?.get(id);
      const name = names.get(part ?? undefined);
      if (click && lead && name && part !== look.paragraph.ownerDocument) {
        const fresh = await addLink(file, name, {
          type: lead.getAttribute("Type") ?? "",
          target: lead.getAttribute("Target") ?? "",
          isOutside: lead.getAttribute("TargetMode") === "External",
        });
        click.setAttributeNS(OF_LINKS, "r:id", fresh);
        links.get(part)?.set(fresh, lead);
      }
      dress(tracking && !isOwn(run, "ins", tracking) ? writtenAgain(run, tracking) : run, worn, tracking);
    },
  };
}

/** Of `<w:b/>` that it is on. */
export function settingOf(one: Element): string {
  const settings = [one, ...elementsIn(one, "*")].flatMap(({ attributes }) => [...attributes]);
  // One that was set here has no local name yet.
  const given = (name: string) => settings.find((own) => own.name.split(":").at(-1) === name)?.value;
  const value = given("fill") ?? given("val") ?? colorOfCell(one) ?? "on";
  return /^(?:1|true)$/.test(value) ? "on" : value;
}

/** Excel writes the usual black in several ways. */
function colorOfCell(one: Element): string | undefined {
  const [theme, indexed, rgb] = ["theme", "indexed", "rgb"].map((name) => one.getAttribute(name));
  if (one.hasAttribute("auto") || theme === "1" || indexed === "8" || indexed === "64") return "auto";
  return rgb?.slice(-6) ?? (theme && `theme ${theme}`) ?? (indexed && `indexed ${indexed}`) ?? undefined;
}

/** In a workbook, a text or run without a format looks like its cell. */
async function fontsOfCells(file: OfficePackage, parts: readonly Document[]) {
  const fonts = new Map<Element | null, Element | undefined>();
  const texts = parts.flatMap((part) => elementsIn(part, "si"));
  const inCells = parts.flatMap((part) => elementsIn(part, "is"));
  if (!file.has("xl/styles.xml") || ![...texts, ...inCells].some((text) => childOf(text, "r"))) return fonts;
  const styles = await file.part("xl/styles.xml");
  const [all, looks] = ["fonts", "cellXfs"].map((name) => elementsIn(styles, name).flatMap(childrenOf));
  for (const cell of parts.flatMap((part) => elementsIn(part, "c"))) {
    const shared =
      cell.getAttribute("t") === "s" ? texts[Number(childOf(cell, "v")?.textContent)] : undefined;
    const text = shared ?? childOf(cell, "is");
    const look = looks?.[Number(cell.getAttribute("s"))];
    if (text) fonts.set(text, all?.[Number(look?.getAttribute("fontId"))]);
  }
  return fonts;
}

/** In a workbook, a text that looks the same all over has none. */
export function putIntoRuns(paragraph: Element): void {
  const text = childOf(paragraph, "t");
  if (paragraph.localName === "p" || !text) return;
  const run = elementLike(text, "r");
  paragraph.replaceChild(run, text);
  run.appendChild(text);
}

/** As `look` in what belongs to one, and else as `own`, which may be the font of a cell. */
function formatLike(run: Element, own: Element | undefined, look: Element | undefined): Element {
  const made = elementLike(run, "rPr");
  const isOfLook = ({ localName }: { localName: string | null }) =>
    [...SEEN, ...ALSO_OF_LOOK].includes(localName ?? "");
  const both = <T extends { localName: string | null }>(listOf: (one: Element) => Iterable<T>) => [
    ...(own ? [...listOf(own)].filter((one) => !isOfLook(one)) : []),
    ...(look ? [...listOf(look)].filter(isOfLook) : []),
  ];
  for (const { name, value } of both(({ attributes }) => attributes)) made.setAttribute(name, value);
  const order = ORDER[run.prefix ?? ""] ?? [];
  const placeOf = ({ localName }: Element) => order.indexOf(localName ?? "");
  for (const one of both(childrenOf).sort((one, other) => placeOf(one) - placeOf(other))) {
    const copy = one.localName === "name" ? elementLike(run, "rFont") : (one.cloneNode(true) as Element);
    if (one !== copy && one.localName === "name") copy.setAttribute("val", one.getAttribute("val") ?? "");
    made.appendChild(copy);
  }
  return made;
}

function dress(run: Element, { format, link }: Omit<Look, "paragraph">, tracking: Tracking | null): void {
  const own = childOf(run, "rPr");
  if (own) remove(own);
  if (format) run.insertBefore(format, run.firstChild);
  if (run.prefix !== "w") return;
  const one = tracking ? insertionOf(run, tracking) : run;
  leaveLink(one);
  if (!link) return;
  one.parentNode?.replaceChild(link, one);
  link.appendChild(one);
}

/** Nobody could decide on a new look or link of words that stay. */
function writtenAgain(run: Element, tracking: Tracking): Element {
  const [fresh, mark] = [run.cloneNode(true) as Element, markLike(run, "ins", tracking)];
  mark.appendChild(fresh);
  run.parentNode?.insertBefore(mark, run.nextSibling);
  standBeside(mark);
  markRemoved(run, tracking);
  return fresh;
}

/** A link stands around it, never in it. */
function insertionOf(run: Element, tracking: Tracking): Element {
  const around = run.parentNode as Element;
  if (childrenOf(around).length === 1) return around;
  const mark = markLike(run, "ins", tracking);
  around.replaceChild(mark, run);
  mark.appendChild(run);
  standBeside(mark);
  if (!around.firstChild) remove(around);
  return mark;
}

/** A list of contents has fields in its links, and a path its backslashes. */
const LINK = /^\s*HYPERLINK\b[^\\]*(?:\\[lo][^\\]*)*$/i;

/** Links of an older kind become like the others, which new words can stand in or beside. */
export async function renewLinks(file: OfficePackage, parts: readonly Document[]): Promise<void> {
  for (const [index, name] of namesOfTextParts(file).entries()) {
    const part = parts[index];
    if (!part || !name.startsWith("word/")) continue;
    for (const field of fieldsIn(part).filter(({ instruction }) => LINK.test(instruction))) {
      const runs = elementsOfField(field);
      const isCode = (run: Element) =>
        elementsIn(run, "fldChar").length + elementsIn(run, "instrText").length > 0;
      const [code, shown] = [runs.filter(isCode), runs.filter((run) => !isCode(run))];
      const isPlain = runs.every(({ nodeName }) => nodeName === "w:r") && code.length === field.code.length;
      if (!isPlain || code.some((run) => elementsIn(run, "t").length)) continue;
      const given = new Map(
        Array.from(field.instruction.matchAll(/(?:\\([lo])\s*)?"([^"]*)"/gi), ([, kind = "", value]) => [
          kind,
          value,
        ]),
      );
      const [link, target] = [elementLike(field.mark, "hyperlink"), given.get("")];
      if (target) {
        const id = await addLink(file, name, { type: `${OF_LINKS}/hyperlink`, target, isOutside: true });
        link.setAttributeNS(OF_LINKS, "r:id", id);
      }
      for (const [kind, attribute] of Object.entries({ l: "anchor", o: "tooltip" }))
        if (given.get(kind)) link.setAttributeNS(link.namespaceURI, `w:${attribute}`, given.get(kind) ?? "");
      code[0]?.parentNode?.insertBefore(link, code[0]);
      for (const run of shown) link.appendChild(run);
      remove(...code);
    }
  }
}
