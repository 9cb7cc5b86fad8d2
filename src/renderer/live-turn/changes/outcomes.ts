import type { FileDiff, RevertedFile } from "../../../shared/channels/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { el, getLocale, isolatedPath, showToast, store, t } from "../../base/index.ts";

type NamedFile = Pick<FileDiff, "filePath" | "fileName" | "userWork" | "movedFrom"> &
  Partial<Pick<FileDiff, "turnId">>;

const QUESTIONS = {
  partly: "diff.rejectPartly",
  merged: "diff.rejectMergedQuestion",
  removed: "diff.rejectNewQuestion",
  restored: "diff.rejectAllQuestion",
};

const REASONS: Record<string, string> = {
  FILE_CHANGED_SINCE: "diff.rejectChangedSince",
  FILE_IN_USE: "code.FILE_IN_USE",
  DISK_FULL: "code.DISK_FULL",
  FILE_TOO_LARGE: "diff.rejectTooLarge",
  FILE_NOT_REMOVED: "diff.rejectNotRemoved",
  EARLIER_CONTENT_UNKNOWN: "diff.rejectTooLate",
  NO_DIFF_RECORD: "diff.rejectTooLate",
  PATH_OUTSIDE_PROJECT: "diff.rejectOutside",
};

/** The path of a file from there on. */
export function inWorkspace(filePath: string): string {
  const workspace = store.get("projects").find(({ id }) => id === store.get("activeProjectId"))?.path ?? "";
  const isInside =
    workspace && filePath.startsWith(workspace) && /^[/\\]/.test(filePath.slice(workspace.length));
  return isInside ? filePath.slice(workspace.length + 1) : filePath;
}

/** With its folder: a copy often has the name of what it was made from. */
function nameOf({ filePath, fileName }: NamedFile): string {
  const path = inWorkspace(filePath);
  return path === filePath ? fileName : path;
}

const NAMED = 3;

/** A few by their names, and how many more there are. */
export function listFiles(names: readonly string[], most = NAMED): string {
  const named = names.slice(0, most).map(isolatedPath);
  const count = names.length - named.length;
  const more = count > 0 ? [t("diff.moreFiles", { count })] : [];
  return new Intl.ListFormat(getLocale(), { style: "narrow" }).format([...named, ...more]);
}

const namesOf = (files: readonly NamedFile[]): string[] => distinct(files.map(nameOf));

/** A text that names files. */
export const tellOf = (text: string, files: readonly NamedFile[]): string =>
  t(text, { files: listFiles(namesOf(files)) });

/** By the text that says what becomes of them, those that go back first. */
export function outcomesOf(
  files: readonly NamedFile[],
  results: readonly RevertedFile[],
  texts: typeof QUESTIONS,
): ReadonlyMap<string, readonly NamedFile[]> {
  const outcomes = new Map<string, NamedFile[]>();
  for (const { filePath, ok, error = "", became = "restored" } of [
    ...results.filter((result) => result.ok),
    ...results.filter((result) => !result.ok),
  ]) {
    const text = ok ? texts[became] : (REASONS[error] ?? "diff.rejectFailed");
    const named = files.filter((file) => file.filePath === filePath);
    if (named.length > 0) outcomes.set(text, [...(outcomes.get(text) ?? []), ...named]);
  }
  return outcomes;
}

/** Whoever rejects a change must not publish it. */
export function tellStaged(files: readonly NamedFile[], results: readonly RevertedFile[]): void {
  const staged = files.filter(isStagedIn(results));
  if (staged.length > 0) showToast(tellOf("diff.stillStaged", staged), "warning");
}

const isStagedIn =
  (results: readonly RevertedFile[]) =>
  ({ filePath }: NamedFile): boolean =>
    results.some((one) => one.isStaged && one.filePath === filePath);

/** What was done to each file, by where it stands now: one that was moved has brought along what was done to it before. */
function historiesOf(changes: readonly NamedFile[]): ReadonlyMap<string, readonly NamedFile[]> {
  const histories = new Map<string, readonly NamedFile[]>();
  for (const change of changes) {
    const { filePath, movedFrom = filePath } = change;
    histories.set(filePath, [...(histories.get(movedFrom) ?? []), change]);
  }
  return histories;
}

/** One file by its name, more by their number. */
function tellCount(files: readonly NamedFile[], one: string, several: string): string[] {
  const [name, ...others] = namesOf(files);
  if (name === undefined) return [];
  return [
    others.length > 0 ? t(several, { count: others.length + 1 }) : t(one, { file: isolatedPath(name) }),
  ];
}

