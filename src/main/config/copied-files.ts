import { existsSync, rmSync } from "node:fs";
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import { DOCUMENT_QUERY_FOLDER } from "../../shared/document-query/index.ts";
import { COPIES_FILE, type CopiedFile, PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { distinct, fieldsOf, recordsOf } from "../../shared/values/index.ts";
import {
  errorMessage,
  getLogger,
  isFolderOrInside,
  JsonDocument,
  realPathOf,
  WORK_FOLDER,
} from "../base/index.ts";
import { userDataPath } from "./paths.ts";

const document = new JsonDocument<{ readonly files: readonly CopiedFile[] }>({
  file: () => userDataPath(COPIES_FILE),
  parse: (content) =>
    Array.isArray(fieldsOf(content).files)
      ? { files: recordsOf(fieldsOf(content).files) as unknown as CopiedFile[] }
      : undefined,
  backup: "former",
  isExpendable: true,
});

let latest: readonly CopiedFile[] = [];

/** The list grows with the user's work, and a message with files adds several lines. Many copies go with their conversation. */
function notedSoFar(): readonly CopiedFile[] {
  if (!document.isAsWritten())
    latest = document.readOr({ files: [] }).files.filter((file) => existsSync(file.copy));
  return latest;
}

/**
 * Says what a copy that the application makes is made of: it is as private as that, now or once the user calls it so.
 * The conversation to which the file was attached may read it all the same.
 */
export const noteCopy = (copy: string, originals: readonly string[], sessionId = ""): void =>
  noteCopies([copy], originals, [sessionId]);

/** The same for several, which all of these conversations may read. Each call writes the list once. */
export function noteCopies(
  copies: readonly string[],
  originals: readonly string[],
  sessionIds: readonly string[],
): void {
  const before = notedSoFar();
  const made = originals.map(realPathOf);
  // Of a copy too, which may be gone before what was made of it.
  const first = before.flatMap((file) => (made.includes(file.copy) ? file.originals : []));
  const all = distinct([...made, ...first]);
  const isSame = (file: CopiedFile) => String(file.originals) === String(all);
  const noted = copies
    .map(realPathOf)
    .flatMap((copy) => sessionIds.map((sessionId) => ({ copy, originals: all, sessionId })))
    .filter(
      ({ copy, sessionId }) =>
        !before.some((file) => file.copy === copy && file.sessionId === sessionId && isSame(file)),
    );
  if (noted.length === 0) return;
  const renewed = new Set(noted.map(({ copy }) => copy));
  const files = [...before.filter((file) => !renewed.has(file.copy) || isSame(file)), ...noted];
  document.write({ files });
  latest = files;
}

/** Of a file of the user's that stands on their list: these conversations have written it, and may go on with it. */
export function noteListed(file: string, originals: readonly string[], sessionIds: readonly string[]): void {
  const copy = realPathOf(file);
  const noted = sessionIds.map((sessionId) => ({ copy, originals, sessionId, isListed: true }));
  latest = [...notedSoFar().filter((one) => one.copy !== copy), ...noted];
  document.write({ files: latest });
}

/** What conversations have written of private files, with who may read it. What was attached to them alone is none of it. */
export function writtenCopies(): readonly CopiedFile[] {
  const files = notedSoFar();
  const made = new Set(files.flatMap(({ copy, sessionId }) => (sessionId ? [] : copy)));
  return files.filter(({ copy, sessionId, isListed }) => sessionId && (isListed || made.has(copy)));
}

/** The files of which a conversation has a copy. Of what a list names it may have read nothing. */
export const filesGivenTo = (sessionId: string): readonly string[] =>
  distinct(notedSoFar().flatMap((file) => (file.sessionId === sessionId ? file.originals : []))).filter(
    (file) => path.basename(file) !== PASSED_OVER_LIST,
  );

/** The user lets the conversation read the file, also once they have changed it. */
export interface ReadingLeave {
  readonly file: string;
  readonly sessionId: string;
  readonly copy: string;
  /** What the copy held when the application last wrote it. */
  readonly digest: string;
}

export const readingLeaves = (): readonly ReadingLeave[] =>
  notedSoFar().flatMap(({ copy, originals: [file = ""], sessionId, leave }) =>
    leave ? { file, sessionId, copy, digest: leave } : [],
  );

/** In place of the one that the conversation had for the file. Without a copy it has none any more. */
export function noteLeave({
  file,
  sessionId,
  copy,
  digest,
}: Pick<ReadingLeave, "file" | "sessionId"> & Partial<ReadingLeave>): void {
  const before = notedSoFar();
  const files = before.map((line) => {
    if (line.sessionId !== sessionId || line.originals[0] !== file) return line;
    const { leave: _, ...others } = line;
    return digest && line.copy === copy ? { ...others, leave: digest } : others;
  });
  if (isDeepStrictEqual(files, before)) return;
  document.write({ files });
  latest = files;
}

/** What these copies were made of. */
export const originalsOf = (copies: readonly string[]): readonly string[] =>
  distinct(notedSoFar().flatMap((file) => (copies.includes(file.copy) ? file.originals : [])));

/** For those that were moved: another file may have their name. */
export function dropCopies(copies: readonly string[]): void {
  latest = notedSoFar().filter(({ copy }) => !copies.includes(copy));
  document.write({ files: latest });
}

/** All that is private for the sake of other files. */
export const copiesMade = (): ReadonlySet<string> =>
  new Set(notedSoFar().flatMap(({ copy, originals }) => (originals.includes(copy) ? [] : copy)));

/** For what is gone: what was made of it, or of what lay in it, is as private as `others` too from now on. */
export function keepCopiesPrivate(place: string, others: readonly string[]): void {
  const isIt = (file: string) => isFolderOrInside(realPathOf(place), file);
  const before = notedSoFar();
  if (!before.some(({ copy, originals }) => [copy, ...originals].some(isIt))) return;
  const more = others.map(realPathOf);
  latest = before
    // Another file may have its name.
    .filter(({ copy }) => !isIt(copy))
    .map((file) =>
      file.originals.some(isIt) ? { ...file, originals: distinct([...file.originals, ...more]) } : file,
    );
  document.write({ files: latest });
}

/** A conversation that begins as a copy of another holds what was attached to that. */
export function shareCopies(sessionId: string, copyId: string): void {
  const files = notedSoFar();
  const shared = files.filter((file) => file.sessionId === sessionId);
  if (shared.length === 0) return;
  const all = [...files, ...shared.map((file) => ({ ...file, sessionId: copyId }))];
  document.write({ files: all });
  latest = all;
}

/**
 * For conversations that are deleted: the texts of what was given to them alone go too. What cannot be removed is tried again
 * at the next start. Answers the other copies of theirs alone, which a message may still need. Never throws.
 */
export function forgetCopies(isDeleted: (sessionId: string) => boolean): string[] {
  const files = notedSoFar();
  const isGone = ({ sessionId }: CopiedFile) => sessionId !== "" && isDeleted(sessionId);
  const gone = new Set(files.filter(isGone));
  if (gone.size === 0) return [];
  const left = files.filter((file) => !gone.has(file));
  const needed = new Set(left.flatMap(({ copy, sessionId }) => (sessionId ? copy : [])));
  const unneeded = [...gone].flatMap(({ copy }) => (needed.has(copy) ? [] : copy));
  const texts = realPathOf(userDataPath(DOCUMENT_QUERY_FOLDER));
  const isText = (copy: string) =>
    isFolderOrInside(texts, copy) || copy.split(path.sep).includes(WORK_FOLDER);
  try {
    for (const copy of unneeded.filter(isText)) rmSync(copy, { force: true, recursive: true });
    // Another conversation may write to the same place.
    latest = left.filter(({ copy }) => !(unneeded.includes(copy) && isText(copy)));
    document.write({ files: latest });
  } catch (error) {
    getLogger("files").warn("texts of deleted conversations stay: %s", errorMessage(error));
  }
  return unneeded.filter((copy) => !isText(copy));
}
