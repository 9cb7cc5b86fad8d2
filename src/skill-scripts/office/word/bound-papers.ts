/*
 * A paper with a title of its own, or without any heading, is no chapter: bound into a book it looks as before, whatever the book
 * calls its styles, and its title is its entry in the book's contents.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import {
  basesIn,
  bodyOf,
  childOf,
  childrenOf,
  MAIN,
  seenIn,
  styleOf,
  textOf,
  usualStyle,
  valOf,
} from "./blocks.ts";
import { headingsOf, SENTENCE_END, styleNamed } from "./captions.ts";
import { headingLevels } from "./contents.ts";
import { alignmentsIn, setLevel, sizesIn, spacingOf } from "./dressed-paragraphs.ts";
import { fieldsIn } from "./fields.ts";
import { lengthOfLetterhead } from "./typed-letterhead.ts";

const [STYLES, SETTINGS] = ["word/styles.xml", "word/settings.xml"];
const LISTS_HEADINGS = /^\s*TOC\s.*\\[ou]\b/is;

/** Word wants the setting for left pages right behind these. */
const ABOVE_LEFT_PAGES =
  /^(?:defaultTabStop|\w*[hH]yphen\w+|showEnvelope|summaryLength|clickAndTypeStyle|defaultTableStyle)$/;

/**
 * Whether left pages have heads and feet of their own holds for a whole file. Where one of the two has such, all pages of the other
 * get what they had.
 */
export async function keepLeftPages(book: OfficePackage, file: OfficePackage): Promise<void> {
  if (![book, file].every((one) => one.has(SETTINGS))) return;
  const [own, ours] = [await book.part(SETTINGS), await file.part(SETTINGS)];
  const [ofBook, ofFile] = [own, ours].map((settings) =>
    elementsIn(settings, "evenAndOddHeaders").some((one) => !/^(?:0|false|off)$/.test(valOf(one))),
  );
  if (ofBook === ofFile) return;
  const text = await (ofBook ? file : book).part(MAIN);
  for (const one of ["headerReference", "footerReference"].flatMap((name) => elementsIn(text, name))) {
    const type = one.getAttribute("w:type");
    if (type === "even") remove(one);
    if (type !== "default") continue;
    const copy = one.parentNode?.insertBefore(one.cloneNode(true), one) as Element;
    copy.setAttribute("w:type", "even");
  }
  if (ofBook) return;
  remove(...elementsIn(own, "evenAndOddHeaders"));
  const settings = childrenOf(own.documentElement as Element);
  const above = settings.findLast(({ localName }) => ABOVE_LEFT_PAGES.test(localName ?? ""));
  if (above) above.parentNode?.insertBefore(elementLike(above, "evenAndOddHeaders"), above.nextSibling);
}

/** To be called before the paper is appended. */
export async function keepAsPaper(book: OfficePackage, file: OfficePackage): Promise<void> {
  if (![book, file].every((one) => one.has(STYLES))) return;
  const text = await file.part(MAIN);
  const levelOf = await headingLevels(file);
  const title = await titleIn(file, levelOf);
  if (!title.length && elementsIn(text, "p").some((line) => levelOf(line) !== null && textOf(line).trim()))
    return;
  for (const one of [await book.part(MAIN), text]) listLevels(one);
  await rankBelow(title, file);
  await nameTypefaces(book, file);
  const [own, ours] = [await book.part(STYLES), await file.part(STYLES)];
  const usual = usualStyle(ours) ?? addUsualStyle(ours);
  keepLinesOfTables(text, ours);
  keepDefaults(own, ours);
  await nameApart(elementsIn(own, "style"), file);
  if (!usual.getAttribute("w:default")) await nameUsual(file, usual);
  // They are copied as they are packed.
  for (const name of headsIn(file)) file.write(name, await file.text(name));
}

/** Where all have titles, the first one is a paper like the others, unless it is the title page with the contents. */
export async function keepFirstAsPaper(book: OfficePackage, others: readonly OfficePackage[]): Promise<void> {
  const files = [book, ...others];
  if (!files.every((one) => one.has(STYLES))) return;
  const titles = await Promise.all(files.map(async (one) => titleIn(one, await headingLevels(one))));
  const [title = []] = titles;
  if (!titles.every(({ length }) => length) || listLevels(await book.part(MAIN))) return;
  await rankBelow(title, book);
  await nameApart([], book);
}

