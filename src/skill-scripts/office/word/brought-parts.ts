/* What a new text names outside of itself: styles, lists, footnotes, pictures and addresses. */
import type { Element, Node } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, copyPart, linksOf, targetOf } from "../package-links.ts";
import { childOf, MAIN, usualStyle, valOf } from "./blocks.ts";
import { hasEndnotesAlone, makeEndnotes, NOTES } from "./notes.ts";

/**
 * Styles are the same when their names are: their ids differ with the language of the program. Others come along. A new text gets
 * the typefaces of the form, and the styles `around` its place.
 */
export async function mapStyles(
  form: OfficePackage,
  made: OfficePackage,
  around?: ReadonlyMap<string, Element>,
): Promise<Map<string, string>> {
  const [own, ours] = [await form.part("word/styles.xml"), await made.part("word/styles.xml")];
  const nameOf = (style: Element) => valOf(childOf(style, "name")).toLowerCase();
  // Names are compared in lower case, as one program may write "Heading 1" and another "heading
  // 1". Where two styles of the form share a name, the later one wins.
  const present = new Map(elementsIn(own, "style").map((style) => [nameOf(style), style]));
  const normal = usualStyle(own);
  const ids = new Map<string, string>();
  const missing: Element[] = [];
  // The first match decides: a style of that name in `around`, then the form's usual style for the
  // id "Normal", then the form's style of the same name. What matches none of these is copied
  // below.
  for (const style of elementsIn(ours, "style")) {
    const id = style.getAttribute("w:styleId") ?? "";
    const same = around?.get(nameOf(style)) ?? (id === "Normal" ? normal : present.get(nameOf(style)));
    if (same) ids.set(id, same.getAttribute("w:styleId") ?? id);
    else missing.push(style);
  }
  // A missing style may have an id that the form uses under another name. "Quote" then becomes
  // "TextQuote", or "TextTextQuote" if that is taken as well. Only changed ids enter the map, so
  // readers fall back on the id itself.
  const taken = new Set(elementsIn(own, "style").map((style) => style.getAttribute("w:styleId")));
  for (const id of missing.map((style) => style.getAttribute("w:styleId") ?? "")) {
    let free = id;
    while (taken.has(free)) free = `Text${free}`;
    taken.add(free);
    if (free !== id) ids.set(id, free);
  }
  // This needs a loop of its own: a style may be based on one further down, whose new id has to be
  // known by now.
  for (const style of missing) {
    const copy = own.importNode(style as Node, true) as Element;
    const id = copy.getAttribute("w:styleId") ?? "";
    copy.setAttribute("w:styleId", ids.get(id) ?? id);
    for (const name of ["basedOn", "next", "link"])
      for (const one of elementsIn(copy, name)) one.setAttribute("w:val", ids.get(valOf(one)) ?? valOf(one));
    // White letters stand on a colour.
    const colors = elementsIn(copy, "color").filter((one) => valOf(one) !== "FFFFFF");
    // An empty map counts as `around` too, so `takeNotes` also gets styles without typefaces and
    // colours.
    if (around) remove(...elementsIn(copy, "rFonts"), ...colors);
    elementsIn(own, "styles")[0]?.appendChild(copy);
  }
  return ids;
}

/**
 * Answers which number of a list in the form stands for which in the made text. The map stays
 * empty if there are no lists, or if the whole part is taken over with its ids unchanged.
 */
export async function copyNumbering(form: OfficePackage, made: OfficePackage): Promise<Map<string, string>> {
  const numbers = new Map<string, string>();
  const name = "word/numbering.xml";
  if (!made.has(name)) return numbers;
  const ours = await made.part(name);
  if (!form.has(name)) {
    await copyPart(form, name, { from: made });
    await addLink(form, MAIN, {
      type: "http://schemas.openxmlformats.org/officeDocument/2006/relationships/numbering",
      target: "numbering.xml",
    });
    return numbers;
  }
  const own = await form.part(name);
  const [root] = elementsIn(own, "numbering");
  const highest = (element: string, attribute: string) =>
    Math.max(0, ...elementsIn(own, element).map((one) => Number(one.getAttribute(attribute)) || 0));
  // Both kinds of ids move up by a fixed step, so they can't meet those of the form. With 5 as the
  // highest `numId` the step is 6, and the made text's 1 becomes 7.
  const [levelsFrom, numbersFrom] = [
    highest("abstractNum", "w:abstractNumId") + 1,
    highest("num", "w:numId") + 1,
  ];
  const shifted = (value: string | null, by: number) => String(Number(value) + by);
  for (const levels of elementsIn(ours, "abstractNum")) {
    const copy = own.importNode(levels as Node, true) as Element;
    copy.setAttribute("w:abstractNumId", shifted(copy.getAttribute("w:abstractNumId"), levelsFrom));
    // All definitions of levels stand before the first number.
    root?.insertBefore(copy, elementsIn(own, "num")[0] ?? null);
  }
  for (const number of elementsIn(ours, "num")) {
    const copy = own.importNode(number as Node, true) as Element;
    const id = copy.getAttribute("w:numId") ?? "";
    numbers.set(id, shifted(id, numbersFrom));
    copy.setAttribute("w:numId", shifted(id, numbersFrom));
    // A number points to its definition of levels, so this value moves by the step of the
    // definitions, not by that of the numbers.
    for (const one of elementsIn(copy, "abstractNumId"))
      one.setAttribute("w:val", shifted(valOf(one), levelsFrom));
    // Word expects `numIdMacAtCleanup` as the last element. Without one, null appends the copy at
    // the end.
    root?.insertBefore(copy, elementsIn(own, "numIdMacAtCleanup")[0] ?? null);
  }
  return numbers;
}

