import type { FileDiff, RevertedFile } from "../../../shared/channels/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { getLocale, isolatedPath, showToast, store, t } from "../../base/index.ts";

type NamedFile = Pick<FileDiff, "filePath" | "fileName" | "userWork" | "movedFrom"> &
  Partial<Pick<FileDiff, "turnId">>;

const QUESTIONS = {
  restored: "diff.rejectAllQuestion",
  merged: "diff.rejectMergedQuestion",
  partly: "diff.rejectPartly",
  removed: "diff.rejectNewQuestion",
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
export function listFiles(names: readonly string[]): string {
  const named = names.slice(0, NAMED).map(isolatedPath);
  const count = names.length - named.length;
  const more = count > 0 ? [t("diff.moreFiles", { count })] : [];
  return new Intl.ListFormat(getLocale(), { style: "narrow" }).format([...named, ...more]);
}

/** A text that names files. */
export const tellOf = (text: string, files: readonly NamedFile[]): string =>
  t(text, { files: listFiles(distinct(files.map(nameOf))) });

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

/**
 * What to say before files go back, as the main process has foreseen it. Each is named once, under all that becomes of it.
 * `changes` are those that would be taken back, the oldest first: several turns may have changed a file. `open` has those
 * besides that wait for the user. `hasMore` tells that more goes, or less, than whoever presses the button thinks of.
 */
export function foretell(
  files: readonly NamedFile[],
  foreseen: readonly RevertedFile[],
  changes: readonly NamedFile[] = files,
  open: readonly NamedFile[] = changes,
): { message: string; hasMore: boolean } {
  const histories = historiesOf(changes);
  const allHistories = historiesOf(open);
  const turns = new Set(changes.map(({ turnId }) => turnId));
  const latest = changes.at(-1)?.turnId;
  const inCommit = new Set(foreseen.flatMap(({ filePath, isCommitted }) => (isCommitted ? filePath : [])));
  const isStaged = isStagedIn(foreseen);
  const going = new Set(Object.values(QUESTIONS));
  const fates = new Map<string, { texts: readonly string[]; named: NamedFile[] }>();
  for (const [outcome, named] of outcomesOf(files, foreseen, QUESTIONS))
    for (const file of named) {
      const history = histories.get(file.filePath) ?? [file];
      const isMoved = outcome === QUESTIONS.restored && history.some(({ movedFrom }) => movedFrom);
      const isPartly = outcome === QUESTIONS.partly;
      const more = {
        "diff.rejectAllEarlier": !isPartly && history.some(({ turnId }) => turnId !== latest),
        "diff.rejectEarlierStays":
          !isPartly && allHistories.get(file.filePath)?.some(({ turnId }) => !turns.has(turnId)),
        // Only the user knows who has changed these.
        "diff.perhapsYours": history.some(({ userWork }) => userWork === "perhaps"),
        "diff.rejectCommitted": inCommit.has(file.filePath),
        "diff.rejectStaged": isStaged(file),
      };
      const notes = Object.entries(more).flatMap(([text, isTrue]) =>
        isTrue && going.has(outcome) ? text : [],
      );
      const texts = [isMoved ? "diff.rejectMovedQuestion" : outcome, ...notes];
      const fate = fates.get(texts.join()) ?? { texts, named: [] };
      fates.set(texts.join(), fate);
      fate.named.push(file);
    }
  const paragraphs = [...fates.values()].map(({ texts, named }) =>
    texts.map((text) => tellOf(text, named)).join("\n"),
  );
  return {
    message: paragraphs.join("\n\n"),
    hasMore: [...fates.values()].some(({ texts }) => texts.length > 1 || texts.includes(QUESTIONS.partly)),
  };
}
