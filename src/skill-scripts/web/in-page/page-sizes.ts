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
