import path from "node:path";
import { mailAddressesIn } from "../../../shared/addresses/index.ts";
import type { FileContents } from "../../../shared/channels/index.ts";
import { localFileOf, type PhotoNotes } from "../../../shared/file-makers/index.ts";
import { cutWithMark, distinct, oneLine } from "../../../shared/values/index.ts";
import { byAttribute } from "../../../shared/word-numbering/index.ts";
import { readCalendarFile } from "../calendar-file.ts";
import { documentFormatOf, isArchive } from "../document-format.ts";
import type { Noted } from "./comments.ts";
import { hasCroppedPicture } from "./cropped-pictures.ts";
import { readPlain } from "./delimited.ts";
import { withFieldsTold } from "./fields.ts";
import { withHiddenApart } from "./hidden-text.ts";
import { withConverted } from "./libre-office.ts";
import { OfficePackage } from "./office-package.ts";
import { textIn } from "./office-text.ts";
import { lookIntoArchive } from "./packed-files.ts";
import { readPackedParts } from "./packed-parts.ts";
import { notesInFilm, notesInLetters, notesInPhoto } from "./photo-notes.ts";
import { openDocumentTarget } from "./read-document.ts";
import { slideContents } from "./slides.ts";
import { changesIn, withWordlessChangesTold } from "./wordless-changes.ts";
import { workbookContents } from "./workbook.ts";
import { attribute, child, HIDDEN, outermost, type XmlElement } from "./xml.ts";

const MAX_PROPERTY = 80;
/** Of this process, for the files of an archive: the caller may end it a second later. */
const LAST_LOOK_SECOND = 4;
const TYPED_PROPERTIES = ["subject", "keywords", "description", "category"];
/** Of the core properties, and of the extended ones. */
const PEOPLE = ["creator", "lastModifiedBy", "Company", "Manager"];

/**
 * What its recipients find in a file, and its sender may have forgotten. Null for one of another kind. Somebody waits for it at a
 * card, so a Word file is not laid out to count its pages.
 */
export async function readContents(filePath: string): Promise<FileContents | null> {
  const format = documentFormatOf(filePath);
  if (format === "pdf") return await readPdf(filePath);
  if (format === "picture") return tellNotes(await notesInPhoto(filePath));
  if (format === "office") return await readOffice(filePath);
  if (isArchive(filePath)) return await readArchive(filePath);
  if (format === null || format === "mail" || format === "richText") {
    const film = format === null ? await notesInFilm(filePath) : null;
    if (film) return tellNotes(film);
    const plain = format === null ? await readText(filePath) : null;
    const photos = tellPhotos(await notesInLetters(filePath));
    return Object.keys(photos).length > 0 ? { ...plain, ...photos } : plain;
  }
  const target = format === "openDocument" ? await openDocumentTarget(filePath) : null;
  const kind = format === "compound" ? await compoundKind(filePath) : target;
  return kind && (await withConverted(filePath, kind, readOffice));
}

/** Of a photo or film alone. */
function tellNotes({ hasPlace, makers }: PhotoNotes): FileContents | null {
  const people = linesOf(makers);
  if (!hasPlace && people.length === 0) return null;
  return { ...(hasPlace && { hasPlace }), ...(people.length > 0 && { people, makers: people }) };
}

/** Of those within a file. What its own text names, `seen`, everybody knows. */
function tellPhotos(
  { hasPlace, makers }: PhotoNotes,
  seen = "",
): Pick<FileContents, "hasPhotoWithPlace" | "peopleWithin" | "makers"> {
  const names = linesOf(makers);
  const peopleWithin = names.filter((name) => !isNamedIn(seen, name));
  return {
    ...(hasPlace && { hasPhotoWithPlace: true }),
    ...(peopleWithin.length > 0 && { peopleWithin }),
    ...(names.length > 0 && { makers: names }),
  };
}

async function readText(filePath: string): Promise<FileContents | null> {
  const calendar = await readCalendarFile(filePath);
  return calendar ? { entries: calendar.entries } : await readPlain(filePath);
}

async function readArchive(filePath: string): Promise<FileContents> {
  const look = async (file: string) => (await readContents(file)) ?? {};
  const files = await lookIntoArchive(filePath, look, LAST_LOOK_SECOND).catch(() => null);
  if (!files) return { isUnread: true };
  return {
    packed: files.map(({ name, found }) => ({
      name: path.posix.basename(name),
      contents: found ?? { isUnread: true },
    })),
  };
}

