import type { FileDiff, RevertedFile } from "../../../shared/channels/index.ts";
import { ownText, requestIn } from "../../../shared/conversation/index.ts";
import { distinct, shorten } from "../../../shared/values/index.ts";
import { el, getLocale, isolatedPath, showToast, store, t } from "../../base/index.ts";
import { runtimeStore } from "../runtime.ts";
import { requestOf } from "./change-list.ts";

type NamedFile = Pick<FileDiff, "filePath" | "fileName" | "userWork" | "movedFrom" | "outside" | "leftAt"> &
  Partial<Pick<FileDiff, "turnId" | "firstTurnId" | "status" | "movedTo">>;

/** What becomes of a file when all goes that was done to it since a task began. */
const FATES = {
  // Somebody has written there before that task.
  partly: "diff.fateRestored",
  half: "diff.fateHalf",
  merged: "diff.fateMerged",
  removed: "diff.fateRemoved",
  restored: "diff.fateRestored",
  moved: "diff.fateRestored",
  large: "diff.fateRestored",
};

/** No version holds what goes of it. */
export const isTooLarge = ({ leftAt, movedFrom }: NamedFile): boolean => leftAt !== undefined && !movedFrom;

/** Whether a file goes back to its place with all that it holds by now. */
const hasOnlyMoved = (history: readonly NamedFile[]): boolean =>
  history.every(
    ({ outside, movedFrom, movedTo, status }) =>
      outside !== undefined || movedTo !== undefined || (movedFrom !== undefined && status === "added"),
  );

const REASONS: Record<string, string> = {
  FILE_CHANGED_SINCE: "diff.rejectChangedSince",
  FILE_IN_USE: "code.FILE_IN_USE",
  HOLDS_OTHERS_WORK: "code.HOLDS_OTHERS_WORK",
  DISK_FULL: "code.DISK_FULL",
  FILE_TOO_LARGE: "diff.rejectTooLarge",
  FILE_NOT_REMOVED: "diff.rejectNotRemoved",
  EARLIER_CONTENT_UNKNOWN: "diff.rejectTooLate",
  NO_DIFF_RECORD: "diff.rejectTooLate",
  PATH_OUTSIDE_PROJECT: "diff.rejectOutside",
  FOLDER_STAYS: "diff.rejectFolderStays",
};

/** The path of a file from there on. */
export function inWorkspace(filePath: string): string {
  const workspace = store.get("projects").find(({ id }) => id === store.get("activeProjectId"))?.path ?? "";
  const isInside =
    workspace && filePath.startsWith(workspace) && /^[/\\]/.test(filePath.slice(workspace.length));
  return isInside ? filePath.slice(workspace.length + 1) : filePath;
}

/** With its last slash; files of one name are told apart by it. */
export function folderOf(filePath: string): string {
  const relative = inWorkspace(filePath);
  return relative.slice(0, Math.max(relative.lastIndexOf("/"), relative.lastIndexOf("\\")) + 1);
}

/** Fewer are read file by file. */
const MANY = 4;

/** Puts files together that were moved into one folder, or deleted in it. It is named where they are many, and stands for them then. */
export function putTogether<Item>(
  items: readonly Item[],
  fileOf: (item: Item) => NamedFile,
): { readonly folder: string; readonly there: readonly Item[]; readonly count: string }[] {
  const isDeleted = ({ status, movedTo }: NamedFile) => status === "deleted" && !movedTo;
  const files = items.map(fileOf);
  // The outer ones first: what lay in a folder of a deleted one went with it.
  const emptied = distinct(files.filter(isDeleted).map(({ filePath }) => folderOf(filePath))).sort();
  const groups = files.map((file) => {
    const inner = folderOf(file.filePath);
    const outer = isDeleted(file) && emptied.find((one) => one && inner.startsWith(one));
    if (outer) return `diff.deletedHere ${outer}`;
    return file.movedFrom && inner ? `diff.movedHere ${inner}` : "";
  });
  return distinct(groups).map((group) => {
    const there = items.filter((_, index) => groups[index] === group);
    const [text = "", folder = ""] = group.split(/ (.*)/s);
    const isFolded = folder !== "" && there.length >= MANY;
    return { folder: isFolded ? folder : "", there, count: isFolded ? t(text, { count: there.length }) : "" };
  });
}