/** Many names scroll, so that they push nothing out of sight. */
function detail(words: string, names = ""): HTMLElement {
  // A stop behind the names would stand alone.
  const [before = "", after = ""] = words.split(/\s*\{files\}[.。]?\s*/);
  const part = el("span", "diff-fate", { textContent: before });
  if (names) part.append(el("span", "diff-fate-files", { textContent: names }), after);
  return part;
}

/** Whoever prints the folder next would have some of the old letters among the new. */
export const tellUnclear = (count: number): HTMLElement => detail(t("diff.unclearStay", { count }));

interface Foretold {
  /** What would happen now, in plain words. */
  summary: string;
  /** The unusual first, and the ordinary last. Each thing is said once, with all files that it is true of. */
  details: HTMLElement[];
  /** More goes, or less, than whoever presses the button thinks of. */
  hasMore: boolean;
}

/**
 * What to say before files go back, as the main process has foreseen it. `changes` are those that would be taken back, the
 * oldest first: several turns may have changed a file. `open` has those besides that wait for the user.
 */
export function foretell(
  files: readonly NamedFile[],
  foreseen: readonly RevertedFile[],
  changes: readonly NamedFile[] = files,
  open: readonly NamedFile[] = changes,
): Foretold {
  const histories = historiesOf(changes);
  const allHistories = historiesOf(open);
  const turns = new Set(changes.map(({ turnId }) => turnId));
  const latest = changes.at(-1)?.turnId;
  const inCommit = new Set(foreseen.flatMap(({ filePath, isCommitted }) => (isCommitted ? filePath : [])));
  const historyOf = (file: NamedFile) => histories.get(file.filePath) ?? [file];

  const outcomes = outcomesOf(files, foreseen, QUESTIONS);
  const [partly = [], merged = [], removed = [], back = []] = Object.values(QUESTIONS).map((outcome) =>
    outcomes.get(outcome),
  );
  const moved = back.filter((file) => historyOf(file).some(({ movedFrom }) => movedFrom));
  const whole = [...merged, ...removed, ...back];
  const going = [...partly, ...whole];

  const notes = Object.entries({
    "diff.rejectStaged": going.filter(isStagedIn(foreseen)),
    "diff.rejectCommitted": going.filter(({ filePath }) => inCommit.has(filePath)),
    // Only the user knows who has changed these.
    "diff.perhapsYours": going.filter((file) =>
      historyOf(file).some(({ userWork }) => userWork === "perhaps"),
    ),
    "diff.rejectAllEarlier": whole.filter((file) => historyOf(file).some(({ turnId }) => turnId !== latest)),
    "diff.rejectEarlierStays": whole.filter(({ filePath }) =>
      allHistories.get(filePath)?.some(({ turnId }) => !turns.has(turnId)),
    ),
  }).filter(([, named]) => named.length > 0);
  const asked = Object.values(QUESTIONS);
  const listed: (readonly [text: string, files: readonly NamedFile[]])[] = [
    ...[...outcomes].filter(([text]) => !asked.includes(text)),
    [QUESTIONS.partly, partly],
    [QUESTIONS.merged, merged],
    ["diff.rejectMovedQuestion", moved],
    // The summary names a single one.
    [QUESTIONS.removed, removed.length > 1 ? removed : []],
    [QUESTIONS.restored, back.length > 1 ? back.filter((file) => !moved.includes(file)) : []],
  ];

  const listAll = (named: readonly NamedFile[]) => listFiles(namesOf(named), Infinity);
  // What holds for all needs no names, but for what the user alone can tell.
  const noted = new Map<string, string[]>();
  for (const [text, named] of notes) {
    const isAsked = text === "diff.perhapsYours" && named.length > 1;
    const names = isAsked || named.length < going.length ? listAll(named) : "";
    noted.set(names, [...(noted.get(names) ?? []), t(text)]);
  }

  return {
    summary: [
      ...tellCount(removed, "diff.trashOne", "diff.trashSeveral"),
      ...tellCount(back, "diff.backOne", "diff.backSeveral"),
      ...tellCount([...partly, ...merged], "diff.partOne", "diff.partSeveral"),
    ].join("\n"),
    details: [
      ...[...noted].map(([names, words]) => detail(words.join("\n"), names)),
      ...listed.flatMap(([text, named]) => (named.length > 0 ? detail(t(text), listAll(named)) : [])),
      ...(back.length > 0 ? [detail(t("diff.rejectKept"))] : []),
    ],
    hasMore: notes.length > 0 || partly.length > 0,
  };
}
