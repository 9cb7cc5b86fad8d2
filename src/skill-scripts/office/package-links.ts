/* A part of an Office file names its pictures and addresses by ids, which a list beside the part resolves. */
import path from "node:path";
import type { Document, Element } from "@xmldom/xmldom";
import { decodePercents } from "../../shared/values/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "./office-package.ts";

const EMPTY =
  '<?xml version="1.0" encoding="UTF-8" standalone="yes"?><Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>';

export const linksPartOf = (part: string) =>
  path.posix.join(path.posix.dirname(part), "_rels", `${path.posix.basename(part)}.rels`);

/** The part whose links stand there. */
export const sourceOfLinks = (links: string) =>
  path.posix.join(path.posix.dirname(links), "..", path.posix.basename(links, ".rels"));

export async function linksOf(file: OfficePackage, part: string): Promise<Document> {
  const name = linksPartOf(part);
  if (!file.has(name)) file.write(name, EMPTY);
  return file.part(name);
}

/** The part that a link of `part` leads to. */
export const targetOf = (part: string, link: Element) =>
  path.posix.resolve("/", path.posix.dirname(part), link.getAttribute("Target") ?? "").slice(1);

export async function addLink(
  file: OfficePackage,
  part: string,
  { type, target, isOutside = false }: { type: string; target: string; isOutside?: boolean },
): Promise<string> {
  const [root] = elementsIn(await linksOf(file, part), "Relationships");
  if (!root) return "";
  const ids = new Set(elementsIn(root, "Relationship").map((link) => link.getAttribute("Id")));
  let number = ids.size + 1;
  while (ids.has(`rId${number}`)) number += 1;
  const link = elementLike(root, "Relationship");
  link.setAttribute("Id", `rId${number}`);
  link.setAttribute("Type", type);
  link.setAttribute("Target", target);
  if (isOutside) link.setAttribute("TargetMode", "External");
  root.appendChild(link);
  return `rId${number}`;
}

export async function declareType(file: OfficePackage, name: string, type: string): Promise<void> {
  const [types] = elementsIn(await file.part("[Content_Types].xml"), "Types");
  if (!types) return;
  const own = elementsIn(types, "Override").find((one) => one.getAttribute("PartName") === `/${name}`);
  const entry = own ?? elementLike(types, "Override");
  entry.setAttribute("PartName", `/${name}`);
  entry.setAttribute("ContentType", type);
  if (!own) types.appendChild(entry);
}

/** Of parts such as "chart3.xml". */
export function freeNumber(file: OfficePackage, start: string, extension = ".xml"): number {
  let number = 1;
  while (file.has(`${start}${number}${extension}`)) number += 1;
  return number;
}

/** With a number of its own where another part has that name, which would be lost. */
export function freeName(file: OfficePackage, name: string): string {
  if (!file.has(name)) return name;
  const { dir, name: base, ext } = path.posix.parse(name);
  // Other programs, and our own, know a slide or a chart by such a name.
  const start = `${dir}/${base.replace(/[-\d]+$/, "")}`;
  return `${start}${freeNumber(file, start, ext)}${ext}`;
}

/** Answers the name that it has in the `file`. */
export async function copyPart(
  file: OfficePackage,
  name: string,
  { from, part = name }: { from: OfficePackage; part?: string },
): Promise<string> {
  const own = freeName(file, name);
  file.write(own, await from.bytes(part));
  await declareType(file, own, await typeOf(from, part));
  return own;
}

export async function dropPart(file: OfficePackage, name: string): Promise<void> {
  file.drop(name);
  const types = elementsIn(await file.part("[Content_Types].xml"), "Override");
  remove(...types.filter((one) => one.getAttribute("PartName") === `/${name}`));
}

/** Gives a part that is no XML another name, in all that leads to it too. */
export async function movePart(file: OfficePackage, from: string, to: string): Promise<void> {
  const own = await copyPart(file, to, { from: file, part: from });
  for (const links of file.names(/\.rels$/)) {
    const source = path.posix.join(path.posix.dirname(links), "../part");
    for (const link of elementsIn(await file.part(links), "Relationship")) {
      const isInside = link.getAttribute("TargetMode") !== "External";
      if (isInside && [from, encodeURI(from)].includes(targetOf(source, link)))
        link.setAttribute("Target", encodeURI(`/${own}`));
    }
  }
  await dropPart(file, from);
}

/** What tells of the old text beside the text itself: the picture of its first page and the list of its titles. */
export async function dropPreview(file: OfficePackage): Promise<void> {
  const isPreview = (link: Element) => /\/thumbnail$/.test(link.getAttribute("Type") ?? "");
  for (const link of elementsIn(await linksOf(file, ""), "Relationship").filter(isPreview)) {
    await dropPart(file, targetOf("", link));
    remove(link);
  }
  if (file.has("docProps/app.xml")) {
    const about = await file.part("docProps/app.xml");
    remove(...["HeadingPairs", "TitlesOfParts"].flatMap((name) => elementsIn(about, name)));
  }
}

/** The preview, and what no part leads to any more, such as the figures behind an old chart. */
export async function dropLeftovers(file: OfficePackage): Promise<void> {
  await dropPreview(file);
  // Some programs spell a link and the name of its part differently.
  const spelt = (name: string) => decodePercents(name).toLowerCase();
  const names = new Map(file.names(/./).map((name) => [spelt(name), name]));
  const kept = new Set(["[Content_Types].xml"]);
  const open = [""];
  for (let part = open.pop(); part !== undefined; part = open.pop()) {
    const links = linksPartOf(part);
    if (!file.has(links)) continue;
    kept.add(links);
    for (const link of elementsIn(await file.part(links), "Relationship")) {
      const isOutside = link.getAttribute("TargetMode") === "External";
      const target = isOutside ? undefined : names.get(spelt(targetOf(part, link)));
      if (!target || kept.has(target)) continue;
      kept.add(target);
      open.push(target);
    }
  }
  for (const name of names.values()) if (!kept.has(name)) await dropPart(file, name);
}

/** Title and author of the new document in place of the old one's. */
export async function copyProperties(file: OfficePackage, from: OfficePackage): Promise<void> {
  const name = "docProps/core.xml";
  if (file.has(name) && from.has(name)) file.write(name, await from.text(name));
}

async function typeOf(file: OfficePackage, name: string): Promise<string> {
  const types = await file.part("[Content_Types].xml");
  const own = elementsIn(types, "Override").find((one) => one.getAttribute("PartName") === `/${name}`);
  const extension = path.posix.extname(name).slice(1).toLowerCase();
  const usual = elementsIn(types, "Default").find(
    (one) => one.getAttribute("Extension")?.toLowerCase() === extension,
  );
  return (own ?? usual)?.getAttribute("ContentType") ?? "application/octet-stream";
}
