/* Word's own mail merge marks a place by a field, which it fills only in the program. */
import type { Document, Element } from "@xmldom/xmldom";
import { clear, elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { type Choices, readChoice } from "./choices.ts";
import { nearest } from "./paragraphs.ts";

export interface MergeFields {
  readonly choices: Choices;
  /** How Word would write a value, as in "Sum: #,##0.00 €". Whoever gives the values has to. */
  readonly formats: ReadonlySet<string>;
  /** Instructions of the fields that only Word itself can follow. */
  readonly left: ReadonlySet<string>;
}

/** They need a list of addresses, a question to whoever opens the file, or Word's own reckoning. */
const LEFT_TO_WORD =
  /^\s*(?:IF|ASK|SET|NEXT|NEXTIF|SKIPIF|MERGEREC|MERGESEQ|DATABASE|INCLUDETEXT|INCLUDEPICTURE|DOCPROPERTY|DOCVARIABLE|=)(?![a-z])/i;

/** An argument is a text in quotation marks, or one word. */
const ARGUMENT = String.raw`(?:"([^"]*)"|“([^”]*)”|([^\s"“\\]+))`;
const MERGE_FIELD = new RegExp(String.raw`^\s*(MERGEFIELD|FILLIN)\s+${ARGUMENT}`, "i");
const COMPOSED = /^\s*(ADDRESSBLOCK|GREETINGLINE)\b/i;
const COMPOSED_NAMES: Readonly<Record<string, string>> = {
  ADDRESSBLOCK: "AddressBlock",
  GREETINGLINE: "GreetingLine",
};

/**
 * Makes each merge field a `{{name}}` in its own format, and so each field that chooses between two texts. Opened, the
 * file no longer asks for its list of addresses.
 */
export async function openMergeFields(
  template: OfficePackage,
  parts: readonly Document[],
): Promise<MergeFields> {
  const choices: Choices = new Map();
  const [left, formats] = [new Set<string>(), new Set<string>()];
  const placeFor = (instruction: string): string | null => {
    const place = placeNamedBy(instruction, choices);
    for (const format of formatsIn(instruction)) formats.add(format);
    if (!place && LEFT_TO_WORD.test(instruction)) left.add(instruction.replace(/\s+/g, " ").trim());
    return place;
  };
  for (const part of parts) {
    for (const field of elementsIn(part, "fldSimple")) openSimpleField(field, placeFor);
    openFields(elementsIn(part, "r"), placeFor);
  }
  const settings = "word/settings.xml";
  if (template.has(settings)) remove(...elementsIn(await template.part(settings), "mailMerge"));
  return { choices, formats, left };
}

const nameIn = (instruction: string) =>
  MERGE_FIELD.exec(instruction)?.slice(2).find(Boolean)?.replace(/[{}]/g, "").trim();

/** Of a number, a date, or capital letters. The others speak of how the place looks, which it keeps. */
function formatsIn(instruction: string): string[] {
  const name = nameIn(instruction);
  const given = instruction.matchAll(
    new RegExp(String.raw`\\[#@*]\s*(?!(?:MERGE|CHAR)FORMAT)${ARGUMENT}`, "gi"),
  );
  return name ? [...given].map((found) => `${name}: ${found.slice(1).find(Boolean)}`) : [];
}

function placeNamedBy(instruction: string, choices: Choices): string | null {
  const [, composed = ""] = COMPOSED.exec(instruction) ?? [];
  if (composed) return `{{${COMPOSED_NAMES[composed.toUpperCase()]}}}`;
  const name = nameIn(instruction);
  const choice = name ? textAround(`{{${name}}}`, instruction) : readChoice(instruction);
  if (!choice) return name ? `{{${name}}}` : null;
  const id = `choice ${choices.size + 1}`;
  choices.set(id, choice);
  return `{{${id}}}`;
}

/** `\b` and `\f` give a text that stands before or after a value, and nowhere without one. */
function textAround(place: string, instruction: string) {
  const textAt = (letter: string) =>
    new RegExp(String.raw`\\${letter}\s+${ARGUMENT}`, "i").exec(instruction)?.slice(1).find(Boolean) ?? "";
  const [before, after] = [textAt("b"), textAt("f")];
  return before || after
    ? { left: place, operator: "<>", right: "", yes: `${before}${place}${after}`, no: "" }
    : null;
}

type PlaceFor = (instruction: string) => string | null;

function openSimpleField(field: Element, placeFor: PlaceFor): void {
  const place = placeFor(field.getAttribute("w:instr") ?? "");
  const [run] = elementsIn(field, "r");
  if (!place || !run) return;
  write(run, place);
  field.parentNode?.replaceChild(run, field);
}

interface OpenField {
  readonly runs: Element[];
  instruction: string;
  showsResult: boolean;
  shown?: Element;
  holdsMoreThanText: boolean;
}

/**
 * A field is a row of runs: its beginning, its instruction, a mark, what it shows, and its end. Other fields may stand
 * in its instruction, and then give a part of that.
 */
function openFields(runs: readonly Element[], placeFor: PlaceFor): void {
  const open: OpenField[] = [];
  for (const run of runs) {
    const mark = elementsIn(run, "fldChar")[0]?.getAttribute("w:fldCharType");
    if (mark === "begin")
      open.push({ runs: [], instruction: "", showsResult: false, holdsMoreThanText: false });
    const field = open.at(-1);
    if (!field) continue;
    if (mark === "separate") field.showsResult = true;
    else if (!mark) takeIn(field, run);
    field.runs.push(run);
    if (mark !== "end") continue;
    open.pop();
    const around = open.at(-1);
    const place = field.holdsMoreThanText ? null : placeFor(field.instruction);
    if (around && !around.showsResult) {
      around.instruction += place ?? "";
      // What it would give is not known, so what is built on it isn't either.
      around.holdsMoreThanText ||= !place;
      around.runs.push(...field.runs);
    } else if (place) keepOne(field.shown ?? run, field.runs, place);
  }
}

function takeIn(field: OpenField, run: Element): void {
  if (field.showsResult) {
    if (elementsIn(run, "t").length) field.shown ??= run;
    return;
  }
  const last = field.runs.at(-1);
  if (last && nearest(last, ["p"]) !== nearest(run, ["p"])) field.instruction += "\n";
  field.instruction += [...elementsIn(run, "instrText"), ...elementsIn(run, "t")]
    .map((text) => text.textContent)
    .join("");
  field.holdsMoreThanText ||= ["drawing", "pict", "object"].some((name) => elementsIn(run, name).length > 0);
}

function keepOne(kept: Element, runs: readonly Element[], place: string): void {
  write(kept, place);
  const paragraph = nearest(kept, ["p"]);
  for (const run of runs) {
    if (run === kept) continue;
    const own = nearest(run, ["p"]);
    remove(run);
    // A text of several paragraphs becomes lines of one.
    if (own && own !== paragraph && !elementsIn(own, "r").length && !elementsIn(own, "sectPr").length)
      remove(own);
  }
}

function write(run: Element, text: string): void {
  const format = elementsIn(run, "rPr")[0];
  clear(run);
  if (format) run.appendChild(format);
  run.appendChild(elementLike(run, "t", text));
}