const headsIn = (file: OfficePackage) => file.names(/^word\/(?:header|footer|footnotes|endnotes)\d*\.xml$/);

/** Has its tables of contents list whatever has a level, also in styles of other names. Answers whether there are any. */
function listLevels(text: Document): boolean {
  const contents = fieldsIn(text).filter(({ instruction }) => LISTS_HEADINGS.test(instruction));
  for (const { mark, code, instruction } of contents) {
    if (/\\u\b/i.test(instruction)) continue;
    const last = code.findLast(({ localName }) => localName === "instrText");
    if (last) last.textContent = `${last.textContent?.trimEnd()} \\u `;
    else mark.setAttribute("w:instr", `${instruction.trimEnd()} \\u `);
  }
  return contents.length > 0;
}

/** Of one that is an instruction of a field. */
function rewrite(one: Element, change: (instruction: string) => string): void {
  if (one.localName === "instrText") one.textContent = change(one.textContent ?? "");
  if (one.localName === "fldSimple") one.setAttribute("w:instr", change(one.getAttribute("w:instr") ?? ""));
}

/** The number of a table may begin with that of its chapter, and a header may show its name. Both name the style of that. */
function referTo(renamed: ReadonlyMap<string, string>, text: Document): void {
  const nameFor = (whole: string, ...[quoted, bare]: (string | undefined)[]) => {
    const name = (quoted ?? bare ?? "").toLowerCase();
    // In the language of the program, such as "标题 1", or by its level alone.
    const [level] = /\d$/.exec(name) ?? [];
    const fresh = renamed.get(name) ?? (level && renamed.get(`heading ${level}`));
    return fresh ? `"${fresh}"` : whole;
  };
  for (const one of elementsIn(text, "*"))
    rewrite(one, (instruction) =>
      instruction.replace(/(?<=^\s*STYLEREF\s+)(?:"([^"]*)"|([^\s"\\]+))/i, nameFor),
    );
}

/** Word begins "Table 2-1" anew below its own styles of headings alone, so the first of each chapter says so itself. */
async function beginAtChapters(file: OfficePackage): Promise<void> {
  const levels = await headingsOf(file);
  const headings: Element[] = [];
  const begun = new Map<string, Element | undefined>();
  for (const one of elementsIn(await file.part(MAIN), "*")) {
    if (one.localName === "p" && levels.has(styleOf(one))) headings.push(one);
    rewrite(one, (instruction) => {
      const [, name = "", most] = /^\s*SEQ\s+(\S+).*?\\s\s*(\d)/i.exec(instruction) ?? [];
      if (!most) return instruction;
      const chapter = headings.findLast((heading) => (levels.get(styleOf(heading)) ?? 9) <= Number(most));
      const isFirst = !begun.has(name) || begun.get(name) !== chapter;
      begun.set(name, chapter);
      return instruction.replace(/\\s\s*\d/i, isFirst ? "\\r 1" : "");
    });
  }
}

/** A long one may stand in several paragraphs. */
async function titleIn(
  file: OfficePackage,
  levelOf: (paragraph: Element) => number | null,
): Promise<readonly Element[]> {
  const blocks = childrenOf(bodyOf(await file.part(MAIN)));
  const lines = blocks.filter((block) => textOf(block).trim());
  const from = (start: number, isOfTitle: (line: Element) => boolean) => {
    const below = lines.slice(start);
    const end = below.findIndex((line) => !isOfTitle(line));
    return end < 0 ? below : below.slice(0, end);
  };
  const style = await styleNamed(file, "title");
  const isStyled = (line: Element) => style !== undefined && styleOf(line) === style;
  const isHeading = (line: Element) => line.localName === "p" && levelOf(line) !== null;
  // A title that was ranked before has its level from no style.
  const isOfChapter = (line: Element) => isHeading(line) && !levelIn(line);
  const first = lines.findIndex((line) => isStyled(line) || isOfChapter(line));
  if (lines[first] && isStyled(lines[first])) return from(first, isStyled);

  return titleByHand(file, blocks, { isHeading, isOfChapter });
}

