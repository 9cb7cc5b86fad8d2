import { type Dirent, readdirSync, statSync } from "node:fs";
import path from "node:path";
import { localDay } from "../../shared/calendar/index.ts";
import { statOrNull } from "../base/index.ts";
import { escapeLocalPathText } from "../engine-text/index.ts";
import { type PassedOver, readPassedOver, unseenSince } from "../files/index.ts";
import { guideTexts } from "./guide-texts.ts";

const DIGEST_MAX_ENTRIES = 50;
const DIGEST_RECENT_FILES = 8;
const DIGEST_SCAN_CAP = 2000;
const DIGEST_SKIP_DIRS = ["node_modules", "dist", "build", "release", "bundles", "__pycache__", "venv"];

/** An edit changes no folder, so it shows among the recent files after this time at the latest. */
const RECENT_FILES_MAX_AGE_MS = 30_000;
/** So many files are dated in about a millisecond. More are dated in the background, for the next send. */
const FILES_AT_ONCE = 200;
const BACKGROUND_PAUSE_MS = 50;
const KEPT_WORKSPACES = 16;

/** The top two levels of a workspace. Paths are relative to it. */
interface Tree {
  readonly lines: string[];
  readonly files: string[];
  /** What was read, each with its modification time from before that. */
  readonly folders: Map<string, number | null>;
  readonly passedOver: PassedOver;
  /** What was written since then may turn out to be private. */
  readonly unseenSince: number;
  truncated: boolean;
  visited: number;
}

type DatedFile = { readonly name: string; readonly time: number };

interface Snapshot {
  readonly tree: Tree;
  /** The newest first. */
  recent: readonly DatedFile[];
  readonly takenAt: number;
}

/** Each send asks several times, and a walk over a large workspace holds the main loop for many milliseconds. */
const snapshots = new Map<string, Snapshot>();

/** What a workspace holds and what changed last, bounded. Empty when it has nothing to show. */
export function buildWorkspaceDigest(workspacePath: string): string {
  if (!workspacePath) return "";
  const { tree, recent } = snapshotOf(workspacePath);
  if (tree.lines.length === 0 && tree.passedOver.isEmpty) return "";
  const texts = guideTexts();
  return [
    // Its names may be those of people.
    ...(tree.passedOver.isEmpty ? [] : [texts.passedOver]),
    // Of somebody new, no private file has the name yet.
    ...(tree.passedOver.isPrivate ? [texts.alikePrivate] : []),
    ...(tree.passedOver.isEmpty ? [] : [""]),
    texts.structure,
    ...tree.lines,
    ...(tree.truncated ? [texts.truncated] : []),
    ...(recent.length > 0 ? ["", texts.recent, ...recentLines(recent)] : []),
  ].join("\n");
}

function snapshotOf(root: string): Snapshot {
  const known = snapshots.get(root);
  const [passedOver, since] = [readPassedOver(root), unseenSince(root)];
  const stands =
    known?.tree.passedOver.names === passedOver.names &&
    known.tree.unseenSince === since &&
    [...known.tree.folders].every(([name, time]) => modifiedAt(root, name) === time);
  if (stands && Date.now() - known.takenAt < RECENT_FILES_MAX_AGE_MS) return known;
  const tree = stands ? known.tree : walk(root, passedOver, since);
  const recent = (known?.recent ?? []).filter(({ name }) => !passedOver.has(name));
  const snapshot = { tree, recent, takenAt: Date.now() };
  if (tree.files.length <= FILES_AT_ONCE) snapshot.recent = newestOf(root, tree.files, []);
  else dateInBackground(root, snapshot, 0, []);
  if (!known && snapshots.size >= KEPT_WORKSPACES) snapshots.clear();
  snapshots.set(root, snapshot);
  return snapshot;
}

function walk(root: string, passedOver: PassedOver, unseenSince: number): Tree {
  const found = { lines: [], files: [], folders: new Map() };
  const tree: Tree = { ...found, passedOver, unseenSince, truncated: false, visited: 0 };
  for (const entry of list(root, "", tree) ?? []) {
    const { name } = entry;
    if (name.startsWith(".") && name !== ".cursorrules") continue;
    if (passedOver.has(entry.isDirectory() ? `${name}/` : name)) continue;
    if (tree.lines.length >= DIGEST_MAX_ENTRIES) return { ...tree, truncated: true };
    tree.visited += 1;
    if (!entry.isDirectory()) {
      if (isUnseen(root, name, tree)) continue;
      addLine(tree, `- ${name}`);
      tree.files.push(name);
    } else if (!DIGEST_SKIP_DIRS.includes(name)) walkFolder(root, name, tree);
  }
  return tree;
}

function walkFolder(root: string, folder: string, tree: Tree): void {
  const children = list(root, folder, tree);
  if (!children) return;
  addLine(tree, `- ${folder}/ (${children.length})`);
  for (const child of children) {
    if (tree.visited > DIGEST_SCAN_CAP) return;
    tree.visited += 1;
    const name = `${folder}/${child.name}${child.isDirectory() ? "/" : ""}`;
    if (child.name.startsWith(".") || tree.passedOver.has(name)) continue;
    if (child.isDirectory()) addLine(tree, `  - ${folder}/${child.name}/`);
    else if (!isUnseen(root, name, tree)) tree.files.push(folder + path.sep + child.name);
  }
}

const isUnseen = (root: string, name: string, { unseenSince }: Tree): boolean =>
  unseenSince < Infinity && (statOrNull(path.join(root, name))?.ctimeMs ?? 0) >= unseenSince;

function addLine(tree: Tree, line: string): void {
  if (tree.lines.length < DIGEST_MAX_ENTRIES) tree.lines.push(escapeLocalPathText(line));
  else tree.truncated = true;
}

function list(root: string, folder: string, { folders }: Tree): Dirent[] | null {
  folders.set(folder, modifiedAt(root, folder));
  try {
    return readdirSync(path.join(root, folder), { withFileTypes: true });
  } catch {
    // A folder that the system refuses is left out of the overview.
    return null;
  }
}

function modifiedAt(root: string, name: string): number | null {
  try {
    return statSync(root + path.sep + name).mtimeMs;
  } catch {
    // Gone since it was listed, or a link that leads nowhere.
    return null;
  }
}

function dateInBackground(
  root: string,
  snapshot: Snapshot,
  start: number,
  newest: readonly DatedFile[],
): void {
  const files = snapshot.tree.files.slice(start, start + FILES_AT_ONCE);
  const goOn = () => dateInBackground(root, snapshot, start + FILES_AT_ONCE, newestOf(root, files, newest));
  if (files.length > 0) setTimeout(goOn, BACKGROUND_PAUSE_MS).unref();
  else snapshot.recent = newest;
}

function newestOf(root: string, files: readonly string[], earlier: readonly DatedFile[]): DatedFile[] {
  const dated = files.flatMap((name) => {
    const time = modifiedAt(root, name);
    return time === null ? [] : [{ name, time }];
  });
  return [...earlier, ...dated].sort((one, other) => other.time - one.time).slice(0, DIGEST_RECENT_FILES);
}

const dayOf = ({ time }: DatedFile): string => localDay(new Date(time));

/** By name within a day: files that are edited in turns must not change the guide each time. */
function recentLines(files: readonly DatedFile[]): string[] {
  const sorted = files.toSorted(
    (one, other) => dayOf(other).localeCompare(dayOf(one)) || (one.name < other.name ? -1 : 1),
  );
  return sorted.map((file) => `- ${escapeLocalPathText(file.name)} (${dayOf(file)})`);
}