const taskOf = ({ turnId = "", firstTurnId }: NamedFile): string => requestOf({ turnId, firstTurnId });

/** With its folder: a copy often has the name of what it was made from, and a moved file is looked for. */
function nameOf({ filePath, fileName, movedFrom }: NamedFile): string {
  const path = inWorkspace(filePath);
  return path === filePath && !movedFrom ? fileName : path;
}

const NAMED = 3;
const TASK_LENGTH = 40;
/** Chinese has no spaces, and would lose all behind a file's name. */
const CUT_WORD = /[\s\p{P}]*\s[^\s\p{Ideographic}]*…$/u;

/** A few by their names, and how many more there are. */
export const listFiles = (names: readonly string[]): string => listSome(names.map(isolatedPath));

function listSome(names: readonly string[]): string {
  const named = names.slice(0, NAMED);
  const count = names.length - named.length;
  return inOneLine([...named, ...(count > 0 ? [t("diff.moreFiles", { count })] : [])]);
}

const inOneLine = (names: readonly string[]): string =>
  new Intl.ListFormat(getLocale(), { style: "narrow" }).format(names);

const namesOf = (files: readonly NamedFile[]): string[] => distinct(files.map(nameOf));

/** A text that names files, or counts them. */
export const tellOf = (text: string, files: readonly NamedFile[]): string =>
  t(text, { files: listFiles(namesOf(files)), count: files.length });

/** By the text that says what becomes of them, those that go back first. `changes` are all that go. */
export function outcomesOf(
  files: readonly NamedFile[],
  results: readonly RevertedFile[],
  texts: typeof FATES = FATES,
  changes = files,
): ReadonlyMap<string, readonly NamedFile[]> {
  const outcomes = new Map<string, NamedFile[]>();
  const histories = historiesOf(changes);
  for (const { filePath, ok, error = "", became = "restored", isUnkept } of [
    ...results.filter((result) => result.ok),
    ...results.filter((result) => !result.ok),
  ]) {
    const named = files.filter((file) => file.filePath === filePath);
    const isLarge = ["restored", "merged"].includes(became) && (isUnkept || named.some(isTooLarge));
    const fate = hasOnlyMoved(histories.get(filePath) ?? named) ? "moved" : isLarge ? "large" : became;
    const text = ok ? texts[fate] : (REASONS[error] ?? "diff.rejectFailed");
    if (named.length > 0) outcomes.set(text, [...(outcomes.get(text) ?? []), ...named]);
  }
  return outcomes;
}

/** Whoever rejects a change must not publish it, nor take a merge for undone. */
export function tellLeftInGit(files: readonly NamedFile[], results: readonly RevertedFile[]): void {
  const isStaged = ({ filePath }: NamedFile) =>
    results.some((one) => one.isStaged && one.filePath === filePath);
  const staged = [...namesOf(files.filter(isStaged)), ...stagedBeside(results)];
  if (staged.length > 0) showToast(t("diff.stillStaged", { files: listFiles(staged) }), "warning");
  for (const text of unfinishedIn(results)) showToast(text, "warning");
}

const stagedBeside = (results: readonly RevertedFile[]): string[] =>
  distinct(results.flatMap((one) => one.stagedBeside ?? [])).map(inWorkspace);

const unfinishedIn = (results: readonly RevertedFile[]): string[] =>
  distinct(results.flatMap(({ unfinished }) => unfinished ?? [])).map((operation) =>
    t("diff.unfinishedInGit", { operation }),
  );

/** What was done to each file, by where it stands now: one that was moved has brought along what was done to it before. */
function historiesOf(changes: readonly NamedFile[]): ReadonlyMap<string, readonly NamedFile[]> {
  const histories = new Map<string, readonly NamedFile[]>();
  for (const change of changes) {
    const { filePath, movedFrom = filePath } = change;
    histories.set(filePath, [...(histories.get(movedFrom) ?? []), change]);
  }
  return histories;
}

/**
 * A task is called by the user's own words, by which it is known again: those of the turn in which it was first asked for.
 * `unnamed` is the text for one without any.
 */
