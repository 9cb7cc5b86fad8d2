/*
 * A document lives on after it was made from a text: people correct it in Word, and the assistant does with `replace_text`. The
 * text stays as it was, and whatever is made from it next would bring the old words back, under another name or as a PDF.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { readUnsearchable, unsearchable } from "../../shared/blackened-files/index.ts";
import { textOf, uniqueStrings } from "../../shared/values/index.ts";
import { writeWhole } from "../base/index.ts";
import { isChart, linesOfFile } from "./lines-of-file.ts";
import { digestOf, markOf, workFolderOf } from "./made-files.ts";
import { shortList } from "./short-list.ts";
import { sentencesOf } from "./templates/same-sentences.ts";

const MAX_LISTED = 10;
const MAX_FILES = 3;

interface Origin {
  readonly file: string;
  /** How the file was when a program of ours last wrote it. By that it is found under another name. */
  readonly state: string;
  /** The agent's text, and how that was. */
  readonly source: string;
  readonly sourceState: string;
  /** The file that was made of it, before anybody changed that. */
  readonly made: string;
  /** The marks of that file's sentences and rows, in their order. */
  readonly marks: readonly string[];
}

export interface LaterChanges {
  /** Stands there, and not in the new file. */
  readonly lost: readonly string[];
  /** Was changed or taken out there, and stands in the new file. */
  readonly back: readonly string[];
}

export async function noteOrigin(
  file: string,
  { content, source, lines }: { content: Uint8Array; source: string; lines: readonly string[] },
): Promise<void> {
  const [made, sourceState] = [content, readFileSync(source)].map(digestOf) as [string, string];
  await note({ file, state: made, source, sourceState, made, marks: [...partsOf(lines).keys()] });
}

/** A changed copy is from the same text as its original. */
export async function passOriginOn(
  from: { readonly file: string; readonly content: Uint8Array },
  to: { readonly file: string; readonly content: Uint8Array },
): Promise<void> {
  const [all, state] = [originsAround(from.file), digestOf(from.content)];
  const origin = all.find(({ file }) => file === from.file) ?? all.find((one) => one.state === state);
  if (origin) await note({ ...origin, file: to.file, state: digestOf(to.content) });
  // Another file may have had its name.
  else rmSync(noteOf(to.file), { force: true });
}

/** The text that the file was made from, if it has any of these phrases and nobody has touched it since. */
export function untouchedSourceOf(file: string, phrases: readonly string[]): string | null {
  const { source, sourceState } = originsAround(file).find((one) => one.file === file) ?? {};
  const content = source && contentOf(source);
  if (!content || digestOf(content) !== sourceState) return null;
  // It may be a part that was put into another file.
  const text = lettersIn(new TextDecoder().decode(content));
  return phrases.some((phrase) => text.includes(lettersIn(phrase))) ? source : null;
}

/** Without the marks of Markdown. */
const lettersIn = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, "");

/**
 * What others have changed in files that were made from much the same text, and a new file with these lines is without. One that
 * was put into the `form` of an earlier file has no news about what that is without as well: the other one may be a copy of it
 * without the names.
 */
export async function laterChanges(
  output: string,
  lines: readonly string[],
  form: readonly string[] = [],
): Promise<Record<string, LaterChanges>> {
  const [next, former] = [partsOf(lines), partsOf(form)];
  const found: Record<string, LaterChanges> = {};
  const told = new Set<string>();
  const news = (parts: readonly string[]) => {
    const fresh = parts.filter((part) => !told.has(part));
    for (const part of fresh) told.add(part);
    return shortList(fresh, MAX_LISTED);
  };
  // In the work folder lie drafts and trials.
  const isDraft = (file: string) => file.startsWith(workFolderOf(file) + path.sep);
  const isRelated = relatedTo(next);
  const others = originsAround(output).filter(
    ({ file, marks }) => file !== output && !isDraft(file) && isRelated(marks),
  );
  const dated = others.flatMap((one) => {
    const savedAt = statSync(one.file, { throwIfNoEntry: false })?.mtimeMs;
    return savedAt === undefined ? [] : { ...one, savedAt };
  });
  for (const { file, made, marks } of dated.sort((one, other) => other.savedAt - one.savedAt)) {
    if (Object.keys(found).length === MAX_FILES) break;
    const content = contentOf(file);
    if (!content || digestOf(content) === made) continue;
    const present = partsOf((await linesOfFile(content, { hasComments: false })) ?? []);
    // Another text may have taken its name.
    if (!relatedTo(present)(marks)) continue;
    const gone = marks.filter((mark) => !present.has(mark) && !former.has(mark));
    const back = news(gone.flatMap((mark) => next.get(mark) ?? []));
    const lostBefore = new Set(lostParts(marks, present, former));
    const lost = news(lostParts(marks, present, next).filter((part) => !lostBefore.has(part)));
    if (back.length + lost.length > 0) found[file] = { lost, back };
  }
  return found;
}

