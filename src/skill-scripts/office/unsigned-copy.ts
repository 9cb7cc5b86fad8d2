/* For a blind review, an anonymous bid and the like, from which somebody has taken the names on the pages. */
import { readFile } from "node:fs/promises";
import type { Attr } from "@xmldom/xmldom";
import { distinct } from "../../shared/values/index.ts";
import { propertiesOf } from "./file-properties.ts";
import { noteSources } from "./made-files.ts";
import { extensionOf, type OfficeCall, refusal, writeChanged } from "./office-call.ts";
import { clear, elementsIn, OfficePackage, remove } from "./office-package.ts";
import { dropPreview, linksPartOf } from "./package-links.ts";
import { paragraphsIn, textPartsOf } from "./templates/paragraphs.ts";
import { AUTHORS, partsWithWords, setPiece, textOfPiece, visitUnseen } from "./templates/unseen-texts.ts";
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
  const file = await OfficePackage.open(former, source);
  const namesTakenOut = distinct([...(await takeOutMakers(file)), ...(await takeOutAuthors(file))]);
  await dropPreview(file);
  const seen = (await textPartsOf(file)).flatMap(paragraphsIn);
  const gone = Object.fromEntries(namesTakenOut.map((name) => [name, ""]));
  const stillIn = await findLeft(file, gone, seen, { isThorough: true });
  const content = await file.save();
  const written = await writeChanged(output, content, { file: source, content: former });
  noteSources(output, [source]);
  return {
    ...{ ...written, namesTakenOut },
    ...(Object.keys(stillIn).length > 0 && { stillIn }),
    ...(await propertiesOf(file)),
  };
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
  return names.flatMap((name) => name || []);
}

/** Comments and tracked changes stay, since they belong to the work. Answers who had made them. */
async function takeOutAuthors(file: OfficePackage): Promise<string[]> {
  const people = file.has(PEOPLE) ? (await file.part(PEOPLE)).documentElement : null;
  if (people) clear(people);
  const names: string[] = [];
  await visitUnseen(file, partsWithWords(file), { seen: new Set() }, ({ place, pieces }) => {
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
