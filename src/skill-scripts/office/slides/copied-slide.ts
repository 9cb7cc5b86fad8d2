/* A slide like one that is there, with its own notes and charts. */
import { decodePercents } from "../../../shared/values/index.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { copyPart, linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { nearest } from "../templates/paragraphs.ts";

/** What several slides may have in common. All else, such as a chart with its figures, belongs to one. */
const SHARED = /\/(?:slide|slideLayout|notesMaster|image|media|audio|video)$/;
/** What somebody has said of the old slide. */
const DISCUSSION = /\/comments$/;

/** Answers its part. */
export async function copySlide(file: OfficePackage, name: string): Promise<string> {
  const copy = await copyWithLinks(file, name, new Map());
  const slide = await file.part(copy);
  remove(...elementsIn(slide, "commentRel").flatMap((one) => nearest(one, ["ext"]) ?? one));
  // By this number PowerPoint tells slides apart when several people work on them.
  for (const one of elementsIn(slide, "creationId"))
    if (one.hasAttribute("val")) one.setAttribute("val", String(Math.floor(Math.random() * 2 ** 32)));
  return copy;
}

async function copyWithLinks(
  file: OfficePackage,
  name: string,
  copies: Map<string, string>,
): Promise<string> {
  const copy = await copyPart(file, name, { from: file });
  copies.set(name, copy);
  if (!file.has(linksPartOf(name))) return copy;
  file.write(linksPartOf(copy), await file.text(linksPartOf(name)));
  for (const link of elementsIn(await linksOf(file, copy), "Relationship")) {
    if (link.getAttribute("TargetMode") === "External") continue;
    const type = link.getAttribute("Type") ?? "";
    const written = targetOf(name, link);
    const target = file.has(written) ? written : decodePercents(written);
    if (DISCUSSION.test(type)) remove(link);
    else if (copies.has(target) || (!SHARED.test(type) && file.has(target)))
      link.setAttribute("Target", `/${copies.get(target) ?? (await copyWithLinks(file, target, copies))}`);
  }
  return copy;
}