async function compoundKind(filePath: string) {
  const kind = await (await import("./compound-file.ts")).compoundKindOf(filePath);
  return kind === "encrypted" || kind === "message" ? null : kind;
}

async function readPdf(filePath: string): Promise<FileContents> {
  const { lookBesideText } = await import("./pdf.ts");
  const { pages, comments, words, beginning, photos, ...about } = await lookBesideText(filePath);
  const within = photos ? tellPhotos(photos, `${beginning}\n${words.join("\n")}`) : {};
  const own = tellMakers(about.people, about.program);
  const makers = distinct([...(own.makers ?? []), ...(within.makers ?? [])]);
  return {
    ...{ pages, ...tellNoted({ comments, words }), ...tellProperties(about, beginning) },
    ...{ ...within, ...(makers.length > 0 && { makers }) },
  };
}

const readOffice = (file: string | Buffer): Promise<FileContents> =>
  OfficePackage.read(file, async (office, mainPart) => {
    const types = (await office.relations(mainPart)).map(({ type }) => type);
    const isWorkbook = types.includes("worksheet");
    const { comments, words, ...contents } = isWorkbook
      ? await workbookContents(office, mainPart)
      : types.includes("slideMaster") || types.includes("slide")
        ? await slideContents(office, mainPart)
        : await letterContents(office, mainPart);
    const about = await office.related("", "core-properties");
    const extended = await office.related("", "extended-properties");
    const [title] = await office.elements(about, "title");
    const [program] = await office.elements(extended, "Application");
    const typed: string[] = [];
    await office.eachElement(about, TYPED_PROPERTIES, ({ text }) => typed.push(text));
    const people: string[] = [];
    for (const part of [about, extended])
      await office.eachElement(part, PEOPLE, ({ text }) => people.push(text));
    // Of a letter. Programs that make slides and sheets often title them by their own name.
    const texts = [
      ...(await office.elements(mainPart, "t")),
      ...(await office.relatedElements(mainPart, "header", "t")),
      ...(await office.relatedElements(mainPart, "footer", "t")),
    ];
    const seen = texts.map(({ text }) => text).join("");
    const told = { title: title?.text ?? "", typed, people, program: program?.text ?? "" };
    const read = `${seen}\n${words.join("\n")}`;
    const folders = [
      ...(isWorkbook ? await folderOfWorkbook(office, mainPart) : []),
      ...(await foldersOfLinks(office)),
    ];
    const within = await readPackedParts(office, readOffice);
    const { peopleWithin, ...photos } = tellPhotos({ ...within, makers: within.people }, read);
    const others = peopleWithin?.filter((name) => !people.map(oneLine).includes(name)) ?? [];
    const own = tellMakers([...people, ...(await editorsOnServer(office)), ...folders], told.program);
    const makers = [...(own.makers ?? []), ...within.makers];
    return {
      ...{ ...contents, ...tellNoted({ comments, words }), ...tellProperties(told, seen, read) },
      ...(photos.hasPhotoWithPlace && { hasPhotoWithPlace: true }),
      ...(others.length > 0 && { peopleWithin: others }),
      ...(makers.length > 0 && { makers }),
      ...((await hasCroppedPicture(office)) && { hasCroppedPicture: true }),
    };
  });

const folderOfWorkbook = async (office: OfficePackage, workbook: string) =>
  (await office.elements(workbook, "absPath")).map((one) => attribute(one, "url"));

/** On the disk of whoever saved it: of the template of a letter, and of workbooks, pictures and films that are only linked. */
async function foldersOfLinks(office: OfficePackage): Promise<string[]> {
  const folders = new Set<string>();
  for (const links of office.names(/\.rels$/i))
    await office.eachElement(links, "Relationship", (link) => {
      const { folder } = localFileOf(attribute(link, "Target")) ?? {};
      if (folder) folders.add(folder);
    });
  return [...folders];
}

/** Of a file that lies on a server of Microsoft's (SharePoint), which writes them into it. */
async function editorsOnServer(office: OfficePackage): Promise<string[]> {
  const names: string[] = [];
  for (const part of office.names(/^customXml\/[^/]+\.xml$/i))
    await office.eachElement(part, "UserInfo", (one) => names.push(child(one, "DisplayName")?.text ?? ""));
  return names;
}

