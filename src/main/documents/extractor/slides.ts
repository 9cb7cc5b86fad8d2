import { type Comment, commentList } from "./comments.ts";
import { joinParts, markdownTable, titledPart } from "./markdown.ts";
import type { OfficePackage } from "./office-package.ts";
import { attribute, child, outermost, relationId, textIn, type XmlElement } from "./xml.ts";

export async function readSlides(office: OfficePackage, presentation: string): Promise<string> {
  const relations = await office.relations(presentation);
  const authors = await authorsOf(office, presentation);
  // The names of the parts say nothing of the order in which the slides are shown.
  const [list] = await office.elements(presentation, "sldIdLst");
  const slides: string[] = [];
  for (const [position, slide] of (list?.children ?? []).entries()) {
    const part = relations.find(({ id }) => id === relationId(slide))?.part ?? "";
    const shapes = await office.elements(part, "spTree");
    const comments = await office.relatedElements(part, "comments", "cm");
    const content = joinParts([
      ...shapes.flatMap((tree) => outermost(tree, "tbl", "txBody", "pic")).map(shapeText),
      ...(await office.relatedElements(part, "diagramData", "ptLst")).map(diagramText),
      ...(await office.relatedElements(part, "chart", "chart")).map(chartText),
      titledPart("### Notes", (await office.relatedElements(part, "notesSlide", "sp")).flatMap(speakerNotes)),
      commentList(
        "### Comments",
        comments.flatMap((comment) => threadOf(comment, authors)),
      ),
    ]);
    if (content) slides.push(`## Slide ${position + 1}\n\n${content}`);
  }
  return joinParts(slides);
}

function shapeText(shape: XmlElement): string {
  if (shape.name !== "tbl") return textIn(shape).trim();
  return markdownTable(outermost(shape, "tr").map((row) => outermost(row, "tc").map(textIn)));
}

const diagramText = (points: XmlElement): string =>
  outermost(points, "p")
    .flatMap((paragraph) => textIn(paragraph).trim() || [])
    .join("\n");

/** The title, and the values that were saved with the chart: one row a series. */
function chartText(chart: XmlElement): string {
  const valuesOf = (series: XmlElement | undefined, ...names: string[]) => {
    const values: string[] = [];
    const [holder] = series ? outermost(series, ...names) : [];
    // A point without a value is left out of the file. Of several levels of names the first is the nearest.
    for (const point of holder ? outermost(holder, "pt") : [])
      values[Number(attribute(point, "idx"))] ??= child(point, "v")?.text ?? "";
    return values;
  };
  const allSeries = outermost(chart, "ser");
  const rows = allSeries.map((series) => [valuesOf(series, "tx")[0], ...valuesOf(series, "val", "yVal")]);
  const title = child(chart, "title");
  const head = ["Chart", ...valuesOf(allSeries[0], "cat", "xVal")];
  return joinParts([
    title ? textIn(title).trim() : "",
    rows.length > 0 ? markdownTable([head, ...rows]) : "",
  ]);
}

/** The other shapes of a notes page are the slide's picture and its number. */
function speakerNotes(shape: XmlElement): string[] {
  const isNotes = attribute(child(shape, "nvSpPr", "nvPr", "ph"), "type") === "body";
  return [isNotes ? textIn(shape).trim() : ""].filter(Boolean);
}

/** By their ids. Comments with replies and the older ones without each have a list of their own. */
async function authorsOf(office: OfficePackage, presentation: string): Promise<Map<string, string>> {
  const authors = [
    ...(await office.relatedElements(presentation, "commentAuthors", "cmAuthor")),
    ...(await office.relatedElements(presentation, "authors", "author")),
  ];
  return new Map(authors.map((author) => [attribute(author, "id"), attribute(author, "name")]));
}

function threadOf(comment: XmlElement, authors: ReadonlyMap<string, string>): Comment[] {
  return [comment, ...outermost(comment, "reply")].map((entry) => {
    const body = child(entry, "txBody");
    return {
      author: authors.get(attribute(entry, "authorId")),
      date: attribute(entry, "created") || attribute(entry, "dt"),
      text: body ? textIn(body) : (child(entry, "text")?.text ?? ""),
    };
  });
}
