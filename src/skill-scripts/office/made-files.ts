import { createHash } from "node:crypto";
import {
  accessSync,
  appendFileSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import {
  CHANGES_LIST,
  MAKINGS_LIST,
  type Making as MadeFile,
  makingLine,
  makingsIn,
} from "../../shared/blackened-files/index.ts";
import { fieldsOf, parseJson, textOf, uniqueStrings } from "../../shared/values/index.ts";
import { WORK_FOLDER, workspaceAround, writeWhole } from "../base/index.ts";
import { isChart, linesOfFile } from "./lines-of-file.ts";

export const digestOf = (content: Uint8Array | string): string =>
  createHash("sha256").update(content).digest("hex");
export const markOf = (line: string): string => digestOf(line).slice(0, 12);

const MAX_LISTED = 40;

/** Whether the file is missing, or as a script of ours has once written it. Anything else may be the user's work. */
export function isAsMade(file: string): boolean {
  if (!existsSync(file)) return true;
  takeNotesAlong(file);
  return noted(file).includes(digestOf(readFileSync(file)));
}

/** Notes go by the file's place. Whoever moves or renames it has changed nothing there, but a copy is their own. */
function takeNotesAlong(file: string): void {
  const note = noteOf(file);
  const folder = path.dirname(note);
  if (!existsSync(folder)) return;
  const [names, identity] = [readdirSync(folder), identityOf(file)];
  const isOfFile = (name: string) => readFileSync(path.join(folder, name), "utf8") === identity;
  const own = path.basename(note);
  if (names.includes(`${own}.file`) && isOfFile(`${own}.file`)) return;
  const former = names.find((name) => name.endsWith(".file") && isOfFile(name));
  if (!former) return;
  const before = noted(file);
  const start = path.parse(former).name;
  for (const name of names)
    if (name.startsWith(start) && !name.endsWith(".lock"))
      renameSync(path.join(folder, name), note + name.slice(start.length));
  // The user may bring back what stood there.
  if (before.length) writeFileSync(note, [...before, ...noted(file)].join("\n"));
}

/** The file keeps it under another name. The disk's number of a deleted file goes to a new one, which is younger. */
function identityOf(file: string): string {
  const stats = statSync(file, { bigint: true, throwIfNoEntry: false });
  return `${stats?.ino}:${stats?.birthtimeNs}`;
}

/**
 * False once for a file that another conversation made last: both may have called theirs `v2`, and neither would hear of
 * the other. Who asks again means it, and so does who converts the same `source` anew.
 */
export function isFreeFor(file: string, conversation: string, source = ""): boolean {
  if (!conversation) return true;
  const [makerNote, askerNote] = [`${noteOf(file)}.maker`, `${noteOf(file)}.asker`];
  const [maker, asker] = [makerNote, askerNote].map((note) => existsSync(note) && readFileSync(note, "utf8"));
  const isFree =
    !existsSync(file) || !maker || [maker, asker].includes(conversation) || isMadeOf(file, source);
  mkdirSync(path.dirname(makerNote), { recursive: true });
  writeFileSync(isFree ? makerNote : askerNote, conversation);
  if (isFree) rmSync(askerNote, { force: true });
  return isFree;
}

/** As it is now, of that file alone. */
function isMadeOf(file: string, source: string): boolean {
  if (!source) return false;
  const folder = workFolderOf(file);
  return notedMakings(file).some(
    ({ places = [] }) => places.length === 1 && path.join(folder, places[0] ?? "") === source,
  );
}

/** Of that file as it is now. */
function notedMakings(file: string): MadeFile[] {
  const [list, state] = [path.join(workFolderOf(file), MAKINGS_LIST), digestOf(readFileSync(file))];
  return makingsIn(existsSync(list) ? readFileSync(list, "utf8") : "").filter(({ made }) => made === state);
}

/** Whether somebody else has made a file, or at least all of its pages. */
export function isOthersWork(file: string): boolean {
  const making = notedMakings(file).at(-1);
  return making ? making.isOthers === true : !isAsMade(file);
}

/** Whether a conversation was shown the same of the file the last time. Else it is noted, for when it asks again. */
export function isShownAgain(file: string, conversation: string, words: string): boolean {
  const [note, mark] = [`${noteOf(file)}.shown`, markOf(`${conversation} ${words}`)];
  if (existsSync(note) && readFileSync(note, "utf8") === mark) return true;
  mkdirSync(path.dirname(note), { recursive: true });
  writeFileSync(note, mark);
  return false;
}

export function noteWritten(file: string, content: Uint8Array): void {
  const note = noteOf(file);
  mkdirSync(path.dirname(note), { recursive: true });
  writeFileSync(note, [...noted(file), digestOf(content)].join("\n"));
  writeFileSync(`${note}.file`, identityOf(file));
  rmSync(`${note}.others`, { force: true });
}

/** Else the guard would take what the user has saved in a file of ours, while a command ran, for that command's work. */
export function noteOthersWork(file: string): void {
  const note = noteOf(file);
  if (existsSync(note) && !isAsMade(file)) writeFileSync(`${note}.others`, "");
}

/**
 * The user's own files too: what a program of ours has just done there is no news for the agent. With all states since somebody
 * else wrote there, since a script may have run just before.
 */
export function noteLeft(file: string, content: Uint8Array, former: Uint8Array | string): void {
  const note = noteOf(file);
  // Outside of a workspace nobody looks for it.
  if (!existsSync(path.dirname(path.dirname(note)))) return;
  mkdirSync(path.dirname(note), { recursive: true });
  const left = `${note}.left`;
  const [states, was] = [existsSync(left) ? readFileSync(left, "utf8").split("\n") : [], digestOf(former)];
  writeFileSync(left, [...(states.at(-1) === was ? states : [was]), digestOf(content)].join("\n"));
}

export function noteChanged(file: string, content: Uint8Array, former: Uint8Array): void {
  appendFileSync(changesAround(file), `${digestOf(content)} ${digestOf(former)}\n`);
}

/** Whether `content` came, by changes alone, from the file as it is now. */
export const isEarlier = (file: string, content: Uint8Array): boolean =>
  existsSync(file) && statesBefore(file, content).has(digestOf(readFileSync(file)));

/** The digests of `content` and of all that it was, as far as changes around the file have made it. */
function statesBefore(file: string, content: Uint8Array): ReadonlySet<string> {
  const list = changesAround(file);
  const changes = (existsSync(list) ? readFileSync(list, "utf8") : "")
    .split("\n")
    .map((line) => line.split(" "));
  const states = new Set([digestOf(content)]);
  // Goes on through those that it adds.
  for (const state of states)
    for (const [changed, former] of changes) if (changed === state && former) states.add(former);
  return states;
}

/** For a file out of which a name or a secret was taken. It may have taken several changes, so all that it was before may hold it. */
export function noteTakenOut(file: string, content: Uint8Array, former: Uint8Array): void {
  const made = digestOf(content);
  const from = [...statesBefore(file, former)].filter((state) => state !== made);
  addMaking(file, { made, from, blackened: path.basename(file) });
}

/** For a file in which nothing but comments was changed: what was made of it before lacks nothing. */
export const noteSameText = (file: string, content: Uint8Array, former: Uint8Array): void =>
  addMaking(file, { made: digestOf(content), from: [digestOf(former)] });

function addMaking(file: string, making: MadeFile): void {
  const list = path.join(workFolderOf(file), MAKINGS_LIST);
  mkdirSync(path.dirname(list), { recursive: true });
  appendFileSync(list, makingLine(making));
}

const changesAround = (file: string): string => path.join(workFolderOf(file), CHANGES_LIST);

interface SourcesNote extends Pick<MadeFile, "pages" | "isOnScan" | "isOthers"> {
  /** Something that can be read in the sources is black in the file. */
  readonly isBlackened?: boolean;
}

export function noteSources(
  file: string,
  sources: readonly string[],
  { isBlackened = false, ...known }: SourcesNote = {},
): void {
  const [made = "", ...from] = [file, ...sources].map((one) => digestOf(readFileSync(one)));
  const folder = workFolderOf(file);
  const places = sources.map((source) => path.relative(folder, source));
  const blackened = isBlackened && { blackened: path.basename(file) };
  addMaking(file, { made, from, places, ...known, ...blackened });
}

/** How a file was when it was made from another one. Its words are no business of whoever gets the folder. */
interface Making {
  /** How it was made last. Who puts an earlier state back has undone what came since. */
  readonly made: string;
  readonly lines: readonly string[];
  /** Changes that the agent has undone knowingly. It may make them anew each time. */
  readonly undone: readonly string[];
  /** The state for which it has been told what would be undone, and the marks of that: recalc.cjs makes another state of it. */
  readonly told?: readonly string[];
}

export async function noteMade(
  file: string,
  { content, lines }: Made,
  changes: Changes | null,
): Promise<void> {
  noteWritten(file, content);
  if (!lines.size) return;
  const { undone = [] } = makingOf(file) ?? {};
  await noteMaking(file, {
    made: digestOf(content),
    lines: [...lines.keys()],
    undone: [...new Set([...undone, ...(changes?.marks ?? [])])],
  });
}

/** With its lines by their marks. To find those of a large workbook takes longer than to write it. */
export interface Made {
  readonly content: Uint8Array;
  readonly lines: ReadonlyMap<string, string>;
}

export interface Undone {
  /** What stands in the file, and not in what takes its place. */
  readonly lost: readonly string[];
  /** What was changed or taken out, and is in there again. */
  readonly back: readonly string[];
  readonly more?: number;
}

interface Changes {
  readonly undone: Undone;
  readonly marks: readonly string[];
  /** The agent was told. */
  readonly isKnown: boolean;
}

/** What others have changed in a file since it was made, and this would undo. */
export async function changesUndone(file: string, { lines: next }: Made): Promise<Changes | null> {
  const making = existsSync(file) ? makingOf(file) : null;
  if (!making) return null;
  const present = readFileSync(file);
  const state = digestOf(present);
  if (making.made === state) return null;
  const [was, is] = [new Set(making.lines), await linesIn(present)];
  const lost = [...is].flatMap(([key, line]) => (was.has(key) || next.has(key) ? [] : line));
  const back = [...next].flatMap(([key, line]) => (was.has(key) && !is.has(key) ? line : []));
  const all = [...lost, ...back];
  if (!all.length) return null;
  // Charts are drawn into a workbook last, each time that it is made.
  const marks = all.filter((line) => !isChart(line)).map(markOf);
  const { undone, told = [] } = making;
  const known = new Set([...undone, ...told]);
  const isKnown = known.has(state) || marks.every((mark) => known.has(mark));
  if (!isKnown) await noteMaking(file, { ...making, told: [state, ...marks] });
  const listed = { lost: lost.slice(0, MAX_LISTED), back: back.slice(0, MAX_LISTED) };
  const more = all.length - listed.lost.length - listed.back.length;
  return { undone: { ...listed, ...(more > 0 && { more }) }, marks, isKnown };
}

/** Equal ones are told apart by their count. */
export async function linesIn(content: Uint8Array): Promise<Map<string, string>> {
  const isPdf = Buffer.from(content.subarray(0, 5)).toString("latin1") === "%PDF-";
  if (isPdf)
    return new Map([[digestOf(content), "this PDF as it is now, changed or put back after it was made"]]);
  const counts = new Map<string, number>();
  return new Map(
    ((await linesOfFile(content)) ?? []).map((line) => {
      const count = (counts.get(line) ?? 0) + 1;
      counts.set(line, count);
      return [markOf(`${count} ${line}`), line];
    }),
  );
}

function makingOf(file: string): Making | null {
  const note = `${noteOf(file)}.json`;
  if (!existsSync(note)) return null;
  // A damaged one knows no lines, so that what would be lost is told once more than needed.
  const { made, lines, undone, told } = fieldsOf(parseJson(readFileSync(note, "utf8")));
  return {
    made: textOf(made),
    lines: uniqueStrings(lines),
    undone: uniqueStrings(undone),
    told: uniqueStrings(told),
  };
}

const noteMaking = (file: string, making: Making) =>
  writeWhole(`${noteOf(file)}.json`, JSON.stringify(making));

/** All that it has been, since the user may take the last change back. */
function noted(file: string): string[] {
  const note = noteOf(file);
  return existsSync(note) ? readFileSync(note, "utf8").split("\n") : [];
}

/** Where no version and no list of changes takes it for the user's file, even if a run that was stopped leaves it. */
export function lockOf(file: string): string {
  const note = noteOf(file);
  const isInWorkspace = existsSync(path.dirname(path.dirname(note)));
  return `${isInWorkspace ? note : path.join(tmpdir(), path.basename(note))}.lock`;
}

/** One small file for each, since scripts may run side by side. */
const noteOf = (file: string): string =>
  path.join(workFolderOf(file), "made", digestOf(Buffer.from(file)).slice(0, 32));

/** Leave to change a file elsewhere is none to write into the workspace around it. Then the notes are the conversation's own. */
export function workFolderOf(file: string): string {
  const folder = path.dirname(file);
  const [around, own] = [folder, process.cwd()].map(workspaceAround);
  const workspace = around && takesNotes(around) ? around : (own ?? folder);
  return path.join(workspace, WORK_FOLDER);
}

function takesNotes(workspace: string): boolean {
  const notes = path.join(workspace, WORK_FOLDER, "made");
  try {
    mkdirSync(notes, { recursive: true });
    accessSync(notes, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
