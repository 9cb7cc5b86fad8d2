// biome-ignore-all lint/performance/useDomNodeTextContent: hidden text is no part of what the user sees

export const PRESSABLE = "data-tovix-trial";

/**
 * Marks what can be pressed, outermost first and in the order of the page, from "0" on, and answers what it says: after
 * the field at that place, or, without one, what was not to be seen when `noteShown` ran. Runs inside the page.
 */
export function markPressable({ mark, place }: { mark: string; place: number | null }): string[] {
  const shown = `${mark}-shown`;
  const field = place === null ? null : document.querySelectorAll("input, select, textarea")[place];
  const isMeant = (element: Element) =>
    field
      ? (field.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0
      : !element.hasAttribute(shown) && element.checkVisibility({ visibilityProperty: true });
  for (const element of document.querySelectorAll(`[${mark}]`)) element.removeAttribute(mark);
  const texts: string[] = [];
  for (const element of document.querySelectorAll<HTMLElement>("body *")) {
    const isPressable =
      element.matches(
        "button, [role=button], [role=option], [onclick], input:is([type=submit], [type=button], [type=image])",
      ) ||
      (getComputedStyle(element).cursor === "pointer" && !element.closest("a[href]:not([href^=javascript])"));
    if (!isPressable || !isMeant(element) || element.closest(`[${mark}]`)) continue;
    element.setAttribute(mark, `${texts.length}`);
    texts.push(element.innerText.replace(/\s+/g, " ").trim());
  }
  return texts;
}

/** Before a list of choices opens. */
export function noteShown(mark: string): void {
  for (const element of document.querySelectorAll("body *"))
    element.toggleAttribute(`${mark}-shown`, element.checkVisibility({ visibilityProperty: true }));
}