function tellMakers(names: readonly string[], program: string): Pick<FileContents, "makers"> {
  const makers = distinct(names.map(oneLine)).filter((name) => name && !isOfProgram(name, program));
  return makers.length > 0 ? { makers: makers.map((name) => cutWithMark(name, MAX_PROPERTY)) } : {};
}

async function letterContents(office: OfficePackage, document: string) {
  const styles = byAttribute(await office.relatedElements(document, "styles", "style"), "styleId");
  const [stored] = await office.elements(document, "body");
  const body = stored && withHiddenApart(withFieldsTold(stored), styles);
  const hasAny = (...names: string[]) =>
    body !== undefined && outermost(body, ...names).some((one) => textIn(one).trim());
  const comments = await office.relatedElements(document, "comments", "comment");
  const marks = [...comments, ...(stored ? signedIn(stored) : [])].map((one) => ({
    ...{ author: attribute(one, "author"), at: attribute(one, "date") },
    ...(comments.includes(one) && ({ isComment: true } as const)),
  }));
  return {
    words: body ? [textIn(body)] : [],
    comments: comments.map((one) => ({ author: attribute(one, "author"), text: textIn(one) })),
    ...(body && changesIn(withWordlessChangesTold(body)).length > 0 && { hasChanges: true }),
    ...(hasAny(HIDDEN) && { hasHiddenText: true }),
    ...(marks.length > 0 && {
      marks: [...new Map(marks.map((mark) => [JSON.stringify(mark), mark])).values()],
    }),
  };
}

/** Only tracked changes have an author there. */
const signedIn = (element: XmlElement): XmlElement[] =>
  element.children.flatMap((one) => [...(attribute(one, "author") ? [one] : []), ...signedIn(one)]);

function tellNoted({ words, ...all }: Noted): Pick<FileContents, "comments" | "mailAddresses"> {
  const mailAddresses = mailAddressesIn(words.join("\n"));
  const comments = all.comments.filter(({ text }) => text.trim());
  const authors = distinct(comments.flatMap(({ author }) => author?.trim() || []));
  return {
    ...(comments.length > 0 && { comments: { count: comments.length, authors } }),
    ...(mailAddresses.length > 0 && { mailAddresses }),
  };
}

interface Properties {
  readonly title: string;
  readonly typed: readonly string[];
  readonly people: readonly string[];
  /** That has made the file. */
  readonly program: string;
}

/**
 * Programs that make slides often repeat the title as their subject. A title with words that stand nowhere in the text was
 * mostly left by an earlier file, and may name somebody else: whoever opens a PDF reads it above the window. So may an author
 * have been whose file this one was made from.
 */
function tellProperties(
  { title, typed, people, program }: Properties,
  seen: string,
  read = seen,
): Pick<FileContents, "properties" | "people"> {
  const isTold = seen.trim() !== "" && !isNamedIn(seen, title);
  const others = typed.map(oneLine).filter((text) => text !== oneLine(title));
  const properties = linesOf([...(isTold ? [title] : []), ...others]);
  const names = linesOf(people).filter(
    (name) => !isNamedIn(read, name) && !isOfProgram(name, program) && !isNamedIn(others.join(" "), name),
  );
  return { ...(properties.length > 0 && { properties }), ...(names.length > 0 && { people: names }) };
}

/**
 * What a library fills in where it was told nothing, as "untitled" or its own name, mostly has no capital, as people and firms
 * do, and no number.
 */
const linesOf = (texts: readonly string[]): string[] =>
  distinct(texts.map(oneLine).filter((text) => /[\p{Lu}\p{Lo}\p{N}]/u.test(text))).map((text) =>
    cutWithMark(text, MAX_PROPERTY),
  );

/** Without a user's name, a program writes its own or its maker's, or that it knows none. */
function isOfProgram(name: string, program: string): boolean {
  const [words, own] = [wordsIn(name), wordsIn(program)];
  return words[0] === own[0] || words.every((word) => word === "unknown" || own.includes(word));
}

/** Letters that are spread over a line come apart. */
function isNamedIn(text: string, name: string): boolean {
  const letters = text.toLowerCase().replace(/\s/g, "");
  return wordsIn(name).every((word) => letters.includes(word));
}

const wordsIn = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
