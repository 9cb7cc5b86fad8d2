/** As they are shown, and how each runs. Null stands for what keeps an order of its own, as a picture or a `bdi` does. */
export interface LinesOfPage {
  readonly nodes: (Text | null)[][];
  readonly lines: { direction: "ltr" | "rtl"; texts: (string | null)[] }[];
}

/** Those of a page with Arabic or Hebrew words. */
export function linesOfPage(): LinesOfPage {
  const found: LinesOfPage = { nodes: [], lines: [] };
  const shown = (node: Text | null) => {
    const keepsBlanks =
      node?.parentElement && /pre|break/.test(getComputedStyle(node.parentElement).whiteSpace);
    return node && (keepsBlanks ? node.data : node.data.replace(/[ \t\r\n\f]+/g, " "));
  };
  const read = (block: Element) => {
    const direction = getComputedStyle(block).direction === "rtl" ? "rtl" : "ltr";
    let line: (Text | null)[] = [];
    const end = () => {
      const start = line.findIndex((node) => node?.data.trim());
      const own = line.slice(start, line.findLastIndex((node) => node?.data.trim()) + 1);
      if (start >= 0) {
        found.nodes.push(own);
        found.lines.push({ direction, texts: own.map(shown) });
      }
      line = [];
    };
    const readParts = (parent: Element) => {
      for (const node of parent.childNodes) {
        if (node instanceof Text) line.push(node);
        if (!(node instanceof Element)) continue;
        const { display, unicodeBidi, position, float } = getComputedStyle(node);
        if (display === "none" || node.matches("textarea, select")) continue;
        const isInLine =
          /^(?:inline|ruby|contents)/.test(display) && float === "none" && !/fixed|absolute/.test(position);
        if (node.matches("br") || !isInLine) end();
        else if (/^(?:inline|contents)$/.test(display) && unicodeBidi === "normal") {
          readParts(node);
          continue;
        } else line.push(null);
        if (!unicodeBidi.includes("override")) read(node);
      }
    };
    readParts(block);
    end();
  };
  if (/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(document.body.textContent)) read(document.body);
  return found;
}

/** Writes only what has changed, since a script of the page may follow its own texts. */
export function writeLinesOfPage({
  found,
  texts,
}: {
  found: LinesOfPage;
  texts: readonly (readonly string[])[];
}): void {
  for (const [index, nodes] of found.nodes.entries())
    for (const [place, node] of nodes.entries()) {
      const text = texts[index]?.[place];
      if (node && text !== undefined && text !== found.lines[index]?.texts[place]) node.data = text;
    }
}
