/*
 * Reads a presentation in two ways: as text, slide by slide, and as counts, words and comments of
 * the whole. Both go from the presentation's list through its relations to the part of a slide,
 * and from there to the notes and comments related to it. They share the helpers for speaker
 * notes, authors and comment threads, so a change to one of these alters the text and the counts
 * alike.
 */
import type { FileContents } from "../../../shared/channels/index.ts";
import type { UnclearNumbers } from "../../../shared/text-direction/index.ts";
import { type Comment, commentList, type Noted } from "./comments.ts";
import { drawingsOf } from "./drawings.ts";
import { joinParts, markdownTable, titledPart } from "./markdown.ts";
import type { OfficePackage } from "./office-package.ts";
import { textIn } from "./office-text.ts";
import { type Reading, readEachPart } from "./reading.ts";
import { readNumbersAsSeen, unclearNumbersNote } from "./seen-numbers.ts";
import { attribute, child, outermost, relationId, type XmlElement } from "./xml.ts";

export async function readSlides(office: OfficePackage, presentation: string): Promise<Reading> {
  const relations = await office.relations(presentation);
  const authors = await authorsOf(office, presentation);
  // The names of the parts say nothing of the order in which the slides are shown.
  const [list] = await office.elements(presentation, "sldIdLst");
  const readSlide = async (slide: XmlElement) => {
    // The list holds only ids of relations. Where none matches, the lookups below get an empty
    // part name.
    const part = relations.find(({ id }) => id === relationId(slide))?.part ?? "";
    const shapes = await office.elements(part, "spTree");
    const comments = await office.relatedElements(part, "comments", "cm");
    const notes = await office.relatedElements(part, "notesSlide", "sp");
    // Made anew for each slide, so that the note at its top tells of this slide alone.
    const unclear: UnclearNumbers = new Map();
    // Has to run before the parts are joined, since the note is made from what `unclear` holds by
    // then.
    for (const tree of [...shapes, ...notes]) readNumbersAsSeen(tree, unclear);
    return joinParts([
      unclearNumbersNote(unclear),
      ...shapes
        .flatMap((tree) => outermost(tree, "tbl", "txBody", "pic", "oleObj", "contentPart"))
        .map(shapeText),
      ...(await drawingsOf(office, part)),
      titledPart("### Notes", notes.flatMap(speakerNotes)),
      commentList(
        "### Comments",
        comments.flatMap((comment) => threadOf(comment, authors)),
      ),
    ]);
  };
  // Numbered by place in the list. Hidden slides count too: behind a hidden second slide comes
  // "Slide 3".
  const names = (list?.children ?? []).map((slide, position) => [`Slide ${position + 1}`, slide] as const);
  return await readEachPart(names, readSlide);
}

export async function slideContents(
  office: OfficePackage,
  presentation: string,
): Promise<Pick<FileContents, "slides" | "hiddenSlides" | "slidesWithNotes"> & Noted> {
  const authors = await authorsOf(office, presentation);
  const relations = await office.relations(presentation);
  const slides = await office.elements(presentation, "sldId");
  const comments: Comment[] = [];
  const words: string[] = [];
  let [hiddenSlides, slidesWithNotes] = [0, 0];
  for (const listed of slides) {
    const part = relations.find(({ id }) => id === relationId(listed))?.part ?? "";
    const [slide] = await office.elements(part, "sld");
    // Text of the slide alone. Its notes are only counted, and its comments are returned apart.
    if (slide) words.push(textIn(slide));
    // Only an explicit "0" or "false" hides a slide.
    if (["0", "false"].includes(attribute(slide, "show"))) hiddenSlides += 1;
    if ((await office.relatedElements(part, "notesSlide", "sp")).flatMap(speakerNotes).length > 0)
      slidesWithNotes += 1;
    const written = await office.relatedElements(part, "comments", "cm");
    comments.push(...written.flatMap((comment) => threadOf(comment, authors)));
  }
  // Spreading `false` adds nothing, so a count of 0 leaves its key out, whereas `slides` is there
  // even when it is 0.
  return {
    ...{ slides: slides.length, comments, words },
    ...(hiddenSlides > 0 && { hiddenSlides }),
    ...(slidesWithNotes > 0 && { slidesWithNotes }),
  };
}

function shapeText(shape: XmlElement): string {
  if (shape.name !== "tbl") return textIn(shape).trim();
  // One list of cell texts for each row, in the order of the table.
  return markdownTable(outermost(shape, "tr").map((row) => outermost(row, "tc").map(textIn)));
}

/** The other shapes of a notes page are the slide's picture and its number. */
function speakerNotes(shape: XmlElement): string[] {
  const isNotes = attribute(child(shape, "nvSpPr", "nvPr", "ph"), "type") === "body";
  // A blank body gives an empty list, not an empty text, so such a slide is not counted among
  // those with notes.
  return [isNotes ? textIn(shape).trim() : ""].filter(Boolean);
}

/** By their ids. Comments with replies and the older ones without each have a list of their own. */
async function authorsOf(office: OfficePackage, presentation: string): Promise<Map<string, string>> {
  const authors = [
    ...(await office.relatedElements(presentation, "commentAuthors", "cmAuthor")),
    ...(await office.relatedElements(presentation, "authors", "author")),
  ];
  // Where both lists have the same id, the name from the second one, `authors`, wins.
  return new Map(authors.map((author) => [attribute(author, "id"), attribute(author, "name")]));
}

function threadOf(comment: XmlElement, authors: ReadonlyMap<string, string>): Comment[] {
  // The comment comes first and its replies follow, all as equal entries of one flat list.
  return [comment, ...outermost(comment, "reply")].map((entry) => {
    const body = child(entry, "txBody");
    // The two kinds of comments keep the date and the text in different places, so each is looked
    // for in both. An unknown id leaves the author undefined.
    return {
      author: authors.get(attribute(entry, "authorId")),
      date: attribute(entry, "created") || attribute(entry, "dt"),
      text: body ? textIn(body) : (child(entry, "text")?.text ?? ""),
    };
  });
}
