/* Arabic words turn a number behind them, as in "فاتورة 003-2027". Our scripts prevent that, other programs do not. */
import type { Document, Element } from "@xmldom/xmldom";
import { turnsNumbers } from "../../../shared/text-direction/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { OfficePackage } from "../office-package.ts";
import { paragraphsIn, textOfParagraph, textPartsOf } from "./paragraphs.ts";
import { directionSet, keepNumbers } from "./turned-text.ts";

const MAX_LISTED = 20;
const HOW_TO_MEND =
  'Readers see numbers turned here, as in 003-2027, since an Arabic word stands before them. Where the text is yours, name each number again with replace_text.cjs: {"2027-003": "2027-003"}.';

/** What the agent is told of them in a letter or on slides. A workbook's cells may be data. */
export async function numbersInText(content: Uint8Array, name: string) {
  const file = await OfficePackage.open(content, name);
  const paragraphs = (await textPartsOf(file)).flatMap(paragraphsIn);
  const texts = distinct(paragraphs.map(textOfParagraph).filter(turnsNumbers));
  return texts.length > 0 && { numbersTurned: { texts: texts.slice(0, MAX_LISTED), message: HOW_TO_MEND } };
}

/** Mends those that the `changes` replace by themselves. */
export function mendNumbersGivenAgain(
  paragraphs: readonly Element[],
  changes: Readonly<Record<string, string>>,
  styles: Document | null,
): void {
  const again = Object.keys(changes).filter((phrase) => changes[phrase] === phrase && /\p{Nd}/u.test(phrase));
  for (const paragraph of again.length ? paragraphs : []) {
    const text = textOfParagraph(paragraph);
    if (paragraph.localName === "p" && again.some((phrase) => text.includes(phrase)))
      keepNumbers(paragraph, directionSet(paragraph, styles));
  }
}
