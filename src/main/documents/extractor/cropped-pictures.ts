import { isBlank } from "./blank-picture.ts";
import type { OfficePackage } from "./office-package.ts";
import { attribute, child, type XmlElement } from "./xml.ts";

const SIDES = ["l", "t", "r", "b"] as const;
/** Of an edge. Programs that fit a picture into its frame round by less. */
const LEAST_CROPPED = 0.01;
/** In pixels. A name can still be read, and a photo is read in a tenth of the time. */
const LOOKED_AT = 1200;

/**
 * Whether a picture shows something where it was cropped: the whole of it is still in the file. Of a scan or a chart that is
 * mostly an empty margin.
 */
export async function hasCroppedPicture(office: OfficePackage): Promise<boolean> {
  for (const links of office.names(/(?:^|\/)_rels\/[^/]+\.xml\.rels$/)) {
    const part = links.replace("_rels/", "").replace(/\.rels$/, "");
    const pictures = (await office.relations(part)).filter(({ type }) => type === "image");
    if (pictures.length === 0) continue;
    const cropped: XmlElement[] = [];
    await office.eachElement(part, "blipFill", (fill) => {
      if (croppedSides(fill).some((side) => side > LEAST_CROPPED)) cropped.push(fill);
    });
    for (const fill of cropped) {
      const id = attribute(child(fill, "blip"), "embed");
      const picture = await office.bytes(pictures.find((one) => one.id === id)?.part ?? "");
      if (picture && (await showsMore(picture, croppedSides(fill)).catch(() => false))) return true;
    }
  }
  return false;
}

/** As shares of the picture. */
const croppedSides = (fill: XmlElement): number[] =>
  SIDES.map((side) => {
    const share = attribute(child(fill, "srcRect"), side);
    return share.endsWith("%") ? Number.parseFloat(share) / 100 : Number(share) / 100_000;
  });

async function showsMore(picture: Buffer, [left = 0, top = 0, right = 0, bottom = 0]: readonly number[]) {
  const { default: sharp } = await import("sharp");
  const small = sharp(picture).resize(LOOKED_AT, LOOKED_AT, { fit: "inside", withoutEnlargement: true });
  const { data, info } = await small.png().toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const strips = [
    { left: 0, top: 0, width: width * left, height },
    { left: width * (1 - right), top: 0, width: width * right, height },
    { left: 0, top: 0, width, height: height * top },
    { left: 0, top: height * (1 - bottom), width, height: height * bottom },
  ];
  for (const strip of strips) {
    const region = {
      ...{ left: Math.floor(strip.left), top: Math.floor(strip.top) },
      ...{ width: Math.floor(strip.width), height: Math.floor(strip.height) },
    };
    if (region.width < 1 || region.height < 1) continue;
    if (!(await isBlank(await sharp(data).extract(region).png().toBuffer()))) return true;
  }
  return false;
}
