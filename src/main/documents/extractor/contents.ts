import type { FileContents } from "../../../shared/channels/index.ts";
import { cutWithMark, distinct, oneLine } from "../../../shared/values/index.ts";
import { byAttribute } from "../../../shared/word-numbering/index.ts";
import { documentFormatOf } from "../document-format.ts";
import type { Comment } from "./comments.ts";
import { readDelimited } from "./delimited.ts";
import { withFieldsTold } from "./fields.ts";
import { withHiddenApart } from "./hidden-text.ts";
import { withConverted } from "./libre-office.ts";
import { OfficePackage } from "./office-package.ts";
import { textIn } from "./office-text.ts";
import { openDocumentTarget } from "./read-document.ts";
import { slideContents } from "./slides.ts";
import { workbookContents } from "./workbook.ts";
import { attribute, CHANGES, HIDDEN, outermost } from "./xml.ts";

const MAX_PROPERTY = 80;
const TYPED_PROPERTIES = ["subject", "keywords", "description", "category"];

/**
 * What its recipients find in a file, and its sender may have forgotten. Null for one of another kind. Somebody waits for it at a
 * card, so a Word file is not laid out to count its pages.
 */
export async function readContents(filePath: string): Promise<FileContents | null> {
  const format = documentFormatOf(filePath);
  if (format === "pdf") return await readPdf(filePath);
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

async function readPdf(filePath: string): Promise<FileContents> {
  const { pages, comments, title, typed, beginning } = await (await import("./pdf.ts")).lookBesideText(
    filePath,
  );
  return { pages, ...tellComments(comments), ...tellProperties(title, typed, beginning) };
}

const readOffice = (filePath: string): Promise<FileContents> =>
  OfficePackage.read(filePath, async (office, mainPart) => {
    const types = (await office.relations(mainPart)).map(({ type }) => type);
    const { comments, ...contents } = types.includes("worksheet")
      ? await workbookContents(office, mainPart)
      : types.includes("slideMaster") || types.includes("slide")
        ? await slideContents(office, mainPart)
        : await letterContents(office, mainPart);
    const about = await office.related("", "core-properties");
    const [title] = await office.elements(about, "title");
    const typed: string[] = [];
    await office.eachElement(about, TYPED_PROPERTIES, ({ text }) => typed.push(text));
    // Of a letter. Programs that make slides and sheets often title them by their own name.
    const texts = title?.text ? await office.elements(mainPart, "t") : [];
    const seen = texts.map(({ text }) => text).join("");
    return { ...contents, ...tellComments(comments), ...tellProperties(title?.text ?? "", typed, seen) };
  });

async function letterContents(office: OfficePackage, document: string) {
  const styles = byAttribute(await office.relatedElements(document, "styles", "style"), "styleId");
  const [stored] = await office.elements(document, "body");
  const body = stored && withHiddenApart(withFieldsTold(stored), styles);
  const hasAny = (...names: string[]) =>
    body !== undefined && outermost(body, ...names).some((one) => textIn(one).trim());
  const comments = await office.relatedElements(document, "comments", "comment");
  return {
    comments: comments.map((one) => ({ author: attribute(one, "author"), text: textIn(one) })),
    ...(hasAny(...CHANGES.keys()) && { hasChanges: true }),
    ...(hasAny(HIDDEN) && { hasHiddenText: true }),
  };
}

function tellComments(all: readonly Comment[]): Pick<FileContents, "comments"> {
  const comments = all.filter(({ text }) => text.trim());
  const authors = distinct(comments.flatMap(({ author }) => author || []));
  return comments.length > 0 ? { comments: { count: comments.length, authors } } : {};
}

/**
 * Programs that make slides often repeat the title as their subject. A title with words that stand nowhere in the text was
 * mostly left by an earlier file, and may name somebody else: whoever opens a PDF reads it above the window.
 */
function tellProperties(
  title: string,
  typed: readonly string[],
  seen: string,
): Pick<FileContents, "properties"> {
  // Letters that are spread over a line come apart.
  const text = seen.toLowerCase().replace(/\s/g, "");
  const isTold = text !== "" && !wordsIn(title).every((word) => text.includes(word));
  const others = typed.map(oneLine).filter((text) => text !== oneLine(title));
  const texts = distinct([...(isTold ? [oneLine(title)] : []), ...others]).filter(Boolean);
  const properties = texts.map((text) => cutWithMark(text, MAX_PROPERTY));
  return properties.length > 0 ? { properties } : {};
}

const wordsIn = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
