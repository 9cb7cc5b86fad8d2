/* For a blind review, an anonymous bid and the like, from which somebody has taken the names on the pages. */
import { readFile } from "node:fs/promises";
import type { Attr } from "@xmldom/xmldom";
import { localFileOf } from "../../shared/file-makers/index.ts";
import { distinct, shorten } from "../../shared/values/index.ts";
import { withoutMakers } from "./bare-pictures.ts";
import { cutCropped } from "./cropped-pictures.ts";
import { propertiesOf } from "./file-properties.ts";
import { noteSources } from "./made-files.ts";
import { extensionOf, type OfficeCall, refusal, writeChanged } from "./office-call.ts";
import { clear, elementsIn, OfficePackage, remove } from "./office-package.ts";
import { dropPart, dropPreview, linksPartOf, sourceOfLinks, targetOf } from "./package-links.ts";
import { paragraphsIn, textOfParagraph, textPartsOf } from "./templates/paragraphs.ts";
import {
  AUTHORS,
  PICTURES,
  partsWithWords,
  setPiece,
  textOfPiece,
  visitUnseen,
} from "./templates/unseen-texts.ts";
import { findLeft } from "./templates/unseen-words.ts";

/** By their parts. The title, keywords and what other programs note there are shown to the agent, who can tell whom they name. */
const MAKERS: Readonly<Record<string, readonly string[]>> = {
  "docProps/core.xml": ["creator", "lastModifiedBy"],
  "docProps/app.xml": ["Manager", "Company", "Template"],
};
/** Where it was saved, or who has locked it, with a user's name in it. */
const OF_USER: Readonly<Record<string, readonly string[]>> = {
  "xl/workbook.xml": ["absPath", "fileSharing"],
  "word/settings.xml": ["attachedTemplate"],
};
/** The document's own parts, and fonts. */
const OWN = /\.(?:xml|rels|vml|odttf|fntdata)$/i;
const ZIP = "PK\x03\x04";
/** Of a text within the file. */
const MOST_SHOWN = 1000;
export const PHOTOS_AND_FILMS = [
  ...[".jpg", ".jpeg", ".png", ".tif", ".tiff", ".webp", ".svg"],
  ...[".mp4", ".mov", ".m4v", ".3gp"],
];
/** The accounts of those who have commented. */
const PEOPLE = "word/people.xml";
/** What Office writes itself where a file is to keep nobody's name. */
const NOBODY = "Author";

const OF_PDF =
  "Nothing was written: of a PDF, edit_pdf.cjs makes such a copy with `unsigned FILE.pdf OUTPUT.pdf`.";

/**
 * Writes a copy without the names that programs have noted by themselves. What its text, or somebody's own words beside it, tells of
 * the same people stays: a list of sources names them rightly.
 */
export async function writeUnsigned(call: OfficeCall, source: string): Promise<object> {
  if (extensionOf(source) === ".pdf") throw refusal("WRONG_FORMAT", OF_PDF);
  if (Object.keys(call.options).length > 1 || call.wordsLeft !== 1) throw call.misuse();
  const output = call.output(extensionOf(source));
  const former = await readFile(source);
  if (PHOTOS_AND_FILMS.includes(extensionOf(source))) return await writeBare(output, former, source);
  const file = await OfficePackage.open(former, source);
  const { names, textsWithin, notLookedInto } = await takeOutNames(file);
  const namesTakenOut = distinct(names);
  const seen = (await textPartsOf(file)).flatMap(paragraphsIn);
  const gone = Object.fromEntries(namesTakenOut.map((name) => [name, ""]));
  const stillIn = await findLeft(file, gone, seen, { isThorough: true });
  const content = await file.save();
  const written = await writeChanged(output, content, { file: source, content: former });
  noteSources(output, [source]);
  return {
    ...{ ...written, namesTakenOut },
    ...(Object.keys(stillIn).length > 0 && { stillIn }),
    ...(Object.keys(textsWithin).length > 0 && { textsWithin }),
    ...(notLookedInto.length > 0 && { notLookedInto }),
    ...(await propertiesOf(file)),
  };
}

/** Whoever sends a photo or film alone may want nobody to see who took it, or where. */
async function writeBare(output: string, former: Buffer, source: string): Promise<object> {
  const bare = await withoutMakers(former);
  if (!bare) throw refusal("DAMAGED", `${source} cannot be read as a photo or film.`);
  const written = await writeChanged(output, bare.content, { file: source, content: former });
  noteSources(output, [source]);
  return { ...written, namesTakenOut: bare.makers };
}

interface TakenOut {
  /** Whom they named. */
  readonly names: readonly string[];
  /** Of documents within the file, such as the workbook behind a chart: whoever gets the file can open them. */
  readonly textsWithin: Readonly<Record<string, string>>;
  /** What may still name somebody, as only its own program can tell, or show what was cropped away. */
  readonly notLookedInto: readonly string[];
}

/** Also of all that is packed in it. */
async function takeOutNames(file: OfficePackage): Promise<TakenOut> {
  const names = [...(await takeOutMakers(file)), ...(await takeOutAuthors(file))];
  await dropPreview(file);
  await dropPrinters(file);
  await shortenLinks(file);
  const found: TakenOut[] = [{ names, textsWithin: {}, notLookedInto: [] }];
  for (const part of file.names(/[^/]$/).filter((name) => !OWN.test(name))) {
    const { content, ...within } = await withoutNames(Buffer.from(await file.bytes(part)), part);
    file.write(part, content);
    found.push(within);
  }
  const { stillWhole } = await cutCropped(file);
  return {
    names: found.flatMap((one) => one.names),
    textsWithin: Object.assign({}, ...found.map((one) => one.textsWithin)),
    notLookedInto: distinct([...found.flatMap((one) => one.notLookedInto), ...stillWhole]),
  };
}

