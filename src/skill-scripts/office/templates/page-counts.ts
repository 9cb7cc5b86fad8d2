/* "Page 1 of 3" of a letter in a file of many letters, each of which is a section that begins with page 1. */
import type { Document, Element } from "@xmldom/xmldom";
import { clear, elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, copyPart, linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { nearest } from "./paragraphs.ts";

const MAIN = "word/document.xml";
const COUNT = /\bNUMPAGES\b/;

/** Each letter's "of 3" counts its own pages. `letters` is the text, with a section for each. */
export async function countPagesOfLetters(file: OfficePackage, letters: Document): Promise<void> {
  const links = elementsIn(await linksOf(file, MAIN), "Relationship");
  for (const [index, section] of elementsIn(letters, "sectPr").entries()) {
    const lastPage = markEnd(section, index);
    const references = ["headerReference", "footerReference"].flatMap((name) => elementsIn(section, name));
    for (const reference of references) {
      const link = links.find((one) => one.getAttribute("Id") === reference.getAttribute("r:id"));
      const part = link ? targetOf(MAIN, link) : "";
      if (!link || !file.has(part) || !COUNT.test(await file.text(part))) continue;
      const own = await copyPart(file, part, { from: file });
      if (file.has(linksPartOf(part))) file.write(linksPartOf(own), await file.text(linksPartOf(part)));
      countPagesUpTo(lastPage, await file.part(own));
      const target = own.slice("word/".length);
      reference.setAttribute(
        "r:id",
        await addLink(file, MAIN, { type: link.getAttribute("Type") ?? "", target }),
      );
    }
  }
}

/** Names the place where a section ends. */
function markEnd(section: Element, index: number): string {
  const blocks = [...(section.parentNode?.childNodes ?? [])] as Element[];
  const last = nearest(section, ["p"]) ?? blocks.findLast(({ localName }) => localName === "p");
  // With a short number, whoever looks for "17" would find it here.
  const name = `_lastPage${900_000 + index}`;
  for (const kind of ["bookmarkStart", "bookmarkEnd"]) {
    const mark = elementLike(section, kind);
    mark.setAttribute("w:id", String(900_000 + index));
    if (kind === "bookmarkStart") mark.setAttribute("w:name", name);
    last?.appendChild(mark);
  }
  return name;
}

/**
 * Word has a field that counts the pages of a section. Other programs show what is saved in it: here the number of the
 * section's last page, which is the same.
 */
function countPagesUpTo(lastPage: string, part: Document): void {
  const [ofSection, ofLastPage] = ["SECTIONPAGES", `PAGEREF ${lastPage}`].map(
    (field) => (instruction: string) => instruction.replace(COUNT, field),
  ) as [(instruction: string) => string, (instruction: string) => string];
  for (const field of elementsIn(part, "fldSimple")) {
    const instruction = field.getAttribute("w:instr") ?? "";
    if (!COUNT.test(instruction)) continue;
    const saved = field.cloneNode(true) as Element;
    saved.setAttribute("w:instr", ofLastPage(instruction));
    clear(field);
    field.setAttribute("w:instr", ofSection(instruction));
    field.appendChild(saved);
  }
  for (const text of elementsIn(part, "instrText")) {
    const instruction = text.textContent ?? "";
    const run = text.parentNode as Element;
    const runs = COUNT.test(instruction) ? runsAfter(run) : [];
    const end = runs.findIndex((one) => markOf(one) === "end");
    if (end < 0) continue;
    remove(...runs.slice(0, end));
    text.textContent = ofSection(instruction);
    const mark = (kind: string) => {
      const element = elementLike(text, "fldChar");
      element.setAttribute("w:fldCharType", kind);
      return element;
    };
    const inner = elementLike(text, "instrText", ofLastPage(instruction));
    const saved = [mark("begin"), inner, mark("separate"), elementLike(text, "t", "1"), mark("end")];
    for (const content of [mark("separate"), ...saved]) {
      const copy = run.cloneNode(true) as Element;
      for (const former of elementsIn(copy, "instrText")) copy.replaceChild(content, former);
      run.parentNode?.insertBefore(copy, runs[end] ?? null);
    }
  }
}

const markOf = (run: Element) => elementsIn(run, "fldChar")[0]?.getAttribute("w:fldCharType");

function runsAfter(run: Element): Element[] {
  const siblings = [...(run.parentNode?.childNodes ?? [])] as Element[];
  return siblings.slice(siblings.indexOf(run) + 1).filter(({ localName }) => localName === "r");
}
