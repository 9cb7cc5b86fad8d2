/* Office only hides what somebody has cropped away: the whole picture stays in the file, and in a PDF that is made of it. */
import type { Element } from "@xmldom/xmldom";
import { bareCopy } from "./bare-pictures.ts";
import { elementsIn, OfficePackage, remove } from "./office-package.ts";
import { addLink, dropPart, freeName, linksPartOf, sourceOfLinks, targetOf } from "./package-links.ts";
import { sharp } from "./picture.ts";

const SIDES = ["l", "t", "r", "b"] as const;
type Sides = Readonly<Record<(typeof SIDES)[number], number>>;

/** Takes out what was cropped away. Answers the pictures that are still whole, as drawings are. */
export async function cutCropped(file: OfficePackage): Promise<{ isChanged: boolean; stillWhole: string[] }> {
  const stillWhole = new Set<string>();
  const replaced = new Set<string>();
  /** By the picture and its sides, since a logo may stand on each slide. */
  const known = new Map<string, string>();
  const cutOut = async (picture: string, sides: Sides): Promise<string> => {
    const key = `${picture} ${JSON.stringify(sides)}`;
    const fresh = known.get(key) ?? freeName(file, picture);
    if (!known.has(key)) file.write(fresh, await cropped(await file.bytes(picture), sides));
    known.set(key, fresh);
    return fresh;
  };
  for (const links of file.names(/(?:^|\/)_rels\/[^/]+\.xml\.rels$/)) {
    const part = sourceOfLinks(links);
    // A sheet may be as large as a hundred slides.
    const hasPictures = file.has(part) && /\/image"/.test(await file.text(links));
    if (!hasPictures || !/\bsrcRect\b[^>]*\d/.test(await file.text(part))) continue;
    for (const fill of elementsIn(await file.part(part), "blipFill")) {
      const [crop] = elementsIn(fill, "srcRect");
      const sides = crop && sidesOf(crop);
      const [blip] = elementsIn(fill, "blip");
      const embed = [...(blip?.attributes ?? [])].find((one) => one.localName === "embed");
      const link = elementsIn(await file.part(links), "Relationship").find(
        (one) => one.getAttribute("Id") === embed?.value,
      );
      if (!embed || !link || !sides || SIDES.every((side) => sides[side] <= 0)) continue;
      const picture = targetOf(part, link);
      const isDrawing = elementsIn(fill, "svgBlip").length > 0;
      const fresh = isDrawing ? null : await cutOut(picture, sides).catch(() => null);
      if (!fresh) {
        stillWhole.add(picture);
        continue;
      }
      replaced.add(picture);
      const type = link.getAttribute("Type") ?? "";
      embed.value = await addLink(file, part, { type, target: `/${fresh}` });
      keepRoom(crop, sides);
      // The picture as it was before an effect was laid on it.
      remove(...elementsIn(fill, "ext").filter((one) => elementsIn(one, "imgProps").length > 0));
    }
    await dropUnusedLinks(file, part);
  }
  await dropUnlinked(file, replaced);
  return { isChanged: replaced.size > 0, stillWhole: [...stillWhole] };
}

/** The same for a file that is to be converted, which may be of any kind. */
export async function withoutCropped(
  content: Uint8Array,
  name: string,
): Promise<{ readonly content: Uint8Array; readonly stillWhole: readonly string[] }> {
  const file = await OfficePackage.open(content, name).catch(() => null);
  const { isChanged, stillWhole } = file ? await cutCropped(file) : { isChanged: false, stillWhole: [] };
  return { content: file && isChanged ? await file.save({ isPacked: false }) : content, stillWhole };
}

/** As shares of the picture. Below 0, there is room around it. */
function sidesOf(crop: Element): Sides {
  const share = (side: string) => {
    const text = crop.getAttribute(side) ?? "0";
    return text.endsWith("%") ? Number.parseFloat(text) / 100 : Number(text) / 100_000;
  };
  return { l: share("l"), t: share("t"), r: share("r"), b: share("b") };
}

async function cropped(picture: Uint8Array, sides: Sides): Promise<Buffer> {
  const { width, height } = await sharp()(picture).metadata();
  const { l, t, r, b } = cutAway(sides);
  const [left, top] = [Math.round(width * l), Math.round(height * t)];
  const region = {
    ...{ left, top },
    width: Math.max(1, Math.round(width * (1 - r)) - left),
    height: Math.max(1, Math.round(height * (1 - b)) - top),
  };
  return await bareCopy(picture, (image) => image.extract(region));
}

const cutAway = ({ l, t, r, b }: Sides): Sides => ({
  ...{ l: Math.max(0, l), t: Math.max(0, t) },
  ...{ r: Math.max(0, r), b: Math.max(0, b) },
});

/** Room around a picture is a share of what is left of it. */
function keepRoom(crop: Element, sides: Sides): void {
  const { l, t, r, b } = cutAway(sides);
  const left = { l: 1 - l - r, t: 1 - t - b, r: 1 - l - r, b: 1 - t - b };
  for (const side of SIDES)
    if (sides[side] < 0) crop.setAttribute(side, `${Math.round((sides[side] / left[side]) * 100_000)}`);
    else crop.removeAttribute(side);
}

async function dropUnusedLinks(file: OfficePackage, part: string): Promise<void> {
  const content = await file.text(part);
  const pictures = elementsIn(await file.part(linksPartOf(part)), "Relationship").filter((link) =>
    link.getAttribute("Type")?.endsWith("/image"),
  );
  remove(...pictures.filter((link) => !content.includes(`"${link.getAttribute("Id")}"`)));
}

async function dropUnlinked(file: OfficePackage, parts: ReadonlySet<string>): Promise<void> {
  const linked = new Set<string>();
  for (const links of parts.size > 0 ? file.names(/\.rels$/) : [])
    for (const link of elementsIn(await file.part(links), "Relationship"))
      linked.add(targetOf(sourceOfLinks(links), link));
  for (const part of parts) if (!linked.has(part)) await dropPart(file, part);
}
