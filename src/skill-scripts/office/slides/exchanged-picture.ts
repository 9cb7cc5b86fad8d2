/*
 * Replaces one picture on a slide with another, or removes it, working directly on the parts of
 * the open package. The slide's pictures are listed with their boxes first, so that an unclear or
 * impossible choice is refused before anything changes. The link ids of the chosen picture are
 * noted before the change and compared with those still in use after it, and links that nothing
 * uses any more are dropped. A new picture is fitted into the old one's box and centred there.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, declareType, freeName, linksOf } from "../package-links.ts";
import { fitInto, type Picture } from "../picture.ts";
import { stylesOfShape } from "./alignment.ts";
import type { Box } from "./deck.ts";
import { RELATIONSHIPS } from "./form.ts";
import { boxOf, EMU } from "./parts-of-deck.ts";

interface Placed {
  /**
   * The pic element itself, still part of the slide, so edits to it are edits to the slide.
   */
  readonly shape: Element;
  /**
   * Empty where none of the shape's styles gives a place. Then a new picture gets no xfrm of its
   * own.
   */
  readonly box: Box | null | undefined;
}

/** Puts another picture in the place of one, or takes it out. Where the slide has several, `which` counts them. */
export async function exchangePicture(
  file: OfficePackage,
  slide: string,
  { picture, which }: { picture: Picture | null; which: number | undefined },
): Promise<void> {
  const part = await file.part(slide);
  const pictures = await Promise.all(
    elementsIn(part, "pic").map(async (shape) => {
      // The first style with a box decides.
      const box = (await stylesOfShape(file, slide, shape)).map((style) => boxOf(style)).find(Boolean);
      return { shape, box };
    }),
  );
  if (pictures.length > 1 && !which)
    throw refusal(
      "PICTURE_NOT_CERTAIN",
      'Nothing was written. The slide has several pictures. Add "picture": 2, say, for the second of these.',
      { pictures: pictures.map(describe) },
    );
  // Counts from 1, so 2 takes the second entry. Without a number the only picture is meant; on a
  // slide without pictures this finds nothing and is refused below.
  const old = pictures[(which ?? 1) - 1];
  if (!old)
    throw refusal(
      "NO_PICTURE",
      'Nothing was written. The slide has no picture there whose place "image" could take. Copy one that has.',
    );
  // Has to be read before fill, which overwrites the ids.
  const links = linksIn(old.shape);
  if (picture) await fill(file, slide, { ...old, picture });
  else takeOut(part, old.shape);
  // Else the file would still hold the old one.
  const used = linksIn(part);
  // An id that another element of the slide still uses keeps its link.
  const unused = links.filter((id) => !used.includes(id));
  remove(
    ...elementsIn(await linksOf(file, slide), "Relationship").filter((link) =>
      unused.includes(link.getAttribute("Id") ?? ""),
    ),
  );
}

function describe({ shape, box }: Placed): string {
  const [about] = elementsIn(shape, "cNvPr");
  const words = about?.getAttribute("descr") || about?.getAttribute("name") || "";
  // A missing box prints as 0.0.
  const inches = (length = 0) => length.toFixed(1);
  return `${words}: ${inches(box?.w)} × ${inches(box?.h)} inches, ${inches(box?.x)} from the left and ${inches(box?.y)} from the top`;
}

/**
 * Goes by the prefix, so ids of embedded files, linked files and hyperlinks all count.
 */
const linksIn = (part: Document | Element): string[] =>
  elementsIn(part, "*").flatMap((one) =>
    [...one.attributes].filter(({ name }) => name.startsWith("r:")).map(({ value }) => value),
  );

async function fill(
  file: OfficePackage,
  slide: string,
  { shape, box, picture }: Placed & { picture: Picture },
): Promise<void> {
  const name = freeName(file, `ppt/media/image1.${picture.type}`);
  file.write(name, picture.data);
  await declareType(file, name, picture.type === "jpg" ? "image/jpeg" : "image/png");
  const id = await addLink(file, slide, { type: `${RELATIONSHIPS}/image`, target: `/${name}` });
  for (const shown of elementsIn(shape, "blip")) {
    // setAttributeNS ties the id to the relationships namespace.
    shown.setAttributeNS(RELATIONSHIPS, "r:embed", id);
    shown.removeAttribute("r:link");
    // A drawing stands there once more as SVG.
    remove(...elementsIn(shown, "extLst"));
  }
  // Of the old picture.
  remove(...elementsIn(shape, "srcRect"));
  for (const about of elementsIn(shape, "cNvPr")) about.removeAttribute("descr");
  if (box) place(shape, box, picture);
}

/** PowerPoint calls a file damaged that moves what isn't there. */
function takeOut(slide: Document, shape: Element): void {
  // An animation names its target by the shape's id. If one names this picture, the whole timing
  // of the slide goes.
  const ids = elementsIn(shape, "cNvPr").map((one) => one.getAttribute("id"));
  const isMoved = elementsIn(slide, "spTgt").some((one) => ids.includes(one.getAttribute("spid")));
  remove(shape, ...(isMoved ? elementsIn(slide, "timing") : []));
}

function place(shape: Element, box: Box, picture: Picture): void {
  // If a box of 4 × 3 at y 1 gets a picture fitted to 4 × 2, half of the spare inch goes above it
  // and it starts at y 1.5.
  const { width: w, height: h } = fitInto(picture, box.w, box.h);
  const [look] = elementsIn(shape, "spPr");
  const [shown] = elementsIn(shape, "blip");
  if (!look || !shown) return;
  // Modelled on the blip and not on spPr: xfrm, off and ext are drawing elements as blip is, while
  // the spPr of a slide is a presentation element.
  const frame = elementLike(shown, "xfrm");
  for (const [name, lengths] of [
    ["off", { x: box.x + (box.w - w) / 2, y: box.y + (box.h - h) / 2 }],
    ["ext", { cx: w, cy: h }],
  ] as const) {
    const part = elementLike(shown, name);
    for (const [side, inches] of Object.entries(lengths))
      part.setAttribute(side, String(Math.round(inches * EMU)));
    frame.appendChild(part);
  }
  remove(...elementsIn(look, "xfrm"));
  // The format wants xfrm before the other children of spPr.
  look.insertBefore(frame, look.firstChild);
}
