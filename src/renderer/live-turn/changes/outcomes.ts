import type { FileDiff, RevertedFile } from "../../../shared/channels/index.ts";
import { distinct, firstNames } from "../../../shared/values/index.ts";
import { isolated, store, t } from "../../base/index.ts";

type NamedFile = Pick<FileDiff, "filePath" | "fileName" | "userWork">;

const QUESTIONS = {
  restored: "diff.rejectAllQuestion",
  merged: "diff.rejectMergedQuestion",
  removed: "diff.rejectNewQuestion",
};

const REASONS: Record<string, string> = {
  FILE_CHANGED_SINCE: "diff.rejectChangedSince",
  FILE_IN_USE: "code.FILE_IN_USE",
  DISK_FULL: "code.DISK_FULL",
  FILE_TOO_LARGE: "diff.rejectTooLarge",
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

/** A text that names files, each kept apart from its neighbours in every direction of writing. */
export const tellOf = (text: string, files: readonly NamedFile[]): string =>
  t(text, { files: firstNames(distinct(files.map(nameOf)).map(isolated)) });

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

/**
 * What to say before files go back, as the main process has foreseen it. `unexpected` is what nobody thinks of who presses
 * the button. `changes` are those that would be taken back: several turns may have changed a file.
 */
export function foretell(
  files: readonly NamedFile[],
  foreseen: readonly RevertedFile[],
  changes: readonly NamedFile[] = files,
): { expected: string[]; unexpected: string[] } {
  const pathsOf = (results: readonly RevertedFile[]) => new Set(results.map(({ filePath }) => filePath));
  const left = pathsOf(foreseen.filter(({ ok }) => !ok));
  const inCommit = pathsOf(foreseen.filter(({ isCommitted }) => isCommitted));
  // Only the user knows who has changed these.
  const doubtful = changes.filter(({ filePath, userWork }) => userWork === "perhaps" && !left.has(filePath));
  const committed = files.filter(({ filePath }) => inCommit.has(filePath));
  return {
    expected: [...outcomesOf(files, foreseen, QUESTIONS)].map(([text, named]) => tellOf(text, named)),
    unexpected: [
      ...(doubtful.length > 0 ? [tellOf("diff.perhapsYours", doubtful)] : []),
      ...(committed.length > 0 ? [tellOf("diff.rejectCommitted", committed)] : []),
    ],
  };
}
