/*
 * LibreOffice leaves formulas out without a word: those that older Word files write as fields, and one with which a table begins.
 * The copy that it gets is written so that it has them all.
 */
import type { Document, Element } from "@xmldom/xmldom";
import {
  equationInField,
  formulaInField,
  KEPT_NAME,
  placedInField,
} from "../../../shared/equation-fields/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf, namesOfTextParts } from "../templates/paragraphs.ts";
import { MAIN } from "./blocks.ts";
import { NewFormulas } from "./new-formulas.ts";

/** LibreOffice draws the letters above a word, if the field has Word's name for it. */
const PHONETIC_GUIDE = /^\s*\\\*\s*jc/i;

interface FormulaField {
  readonly formula: string;
  /** Its marks, and all between them. */
  readonly content: readonly Element[];
}

/** For the answer of the program. Empty for none. */
export const leftAsText = (formulas: readonly string[]) =>
  formulas.length > 0
    ? `These formulas could not be set, and stand in the new file as an old Word field writes them: ${formulas.join("; ")}. Tell the user.`
    : "";

/** Says which ones stay as text, since no equation can be made of them. Null in a file without such fields. */
export async function setFormulaFields(file: OfficePackage): Promise<readonly string[] | null> {
  const formulas = new NewFormulas(true);
  const left: string[] = [];
  const parts: Document[] = [];
  for (const name of namesOfTextParts(file)) {
    if (!(await file.text(name)).includes("w:fld")) continue;
    const part = await file.part(name);
    const fields = formulaFieldsIn(part);
    if (fields.length > 0) parts.push(part);
    for (const { formula, content } of fields) {
      if (PHONETIC_GUIDE.test(formula)) {
        for (const one of content.filter(({ localName }) => localName === "instrText"))
          one.textContent = (one.textContent ?? "").replace(KEPT_NAME, "EQ");
        continue;
      }
      const text = equationInField(`EQ ${formula}`);
      const isEquation = text?.startsWith("$");
      // Two marks on each side, since Word draws such fractions as large as the text.
      const written = isEquation ? formulas.partFrom(`$${text}$`) : (text ?? formula.trim());
      if (text === null || (isEquation && written.startsWith("$"))) left.push(formula.trim());
      const [mark] = content;
      if (!mark) continue;
      const shown = elementLike(mark, "t", written);
      shown.setAttribute("xml:space", "preserve");
      const run = mark.localName === "fldSimple" ? elementLike(mark, "r") : null;
      run?.appendChild(shown);
      mark.parentNode?.insertBefore(run ?? shown, mark);
      remove(...content);
    }
  }
  await formulas.put(parts);
  return parts.length > 0 ? left : null;
}

/** Where a text or a section begins with such a table, its first formula is only kept behind something else, as an empty run. */
export async function keepFirstFormulas(file: OfficePackage): Promise<void> {
  for (const table of elementsIn(await file.part(MAIN), "tbl")) {
    const [first] = elementsIn(table, "p");
    if (!first || !elementsIn(first, "oMath").length) continue;
    first.insertBefore(elementLike(first, "r"), childOf(first, "pPr")?.nextSibling ?? first.firstChild);
  }
}

/** One within another is a part of that formula. */
export function formulaFieldsIn(part: Document | Element): FormulaField[] {
  const fields: FormulaField[] = elementsIn(part, "fldSimple").flatMap((one) => {
    const formula = formulaInField(one.getAttribute("w:instr") ?? "");
    return formula === null ? [] : { formula, content: [one] };
  });
  const open: { instruction: string; isShown: boolean; readonly content: Element[] }[] = [];
  const runs = elementsIn(part, "r").filter(({ prefix }) => prefix === "w");
  for (const run of runs) {
    const place = childOf(childOf(run, "rPr") ?? run, "vertAlign")?.getAttribute("w:val") ?? "";
    for (const one of childrenOf(run).filter(({ localName }) => localName !== "rPr")) {
      const kind = one.getAttribute("w:fldCharType");
      if (kind === "begin") open.push({ instruction: "", isShown: false, content: [] });
      for (const { content } of open) content.push(one);
      // What a field shows may be a part of another one's instruction.
      const told = open.findLast(({ isShown }) => !isShown);
      if (kind === "separate") for (const field of open.slice(-1)) field.isShown = true;
      else if (kind === "end") {
        const { instruction = "", content = [] } = open.pop() ?? {};
        const formula = formulaInField(instruction);
        const around = open.findLast(({ isShown }) => !isShown);
        if (formula === null) continue;
        if (around) around.instruction += formula.trim();
        else fields.push({ formula, content });
      } else if (told && /^(?:t|instrText|delInstrText)$/.test(one.localName ?? ""))
        told.instruction += placedInField(one.textContent ?? "", place);
    }
  }
  return fields;
}
