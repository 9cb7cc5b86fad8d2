/* Word's content controls. They ask to be clicked on, and may be tied to a property of the document. */
import type { Document, Element } from "@xmldom/xmldom";
import { clear, elementLike, elementsIn, remove } from "../office-package.ts";

const ownPart = (control: Element, name: string) =>
  [...control.childNodes].find((node): node is Element => node.localName === name);

/**
 * Its text is the user's from here on. Otherwise Word would take it for the hint that stood there, or put the tied
 * property back in its place.
 */
export function releaseControl(control: Element): void {
  const properties = ownPart(control, "sdtPr");
  if (!properties) return;
  const [hint] = elementsIn(properties, "showingPlcHdr");
  // A hint is grey.
  if (hint) remove(...elementsIn(control, "r").flatMap((run) => elementsIn(run, "rStyle")));
  remove(...["showingPlcHdr", "dataBinding"].flatMap((name) => elementsIn(properties, name)));
}

/** Makes each control that still shows its hint a `{{name}}`, by its title, its tag or the hint. */
export function openContentControls(parts: readonly Document[]): void {
  for (const control of parts.flatMap((part) => elementsIn(part, "sdt"))) {
    const [properties, content] = [ownPart(control, "sdtPr"), ownPart(control, "sdtContent")];
    if (!properties || !content || !elementsIn(properties, "showingPlcHdr").length) continue;
    const texts = elementsIn(content, "t");
    const [first] = texts;
    const hint = texts.map((text) => text.textContent).join("");
    if (!first || hint.includes("{{") || elementsIn(content, "sdt").length) continue;
    const names = ["alias", "tag"].map((name) => elementsIn(properties, name)[0]?.getAttribute("w:val"));
    const name = (names.find(Boolean) || hint).replace(/[{}[\]]/g, "").trim();
    if (!name) continue;
    releaseControl(control);
    for (const text of texts) clear(text);
    first.parentNode?.replaceChild(elementLike(first, "t", `{{${name}}}`), first);
  }
}
