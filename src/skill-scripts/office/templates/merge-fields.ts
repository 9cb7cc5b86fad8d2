/* Word's own mail merge marks a place by a field, which it fills only in the program. */
import type { Document, Element } from "@xmldom/xmldom";
import { clear, elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";

const MERGE_FIELD = /^\s*MERGEFIELD\s+(?:"([^"]+)"|(\S+))/;

const placeNamedBy = (instruction: string) => {
  const [, quoted, plain] = MERGE_FIELD.exec(instruction) ?? [];
  const name = quoted ?? plain;
  return name && `{{${name}}}`;
};

/** Makes each merge field a `{{name}}` in its own format. Opened, the file no longer asks for its list of addresses. */
export async function openMergeFields(template: OfficePackage, parts: readonly Document[]): Promise<void> {
  for (const part of parts) {
    for (const field of elementsIn(part, "fldSimple")) openSimpleField(field);
    openFields(elementsIn(part, "r"));
  }
  const settings = "word/settings.xml";
  if (template.has(settings)) remove(...elementsIn(await template.part(settings), "mailMerge"));
}

function openSimpleField(field: Element): void {
  const place = placeNamedBy(field.getAttribute("w:instr") ?? "");
  const [run] = elementsIn(field, "r");
  if (!place || !run) return;
  write(run, place);
  field.parentNode?.replaceChild(run, field);
}

/** A field is a row of runs: its beginning, its instruction, a mark, what it shows, and its end. */
function openFields(runs: readonly Element[]): void {
  let field: Element[] = [];
  let shown: Element | undefined;
  for (const run of runs) {
    const mark = elementsIn(run, "fldChar")[0]?.getAttribute("w:fldCharType");
    if (mark === "begin") [field, shown] = [[], undefined];
    else if (!field.length) continue;
    field.push(run);
    if (!mark && elementsIn(run, "t").length) shown ??= run;
    if (mark !== "end") continue;
    const instruction = field.flatMap((one) => elementsIn(one, "instrText").map((text) => text.textContent));
    const place = placeNamedBy(instruction.join(""));
    const kept = shown ?? run;
    if (place) {
      write(kept, place);
      remove(...field.filter((one) => one !== kept));
    }
    field = [];
  }
}

function write(run: Element, text: string): void {
  const format = elementsIn(run, "rPr")[0];
  clear(run);
  if (format) run.appendChild(format);
  run.appendChild(elementLike(run, "t", text));
}