export function nameTask(firstTurnId: string | undefined, unnamed = "diff.otherTask"): string {
  const request = runtimeStore
    .peekRuntimeSession(store.get("activeSessionId") ?? "")
    ?.committedMessages.find(({ role, turnId }) => role === "user" && turnId && turnId === firstTurnId);
  const words = request && shorten(requestIn(ownText(request)), TASK_LENGTH).replace(CUT_WORD, "…");
  return words ? t("diff.task", { words }) : t(unnamed);
}

const mayHoldYours = ({ userWork }: NamedFile): boolean => userWork === "perhaps" || userWork === "unclear";

/**
 * The text for what becomes of a file, and then whatever else there is to say. `going` are the changes that go. Where something
 * `staysBeside`, one sentence does for all files that go back.
 */
function fateOf(
  { ok, error = "", became, isStaged, isCommitted, mayHoldTyped }: RevertedFile,
  going: readonly NamedFile[],
  staysBeside: boolean,
): readonly string[] {
  if (!ok) return [REASONS[error] ?? "diff.rejectFailed"];
  const isPerhapsYours = became === "removed" && going[0]?.userWork === "unclear";
  const takesSaved = became !== "half" && going.some(({ userWork }) => userWork === "between");
  const text = isPerhapsYours ? "diff.fatePerhapsYours" : FATES[became ?? "restored"];
  const isAlike = staysBeside && text === FATES.restored && !going.some(({ userWork }) => userWork);
  return [
    isAlike ? FATES.merged : text,
    ...(going.some(({ movedFrom }) => movedFrom) ? [t("diff.fateMoved")] : []),
    ...(mayHoldTyped || (became !== "removed" && going.some(mayHoldYours)) ? [t("diff.fateYours")] : []),
    ...(takesSaved ? [t("diff.fateTakesSaved")] : []),
    ...(isStaged ? [t("diff.rejectStaged")] : []),
    ...(isCommitted ? [t("diff.rejectCommitted")] : []),
  ];
}

interface Fate {
  /** As `fateOf` answers it. */
  readonly said: readonly string[];
  readonly files: NamedFile[];
  /** The tasks in which what goes was begun. */
  readonly begunIn: Set<string>;
}

/** Many names scroll, so that they push nothing out of sight. */
function drawFate(fate: string, files: readonly NamedFile[]): HTMLElement {
  const [text, ...more] = fate.split("\n");
  const part = el("span", "diff-fate", { textContent: text });
  const names = putTogether(files, (file) => file).flatMap(({ folder, there, count }) =>
    folder ? `${isolatedPath(folder)} (${count})` : namesOf(there).map(isolatedPath),
  );
  part.append(el("span", "diff-fate-files", { textContent: inOneLine(names) }), more.join("\n"));
  return part;
}

/** Those that "Reject all" does not mean. The user has to see each of them. */
export const drawStaying = (files: readonly NamedFile[]): HTMLElement[] =>
  files.length > 0 ? [drawFate(t("diff.perhapsYoursStay"), files)] : [];

export const drawNote = (textContent: string): HTMLElement => el("span", "diff-fate", { textContent });

interface Foretold {
  /** Each fate once, with all files that it is true of, and the tasks whose work goes. */
  details: HTMLElement[];
  /** More goes, or less, than whoever presses the button thinks of. */
  hasMore: boolean;
}

/**
 * What to say before files go back, as the main process has foreseen it. `changes` are those that would be taken back, the
 * oldest first: several turns may have changed a file. `open` has those besides that wait for the user, and `left` those that the
 * same button leaves as they are.
 */
