import type { FileDiff, RevertedFile } from "../../../shared/channels/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { client, confirmDialog, showActionToast, showToast, store, t } from "../../base/index.ts";
import { redrawFile } from "../blocks/index.ts";
import { requestOf } from "./change-list.ts";
import { announceDiffEntries, changeList, mayBeYours } from "./changes.ts";
import { removeInlineDiff, showInlineDiff } from "./inline-diffs.ts";
import {
  drawNote,
  drawStaying,
  foretell,
  isTooLarge,
  outcomesOf,
  tellLeftInGit,
  tellOf,
} from "./outcomes.ts";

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
  refusals.delete(fileKey(entry));
  for (const inline of changeList.inlineDiffs(sessionId, entry.turnId))
    if (inline.toolId === entry.toolId && inline.filePath === entry.filePath)
      showInlineDiff(sessionId, inline);
  if (entry.isBack) endTurnReview(sessionId, entry.turnId, [entry.filePath]);
  else if (store.get("permissionModeId") === FULL_MODE) void acceptFileChange(sessionId, entry.filePath);
  else announceDiffEntries(sessionId);
}

const asked = new Set<string>();

/** Takes what was up for review before the page was loaded. Each time, the main process looks what git has of it by now. */
export async function loadOpenChanges(sessionId: string): Promise<void> {
  const isKnown = asked.has(sessionId);
  asked.add(sessionId);
  try {
    const answer = await client.openChanges(sessionId);
    if (!answer.ok) throw new Error(answer.error);
    if (isKnown) return;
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

/** The workspace's saved versions. */
export interface Versions {
  /** Opens their list. */
  show(): void;
  /** Undoes a "Reject" of these files, with the version that has them as they were. */
  undoReject(sessionId: string, filePaths: readonly string[], revision: string): Promise<unknown>;
}

interface Rejection {
  versions: Versions;
  /** Takes back only what was done for this turn's request. Null for all that waits. */
  turnId: string | null;
  /** What the same button leaves as it is, although the same task may have changed it. */
  staying?: readonly FileDiff[];
  /** The turn that the user regrets. */
  latest?: string | undefined;
  /** What the button is called that the user pressed. */
  name?: string;
}

/**
 * Takes back what the list shows; new files are deleted. What fails stays up for review. One file goes
 * back without a question, unless more may go with it than the user thinks of, or less.
 */
export async function rejectFileChanges(
  entries: readonly FileDiff[],
  {
    versions,
    turnId,
    staying = [],
    latest = turnId ?? undefined,
    name = t(entries.length > 1 ? "diff.rejectAll" : "diff.reject"),
  }: Rejection,
): Promise<void> {
  const sessionId = entries[0]?.sessionId ?? "";
  const filePaths = entries.map(({ filePath }) => filePath);
  // Several turns may have changed a file for one request.
  const changes = changeList.open(sessionId, turnId);
  const resultsOf = async (answering: ReturnType<typeof client.rejectChanges>) => {
    const answer = await answering.catch(failed);
    return "results" in answer ? answer.results : filePaths.map((filePath) => ({ filePath, ...answer }));
  };
  const foreseeing = client.foreseeReject(sessionId, filePaths, turnId);
  const foreseen = await resultsOf(foreseeing);
  if (foreseen.every(({ ok }) => !ok)) {
    tellOutcome(entries, foreseen, turnId, versions);
    return;
  }
  const { unclear = 0 } = { unclear: 0, ...(await foreseeing.catch(failed)) };
  if (!(await confirmReject(entries, foreseen, { changes, latest, staying, unclear, name }))) return;
  // What has gone the main process has told of.
  const rejecting = client.rejectChanges(sessionId, filePaths, turnId);
  const results = await resultsOf(rejecting);
  const { revision } = { revision: "", ...(await rejecting.catch(failed)) };
  tellOutcome(entries, results, turnId, versions, { revision, changes });
}

function failed(error: unknown) {
  console.error("[diff-panel] rejecting a change failed:", error);
  return { ok: false, error: "" } as const;
}

async function confirmReject(
  entries: readonly FileDiff[],
  foreseen: readonly RevertedFile[],
  {
    changes,
    latest,
    staying,
    unclear,
    name,
  }: Required<Pick<Rejection, "staying" | "name">> & {
    changes: readonly FileDiff[];
    latest: string | undefined;
    unclear: number;
  },
): Promise<boolean> {
  const sessionId = entries[0]?.sessionId ?? "";
  const open = changeList.open(sessionId);
  const { details, hasMore } = foretell(entries, foreseen, changes, open, staying);
  // Whoever regrets the last task may not think of the invoice that one before it has made.
  const latestRequest = latest && changeList.requestOfTurn(sessionId, latest);
  const isOfLatest = changes.every((change) => requestOf(change) === latestRequest);
  // Of a new document nothing would be left, and it may be all that the task was for.
  const isWhole = foreseen.some(({ became }) => became === "removed");
  const isAlone = entries.length === 1 && staying.length === 0;
  if (isAlone && !hasMore && isOfLatest && !isWhole) return true;
  // Whoever prints the folder next would have some of the old letters among the new.
  const message = [
    ...details,
    ...drawStaying(staying.filter(mayBeYours)),
    ...(unclear > 0 ? [drawNote(t("diff.unclearStay", { count: unclear }))] : []),
  ];
  return confirmDialog({ title: t("diff.rejectTitle"), message, confirmText: name, danger: true });
}

const NOTICES = {
  restored: "diff.takenBack",
  merged: "diff.takenBack",
  partly: "diff.takenBackInPart",
  half: "diff.takenBackInPart",
  removed: "diff.removed",
  moved: "diff.movedBack",
  large: "diff.takenBackLarge",
};

/** Time to read what has become of the files. */
const UNDO_MS = 20_000;

/** Whoever pressed "Reject" to be rid of the question looks for the file next. */
function tellOutcome(
  entries: readonly FileDiff[],
  results: readonly RevertedFile[],
  turnId: string | null,
  versions: Versions,
  { revision = "", changes = entries }: { revision?: string | undefined; changes?: readonly FileDiff[] } = {},
): void {
  // What stays of it would not go next either.
  const next = results.map(({ restError, ...one }) =>
    restError ? { ...one, ok: false, error: restError } : one,
  );
  keepRefusals(entries, next, turnId);
  const unknown = results.flatMap(({ filePath, error }) => (error === "NO_DIFF_RECORD" ? filePath : []));
  for (const entry of entries) if (unknown.includes(entry.filePath)) drop(entry, false);
  const good = new Set(Object.values(NOTICES));
  const outcomes = [...outcomesOf(entries, results, NOTICES, changes)];
  const taken = outcomes.filter(([text]) => good.has(text));
  if (taken.length > 0) {
    const words = taken.map(([text, files]) => tellOf(text, files)).join(" ");
    const files = taken.flatMap(([, some]) => some);
    const unkept = results.flatMap(({ filePath, isUnkept }) => (isUnkept ? filePath : []));
    const kept = files.filter((file) => !isTooLarge(file) && !unkept.includes(file.filePath));
    const places = new Set(kept.map(({ filePath }) => filePath));
    // One that several attempts have moved on stands where the first had found it.
    for (const { filePath, movedFrom } of changes.toReversed())
      if (movedFrom && places.has(filePath)) places.add(movedFrom);
    const undo = () => versions.undoReject(entries[0]?.sessionId ?? "", [...places], revision);
    // No version has those outside of the workspace, and half of a task would come again.
    if (!revision || files.some(({ outside }) => outside) || kept.length === 0)
      showToast(words, "info", UNDO_MS);
    else showActionToast(words, t("common.undo"), undo, "info", UNDO_MS);
  }
  for (const [text, files] of outcomes) if (!good.has(text)) showToast(tellOf(text, files), "warning");
  tellLeftInGit(entries, results);
}

interface Refusal {
  readonly entry: FileDiff;
  readonly turnId: string | null;
  readonly error: string;
}

/** What "Reject" has left as it is, by conversation and file, as long as it would do so again. */
const refusals = new Map<string, Refusal>();
const fileKey = ({ sessionId, filePath }: FileDiff): string => JSON.stringify([sessionId, filePath]);

export const refusalOf = (entry: FileDiff): string => refusals.get(fileKey(entry))?.error ?? "";

function keepRefusals(
  entries: readonly FileDiff[],
  results: readonly RevertedFile[],
  turnId: string | null,
): void {
  for (const entry of entries) {
    const result = results.find(({ filePath }) => filePath === entry.filePath);
    if (result?.ok === false) refusals.set(fileKey(entry), { entry, turnId, error: result.error ?? "" });
    else refusals.delete(fileKey(entry));
  }
  for (const sessionId of distinct(entries.map((entry) => entry.sessionId))) announceDiffEntries(sessionId);
}

/** Asks whether they could go back by now: the file may have been brought back to what it was. */
export async function reviewRefusals(sessionId: string): Promise<void> {
  const open = new Set(changeList.open(sessionId).map(fileKey));
  for (const [key, { entry, turnId }] of [...refusals]) {
    if (entry.sessionId !== sessionId) continue;
    if (!open.has(key)) {
      refusals.delete(key);
      continue;
    }
    const answer = await client.foreseeReject(sessionId, [entry.filePath], turnId).catch(failed);
    if ("results" in answer) keepRefusals([entry], answer.results, turnId);
  }
}

function drop(entry: FileDiff, isTakenBack: boolean): void {
  const { sessionId, turnId, filePath } = entry;
  if (isTakenBack) {
    for (const inline of changeList.inlineDiffs(sessionId, turnId))
      if (inline.filePath === filePath) removeInlineDiff(sessionId, inline);
    changeList.remove(entry);
    void redrawFile(filePath);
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
