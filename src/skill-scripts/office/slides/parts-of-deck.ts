/*
 * Looks up what stands in a part of a deck and where its relationships lead, without changing
 * anything. Shapes are read from the part itself, while masters and themes are reached through
 * `linksTo`, from layout to master to theme.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { linksOf, targetOf } from "../package-links.ts";
import type { Box } from "./deck.ts";

/**
 * Units to the inch in Office files: 1,828,800 are 2 inches.
 */
export const EMU = 914_400;

export const placeholdersOf = (part: Document | Element) =>
  elementsIn(part, "sp").flatMap((shape) => {
    const [place] = elementsIn(shape, "ph");
    // A placeholder without a type is an "obj" by the standard, and so counts as text in `isText`.
    return place
      ? [{ shape, type: place.getAttribute("type") || "obj", index: place.getAttribute("idx") }]
      : [];
  });
export const isTitle = ({ type }: { type: string }) => type === "title" || type === "ctrTitle";
export const isText = ({ type }: { type: string }) => ["obj", "body", "subTitle"].includes(type);

export function boxOf(shape: Element | undefined): Box | null {
  const [place] = shape ? elementsIn(shape, "xfrm") : [];
  const [[from], [size]] = place ? [elementsIn(place, "off"), elementsIn(place, "ext")] : [[], []];
  const inches = (element: Element | undefined, name: string) => Number(element?.getAttribute(name)) / EMU;
  // Null means that the shape has no size of its own, as when a placeholder takes it from its
  // layout.
  return size
    ? { x: inches(from, "x"), y: inches(from, "y"), w: inches(size, "cx"), h: inches(size, "cy") }
    : null;
}

/**
 * Only the end of the type is compared, because its beginning differs between the strict and the
 * transitional format.
 */
export const linksTo = async (form: OfficePackage, part: string, kind: string) =>
  elementsIn(await linksOf(form, part), "Relationship")
    .filter((link) => link.getAttribute("Type")?.endsWith(`/${kind}`))
    .map((link) => targetOf(part, link));

export async function masterOf(form: OfficePackage, layout: string) {
  const [name = ""] = await linksTo(form, layout, "slideMaster");
  return { name, part: await form.part(name) };
}

export async function themeOf(form: OfficePackage, master: string): Promise<Document> {
  const [name = ""] = await linksTo(form, master, "theme");
  return form.part(name);
}