/** One that somebody has set by hand, below the head of an official paper. The office or "Annex 1" may stand above it. */
async function titleByHand(
  file: OfficePackage,
  blocks: readonly Element[],
  { isHeading, isOfChapter }: Record<"isHeading" | "isOfChapter", (line: Element) => boolean>,
): Promise<readonly Element[]> {
  const start = lengthOfLetterhead(blocks, await file.part(STYLES));
  const lines = blocks.slice(start).filter((block) => textOf(block).trim());
  const text = lines.findIndex(
    (line) => line.localName !== "p" || isOfChapter(line) || SENTENCE_END.test(textOf(line)),
  );
  const opening = text < 0 ? lines : lines.slice(0, text);
  const [sizeOf, alignmentOf] = [await sizesIn(file), await alignmentsIn(file)];
  const below = (line: Element) => blocks.slice(blocks.indexOf(line) + 1);
  const textsBelow = (line: Element) =>
    below(line).filter((one) => one.localName === "p" && textOf(one).trim());
  const isLarger = (line: Element) => textsBelow(line).every((one) => sizeOf(one) < sizeOf(line));

  const most = Math.max(...opening.map(sizeOf));
  const large = opening.filter((line) => sizeOf(line) === most && /\p{L}/u.test(textOf(line)));
  const largest = large.find((line) => alignmentOf(line) === "center") ?? large[0];
  if (!largest) return [];
  const isLike = (line: Element, other: Element) => alignmentOf(line) === alignmentOf(other);
  // Somebody may have said which one it is, where the office's name is larger.
  const first = opening.find((line) => levelIn(line) && isLike(line, largest) && isLarger(line)) ?? largest;
  const lower = opening.slice(opening.indexOf(first));
  const end = lower.findIndex((line) => sizeOf(line) !== sizeOf(first) || !isLike(line, first));
  const title = end < 0 ? lower : lower.slice(0, end);
  const last = title.at(-1) ?? first;
  const isCentred = alignmentOf(first) === "center" && !textsBelow(last).some(isHeading);
  return below(last).some((block) => block.localName === "tbl" || seenIn(block)) &&
    (isCentred || isLarger(last))
    ? title
    : [];
}

/** Its place in a style is before the look of the letters. */
function formatIn(one: Element, name: "pPr" | "rPr"): Element {
  const next =
    one.localName === "p"
      ? one.firstChild
      : childrenOf(one).find(({ localName }) => /^(?:rPr|tblPr|trPr|tcPr|tblStylePr)$/.test(localName ?? ""));
  return childOf(one, name) ?? (one.insertBefore(elementLike(one, name), next ?? null) as Element);
}

const levelIn = (one: Element) => valOf(childOf(childOf(one, "pPr"), "outlineLvl"));

async function rankBelow(title: readonly Element[], file: OfficePackage): Promise<void> {
  if (!title.length || title.some(levelIn)) return;
  for (const style of elementsIn(await file.part(STYLES), "style")) {
    const [, named] = /^heading (\d)$/i.exec(valOf(childOf(style, "name"))) ?? [];
    const level = named ? Number(named) - 1 : levelIn(style) ? Number(levelIn(style)) : 9;
    if (level < 9) setLevel(formatIn(style, "pPr"), level + 1);
  }
  for (const line of elementsIn(await file.part(MAIN), "p"))
    if (levelIn(line) && Number(levelIn(line)) < 9)
      setLevel(formatIn(line, "pPr"), Number(levelIn(line)) + 1);
  for (const line of title) setLevel(formatIn(line, "pPr"), 0);
}

function addUsualStyle(styles: Document): Element {
  const root = styles.documentElement as Element;
  const style = elementLike(root, "style");
  for (const [name, value] of Object.entries({ type: "paragraph", default: "1", styleId: "Normal" }))
    style.setAttribute(`w:${name}`, value);
  const name = style.appendChild(elementLike(root, "name")) as Element;
  name.setAttribute("w:val", "Normal");
  return root.appendChild(style) as Element;
}

const SCRIPTS: Readonly<Record<string, string>> = {
  ...{ "zh-CN": "Hans", "zh-TW": "Hant", "zh-HK": "Hant" },
  ...{ "ja-JP": "Jpan", "ko-KR": "Hang" },
};

