import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { textOfPiece } from "../templates/paragraphs.ts";

/** What Word fills in itself: a page number, a table of contents, a reference to a clause. */
export interface Field {
  /** Its first element, which stays when its text changes. */
  readonly mark: Element;
  /** Such as "REF place \r". Empty in a field that was struck out. */
  readonly instruction: string;
  /** What it shows, without that of fields inside it. */
  readonly pieces: readonly Element[];
}

export const textOfField = ({ pieces }: Field) => pieces.map(textOfPiece).join("");

/** A field is one element, or a row of marks with its instruction and what it shows between them. */
export function fieldsIn(part: Document): Field[] {
  const fields: Field[] = [];
  const open: {
    readonly mark: Element;
    readonly pieces: Element[];
    instruction: string;
    isShown: boolean;
  }[] = [];
  for (const one of elementsIn(part, "*")) {
    const inner = open.at(-1);
    const kind = one.localName === "fldChar" ? one.getAttribute("w:fldCharType") : one.localName;
    if (kind === "fldSimple")
      fields.push({
        mark: one,
        instruction: one.getAttribute("w:instr") ?? "",
        pieces: elementsIn(one, "t"),
      });
    else if (kind === "begin") open.push({ mark: one, pieces: [], instruction: "", isShown: false });
    else if (!inner) continue;
    else if (kind === "separate") inner.isShown = true;
    else if (kind === "instrText") inner.instruction += one.textContent;
    else if (kind === "t" && inner.isShown) inner.pieces.push(one);
    else if (kind === "end") fields.push(...open.splice(-1));
  }
  return fields;
}