/** Answers the ids that they get beside the form's own. */
export async function copyNotes(
  form: OfficePackage,
  made: OfficePackage,
  styles: Ids,
  kind: "footnote" | "endnote" = "footnote",
): Promise<Map<string, string>> {
  const ids = new Map<string, string>();
  const name = `word/${kind}s.xml`;
  // Notes with a type, such as the separator line, are no texts and don't come along.
  const isNote = (note: Element) => !note.getAttribute("w:type");
  const fresh = made.has(name) ? elementsIn(await made.part(name), kind).filter(isNote) : [];
  if (!fresh.length) return ids;
  // The copied part brings its root and separators. Its texts go at once, since the loop below
  // adds them with new ids.
  if (!form.has(name)) {
    await copyPart(form, name, { from: made });
    remove(...elementsIn(await form.part(name), kind).filter(isNote));
    const type = `http://schemas.openxmlformats.org/officeDocument/2006/relationships/${kind}s`;
    await addLink(form, MAIN, { type, target: `${kind}s.xml` });
  }
  const own = await form.part(name);
  const taken = elementsIn(own, kind).map((note) => Number(note.getAttribute("w:id")) || 0);
  const links = await copyLinks(form, made, name);
  for (const [index, note] of fresh.entries()) {
    const copy = own.importNode(note as Node, true) as Element;
    // `taken` isn't renewed in the loop, so the index keeps the ids apart: after a highest id of 3
    // come 4 and 5.
    const id = String(Math.max(0, ...taken) + 1 + index);
    ids.set(note.getAttribute("w:id") ?? "", id);
    copy.setAttribute("w:id", id);
    rename(copy, { styles, links });
    elementsIn(own, `${kind}s`)[0]?.appendChild(copy);
  }
  return ids;
}

/** Puts the footnotes of the other text among the form's own. Answers their marks, which a text is to take in. */
export async function takeNotes(form: OfficePackage, made: OfficePackage): Promise<Element[]> {
  const notesAlone = await made.text(NOTES);
  const isNeeded = (style: Element) => {
    const id = style.getAttribute("w:styleId");
    return id === "Normal" || notesAlone.includes(`"${id}"`);
  };
  // This changes `made` itself, and has to happen before `mapStyles`, which would otherwise bring
  // every style of the other text into the form.
  remove(...elementsIn(await made.part("word/styles.xml"), "style").filter((style) => !isNeeded(style)));
  const styles = await mapStyles(form, made, new Map());
  const notes = await copyNotes(form, made, styles);
  const document = await form.part(MAIN);
  // The run around each mark is copied, not yet placed: the caller has to insert it.
  const runs = elementsIn(await made.part(MAIN), "footnoteReference").map((mark) => {
    const run = document.importNode(mark.parentNode as Node, true) as Element;
    rename(run, { styles, notes, links: new Map() });
    return run;
  });
  if (hasEndnotesAlone(document)) await makeEndnotes(form, runs);
  return runs;
}

/**
 * From the ids of the made text to those of the form. An id that is not in the map stays as it is.
 */
export type Ids = ReadonlyMap<string, string>;

/** Gives what the text names the ids that it has in the form. */
export function rename(
  copy: Element,
  {
    styles,
    links,
    numbers = new Map(),
    notes = new Map(),
    endnotes = new Map(),
  }: Record<"styles" | "links", Ids> & Partial<Record<"numbers" | "notes" | "endnotes", Ids>>,
): void {
  for (const [element, attribute, ids] of [
    ["pStyle", "w:val", styles],
    ["rStyle", "w:val", styles],
    ["tblStyle", "w:val", styles],
    ["numId", "w:val", numbers],
    ["footnoteReference", "w:id", notes],
    ["endnoteReference", "w:id", endnotes],
    ["hyperlink", "r:id", links],
    ["blip", "r:embed", links],
  ] as const)
    for (const one of elementsIn(copy, element)) {
      const id = one.getAttribute(attribute) ?? "";
      // Each value is read and set once, so 2 → 3 and 3 → 4 don't run into one another. A second
      // call on the same copy would shift it again.
      one.setAttribute(attribute, ids.get(id) ?? id);
    }
}

/** The pictures and addresses that one of its texts names, for the form's text of that name or another `place`. */
export async function copyLinks(
  form: OfficePackage,
  made: OfficePackage,
  text: string,
  place = text,
): Promise<Map<string, string>> {
  const ids = new Map<string, string>();
  for (const link of elementsIn(await linksOf(made, text), "Relationship")) {
    const type = link.getAttribute("Type") ?? "";
    const isOutside = link.getAttribute("TargetMode") === "External";
    if (!/\/(?:image|hyperlink)$/.test(type)) continue;
    let target = link.getAttribute("Target") ?? "";
    if (!isOutside) {
      // Targets are written relative to the folder of the text: "word/media/image1.png" becomes
      // "media/image1.png".
      target = (await copyPart(form, targetOf(text, link), { from: made })).slice("word/".length);
    }
    ids.set(link.getAttribute("Id") ?? "", await addLink(form, place, { type, target, isOutside }));
  }
  return ids;
}
