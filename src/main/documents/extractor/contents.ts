import type { FileContents } from "../../../shared/channels/index.ts";
import { documentFormatOf } from "../document-format.ts";
import { readDelimited } from "./delimited.ts";
import { withConverted } from "./libre-office.ts";
import { OfficePackage } from "./office-package.ts";
import { openDocumentTarget } from "./read-document.ts";
import { sheetsOf } from "./workbook.ts";
import { attribute, CHANGES } from "./xml.ts";

/** What its recipients find in a file, and its sender may have forgotten. Null for one of another kind. */
export async function readContents(filePath: string): Promise<FileContents | null> {
  const format = documentFormatOf(filePath);
  if (format === "pdf") return { pages: await countPages(filePath) };
  if (format === "office") return await readOffice(filePath);
  if (format === null) return await readDelimited(filePath);
  const target = format === "openDocument" ? await openDocumentTarget(filePath) : null;
  const kind = format === "compound" ? await compoundKind(filePath) : target;
  return kind && (await withConverted(filePath, kind, readOffice));
}

async function compoundKind(filePath: string) {
  const kind = await (await import("./compound-file.ts")).compoundKindOf(filePath);
  return kind === "encrypted" || kind === "message" ? null : kind;
}

const countPages = async (filePath: string) => (await import("./pdf.ts")).countPages(filePath);

const readOffice = (filePath: string): Promise<FileContents> =>
  OfficePackage.read(filePath, async (office, mainPart) => {
    const types = (await office.relations(mainPart)).map(({ type }) => type);
    if (types.includes("worksheet")) return { sheets: await sheetsOf(office, mainPart) };
    if (types.includes("slideMaster") || types.includes("slide"))
      return { slides: (await office.elements(mainPart, "sldId")).length };
    const changes: string[] = [];
    await office.eachElement(mainPart, [...CHANGES.keys()], ({ name }) => changes.push(name));
    const comments = await office.relatedElements(mainPart, "comments", "comment");
    const authors = [...new Set(comments.map((one) => attribute(one, "author")).filter(Boolean))];
    // Only a layout tells: the number in the file is that of the last program that has counted.
    const pages = await withConverted(filePath, "pdf", countPages).catch(() => 0);
    return {
      ...(pages > 0 && { pages }),
      ...(comments.length > 0 && { comments: { count: comments.length, authors } }),
      ...(changes.length > 0 && { hasChanges: true }),
    };
  });