export function foretell(
  files: readonly NamedFile[],
  foreseen: readonly RevertedFile[],
  changes: readonly NamedFile[] = files,
  open: readonly NamedFile[] = changes,
  left: readonly NamedFile[] = [],
): Foretold {
  const histories = historiesOf(changes);
  const allHistories = historiesOf(open);
  const tasks = distinct(open.map(taskOf));
  const staysBeside = foreseen.some(({ ok, became }) => ok && became === "merged");
  const fates = new Map<string, Fate>();
  const unusual: boolean[] = [];
  const tasksGoing: string[] = [];
  const tasksLeft: string[] = [];
  const tasksNext: string[] = [];
  const staying = new Set(left.map(taskOf));
  for (const result of [...foreseen.filter(({ ok }) => ok), ...foreseen.filter(({ ok }) => !ok)]) {
    const { filePath, ok, became, turns, restError, isStaged, isCommitted, mayHoldTyped } = result;
    const named = files.filter((file) => file.filePath === filePath);
    if (named.length === 0) continue;
    const history = histories.get(filePath) ?? named;
    const going = turns ? history.filter(({ turnId = "" }) => turns.includes(turnId)) : history;
    const said = fateOf(result, going, staysBeside);
    const key = said.join("\n");
    const fate = fates.get(key) ?? { said, files: [], begunIn: new Set() };
    fates.set(key, fate);
    fate.files.push(...named);
    for (const first of going.slice(0, 1)) fate.begunIn.add(taskOf(first));
    if (!ok) {
      for (const change of history) staying.add(taskOf(change));
      continue;
    }
    const gone = new Set(going.map(taskOf));
    tasksGoing.push(...gone);
    const rest = (allHistories.get(filePath) ?? []).map(taskOf).filter((task) => !gone.has(task));
    if (!restError) tasksNext.push(...rest);
    tasksLeft.push(...rest);
    const staysInPart = became === "partly" || rest.length > 0;
    const isMarked = Boolean(isStaged || isCommitted || mayHoldTyped);
    unusual.push(going.some(({ userWork }) => userWork) || staysInPart || isMarked);
  }
  const replaced = foreseen.flatMap(({ filePath, ok, became }) =>
    ok && became !== "removed" && !hasOnlyMoved(histories.get(filePath) ?? [])
      ? files.filter((file) => file.filePath === filePath)
      : [],
  );
  const isUnkept = ({ ok, isUnkept = false }: RevertedFile) => ok && isUnkept;
  const unkept = replaced.filter(
    (file) => isTooLarge(file) || foreseen.some((one) => isUnkept(one) && one.filePath === file.filePath),
  );
  const leftBehind = distinct(foreseen.flatMap((one) => one.leftBehind ?? [])).map(inWorkspace);
  // Of a program, half of a change would stay that only works as a whole.
  const isHalf = tasksGoing.some((task) => staying.has(task) || tasksLeft.includes(task));
  const earlier = tasks.filter((task) => tasksNext.includes(task));
  const stuck = files.filter((file) =>
    foreseen.some(({ filePath, restError }) => restError && filePath === file.filePath),
  );
  const nameTasks = (some: readonly string[], unnamed?: string) =>
    listSome(distinct(some.map((task) => nameTask(task, unnamed))));
  const tellFate = ({ said: [text = "", ...more], begunIn }: Fate) => {
    const begun = tasks.filter((task) => begunIn.has(task));
    const task = nameTasks(begun, begun.length > 1 ? undefined : "diff.theseChanges");
    // A stop behind the names would stand alone.
    return [t(text, { task }).replace(/\s*\{files\}[.。]?\s*/, "\n"), ...more].join("\n");
  };
  const beside = stagedBeside(foreseen);
  const inGit = [
    ...unfinishedIn(foreseen),
    ...(beside.length > 0 ? [t("diff.stillStaged", { files: listFiles(beside) })] : []),
  ];
  return {
    details: [
      ...[...fates.values()].map((fate) => drawFate(tellFate(fate), fate.files)),
      // A task that was broken off may have gone on under another name, and half of its work would stay.
      ...(earlier.length > 0 ? [drawNote(t("diff.otherStays", { task: nameTasks(earlier) }))] : []),
      ...(stuck.length > 0 ? [drawFate(t("diff.restStays"), stuck)] : []),
      ...(isHalf ? [drawNote(t("diff.rejectHalf"))] : []),
      ...inGit.map(drawNote),
      ...(leftBehind.length > 0 ? [drawNote(t("diff.leftBehind", { files: listFiles(leftBehind) }))] : []),
      ...(replaced.length > unkept.length ? [drawNote(t("diff.rejectKept"))] : []),
      ...(unkept.length > 0 ? [drawNote(tellOf("diff.rejectUnkept", unkept))] : []),
    ],
    hasMore: unusual.includes(true) || inGit.length > 0 || leftBehind.length > 0 || foreseen.some(isUnkept),
  };
}
