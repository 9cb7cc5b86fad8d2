import { equationInField, placedInField } from "../../../shared/equation-fields/index.ts";
import { attribute, child, seenChildren, type XmlElement } from "./xml.ts";

/** Word shows nothing for those that mark a place or set a value, and another number on each page for the last ones. */
const VALUELESS = /^\s*(?:ADDIN|ASK|PRIVATE|RD|SET|TA|TC|XE|PAGE|NUMPAGES|SECTION|SECTIONPAGES)\b/i;

interface Field {
  instruction: string;
  /** What Word has last shown for it. Null up to there. */
  value: XmlElement[] | null;
  /** An entry of a form, which may be empty. */
  readonly isEntry: boolean;
}

/**
 * Word draws some fields from their instruction alone, such as formulas. What they show becomes the text of the mark at their
 * end.
 */
export function withFieldsTold(root: XmlElement): XmlElement {
  const open: Field[] = [];
  const readRun = (run: XmlElement) => {
    for (const part of run.children) {
      const field = open.at(-1);
      // What a field shows may be a part of another one's instruction.
      const told = open.findLast(({ value }) => value === null);
      const type = attribute(part, "fldCharType");
      if (type === "begin") open.push({ instruction: "", value: null, isEntry: part.children.length > 0 });
      else if (type === "separate" && field) field.value = [];
      else if (type === "end") part.text = shownFor(open.pop());
      else if (told && /^(?:t|instrText|delInstrText)$/.test(part.name)) {
        told.instruction += placedInField(part.text, attribute(child(run, "rPr", "vertAlign"), "val"));
        part.text = "";
        field?.value?.push(part);
      } else if (part.name === "t" ? part.text : part.name !== "rPr")
        for (const { value } of open) value?.push(part);
    }
  };
  const walk = (element: XmlElement) => {
    for (const one of seenChildren(element)) {
      if (one.name === "fldSimple")
        open.push({ instruction: attribute(one, "instr"), value: [], isEntry: false });
      if (one.name === "r") readRun(one);
      walk(one);
      if (one.name === "fldSimple")
        one.children.push({ name: "fldChar", attributes: {}, children: [], text: shownFor(open.pop()) });
    }
  };
  walk(root);
  return root;
}

/** Empty where the value tells it. */
function shownFor(field: Field | undefined): string {
  if (!field || field.isEntry) return "";
  const { instruction, value } = field;
  const equation = equationInField(instruction);
  if (equation !== null) for (const text of value ?? []) text.text = "";
  else if (value?.length || VALUELESS.test(instruction)) return "";
  return equation ?? `[Field: ${instruction.trim()}]`;
}
