/*
 * The grey fields of Word's older forms. What is typed into one is its text; what is ticked or chosen stands in its
 * settings only.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { distinct } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { isOn, nearest } from "./paragraphs.ts";
import { runWith } from "./tracked-changes.ts";

export interface FormField {
  readonly settings: Element;
  /** From its beginning over its instruction to its end. */
  readonly marks: Element[];
  /** What it shows, and what a tracked change has taken from that. */
  readonly texts: Element[];
  readonly removed: Element[];
}

const CHECKED = /[☑☒]/;
const BOX = /[☐□☑☒]/;

const isOfForm = ({ settings }: FormField) => settings.localName === "ffData";

export const formFieldsIn = (parent: Document | Element): FormField[] =>
  elementsIn(parent, "ffData").length ? fieldsIn(parent).filter(isOfForm) : [];

/** With the other fields of Word. */
function fieldsIn(parent: Document | Element): FormField[] {
  const [fields, open]: [FormField[], FormField[]] = [[], []];
  for (const one of elementsIn(parent, "*")) {
    const kind = one.localName === "fldChar" ? one.getAttribute("w:fldCharType") : one.localName;
    if (kind === "begin")
      open.push({ settings: elementsIn(one, "ffData")[0] ?? one, marks: [], texts: [], removed: [] });
    if (one.localName === "fldChar" || kind === "instrText") open.at(-1)?.marks.push(one);
    // A field may stand in what another one shows.
    if (kind === "t") for (const field of open) field.texts.push(one);
    if (kind === "delText") open.at(-1)?.removed.push(one);
    const ended = kind === "end" && open.pop();
    if (ended && !nearest(one, ["del"])) fields.push(ended);
  }
  return fields;
}

const REPEATED = /^\s*REF\s+"?([^\s"\\]+)(?!.*\\[nprw])/i;

/** What Word shows again in other places, such as the name on each page, by the name of the form field. */
export function repetitionsIn(parts: readonly Document[]): ReadonlyMap<string, readonly FormField[]> {
  const found = new Map<string, FormField[]>();
  if (!parts.some((part) => elementsIn(part, "ffData").length)) return found;
  const simple = parts
    .flatMap((part) => elementsIn(part, "fldSimple"))
    .map((settings) => ({ settings, marks: [], texts: elementsIn(settings, "t"), removed: [] }));
  for (const field of [...parts.flatMap(fieldsIn), ...simple]) {
    const instruction =
      field.settings.getAttribute("w:instr") ?? field.marks.map(({ textContent }) => textContent).join("");
    const [, name = ""] = REPEATED.exec(instruction) ?? [];
    if (name) found.set(name, [...(found.get(name) ?? []), field]);
  }
  return found;
}

export const nameOfField = (field: FormField) => settingOf(field, "name") ?? "";

const settingOf = ({ settings }: FormField, name: string) =>
  elementsIn(settings, name)[0]?.getAttribute("w:val");

export const entriesOf = ({ settings }: FormField) =>
  elementsIn(settings, "listEntry").map((entry) => entry.getAttribute("w:val") ?? "");

export const textOfField = (field: FormField): string =>
  choiceIn(field) ?? field.texts.map((piece) => piece.textContent).join("");

/** Null where the field is there to be typed into. */
function choiceIn(field: FormField): string | null {
  const [checked, usual] = ["checked", "default"].flatMap((name) => elementsIn(field.settings, name));
  if (elementsIn(field.settings, "checkBox").length) return isOn(checked ?? usual) ? "☒" : "☐";
  if (!elementsIn(field.settings, "ddList").length) return null;
  return entriesOf(field)[Number(settingOf(field, "result") ?? settingOf(field, "default") ?? 0)] ?? "";
}

const isReckoned = (field: FormField) => /^(?:calculated|current)/.test(settingOf(field, "type") ?? "");

/** Whether it shows what it did before anybody filled it in, or what Word has reckoned. */
export function isUntouched(field: FormField): boolean {
  const usual = settingOf(field, "default") ?? "";
  if (isReckoned(field)) return true;
  if (elementsIn(field.settings, "checkBox").length) return false;
  if (elementsIn(field.settings, "ddList").length)
    return Number(settingOf(field, "result") ?? usual) === Number(usual);
  return !textOfField(field).trim() || textOfField(field) === usual;
}

/** Why nobody is to type into it, or "". */
export function reasonToLeave(field: FormField): string {
  if (isReckoned(field)) return settingOf(field, "default") || (settingOf(field, "type") ?? "");
  const [enabled] = elementsIn(field.settings, "enabled");
  return enabled && !isOn(enabled) ? "locked" : "";
}

/** What the form asks of an answer. */
export function formatsOfField(field: FormField): string[] {
  const most = settingOf(field, "maxLength");
  return [
    settingOf(field, "format") ?? "",
    most ? `${most} characters at most` : "",
    entriesOf(field).join(" | "),
  ].filter(Boolean);
}

