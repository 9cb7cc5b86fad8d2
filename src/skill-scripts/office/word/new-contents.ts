/*
 * A table of contents, or a list of figures or tables, that somebody has put in as a field only: Word fills it when it is
 * told to, and LibreOffice prints it empty.
 */
import { DOMParser, type Document, type Element } from "@xmldom/xmldom";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf, nearest, textOfParagraph } from "../templates/paragraphs.ts";
import { textWidthAt } from "./blocks.ts";
import { captionLineOf, headingsOf, sequenceOf, styleNamed, styleOf } from "./captions.ts";
import { type ClauseNumbers, clauseNumbersIn, isStruckOut, MAIN } from "./clause-numbers.ts";
import { CONTENTS_TO_RENEW, headingLevels, leadTo } from "./contents.ts";
import { type Field, fieldsIn, textOfField } from "./fields.ts";
import { numberPages } from "./numbers-on-pages.ts";
import { savePages } from "./saved-pages.ts";

const CONTENTS = /^\s*TOC\s/i;
/** Others list what has a mark of its own. */
const OF_HEADINGS = /\\[ou]\b/i;

interface Entry {
  readonly paragraph: Element;
  readonly text: string;
  readonly style: string | undefined;
}

export const NO_HEADINGS =
  'It is empty, since no line is a heading for Word. Make headings of the lines that only look like some, with replace_text.cjs and { "3 Method": "# 3 Method" }, and run this again with that file.';

/** Of a new file, whose contents `fillNewContents` fills after that. */
export const NO_HEADINGS_YET =
  'It is empty, since no line is a heading for Word. In the new file, make headings of the lines that only look like some, with replace_text.cjs and { "3 Method": "# 3 Method" }: that fills it.';

interface Filled {
  readonly isFilled: boolean;
  /** Whether a table of contents has nothing to list. */
  readonly lacksHeadings: boolean;
  /** Captions with typed numbers. Word lists only those that it counts, so its own lists lack these. */
  readonly typed: {
    readonly listed: readonly string[];
    /** In lists that had lines already, which stay as they are. */
    readonly missing: readonly string[];
  };
  /** What there is to tell of the numbers on the pages themselves. */
  readonly pageNumbers?: string | null;
}

/**
 * Those that somebody has filled stay as they are, but where one `isNew` and made from a part of the text. Without that, the file
 * is only to be printed, which counts its pages. These get numbers if they have none, but where such are unwanted.
 */
export async function fillContents(
  file: OfficePackage,
  isNew?: (field: Field) => boolean,
  areNumbersUnwanted = false,
): Promise<Filled> {
  const typed = { listed: [] as string[], missing: [] as string[] };
  if (!file.has(MAIN) || !(await file.text(MAIN)).includes("TOC "))
    return { isFilled: false, lacksHeadings: false, typed };
  const text = await file.part(MAIN);
  const clauses = await clauseNumbersIn(file);
  const lines: Element[] = [];
  let lacksHeadings = false;
  for (const field of fieldsIn(text)) {
    if (!CONTENTS.test(field.instruction)) continue;
    const isOurs = isNew?.(field) ?? false;
    const old = paragraphsOf(field, isOurs);
    const isEmpty = ["tab", "hyperlink", "drawing"].every((name) =>
      old.every((one) => elementsIn(one, name).every(({ parentNode }) => parentNode?.localName === "tabs")),
    );
    const [first] = isEmpty || isOurs ? old : [];
    const sequence = sequenceIn(field.instruction);
    const entries = first || sequence ? await entriesOf(file, field.instruction, clauses) : [];
    const ofTyped = entries.flatMap(({ paragraph, text }) =>
      sequence && !isCounted(paragraph, sequence) ? text.trim() : [],
    );
    lacksHeadings ||= Boolean(first) && !entries.length && OF_HEADINGS.test(field.instruction);
    const isWhole = !isEmpty && old.filter(textOfParagraph).length === entries.length;
    if (!first || !entries.length || isWhole) {
      const shown = withoutBlanks(textOfField(field));
      typed.missing.push(...ofTyped.filter((text) => !shown.includes(withoutBlanks(text))));
      continue;
    }
    typed.listed.push(...ofTyped);
    const width = textWidthAt(text, first);
    const section = old.flatMap((one) => elementsIn(one, "sectPr")).at(-1);
    for (const [index, entry] of entries.entries()) {
      const edges = [index === 0 && field.instruction, index === entries.length - 1] as const;
      const line = lineOf(text, entry, width, edges);
      first.parentNode?.insertBefore(line, first);
      lines.push(line);
      leadTo(entry.paragraph, line, undefined);
      // The last line of a title page may end its section.
      if (section && edges[1]) childOf(line, "pPr")?.appendChild(section);
    }
    remove(...old);
  }
  const isFilled = lines.length > 0;
  const pageNumbers = isNew && isFilled ? await numberPages(file, areNumbersUnwanted) : null;
  if (isNew && isFilled) await savePages(file, lines);
  return { isFilled, lacksHeadings, typed, pageNumbers };
}

/**
 * To be called when the first headings have come, since Word renews no table of contents by itself. While others are to see each
 * change, it is only told to. Answers what there is to tell, and null where no table was empty.
 */