/** Null where the file is gone, or closed to the conversation. */
function contentOf(file: string): Uint8Array | null {
  try {
    return readFileSync(file);
  } catch {
    return null;
  }
}

/** A PDF's text may be parted into lines elsewhere. */
export const markOfWords = (text: string): string => markOf(text.replace(/[\s\p{Cf}]+/gu, ""));

/** The parts of a text by their marks. A sentence is told from its neighbours, which may have been changed for good reason. */
function partsOf(lines: readonly string[]): Map<string, string> {
  const parts = new Map<string, string>();
  for (const line of lines) {
    if (isChart(line)) continue;
    const sentences = line.includes(" | ") ? [line] : sentencesOf(line, []).map(({ text }) => text);
    // Of a page number, only its stroke is text.
    for (const text of sentences) if (/[\p{L}\p{N}]/u.test(text)) parts.set(markOfWords(text), text.trim());
  }
  return parts;
}

/** Texts of one kind share a few sentences; versions of one text share more, even when one of them is a part of the other. */
function relatedTo(parts: ReadonlyMap<string, string>): (marks: readonly string[]) => boolean {
  const counted = countedTitles(parts);
  return (marks) => {
    const own = marks.filter((mark) => !counted.has(mark));
    const shared = own.filter((mark) => parts.has(mark)).length;
    return shared > 0 && shared * 3 >= Math.min(own.length, parts.size - counted.size);
  };
}

/** The marks of "Question 1" and "Question 2", which every quiz has. Rows of a table may differ in a number alone. */
function countedTitles(parts: ReadonlyMap<string, string>): Set<string> {
  const alike = new Map<string, string[]>();
  for (const [mark, text] of parts) {
    const words = text.replace(/\p{Nd}+/gu, "");
    if (words !== text && !text.includes(" | ")) alike.set(words, [...(alike.get(words) ?? []), mark]);
  }
  return new Set([...alike.values()].filter((marks) => marks.length > 1).flat());
}

/**
 * What was written into a file where the next one still says what was there before. Where that has words of its own, it was
 * corrected too, or is about something else.
 */
function lostParts(
  was: readonly string[],
  present: ReadonlyMap<string, string>,
  next: ReadonlyMap<string, string>,
): string[] {
  const places = new Map(was.map((mark, place) => [mark, place]));
  const kept = [...present.keys()].filter((mark) => places.has(mark));
  const isAsBefore = (above: string | undefined, below: string | undefined) => {
    const start = above === undefined ? 0 : (places.get(above) ?? 0) + 1;
    const former = was.slice(start, below === undefined ? undefined : places.get(below));
    if (former.length > 0) return former.some((mark) => next.has(mark));
    return [above, below].every((mark) => mark === undefined || next.has(mark));
  };
  const lost: string[] = [];
  let passed = 0;
  let isOpen = isAsBefore(undefined, kept[0]);
  for (const [mark, text] of present)
    if (places.has(mark)) {
      passed += 1;
      isOpen = isAsBefore(mark, kept[passed]);
    } else if (isOpen && !next.has(mark)) lost.push(text);
  return lost;
}

const folderOf = (file: string): string => path.join(workFolderOf(file), "made", "origins");

const noteOf = (file: string): string =>
  path.join(folderOf(file), `${digestOf(path.relative(workFolderOf(file), file)).slice(0, 32)}.json`);

/** With the places as they are seen from the work folder, since the whole workspace may move. */
async function note(origin: Origin): Promise<void> {
  const base = workFolderOf(origin.file);
  const [file, source] = [origin.file, origin.source].map((one) => path.relative(base, one));
  mkdirSync(folderOf(origin.file), { recursive: true });
  await writeWhole(noteOf(origin.file), unsearchable({ ...origin, file, source }));
}

function originsAround(place: string): Origin[] {
  const [base, folder] = [workFolderOf(place), folderOf(place)];
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".json")) : [];
  return names.map((name) => {
    const noted = readUnsearchable(readFileSync(path.join(folder, name), "utf8"));
    return {
      file: path.resolve(base, textOf(noted.file)),
      state: textOf(noted.state),
      source: path.resolve(base, textOf(noted.source)),
      sourceState: textOf(noted.sourceState),
      made: textOf(noted.made),
      marks: uniqueStrings(noted.marks),
    };
  });
}
