import { collapseBlanks, joinParts, markdownTable } from "./markdown.ts";
import { OfficePackage } from "./office-package.ts";
import { attribute, child, outermost, seenChildren, textIn, type XmlElement } from "./xml.ts";

const MAX_ANCHOR_CHARS = 240;
const MAX_COMMENT_CHARS = 1200;
/** Word's own limit. */
const MAX_COLUMNS = 63;

export const readWord = (filePath: string): Promise<string> =>
  OfficePackage.read(filePath, async (office, document) => {
    const [body] = await office.elements(document, "body");
    if (!body) throw new Error("The file holds no Word document.");
    const levels = headingLevels(await office.elements(await office.related(document, "styles"), "style"));
    const comments = await office.elements(await office.related(document, "comments"), "comment");
    const blocks = outermost(body, "p", "tbl").map((block) =>
      block.name === "p" ? paragraph(block, levels) : table(block),
    );
    return joinParts([...blocks, commentList(comments, body)]);
  });

/** By the style's id, which differs by language; its name does not. */
function headingLevels(styles: readonly XmlElement[]): Map<string, number> {
  return new Map(
    styles.flatMap((style) => {
      const name = attribute(child(style, "name"), "val").toLowerCase();
      const level = Math.min(6, Number(name.replace(/\D/g, "")) || 1);
      return name.startsWith("heading") ? [[attribute(style, "styleId"), level] as const] : [];
    }),
  );
}

function paragraph(element: XmlElement, levels: ReadonlyMap<string, number>): string {
  const text = textIn(element).trim();
  const level = levels.get(attribute(child(element, "pPr", "pStyle"), "val"));
  return text && level ? `${"#".repeat(level)} ${text}` : text;
}

function table(element: XmlElement): string {
  // A merged cell keeps its neighbours in their columns.
  const columnsOf = (cell: XmlElement) => {
    const span = Number(attribute(child(cell, "tcPr", "gridSpan"), "val")) || 1;
    return [textIn(cell), ...Array.from({ length: Math.min(span, MAX_COLUMNS) - 1 }, () => "")];
  };
  return markdownTable(outermost(element, "tr").map((row) => outermost(row, "tc").flatMap(columnsOf)));
}

function commentList(comments: readonly XmlElement[], body: XmlElement): string {
  if (comments.length === 0) return "";
  const anchors = commentedTexts(body);
  const lines = comments.flatMap((comment, position) => {
    const text = shortened(textIn(comment), MAX_COMMENT_CHARS);
    if (!text) return [];
    const id = attribute(comment, "id");
    const facts = ["author", "date"]
      .filter((name) => attribute(comment, name))
      .map((name) => `${name}: ${attribute(comment, name)}`);
    const anchor = shortened(anchors.get(id) ?? "", MAX_ANCHOR_CHARS);
    return [
      `- ${[`Comment ${id || position + 1}`, ...facts].join("; ")}`,
      ...(anchor ? [`  - Anchor: ${anchor}`] : []),
      `  - Text: ${text}`,
    ];
  });
  return lines.length > 0 ? ["## Comments", ...lines].join("\n") : "";
}

/** By the comment's id. A range may span paragraphs and overlap others. */
function commentedTexts(body: XmlElement): Map<string, string> {
  const texts = new Map<string, string>();
  const open = new Set<string>();
  const walk = (element: XmlElement) => {
    if (element.name === "commentRangeStart") open.add(attribute(element, "id"));
    if (element.name === "commentRangeEnd") open.delete(attribute(element, "id"));
    const text = element.name === "p" ? " " : element.name === "r" ? textIn(element) : "";
    for (const id of open) texts.set(id, (texts.get(id) ?? "") + text);
    if (element.name !== "r") seenChildren(element).forEach(walk);
  };
  walk(body);
  return texts;
}

function shortened(text: string, maxChars: number): string {
  const line = collapseBlanks(text);
  return line.length > maxChars ? `${line.slice(0, maxChars - 1)}…` : line;
}
