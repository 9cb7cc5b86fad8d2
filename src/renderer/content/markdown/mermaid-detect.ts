const MERMAID_LANGUAGES = new Set([
  "mermaid",
  "flowchart",
  "sequence",
  "sequenceDiagram",
  "classDiagram",
  "stateDiagram",
  "erDiagram",
  "journey",
  "gantt",
  "pie",
  "pieChart",
]);

const MERMAID_START_RE =
  /^(?:graph|flowchart|sequenceDiagram|classDiagram|stateDiagram|erDiagram|journey|gantt|pie|mindmap|timeline|quadrantChart|requirementDiagram|gitGraph|C4Context|sankey-beta|xychart-beta|block-beta|packet-beta)(?!\w)/;

const TABLE_SEPARATOR_LINE_RE = /^\s*\|[\s|:-]*\|\s*$/;

/** The first word of what stands behind a fence. */
export const normalizeCodeLanguage = (info = ""): string => info.trim().split(/\s+/)[0] ?? "";

/** Whether a code block is the source of a diagram: by its language, or without one by its first line. */
export function isMermaidCode(text: string, language: string): boolean {
  return language ? MERMAID_LANGUAGES.has(language) : MERMAID_START_RE.test(text.trimStart());
}

/** Models put separator lines of tables into diagrams, which no diagram can be drawn with. */
export function sanitizeMermaidSource(source: string): string {
  return source
    .split("\n")
    .filter((line) => !TABLE_SEPARATOR_LINE_RE.test(line))
    .join("\n")
    .trim();
}