export async function fillNewContents(
  file: OfficePackage,
  isTracked: boolean,
): Promise<{ readonly note: string; readonly pageNumbers?: string } | null> {
  if (!isTracked) {
    const { isFilled, pageNumbers } = await fillContents(file, () => false);
    return isFilled ? { note: CONTENTS_TO_RENEW, ...(pageNumbers && { pageNumbers }) } : null;
  }
  const empty = fieldsIn(await file.part(MAIN)).filter(
    (field) => CONTENTS.test(field.instruction) && OF_HEADINGS.test(field.instruction) && !textOfField(field),
  );
  for (const { mark } of empty) mark.setAttribute("w:dirty", "true");
  return empty.length ? { note: CONTENTS_TO_RENEW } : null;
}

const withoutBlanks = (text: string) => text.replace(/\s/g, "");

/** None where other words may stand beside it. */
function paragraphsOf({ mark, code, pieces }: Field, isKnownAlone: boolean): Element[] {
  const [first, last] = [mark, code.at(-1) ?? mark].map((one) => nearest(one, ["p"]));
  const siblings = first?.parentNode ? childrenOf(first.parentNode as Element) : [];
  const [from, to] = [first, last].map((one) => siblings.indexOf(one as Element)) as [number, number];
  const all = from < 0 || to < from ? [] : siblings.slice(from, to + 1);
  const isAlone =
    isKnownAlone || all.every((one) => elementsIn(one, "t").every((piece) => pieces.includes(piece)));
  return isAlone ? all : [];
}

const settingIn = (instruction: string, letter: string) =>
  new RegExp(`\\\\${letter}\\s+(?:"([^"]*)"|([^\\s"\\\\]+))`, "i").exec(instruction)?.slice(1).join("");

/** The word of the captions that a list has. */
const sequenceIn = (instruction: string) => settingIn(instruction, "c")?.toLowerCase();

const isCounted = (paragraph: Element, sequence: string) =>
  fieldsIn(paragraph).some((field) => sequenceOf(field) === sequence);

async function entriesOf(file: OfficePackage, instruction: string, clauses: ClauseNumbers): Promise<Entry[]> {
  const settingOf = (letter: string) => settingIn(instruction, letter);
  const paragraphs = elementsIn(await file.part(MAIN), "p").filter(
    (one) => !nearest(one, ["p"]) && !isStruckOut(one) && textOfParagraph(one).trim(),
  );
  const sequence = sequenceIn(instruction);
  if (sequence) {
    const style = await styleNamed(file, "table of figures");
    const isTyped = (one: Element) =>
      captionLineOf(one).some(({ label, number }) => number && label.toLowerCase() === sequence);
    const listed = paragraphs.filter((one) => isCounted(one, sequence) || isTyped(one));
    return listed.map((paragraph) => ({ paragraph, text: textOfParagraph(paragraph), style }));
  }
  const [, least = "1", most = "9"] = /(\d)-(\d)/.exec(settingOf("o") ?? "") ?? [];
  const headings = new Map(
    [...(OF_HEADINGS.test(instruction) ? await headingsOf(file) : [])].filter(
      ([, level]) => level >= Number(least) && level <= Number(most),
    ),
  );
  const levels = new Map<string, number>();
  const named = (settingOf("t") ?? "").split(/[,;，；]/).map((one) => one.trim());
  for (const [index, name] of named.entries()) {
    const id = index % 2 === 0 && (await styleNamed(file, name.toLowerCase()));
    if (id) levels.set(id, Number(named[index + 1]) || 1);
  }
  const ownLevel = /\\u\b/i.test(instruction) ? await headingLevels(file) : () => null;
  const listed = paragraphs.flatMap((paragraph) => {
    const [style, own] = [styleOf(paragraph), ownLevel(paragraph)];
    const ofHeading = own === null ? headings.get(style) : own >= Number(least) && own <= Number(most) && own;
    const level = levels.get(style) ?? ofHeading;
    return level ? [{ paragraph, level }] : [];
  });
  const styles = new Map<number, string | undefined>();
  for (const { level } of listed) styles.set(level, await styleNamed(file, `toc ${level}`));
  return listed.map(({ paragraph, level }) => {
    const text = [clauses.get(paragraph)?.label.trim(), textOfParagraph(paragraph)].filter(Boolean).join(" ");
    return { paragraph, text, style: styles.get(level) };
  });
}

/** `edges` are the instruction of the field that begins in it, and whether that ends in it. */
function lineOf(
  text: Document,
  { text: words, style }: Entry,
  width: number,
  [begins, ends]: readonly [string | false, boolean],
): Element {
  const mark = (kind: string, setting = "") => `<w:r><w:fldChar w:fldCharType="${kind}"${setting}/></w:r>`;
  const begin = (code: string, setting?: string) =>
    `${mark("begin", setting)}<w:r><w:instrText xml:space="preserve">${escapeXml(code)}</w:instrText></w:r>${mark("separate")}`;
  const xml = [
    `<w:p xmlns:w="${text.documentElement?.namespaceURI}"><w:pPr>`,
    style ? `<w:pStyle w:val="${escapeXml(style)}"/>` : "",
    `<w:tabs><w:tab w:val="right" w:leader="dot" w:pos="${width}"/></w:tabs></w:pPr>`,
    // Only Word knows the pages for certain.
    begins ? begin(begins, ' w:dirty="true"') : "",
    `<w:hyperlink w:anchor="_Toc"><w:r><w:t xml:space="preserve">${escapeXml(words)}</w:t></w:r>`,
    `<w:r><w:tab/></w:r>${begin(" PAGEREF _Toc \\h ")}<w:r><w:t>1</w:t></w:r>${mark("end")}</w:hyperlink>`,
    ends ? mark("end") : "",
    "</w:p>",
  ].join("");
  const line = new DOMParser().parseFromString(xml, "text/xml").documentElement;
  return text.importNode(line as Element, true);
}
