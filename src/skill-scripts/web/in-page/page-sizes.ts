/** Browsers know few papers by name, and would print a page for any other, such as A6, on the usual one. `papers` has their sides in mm. */
export function writeOutPapers(papers: Readonly<Record<string, readonly [number, number]>>): void {
  const isKnown = (size: string) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`@page { size: ${size} }`);
    const [rule] = sheet.cssRules;
    return rule instanceof CSSPageRule && rule.style.getPropertyValue("size") !== "";
  };
  for (const style of document.querySelectorAll("style")) {
    const text = style.textContent ?? "";
    const written = text.replace(/(@page\b[^{]*\{[^}]*?\bsize\s*:)([^;}]+)/g, (rule, before, size) => {
      const words = size.trim().toLowerCase().split(/\s+/);
      const [, sides] = Object.entries(papers).find(([name]) => words.includes(name.toLowerCase())) ?? [];
      if (!sides || isKnown(size)) return rule;
      const [short, long] = sides;
      const [width, height] = words.includes("landscape") ? [long, short] : [short, long];
      return `${before} ${width}mm ${height}mm`;
    });
    if (written !== text) style.textContent = written;
  }
}

/** In points, as the page's own `@page` rules ask for them by their sides. */
export function askedPageSizes(): [width: number, height: number][] {
  const rulesIn = (sheet: CSSStyleSheet) => {
    try {
      return [...sheet.cssRules];
    } catch {
      // That of another file is not readable.
      return [];
    }
  };
  return [...document.styleSheets].flatMap(rulesIn).flatMap((rule) => {
    const size = rule instanceof CSSPageRule ? rule.style.getPropertyValue("size") : "";
    const sides = size.match(/\d[\d.]*[a-z]+/g) ?? [];
    const [width, height = width] = sides.map((side) => CSSNumericValue.parse(side).to("pt").value);
    return width && height ? [[width, height]] : [];
  });
}
