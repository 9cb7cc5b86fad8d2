/* In the user's own form Word numbers chapters and references itself, which the writer of a new text does not see. */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { numberIn } from "../templates/clauses.ts";
import { replaceInParagraph, textOfParagraph } from "../templates/paragraphs.ts";
import { headingsOf, styleOf } from "./captions.ts";
import { type ClauseNumbers, clauseNumbersIn, MAIN } from "./clause-numbers.ts";
import { indentOf } from "./dressed-paragraphs.ts";

const DIGITS = "[\\p{N}一二三四五六七八九十百]";

/** "第4章 " typed where Word sets "第3章", but no "3 " where it sets "2": that may be what the text counts. */
function typedLike(label: string): RegExp {
  const isNumberAlone = new RegExp(`^${DIGITS}+\\.?$`, "u").test(label);
  const written = escapeRegExp(label);
  const like = isNumberAlone ? written : written.replace(new RegExp(`${DIGITS}+`, "gu"), `${DIGITS}{1,3}`);
  return new RegExp(`^\\s*${like}(?!\\.?\\p{N})[\\s.、．]*`, "gu");
}

/** Lines whose number Word sets now, in place of the one that was typed there. */
export const hadTypedNumber = new WeakSet<Element>();

/** Leaves out what is typed of their numbers, and the number of an annex where the last chapters have none. */
export async function numberAsBefore(form: OfficePackage, blocks: readonly Element[]): Promise<void> {
  const counted = await clauseNumbersIn(form);
  const hasAnnex = await leaveAnnexesWithout(form, counted, new Set(blocks));
  const numbers = hasAnnex ? await clauseNumbersIn(form) : counted;
  const lines = blocks.flatMap((block) => {
    const { label, list, level } = numbers.get(block) ?? {};
    const pattern = label?.trim() && typedLike(label.trim());
    return pattern ? [{ block, pattern, kind: `${list} ${level}` }] : [];
  });
  const isTypedAt = (pattern: RegExp, block: Element) => textOfParagraph(block).search(pattern) === 0;
  for (const kind of new Set(lines.map((line) => line.kind))) {
    const alike = lines.filter((line) => line.kind === kind);
    const isBare = ({ block }: (typeof lines)[number]) => !alike.some((one) => isTypedAt(one.pattern, block));
    // Where several are typed, those without are to have none, and the others count on as if these were not there.
    const typed = alike.filter((line) => !isBare(line));
    const isMeant = typed.length === alike.length || typed.length > 1;
    const patterns = alike.map(({ pattern }) => pattern);
    if (!isMeant || !typed.every(({ block }, index) => isTypedAt(patterns[index] as RegExp, block))) continue;
    for (const [index, { block }] of typed.entries()) {
      replaceInParagraph(block, patterns[index] as RegExp, () => "");
      hadTypedNumber.add(block);
    }
    for (const { block } of alike.filter((line) => !typed.includes(line))) leaveUncounted(block);
  }
}

/** At the margin, as a line without a number stands. */
export function leaveUncounted(paragraph: Element): void {
  const indent = indentOf(numberIn(paragraph, { list: "0", level: 0 }));
  for (const { name } of [...indent.attributes]) indent.removeAttribute(name);
  for (const name of ["left", "firstLine"]) indent.setAttribute(`w:${name}`, "0");
}

/** Such as "附录A" behind the references, which have no number either. */
async function leaveAnnexesWithout(
  form: OfficePackage,
  numbers: ClauseNumbers,
  fresh: ReadonlySet<Element>,
): Promise<boolean> {
  const levels = await headingsOf(form);
  const headings = elementsIn(await form.part(MAIN), "p").filter(
    (one) => levels.has(styleOf(one)) && textOfParagraph(one).trim(),
  );
  const isChapter = (one: Element) => levels.get(styleOf(one)) === 1;
  const last = headings.findLastIndex((one) => isChapter(one) && numbers.has(one) && !fresh.has(one));
  let [hasChapters, isBehind, hasAnnex] = [false, false, false];
  for (const [index, heading] of headings.entries()) {
    const label = numbers.get(heading)?.label.trim() ?? "";
    const isAnnex =
      isBehind && index > last && fresh.has(heading) && textOfParagraph(heading).search(typedLike(label)) < 0;
    if (label && isAnnex) {
      numberIn(heading, { list: "0", level: 0 });
      hasAnnex = true;
    }
    if (!isChapter(heading)) continue;
    isBehind = hasChapters && (isAnnex || !label);
    hasChapters ||= label !== "";
  }
  return hasAnnex;
}
