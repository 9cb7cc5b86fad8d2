import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import {
  childOf,
  childrenOf,
  nearest,
  piecesOf,
  replaceInParagraph,
  textOfParagraph,
} from "../templates/paragraphs.ts";
import { CAPTION, type CaptionLine, captionLineOf, isSequence, typedLabels } from "./captions.ts";
import { type Field, fieldsIn } from "./fields.ts";

const OF_ONE_PLACE = ["pageBreakBefore", "framePr", "numPr", "rPr", "sectPr", "pPrChange"];
const EMPHASIS = ["rStyle", "b", "bCs", "i", "iCs", "strike", "vertAlign"];
const PARTS_OF_CAPTION = ["rPr", "t", "tab", "br", "noBreakHyphen", "fldChar", "instrText", "r"];

interface Model {
  readonly paragraph: Element;
  readonly label: string;
  /** Null where its number is typed. */
  readonly field: Field | null;
}

/**
 * Gives the captions among these new blocks the look and the field of the document's own. Where it has none with their
 * word, Word counts them as long as that leaves them as they are. Answers whether there are any.
 */
export function countNewCaptions(document: Document, blocks: readonly Element[]): boolean {
  const models = modelsIn(document, new Set(blocks));
  const modelOf = ({ label }: CaptionLine) =>
    models.find((one) => one.label.toLowerCase() === label.toLowerCase());
  const lines = blocks.flatMap(captionLineOf).filter((line) => line.number || modelOf(line));
  const counts = new Map<string, string[]>();
  for (const { label, number } of lines) counts.set(label, [...(counts.get(label) ?? []), number]);
  const [anyModel] = models.filter(({ field }) => field);
  for (const line of lines) {
    const model = modelOf(line);
    const isCounted = counts.get(line.label)?.every((number, index) => number === String(index + 1));
    if (!model && !isCounted) continue;
    const look = model ?? anyModel;
    if (model?.field) takeLabelOut(line);
    if (look) wear(line.paragraph, look);
    if (line.isAboveTable) keepWithNext(line.paragraph);
    if (model?.field) putLabel(line.paragraph, model);
    else if (!model) addField(line);
  }
  return lines.length > 0;
}

function modelsIn(document: Document, fresh: ReadonlySet<Element>): Model[] {
  const counted = fieldsIn(document)
    .filter(isSequence)
    .flatMap((field) => {
      const paragraph = nearest(field.mark, ["p"]);
      const [, label, number] = (paragraph && CAPTION.exec(textOfParagraph(paragraph))) ?? [];
      return paragraph && label && number ? { paragraph, label, field } : [];
    });
  const typed = elementsIn(document, "p")
    .flatMap(captionLineOf)
    .filter(({ number }) => number)
    .map(({ paragraph, label }) => ({ paragraph, label, field: null }));
  return [...counted, ...typed].filter(({ paragraph }) => !fresh.has(paragraph));
}

/** The runs of a caption without what marks a place in it, such as a bookmark or a comment. */
const runsOf = (paragraph: Element) =>
  [...elementsIn(paragraph, "*")].filter(
    (one) =>
      ["r", "fldSimple"].includes(one.localName ?? "") &&
      nearest(one, ["r", "fldSimple", "del", "moveFrom", "p"]) === paragraph &&
      childrenOf(one).every(({ localName }) => PARTS_OF_CAPTION.includes(localName ?? "")),
  );

/** Up to the end of the number's field, and what follows. */
function halvesOf({ paragraph, field }: Model): [head: Element[], tail: Element[]] {
  const runs = runsOf(paragraph);
  if (!field) return [[], runs];
  let depth = 0;
  const start = runs.findIndex((run) => run === field.mark || run === field.mark.parentNode);
  const end = runs.findIndex((run, index) => {
    if (index < start) return false;
    for (const mark of elementsIn(run, "fldChar"))
      depth += { begin: 1, end: -1 }[mark.getAttribute("w:fldCharType") ?? ""] ?? 0;
    return depth === 0;
  });
  return [runs.slice(0, end + 1), runs.slice(end + 1)];
}

function takeLabelOut({ paragraph, label, number }: CaptionLine): void {
  if (number) typedLabels.set(paragraph, `${label} ${number}`);
  replaceInParagraph(paragraph, new RegExp(CAPTION, "gu"), () => "");
}