/** Some are only called those of the file's theme, and the book has another one or none. */
async function nameTypefaces(book: OfficePackage, file: OfficePackage): Promise<void> {
  const [theirs, theme] = await Promise.all(
    [book, file].map(async (one) => {
      const [name] = one.names(/^word\/theme\/theme\d*\.xml$/);
      return name ? elementsIn(await one.part(name), "fontScheme")[0] : undefined;
    }),
  );
  if (!theme || String(theirs) === String(theme)) return;
  const [language] = file.has(SETTINGS) ? elementsIn(await file.part(SETTINGS), "themeFontLang") : [];
  const eastAsian = SCRIPTS[language?.getAttribute("w:eastAsia") ?? ""] ?? "";
  const typefaceOf = (place: string) => {
    const [fonts] = elementsIn(theme, place.startsWith("major") ? "majorFont" : "minorFont");
    const [name, script] = place.endsWith("EastAsia")
      ? ["ea", eastAsian]
      : place.endsWith("Bidi")
        ? ["cs", "Arab"]
        : ["latin", ""];
    const ofScript = elementsIn(theme, "font").find(
      (one) => one.parentNode === fonts && one.getAttribute("script") === script,
    );
    return childOf(fonts, name)?.getAttribute("typeface") || ofScript?.getAttribute("typeface");
  };
  for (const part of [STYLES, MAIN])
    for (const one of elementsIn(await file.part(part), "rFonts"))
      for (const { name, value } of [...one.attributes]) {
        const typeface = /theme$/i.test(name) && typefaceOf(value);
        if (!typeface) continue;
        one.removeAttribute(name);
        one.setAttribute(name.replace(/theme$/i, ""), typeface);
      }
}

const SPACING = { before: "0", after: "0", line: "240", lineRule: "auto" };

/** What a table says of the space between its lines counts for less than a style, but for more than what holds for all the file. */
function keepLinesOfTables(text: Document, styles: Document): void {
  const basesOf = basesIn(styles);
  const spacingsOf = (all: readonly Element[]) =>
    all.flatMap((one) => childOf(childOf(one, "pPr"), "spacing") ?? []);
  for (const table of elementsIn(text, "tbl")) {
    const style = valOf(childOf(childOf(table, "tblPr"), "tblStyle"));
    const ofTable = style ? spacingsOf(basesOf(style)) : [];
    for (const line of ofTable.length ? elementsIn(table, "p") : []) {
      if (nearest(line, ["tbl"]) !== table) continue;
      const own = spacingsOf([line, ...basesOf(styleOf(line))]);
      for (const name of Object.keys(SPACING).map((one) => `w:${one}`)) {
        const value = ofTable.find((one) => one.hasAttribute(name))?.getAttribute(name);
        if (value && !own.some((one) => one.hasAttribute(name)))
          spacingOf(formatIn(line, "pPr")).setAttribute(name, value);
      }
    }
  }
}

/** What holds for all of a file stands in the styles that are based on no other, where the book has something else. */
function keepDefaults(own: Document, ours: Document): void {
  const defaultIn = (styles: Document, kind: "pPr" | "rPr", name: string) =>
    elementsIn(styles, `${kind}Default`).flatMap((one) => childOf(childOf(one, kind), name) ?? [])[0];
  const roots = elementsIn(ours, "style").filter(
    (one) => one.getAttribute("w:type") === "paragraph" && !childOf(one, "basedOn"),
  );
  const [theirs, wanted] = [own, ours].map((styles) => {
    const spacing = defaultIn(styles, "pPr", "spacing");
    return Object.entries(SPACING).map(([name, usual]) => [
      name,
      spacing?.getAttribute(`w:${name}`) ?? usual,
    ]);
  });
  for (const style of String(theirs) === String(wanted) ? [] : roots) {
    const spacing = spacingOf(formatIn(style, "pPr"));
    for (const [name = "", value = ""] of wanted ?? [])
      if (!spacing.hasAttribute(`w:${name}`)) spacing.setAttribute(`w:${name}`, value);
  }
  for (const name of ["rFonts", "color", "sz", "szCs", "lang"]) {
    const [former, one] = [
      defaultIn(own, "rPr", name),
      defaultIn(ours, "rPr", name) ?? usualFormat(ours, name),
    ];
    if (!one || String(former) === String(one)) continue;
    for (const style of roots) {
      const format = formatIn(style, "rPr");
      const set = childOf(format, name);
      if (!set) format.appendChild(one.cloneNode(true));
      // A style may name the typeface of one script alone.
      else if (name === "rFonts")
        for (const { name: script, value } of one.attributes)
          if (!set.hasAttribute(script) && !set.hasAttribute(`${script}Theme`))
            set.setAttribute(script, value);
    }
  }
}

