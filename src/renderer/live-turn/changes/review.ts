import type { FileDiff, RevertedFile } from "../../../shared/channels/index.ts";
import { distinct, firstNames } from "../../../shared/values/index.ts";
import { client, confirmDialog, showToast, store, t } from "../../base/index.ts";
import { announceDiffEntries, changeList } from "./changes.ts";
import { removeInlineDiff, showInlineDiff } from "./inline-diffs.ts";

/** The main process gives changes of no known turn this name. */
const NO_TURN = "_orphan";
/** In this mode the agent asks for nothing, and its changes are not up for review. */
const FULL_MODE = "full";

/** Takes what a tool has just done to a file. */
export function addDiffEntry(sessionId: string, diff: FileDiff): void {
  if (!sessionId) return;
  const entry = { ...withoutNothing(diff), sessionId, turnId: diff.turnId || NO_TURN };
  if (entry.isUndone) {
    drop(entry, true);
    return;
  }
  changeList.add(entry);
  for (const inline of changeList.inlineDiffs(sessionId, entry.turnId))
    if (inline.toolId === entry.toolId && inline.filePath === entry.filePath)
      showInlineDiff(sessionId, inline);
  if (entry.isBack) endTurnReview(sessionId, entry.turnId, [entry.filePath]);
  else if (store.get("permissionModeId") === FULL_MODE) void acceptFileChange(sessionId, entry.filePath);
  else announceDiffEntries(sessionId);
}

const asked = new Set<string>();

/** Takes what was up for review before the page was loaded. */
export async function loadOpenChanges(sessionId: string): Promise<void> {
  if (asked.has(sessionId)) return;
  asked.add(sessionId);
  try {
    const answer = await client.openChanges(sessionId);
    if (!answer.ok) throw new Error(answer.error);
    for (const change of answer.changes) addDiffEntry(sessionId, { ...change, sessionId });
  } catch (error) {
    asked.delete(sessionId);
    console.error("[diff-panel] the changes of earlier turns are not known:", error);
  }
}

/** A file that was not there is compared as one empty line. Nobody took that line away. */
function withoutNothing(diff: FileDiff): FileDiff {
  const [first, ...lines] = diff.diff;
  if (diff.status !== "added" || first?.type !== "del" || first.content || diff.stats.dels !== 1) return diff;
  return { ...diff, diff: lines, stats: { ...diff.stats, dels: 0 } };
}

/** The file stays as the agent wrote it. Its turn still counts it, and can still be taken back as a whole. */
export async function acceptFileChange(sessionId: string, filePath: string): Promise<void> {
  const open = changeList.open(sessionId);
  if (!changeList.accept(sessionId, filePath)) return;
  const origins = open.flatMap((file) => (file.filePath === filePath ? file.movedFrom : []));
  const origin = open.find((file) => file.movedTo === filePath && origins.includes(file.filePath));
  if (origin) await acceptFileChange(sessionId, origin.filePath);
  announceDiffEntries(sessionId);
  try {
    await client.acceptChange(sessionId, filePath);
  } catch (error) {
    // Nothing is lost: the main process only goes on to offer the file for review.
    console.error("[diff-panel] accepting a change failed:", error);
  }
}

/** One that is gone when it is rejected. Where the user has accepted it before, or written to it, older lines are shown. */
export function isNewFile({ status, movedFrom, diff }: FileDiff): boolean {
  const types = new Set(diff.map(({ type }) => type));
  // Of a very long one there is a single line, which says so.
  return status === "added" && !movedFrom && !types.has("del") && types.size < 2;
}

const namesOf = (files: readonly Pick<FileDiff, "fileName">[]): string =>
  firstNames(distinct(files.map(({ fileName }) => fileName)));

/** What to ask before files go back that changed while a command ran: only the user knows who changed them. */
export function perhapsYours(files: readonly Pick<FileDiff, "fileName" | "userWork">[]): string {
  const doubtful = files.filter(({ userWork }) => userWork === "perhaps");
  return doubtful.length > 0 ? t("diff.perhapsYours", { files: namesOf(doubtful) }) : "";
}

/** Whoever regrets the last task may not think of the invoice that one before it has made. */
function ofEarlierTasks(changes: readonly FileDiff[], latest: string | undefined): string {
  const earlier = changes.filter(({ turnId, movedTo }) => turnId !== latest && !movedTo);
  return earlier.length > 0 ? t("diff.rejectAllEarlier", { files: namesOf(earlier) }) : "";
}

/**
 * One file goes back without a question, unless what the user has saved may go with it. `changes` are those that would be
 * taken back, and `latest` is the turn that the user regrets.
 */