/** "Table 2. ", with the field that counts. Its number is renewed with those of all others. */
function putLabel(paragraph: Element, model: Model): void {
  const [head, tail] = halvesOf(model);
  const copies = head.map((run) => run.cloneNode(true) as Element);
  for (const run of textOfParagraph(paragraph) ? tail : []) {
    const copy = run.cloneNode(true) as Element;
    copies.push(copy);
    const words = childrenOf(copy).find((one) => separatorOf(one) !== one.textContent);
    if (!words) continue;
    remove(...childrenOf(copy).slice(childrenOf(copy).indexOf(words) + 1));
    words.textContent = separatorOf(words);
    words.setAttribute("xml:space", "preserve");
    break;
  }
  const first = childOf(paragraph, "pPr")?.nextSibling ?? null;
  for (const copy of copies) paragraph.insertBefore(copy, first);
}

const separatorOf = (one: Element) => /^[\s.:：|–—-]*/.exec(one.textContent ?? "")?.[0] ?? "";

function addField({ paragraph, label, number }: CaptionLine): void {
  const piece = piecesOf(paragraph).find(({ textContent }) => textContent?.includes(number));
  const run = piece?.parentNode as Element | undefined;
  if (!piece || !run || elementsIn(run, "*").some((one) => one.localName === "br")) return;
  const text = piece.textContent ?? "";
  const start = text.indexOf(number);
  const field = elementLike(run, "fldSimple");
  field.setAttribute("w:instr", ` SEQ ${label} \\* ARABIC `);
  const [before, counted] = [run, run].map((one) => one.cloneNode(true) as Element);
  if (!before || !counted) return;
  run.parentNode?.insertBefore(before, run);
  run.parentNode?.insertBefore(field, run);
  field.appendChild(counted);
  for (const [part, words] of [
    [before, text.slice(0, start)],
    [counted, number],
    [run, text.slice(start + number.length)],
  ] as const)
    for (const one of elementsIn(part, "t")) {
      one.textContent = words;
      one.setAttribute("xml:space", "preserve");
    }
}

function settingsOf(paragraph: Element): Element {
  const settings = childOf(paragraph, "pPr") ?? elementLike(paragraph, "pPr");
  return settings.parentNode ? settings : (paragraph.insertBefore(settings, paragraph.firstChild) as Element);
}

/** Word wants the settings of a paragraph in their order. */
function addSetting(settings: Element, setting: Element, before: readonly string[]): void {
  const next = childrenOf(settings).find(({ localName }) => !before.includes(localName ?? ""));
  settings.insertBefore(setting, next ?? null);
}

function keepWithNext(paragraph: Element): void {
  const settings = settingsOf(paragraph);
  if (!childOf(settings, "keepNext")) addSetting(settings, elementLike(settings, "keepNext"), ["pStyle"]);
}

/** All that somebody set in the document's own caption, by its style or by hand. */
function wear(paragraph: Element, model: Model): void {
  const old = settingsOf(paragraph);
  const settings = settingsOf(model.paragraph).cloneNode(true) as Element;
  remove(...childrenOf(settings).filter(({ localName }) => OF_ONE_PLACE.includes(localName ?? "")));
  const pageBreak = childOf(old, "pageBreakBefore");
  if (pageBreak) addSetting(settings, pageBreak, ["pStyle", "keepNext", "keepLines"]);
  paragraph.replaceChild(settings, old);

  const [, tail] = halvesOf(model);
  const lengthOf = (run: Element) => run.textContent?.length ?? 0;
  const [longest = paragraph] = tail.toSorted((one, other) => lengthOf(other) - lengthOf(one));
  const look = childOf(longest, "rPr");
  const runs = elementsIn(paragraph, "r").filter((run) => run.prefix === "w" && run.textContent?.trim());
  const isSetIn = (run: Element, name: string) => childOf(childOf(run, "rPr") ?? run, name) !== undefined;
  // A caption that is bold as a whole was only made to stand out.
  const emphasis = EMPHASIS.filter((name) => !runs.every((run) => isSetIn(run, name)));
  for (const run of runs) {
    const format = childOf(run, "rPr") ?? elementLike(run, "rPr");
    remove(...childrenOf(format).filter(({ localName }) => !emphasis.includes(localName ?? "")));
    for (const one of look ? childrenOf(look) : [])
      if (!childOf(format, one.localName ?? "")) format.appendChild(one.cloneNode(true));
    if (!format.parentNode) run.insertBefore(format, run.firstChild);
  }
}
