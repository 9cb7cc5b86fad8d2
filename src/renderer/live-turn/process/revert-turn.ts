/*
 * Builds the button that reverts a turn's file changes and, once that is done, brings them back. A
 * click first asks the main process what a revert would do, lets the user confirm, and only then
 * runs it; the way back needs no question. Which of the two a click does depends on a set of
 * reverted turns kept for the whole module, changed only after the main process has reported
 * success. Errors thrown on the way end in the click handler, while files that couldn't be handled
 * are told in toasts.
 */
import type { RevertedFile } from "../../../shared/channels/index.ts";
import { client, confirmDialog, el, showToast, t } from "../../base/index.ts";
import { redrawFile } from "../blocks/index.ts";
import {
  type ChangedFile,
  drawStaying,
  endTurnReview,
  foretell,
  leftByOtherAttempts,
  listFiles,
  outcomesOf,
  tellLeftInGit,
  tellOf,
} from "../changes/index.ts";

interface Turn {
  sessionId: string;
  turnId: string;
}

/** Turns whose revert can be undone: a button that is built anew still offers that. */
const revertedTurns = new Set<string>();

/**
 * A string, because a Set compares objects by identity and a new button may bring a new Turn
 * object.
 */
const keyOf = ({ sessionId, turnId }: Turn): string => `${sessionId}:${turnId}`;

/** Takes back all that a turn did to files, and then offers to undo that. */
export function createRevertButton(turn: Turn, files: readonly ChangedFile[]): HTMLButtonElement {
  const button = el("button", "btn btn-edged assistant-turn-revert-btn", { type: "button" });
  const showState = () => {
    const isReverted = revertedTurns.has(keyOf(turn));
    button.dataset.reverted = String(isReverted);
    button.textContent = t(isReverted ? "timeline.revertTurnUndo" : "timeline.revertTurn");
  };
  showState();
  button.addEventListener("click", async (event) => {
    event.preventDefault();
    const isReverted = revertedTurns.has(keyOf(turn));
    // Blocks a second click while the dialog or the main process is still being waited for.
    button.disabled = true;
    try {
      if (isReverted) await undoRevert(turn);
      else if (await confirmRevert(turn, files)) await revert(turn, files);
    } catch (error) {
      console.error("[changed-files] the main process did not answer:", error);
      showToast(t("errors.GENERIC"), "error");
    } finally {
      // Also reached after a cancel or an error. The label follows the set, so it changes only if
      // the revert or its undoing went through.
      button.disabled = false;
      showState();
    }
  });
  return button;
}

/**
 * False means that nothing is to be done, either because the user declined or because no file
 * could be reverted, which has then been told already.
 */
async function confirmRevert(turn: Turn, files: readonly ChangedFile[]): Promise<boolean> {
  const foreseen = await client.foreseeRevert(turn.sessionId, turn.turnId);
  if (!("results" in foreseen)) throw new Error(foreseen.error);
  if (!foreseen.results.some(({ ok }) => ok)) {
    tellFailures(files, foreseen.results);
    return false;
  }
  // Files with unclear user work are left out of the count and listed as staying: of four files
  // with one such, the message counts three.
  const yours = files.filter(({ userWork }) => userWork === "unclear");
  const changes = files
    .filter((file) => !yours.includes(file))
    .map((file) => ({ ...file, turnId: turn.turnId }));
  const left = leftByOtherAttempts(turn.sessionId, turn.turnId);
  const { details } = foretell(changes, foreseen.results, changes, changes, left);
  const count = t("timeline.revertTurnConfirmMessage", { count: changes.length });
  return confirmDialog({
    title: t("timeline.revertTurnConfirmTitle"),
    message: [count, ...details, ...drawStaying(yours)],
    confirmText: t("timeline.revertTurn"),
    danger: true,
  });
}

async function revert(turn: Turn, files: readonly ChangedFile[]): Promise<void> {
  const answer = await client.revertTurn(turn.sessionId, turn.turnId);
  if (!("results" in answer)) throw new Error(answer.error);
  const { ok, results, failed } = answer;
  const restored = results.filter((file) => file.ok).map(({ filePath }) => filePath);
  if (restored.length > 0) endTurnReview(turn.sessionId, turn.turnId, restored);
  for (const filePath of restored) void redrawFile(filePath);
  tellLeftInGit(files, results);
  // With one file restored and two failed, the failures are told and the turn isn't marked as
  // reverted, so the revert can be tried again.
  if ((!ok && failed.length > 0) || restored.length === 0) {
    tellFailures(files, failed);
    return;
  }
  revertedTurns.add(keyOf(turn));
  showToast(t("timeline.revertTurnDone"), "success");
}

/** Without a file that failed, none was known: a turn that a crash broke off has no record of them. */
function tellFailures(files: readonly ChangedFile[], failed: readonly RevertedFile[]): void {
  // A moved file can fail under both its paths. The old one is skipped, so the file is named once,
  // by where it is now.
  const formerPlaces = new Set(files.map(({ movedFrom }) => movedFrom));
  const named = failed.flatMap(({ filePath }) => {
    if (formerPlaces.has(filePath)) return [];
    return files.find((file) => file.filePath === filePath) ?? { filePath, fileName: nameOf(filePath) };
  });
  const outcomes = outcomesOf(named, failed);
  for (const [text, named] of outcomes) showToast(tellOf(text, named), "warning");
  if (outcomes.size === 0) showToast(t("timeline.revertTurnNothing"), "warning");
}

/**
 * Splits at both kinds of slash and takes the last piece that isn't empty: "/photos/Old/" gives
 * "Old", and "/" gives the path itself.
 */
const nameOf = (filePath: string): string => filePath.split(/[\\/]/).findLast(Boolean) ?? filePath;

async function undoRevert(turn: Turn): Promise<void> {
  const answer = await client.unrevertTurn(turn.sessionId, turn.turnId);
  // Runs before the check for failure, so files listed in a failed answer are redrawn too.
  for (const { filePath } of "results" in answer ? answer.results : []) void redrawFile(filePath);
  if (!answer.ok) {
    const results: readonly RevertedFile[] = "results" in answer ? answer.results : [];
    const inUse = results.filter(({ error }) => error === "FILE_IN_USE");
    const files = listFiles(inUse.map(({ filePath }) => nameOf(filePath)));
    showToast(t(files ? "code.FILE_IN_USE" : "timeline.revertTurnUndoFailed", { files }), "error");
    return;
  }
  // After a failure this isn't reached, and the button goes on offering to bring the changes back.
  revertedTurns.delete(keyOf(turn));
  showToast(t("timeline.revertTurnUndone"), "success");
}
