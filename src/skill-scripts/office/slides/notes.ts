/* What the speaker says stands on a page of its own behind the slide, which many slides lack. */
import type { Document, Element } from "@xmldom/xmldom";
import PptxGenJS from "pptxgenjs";
import { directionOf } from "../../../shared/text-direction/index.ts";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf, piecesOf, textOfParagraph, usualOf } from "../templates/paragraphs.ts";
import { keepNumbers, settingsOf } from "../templates/turned-text.ts";
import { PartCopier } from "./form.ts";
import { settleLines } from "./lines-of-slides.ts";
import { linksTo, placeholdersOf } from "./parts-of-deck.ts";

/** Gives the slide these notes, in the look of those that it had. Answers the old ones. */
export async function writeNotes(file: OfficePackage, slide: string, text: string): Promise<string> {
  const [own] = await linksTo(file, slide, "notesSlide");
  // A slide without notes first gets an empty page, and from here on both cases are alike.
  const page = await file.part(own ?? (await addPage(file, slide)));
  const place = placeholdersOf(page).find(({ type }) => type === "body");
  const [first, ...others] = place ? elementsIn(place.shape, "p") : [];
  if (!first)
    throw refusal("NO_PLACE_FOR_NOTES", `Nothing was written. The page ${own} has no place for notes.`);
  const body = first.parentNode as Element;
  // Read before anything is removed, because it is the answer.
  const old = [first, ...others].map(textOfParagraph).join("\n").trim();
  const pieces = [first, ...others].flatMap(piecesOf);
  // Weighed by letters, so that a short piece in another look counts for little.
  const usual = usualOf(pieces.map((piece) => ({ piece, letters: piece.textContent?.length ?? 0 })));
  const look = usual && childOf(usual.parentNode as Element, "rPr");
  const words = childrenOf(first).filter(({ localName }) => !/^(?:pPr|endParaRPr)$/.test(localName ?? ""));
  // The first paragraph stays with its settings and takes all the new text; only its words and the
  // other paragraphs go.
  remove(...others, ...words);
  const run = elementLike(first, "r");
  // Has to come before the text: in a run, the format requires `rPr` first.
  if (look) run.appendChild(look.cloneNode(true));
  run.appendChild(elementLike(first, "t", text));
  // `endParaRPr` must stay last in a paragraph. Without one, null appends the run.
  first.insertBefore(run, childOf(first, "endParaRPr") ?? null);
  settleNotes(body);
  // The paragraphs are looked up anew, since `settleNotes` has just split the text into one for
  // each line.
  for (const one of elementsIn(body, "p")) keepNumbers(one, directionOf(textOfParagraph(one)));
  return old;
}

/** Each line gets a paragraph, which runs from the side of its words. */
export function settleNotes(notes: Document | Element): void {
  settleLines(elementsIn(notes, "p"));
  for (const one of elementsIn(notes, "p")) {
    const isReversed = directionOf(textOfParagraph(one)) === "rtl";
    // A missing mark counts as left to right. A paragraph already on its side keeps its alignment
    // untouched.
    if (isReversed === (childOf(one, "pPr")?.getAttribute("rtl") === "1")) continue;
    const settings = settingsOf(one, "pPr");
    settings.setAttribute("algn", isReversed ? "r" : "l");
    settings.setAttribute("rtl", isReversed ? "1" : "0");
  }
}

/**
 * Writes a deck of one slide in memory just to get the library's notes page, and copies that
 * behind `slide`. Answers the name of the new part.
 */
async function addPage(file: OfficePackage, slide: string): Promise<string> {
  const deck = new PptxGenJS();
  deck.addSlide().addNotes(" ");
  const made = await OfficePackage.open(
    (await deck.write({ outputType: "nodebuffer" })) as Buffer,
    "notes.pptx",
  );
  return new PartCopier(file, made).copyNotes("ppt/slides/slide1.xml", slide);
}
