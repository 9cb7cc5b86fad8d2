export interface MarkupElement {
  /** What stands in the opening tag after the name. */
  readonly attributes: string;
  readonly body: string;
}

/** The elements of a name, each up to the first closing tag, in one pass over the text. */
export function elementsOf(text: string, name: string): MarkupElement[] {
  const elements: MarkupElement[] = [];
  let opened: { attributes: string; end: number } | null = null;
  for (const tag of text.matchAll(new RegExp(`<(/?)${name}\\b([^<>]*)>`, "gi"))) {
    const [whole, slash, attributes = ""] = tag;
    if (!slash && !attributes.endsWith("/")) opened ??= { attributes, end: tag.index + whole.length };
    if (!slash || !opened) continue;
    elements.push({ attributes: opened.attributes, body: text.slice(opened.end, tag.index) });
    opened = null;
  }
  return elements;
}
