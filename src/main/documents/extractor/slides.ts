import { joinParts, markdownTable } from "./markdown.ts";
import { OfficePackage } from "./office-package.ts";
import { outermost, relationId, textIn, type XmlElement } from "./xml.ts";

export const readSlides = (filePath: string): Promise<string> =>
  OfficePackage.read(filePath, async (office, presentation) => {
    const relations = await office.relations(presentation);
    // The names of the parts say nothing of the order in which the slides are shown.
    const [list] = await office.elements(presentation, "sldIdLst");
    const slides: string[] = [];
    for (const [position, slide] of (list?.children ?? []).entries()) {
      const part = relations.find(({ id }) => id === relationId(slide))?.part ?? "";
      const shapes = await office.elements(part, "spTree");
      const content = joinParts(shapes.flatMap((tree) => outermost(tree, "tbl", "txBody")).map(shapeText));
      if (content) slides.push(`## Slide ${position + 1}\n\n${content}`);
    }
    return joinParts(slides);
  });

function shapeText(shape: XmlElement): string {
  if (shape.name === "txBody") return textIn(shape).trim();
  return markdownTable(outermost(shape, "tr").map((row) => outermost(row, "tc").map(textIn)));
}