async function withoutNames(content: Buffer, part: string): Promise<TakenOut & { readonly content: Buffer }> {
  const isDocument = content.toString("latin1", 0, ZIP.length) === ZIP;
  const inside = isDocument ? await OfficePackage.open(content, part).catch(() => null) : null;
  if (!inside) {
    const bare = isDocument ? null : await withoutMakers(content);
    return bare
      ? { content: bare.content, names: bare.makers, textsWithin: {}, notLookedInto: [] }
      : { content, names: [], textsWithin: {}, notLookedInto: [part] };
  }
  const { names, textsWithin, notLookedInto } = await takeOutNames(inside);
  const { properties = {} } = await propertiesOf(inside);
  const texts = (await textPartsOf(inside)).flatMap(paragraphsIn).map(textOfParagraph);
  const told = distinct([...Object.values(properties), ...texts]).join(" | ");
  const others = Object.entries(textsWithin).map(([name, text]) => [`${part}, ${name}`, text]);
  return {
    ...{ content: await inside.save(), names },
    textsWithin: { ...(told && { [part]: shorten(told, MOST_SHOWN) }), ...Object.fromEntries(others) },
    notLookedInto: notLookedInto.map((name) => `${part}, ${name}`),
  };
}

/** Their settings have the name that somebody gave to a printer, or that of its server. */
async function dropPrinters(file: OfficePackage): Promise<void> {
  for (const links of file.names(/\.rels$/)) {
    const source = sourceOfLinks(links);
    const printers = elementsIn(await file.part(links), "Relationship").filter((link) =>
      link.getAttribute("Type")?.endsWith("/printerSettings"),
    );
    for (const link of printers) {
      const content = await file.part(source);
      remove(...elementsIn(content, "printerSettings"));
      for (const page of elementsIn(content, "pageSetup"))
        for (const one of [...page.attributes]) if (one.localName === "id") page.removeAttributeNode(one);
      await dropPart(file, targetOf(source, link));
    }
    remove(...printers);
  }
}

/** A linked file lay in a folder that mostly has its user's name. Nobody else finds it there anyway. */
async function shortenLinks(file: OfficePackage): Promise<void> {
  for (const links of file.names(/\.rels$/))
    for (const link of elementsIn(await file.part(links), "Relationship")) {
      const linked = localFileOf(link.getAttribute("Target") ?? "");
      if (linked) link.setAttribute("Target", encodeURI(linked.name));
    }
}

/** Answers whom they named. */
async function takeOutMakers(file: OfficePackage): Promise<string[]> {
  const found = async (parts: typeof MAKERS) => {
    const all = Object.entries(parts).filter(([part]) => file.has(part));
    const elements = all.map(async ([part, names]) => {
      const content = await file.part(part);
      return names.flatMap((name) => elementsIn(content, name));
    });
    return (await Promise.all(elements)).flat();
  };
  const makers = await found(MAKERS);
  const names = makers
    .filter(({ localName }) => localName !== "Template")
    .map((one) => one.textContent?.trim());
  remove(...makers, ...(await found(OF_USER)));
  const links = linksPartOf("word/settings.xml");
  if (file.has(links))
    remove(
      ...elementsIn(await file.part(links), "Relationship").filter((link) =>
        link.getAttribute("Type")?.endsWith("/attachedTemplate"),
      ),
    );
  return [...names.flatMap((name) => name || []), ...(await takeOutEditors(file))];
}

/** Of a file that lies on a server of Microsoft's (SharePoint), which writes them into it. */
async function takeOutEditors(file: OfficePackage): Promise<string[]> {
  const parts = file.names(/^customXml\/[^/]+\.xml$/);
  const editors = (await Promise.all(parts.map((part) => file.part(part)))).flatMap((content) =>
    elementsIn(content, "UserInfo"),
  );
  remove(...editors);
  return editors.flatMap((one) => elementsIn(one, "DisplayName")[0]?.textContent?.trim() || []);
}

/** Comments and tracked changes stay, since they belong to the work. Answers who had made them. */
async function takeOutAuthors(file: OfficePackage): Promise<string[]> {
  const people = file.has(PEOPLE) ? (await file.part(PEOPLE)).documentElement : null;
  if (people) clear(people);
  const names: string[] = [];
  await visitUnseen(file, partsWithWords(file), { seen: new Set() }, ({ place, pieces }) => {
    if (place === PICTURES)
      // Older programs describe a picture by the place where it lay.
      for (const piece of pieces) {
        const lay = localFileOf(textOfPiece(piece));
        if (lay) setPiece(piece, lay.name);
      }
    if (place !== AUTHORS) return;
    for (const piece of pieces) {
      const { localName, ownerElement } = piece as Attr;
      if (localName !== "userId") names.push(textOfPiece(piece).trim());
      setPiece(piece, NOBODY);
      for (const one of ownerElement?.attributes ?? []) {
        if (one.localName === "initials") one.value = "";
        if (one.localName === "providerId") one.value = "None";
      }
    }
  });
  return names.filter((name) => name && name !== NOBODY);
}