export async function confirmReject(
  entries: readonly FileDiff[],
  changes: readonly FileDiff[] = entries,
  latest = changes.at(-1)?.turnId,
): Promise<boolean> {
  const count = entries.length;
  const named = (key: string, files: readonly FileDiff[]) =>
    count > 1 && files.length > 0 && t(key, { files: namesOf(files) });
  const questions = [
    named(
      "diff.rejectAllQuestion",
      entries.filter((entry) => !isNewFile(entry)),
    ),
    named("diff.rejectNewQuestion", entries.filter(isNewFile)),
    ofEarlierTasks(changes, latest),
    perhapsYours(changes),
  ].filter(Boolean);
  const name = t(count > 1 ? "diff.rejectAll" : "diff.reject");
  const words = { title: name, message: questions.join("\n"), confirmText: name };
  return questions.length === 0 || confirmDialog({ ...words, danger: true });
}

/** Brings a file back to before the turn that changed it last; a new one is deleted. What fails stays up for review. */
export async function rejectFileChange(entry: FileDiff): Promise<void> {
  const { sessionId, filePath } = entry;
  const answer = await client.rejectChange(sessionId, filePath).catch(failed);
  if (answer.ok) drop(entry, true);
  tellOutcome([entry], [{ filePath, ...answer }]);
}

/** Brings all these files back to before what waits for the user: of one turn, or of the whole conversation. */
export async function rejectFileChanges(entries: readonly FileDiff[], turnId: string | null): Promise<void> {
  const [first] = entries;
  if (!first) return;
  const filePaths = entries.map(({ filePath }) => filePath);
  const answer = await client.rejectChanges(first.sessionId, filePaths, turnId).catch(failed);
  // What has gone the main process has told of.
  tellOutcome(
    entries,
    "results" in answer ? answer.results : filePaths.map((filePath) => ({ filePath, ...answer })),
  );
}

function failed(error: unknown) {
  console.error("[diff-panel] rejecting a change failed:", error);
  return { ok: false, error: "" } as const;
}

/** Whoever pressed "Reject" to be rid of the question looks for the file next. */
function tellOutcome(entries: readonly FileDiff[], results: readonly RevertedFile[]): void {
  const outcomes = new Map<string, FileDiff[]>();
  for (const { filePath, ok, error = "" } of results) {
    const entry = entries.find((one) => one.filePath === filePath);
    if (!entry) continue;
    if (error === "NO_DIFF_RECORD") drop(entry, false);
    const done = isNewFile(entry) ? REMOVED : TAKEN_BACK;
    const outcome = ok ? done : (REASONS[error] ?? "diff.rejectFailed");
    outcomes.set(outcome, [...(outcomes.get(outcome) ?? []), entry]);
  }
  for (const [outcome, files] of outcomes)
    if (outcome === TAKEN_BACK || outcome === REMOVED)
      showToast(t(outcome, { files: namesOf(files) }), "info");
    else showToast(t(outcome, { files: files.map(({ fileName }) => fileName).join(", ") }), "warning");
}

const TAKEN_BACK = "diff.takenBack";
const REMOVED = "diff.removed";
const REASONS: Record<string, string> = {
  FILE_CHANGED_SINCE: "diff.rejectChangedSince",
  FILE_IN_USE: "code.FILE_IN_USE",
  DISK_FULL: "code.DISK_FULL",
  FILE_TOO_LARGE: "diff.rejectTooLarge",
  EARLIER_CONTENT_UNKNOWN: "diff.rejectTooLate",
  NO_DIFF_RECORD: "diff.rejectTooLate",
  PATH_OUTSIDE_PROJECT: "diff.rejectOutside",
};

function drop(entry: FileDiff, isTakenBack: boolean): void {
  const { sessionId, turnId, filePath } = entry;
  if (isTakenBack) {
    for (const inline of changeList.inlineDiffs(sessionId, turnId))
      if (inline.filePath === filePath) removeInlineDiff(sessionId, inline);
    changeList.remove(entry);
  } else changeList.endReview(sessionId, turnId, [filePath]);
  announceDiffEntries(sessionId);
}

/** For files of a turn that were brought back all together: there is nothing left to judge. */
export function endTurnReview(sessionId: string, turnId: string, filePaths: readonly string[]): void {
  changeList.endReview(sessionId, turnId, filePaths);
  announceDiffEntries(sessionId);
}

/** Forgets the changes of a conversation. */
export function clearDiffEntries(sessionId: string): void {
  if (!sessionId) return;
  changeList.clear(sessionId);
  announceDiffEntries(sessionId);
}
