/*
 * What the user is told of their private files as a turn begins, and of what they have just made private as it ends.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { z } from "zod";
import { isPathIn, PASSED_OVER_LIST, privateNamesIn } from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { JsonDocument, realPathOf } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { readTextIfAny } from "./private-places.ts";
import { isClosing, SIGNS, type Suspicion } from "./suspicion.ts";
import { isLeftToApplication } from "./written-by-jobs.ts";

/** What the guard of the jobs has found while the application was closed, and nobody could be told. */
const news = z.object({
  closed: z.array(z.string()),
  alike: z.array(z.object({ name: z.string(), original: z.string(), sign: z.enum(SIGNS) })),
});
const newsForLater = new JsonDocument<z.output<typeof news>>({
  file: () => userDataPath("private-news.json"),
  parse: (content) => news.safeParse(content).data,
  isExpendable: true,
});
const NO_NEWS = { closed: [], alike: [] };

/** What is private for the sake of something else since a turn last began: it is that, or holds the same. */
const closed = new Set<string>();

/** By its name. */
export type AlikeFile = Suspicion & { readonly name: string };
/** What may be private, and has been closed or is asked about. */
let alike: AlikeFile[] = [];
/** What a conversation has written itself. The original is named as the user knows it. */
export interface WrittenFile extends AlikeFile {
  readonly place: string;
  readonly writer: string;
}
/** Told in no other conversation. */
let ofWriters: readonly WrittenFile[] = [];

/** Tells of files below the answers that have written them. False as long as it can't, and then the conversation's next answer has it. */
type TellWriter = (sessionId: string, files: readonly WrittenFile[]) => boolean;
let tellWriter: TellWriter = () => false;
export function tellWritersWith(tell: TellWriter): void {
  tellWriter = tell;
}

/** What somebody has put on a list that nobody was told of. */
const listed = new Map<string, string>();

/** By their names. */
export interface PrivateNews {
  /** What is nowhere. Each is told once, and forgotten then. */
  readonly lost: readonly string[];
  readonly closed: readonly string[];
  /** What may be private too, with what speaks for it. The original is named as the user knows it. */
  readonly alike: readonly AlikeFile[];
}

export const tellClosed = (name: string): void => void closed.add(name);
export const tellAlike = (file: AlikeFile): void => void alike.push(file);
export function tellWritten(
  folders: readonly string[],
  file: Omit<WrittenFile, "writer">,
  writers: readonly string[],
): void {
  const original = nameIn(folders, file.original);
  ofWriters = [...ofWriters, ...writers.map((writer) => ({ ...file, original, writer }))];
}

export function tellWriters(): void {
  for (const writer of distinct(ofWriters.map((file) => file.writer))) {
    const own = ofWriters.filter((file) => file.writer === writer);
    if (tellWriter(writer, own)) ofWriters = ofWriters.filter((file) => !own.includes(file));
  }
}
export const tellListed = (place: string, folder: string): void => void listed.set(place, folder);

/** Of what is on no list any more. */
export function untell(name: string): void {
  closed.delete(name);
  alike = alike.filter((one) => one.name !== name || !isClosing(one));
  ofWriters = ofWriters.filter((one) => one.name !== name);
}

/** Each is told once in a conversation. */
export function takeNews(folders: readonly string[], sessionId: string): Omit<PrivateNews, "lost"> {
  const own = ofWriters.filter(({ writer }) => writer === sessionId);
  const others = alike.map((file) => ({ ...file, original: nameIn(folders, file.original) }));
  const news = {
    closed: [...closed],
    alike: [...new Map([...own, ...others].map((one) => [one.name, one])).values()].map(
      ({ name, original, sign }) => ({ name, original, sign }),
    ),
  };
  closed.clear();
  alike = [];
  ofWriters = ofWriters.filter(({ writer }) => writer !== sessionId);
  return news;
}

/** Whether something that was in a place may be what the user is asked about. */
export const isToldOf = (place: string): boolean => alike.some(({ original }) => isPathIn(place, original));

export function keepNews(): void {
  if (!isLeftToApplication() || closed.size + alike.length === 0) return;
  const before = newsForLater.readOr(NO_NEWS);
  newsForLater.write({ closed: [...before.closed, ...closed], alike: [...before.alike, ...alike] });
  closed.clear();
  alike = [];
}

/** By now it may be gone, or have turned out to be nothing private. */
export function addKeptNews(names: ReadonlySet<string>): void {
  const found = newsForLater.readOr(NO_NEWS);
  if (found.closed.length + found.alike.length === 0) return;
  newsForLater.write(NO_NEWS);
  const isClosed = (name: string) => names.has(name) || (path.isAbsolute(name) && existsSync(name));
  for (const name of found.closed.filter(isClosed)) closed.add(name);
  alike = [...found.alike.filter((one) => !isClosing(one) || isClosed(one.name)), ...alike];
}

/** In the innermost of the workspaces that it lies in. */
export function nameIn(folders: readonly string[], place: string): string {
  const around = folders.filter((folder) => isPathIn(folder, place));
  const [folder = path.dirname(place)] = around.sort((one, other) => other.length - one.length);
  return path.relative(folder, place);
}

/** What is newly on the workspace's own list, and still stands there, by its names. Nobody who works elsewhere is told. */
export function newlyListed(workspace: string): readonly string[] {
  const folder = realPathOf(workspace);
  const names = privateNamesIn(readTextIfAny(path.join(folder, PASSED_OVER_LIST)));
  const places = names.map((name) => path.join(folder, name));
  const isThere = (place: string) => places.includes(place) && existsSync(place);
  for (const [place, own] of listed) if (own === folder && !isThere(place)) listed.delete(place);
  return [...listed].flatMap(([place, own]) => (own === folder ? path.relative(folder, place) : []));
}

/** The same, each once. */
export function takeListedPlaces(workspace: string): readonly string[] {
  const names = newlyListed(workspace);
  for (const name of names) listed.delete(path.join(realPathOf(workspace), name));
  return names;
}