/** What Word takes where a file says nothing. A colour would win over that of a table's heading. */
function usualFormat(styles: Document, name: string): Element | undefined {
  if (name === "color" || name === "lang") return undefined;
  const one = elementLike(styles.documentElement as Element, name);
  if (name === "rFonts")
    for (const script of ["ascii", "hAnsi", "eastAsia", "cs"])
      one.setAttribute(`w:${script}`, "Times New Roman");
  else one.setAttribute("w:val", "20");
  return one;
}

const LOOKS = ["pPr", "rPr", "tblPr", "trPr", "tcPr", "tblStylePr"];
const nameOf = (style: Element | undefined) => valOf(childOf(style, "name")).toLowerCase();

/** Word ranks its own headings by their names alone. */
function isRankedAnew(style: Element): boolean {
  const [, named] = /^heading (\d)$/.exec(nameOf(style)) ?? [];
  return named !== undefined && levelIn(style) !== "" && Number(levelIn(style)) !== Number(named) - 1;
}

/** Styles of one name would look as in the book, which has `styles`. Papers that look alike share theirs. */
async function nameApart(styles: readonly Element[], file: OfficePackage): Promise<void> {
  const ours = elementsIn(await file.part(STYLES), "style");
  const present = new Map(styles.map((style) => [nameOf(style), style]));
  const names = new Set(ours.map(nameOf));
  const [baseIn, baseOf] = [styles, ours].map((all) => {
    const byId = new Map(all.map((style) => [style.getAttribute("w:styleId"), style]));
    return (style: Element) => byId.get(valOf(childOf(style, "basedOn")));
  }) as [(style: Element) => Element | undefined, (style: Element) => Element | undefined];
  const lookOf = (style: Element) =>
    childrenOf(style)
      .filter(({ localName }) => LOOKS.includes(localName ?? ""))
      .join("");
  const [done, renamed] = [new Set<Element>(), new Map<string, string>()];
  const nameStyle = (style: Element) => {
    if (done.has(style)) return;
    done.add(style);
    const base = baseOf(style);
    if (base) nameStyle(base);
    const [type, name] = [style.getAttribute("w:type"), valOf(childOf(style, "name"))];
    const isUsual = style.hasAttribute("w:default");
    // The book's contents look alike in all their lines.
    if ((isUsual && type !== "paragraph") || /^toc \d$/i.test(name)) return;
    const isTaken = (one: string) => {
      if (one !== name && names.has(one.toLowerCase())) return true;
      const former = present.get(one.toLowerCase());
      if (!former) return one === name && isRankedAnew(style);
      // Each paper counts its own headings.
      const isCounted = elementsIn(style, "numPr").length > 0;
      return isCounted || lookOf(former) !== lookOf(style) || nameOf(baseIn(former)) !== nameOf(base);
    };
    let free = name;
    for (let count = 2; isTaken(free); count += 1) free = `${name.replace(/ \(\d+\)$/, "")} (${count})`;
    if (free === name) return;
    renamed.set(name.toLowerCase(), free);
    names.add(free.toLowerCase());
    childOf(style, "name")?.setAttribute("w:val", free);
    style.setAttribute("w:customStyle", "1");
    style.removeAttribute("w:default");
    remove(...childrenOf(style).filter(({ localName }) => localName === "link"));
  };
  for (const style of ours) nameStyle(style);
  for (const name of [MAIN, ...headsIn(file)]) referTo(renamed, await file.part(name));
  if ([...renamed.keys()].some((name) => /^heading \d$/.test(name))) await beginAtChapters(file);
}

/** Most paragraphs of that style don't name it, and would have that of the book. */
async function nameUsual(file: OfficePackage, style: Element): Promise<void> {
  const styles = await file.part(STYLES);
  const old = style.getAttribute("w:styleId") ?? "";
  const taken = elementsIn(styles, "style").map((one) => one.getAttribute("w:styleId"));
  let id = "PaperText";
  while (taken.includes(id)) id = `Text${id}`;
  style.setAttribute("w:styleId", id);
  for (const one of ["basedOn", "next"].flatMap((name) => elementsIn(styles, name)))
    if (valOf(one) === old) one.setAttribute("w:val", id);
  for (const name of [MAIN, ...headsIn(file)])
    for (const line of elementsIn(await file.part(name), "p")) {
      const format = formatIn(line, "pPr");
      const named = childOf(format, "pStyle") ?? elementLike(line, "pStyle");
      if (!named.parentNode) format.insertBefore(named, format.firstChild);
      if (!valOf(named) || valOf(named) === old) named.setAttribute("w:val", id);
    }
}
