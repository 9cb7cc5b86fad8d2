/*
 * What an Office file holds beside its own text: photos, films, the workbook behind a chart, objects of other programs. Each was a
 * file of its own, and still names who has made it.
 */
import path from "node:path";
import { archiveFormatOf } from "../../../shared/archive-formats/index.ts";
import type { FileContents } from "../../../shared/channels/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { makersIn } from "../makers.ts";
import { makersInCompound } from "./compound-file.ts";
import { OfficePackage } from "./office-package.ts";
import { textIn } from "./office-text.ts";
import { notesIfPhoto, notesInFilm } from "./photo-notes.ts";

/** The document's own parts, and fonts. */
const OWN = /\.(?:xml|rels|vml|odttf|fntdata)$/i;

const TEXTS = /(?:^xl\/sharedStrings|^xl\/worksheets\/[^/]+|^word\/document|^ppt\/slides\/[^/]+)\.xml$/i;
const CHARTS = /\/charts\/[^/]+\.xml$/i;
const COMPOUND = "\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1";
/** The library that makes our slides names itself in the workbooks behind their charts. */
const OUR_LIBRARY = "PptxGenJS";
/** Of the texts in one part. */
const MOST_CHARS = 500;

interface InPart {
  readonly hasPlace: boolean;
  readonly people: readonly string[];
  /** With all that may tell who they are, such as a folder. */
  readonly makers: readonly string[];
}

type ReadPackage = (content: Buffer) => Promise<FileContents>;

/** The makers come with the names of their parts. */
export async function readPackedParts(office: OfficePackage, readPackage: ReadPackage): Promise<InPart> {
  const people = new Set<string>();
  const partOfMaker = new Map<string, string>();
  const charted = new Set<string>();
  for (const chart of office.names(CHARTS))
    await office.eachElement(chart, "v", ({ text }) => charted.add(text.trim()));
  let hasPlace = false;
  for (const part of office.names(/[^/]$/).filter((name) => !OWN.test(name))) {
    const content = await office.bytes(part);
    const found = content && (await lookAt(content, readPackage).catch(() => null));
    if (!found) continue;
    hasPlace ||= found.hasPlace;
    for (const name of found.people) if (name !== OUR_LIBRARY) people.add(name);
    const texts = await textsIn(content, charted).catch(() => "");
    for (const name of [...found.makers, ...(texts ? [`“${texts}”`] : [])])
      if (name !== OUR_LIBRARY && !partOfMaker.has(name)) partOfMaker.set(name, part);
  }
  const makers = Array.from(partOfMaker, ([name, part]) => `${name} (in ${path.posix.basename(part)})`);
  return { hasPlace, people: [...people], makers };
}

/** What a document within the file says, such as the other sheets of the workbook behind a chart. The chart shows some of it. */
async function textsIn(content: Buffer, charted: ReadonlySet<string>): Promise<string> {
  if (!isZip(content)) return "";
  const texts = new Set<string>();
  await OfficePackage.read(content, async (office) => {
    for (const part of office.names(TEXTS))
      await office.eachElement(part, ["si", "is", "p"], (one) => texts.add(textIn(one).trim()));
  });
  return shorten([...texts].filter((text) => text && !charted.has(text)).join(" | "), MOST_CHARS);
}

const isZip = (content: Buffer) => archiveFormatOf(content.toString("latin1", 0, 8)) === "zip";

async function lookAt(content: Buffer, readPackage: ReadPackage): Promise<InPart> {
  if (isZip(content)) {
    const contents = await readPackage(content);
    const { hasPhotoWithPlace = false, people = [], peopleWithin = [] } = contents;
    return { hasPlace: hasPhotoWithPlace, people: [...people, ...peopleWithin], makers: makersIn(contents) };
  }
  if (content.toString("latin1", 0, COMPOUND.length) === COMPOUND) {
    const { people, folders } = makersInCompound(content);
    return { hasPlace: false, people, makers: [...people, ...folders] };
  }
  const { hasPlace, makers } = (await notesInFilm(content)) ?? (await notesIfPhoto(content));
  return { hasPlace, people: makers, makers };
}