/** In place of what it shows, and in the look of that. */
export function writeInField({ marks, texts }: FormField, text: string): void {
  const [first, ...others] = texts;
  const end = marks.at(-1);
  if (first) {
    remove(...others);
    first.textContent = text;
  } else if (end) {
    const written = elementLike(end, "t", text);
    end.parentNode?.insertBefore(written, end);
    if (!marks.some((mark) => mark.getAttribute("w:fldCharType") === "separate")) {
      const separate = elementLike(end, "fldChar");
      separate.setAttribute("w:fldCharType", "separate");
      written.parentNode?.insertBefore(separate, written);
    }
    runWith(written, 0, text.length);
  }
}

/** Until `storeChoices`, what is ticked or chosen is text. */
export function openChoices(parts: readonly Document[]): void {
  for (const field of parts.flatMap(formFieldsIn)) {
    const choice = choiceIn(field);
    const isPlace = field.texts.some((piece) => piece.textContent?.includes("{{"));
    if (choice !== null && !isPlace) writeInField(field, choice);
  }
}

/** Where a field can't show its new text, that takes its place. */
export function storeChoices(parts: readonly (Document | Element)[]): void {
  for (const field of parts.flatMap(formFieldsIn)) {
    if (choiceIn(field) === null) continue;
    if (field.removed.length) trackChoice(field);
    else if (!choose(field)) remove(...field.marks);
  }
}

function choose(field: FormField): boolean {
  const { settings, texts } = field;
  const [[box], [list]] = [elementsIn(settings, "checkBox"), elementsIn(settings, "ddList")];
  if (box) {
    const piece = texts.find((one) => BOX.test(one.textContent ?? ""));
    if (!piece) return false;
    const text = piece.textContent ?? "";
    const isChecked = CHECKED.test(text);
    if (isChecked !== CHECKED.test(choiceIn(field) ?? "")) {
      const checked = elementsIn(box, "checked")[0] ?? elementLike(box, "checked");
      checked.setAttribute("w:val", isChecked ? "1" : "0");
      box.appendChild(checked);
    }
    const at = text.search(BOX);
    takeOut(field, runWith(piece, at, at + 1));
  } else if (list) {
    const text = texts.map((piece) => piece.textContent).join("");
    const isText = (entry: string) => entry.trim() === text.trim();
    const index = entriesOf(field).findIndex(isText);
    if (index < 0) return false;
    if (!isText(choiceIn(field) ?? "")) {
      const result = elementsIn(list, "result")[0] ?? elementLike(list, "result");
      result.setAttribute("w:val", String(index));
      list.insertBefore(result, list.firstChild);
    }
    remove(...distinct(texts.map((piece) => piece.parentNode as Element)));
  }
  return true;
}

/** What was written beside the box within its field goes on beside the field. */
function takeOut({ marks }: FormField, sign: Element): void {
  const runs = marks.map((mark) => mark.parentNode as Element);
  const [begin, separate, end] = [runs[0], runs.at(-2), runs.at(-1)];
  const parent = end?.parentNode;
  let own = sign;
  while (own.parentNode && own.parentNode !== parent) own = own.parentNode as Element;
  if (parent && begin && separate?.parentNode === parent && own.parentNode) {
    while (separate.nextSibling && separate.nextSibling !== own)
      parent.insertBefore(separate.nextSibling, begin);
    while (end.previousSibling && end.previousSibling !== own)
      parent.insertBefore(end.previousSibling, end.nextSibling);
  }
  remove(sign);
}

/** The whole field is struck out then, and stands beside that with its new choice. */
function trackChoice({ marks, texts, removed }: FormField): void {
  const runs = distinct(marks.map((mark) => mark.parentNode as Element));
  const gone = removed[0] && nearest(removed[0], ["del"]);
  const fresh = texts.find((piece) => nearest(piece, ["ins"]));
  const added = fresh && nearest(fresh, ["ins"]);
  const putAround = (change: Element, own: readonly Element[]) => {
    const { firstChild } = change;
    for (const run of own.slice(0, -1)) change.insertBefore(run, firstChild);
    change.appendChild(own.at(-1) as Element);
  };
  if (!gone) return;
  if (fresh && added) {
    fresh.textContent = texts.map((piece) => piece.textContent).join("");
    remove(...texts.filter((piece) => piece !== fresh));
    const copies = runs.map((run) => run.cloneNode(true) as Element);
    putAround(added, copies);
  }
  putAround(gone, runs);
  remove(...removed.map((piece) => piece.parentNode as Element));
  for (const instruction of elementsIn(gone, "instrText"))
    instruction.parentNode?.replaceChild(
      elementLike(instruction, "delInstrText", instruction.textContent ?? ""),
      instruction,
    );
  if (added) storeChoices([added]);
}
