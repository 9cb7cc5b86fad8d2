import check from "lucide-static/icons/check.svg?raw";
import chevron from "lucide-static/icons/chevron-down.svg?raw";
import undo from "lucide-static/icons/undo-2.svg?raw";
import type { FileDiff } from "../../../shared/channels/index.ts";
import { client, el, fileNameInOrder, icon, isolatedPath, t, withNamesIsolated } from "../../base/index.ts";
import { changeList, staysOutside } from "./changes.ts";
import { changedLines, diffLineElements, documentChangeElements, foldedLineElements } from "./diff-lines.ts";
import { folderOf, inWorkspace } from "./outcomes.ts";
import { acceptFileChange, refusalOf, rejectFileChanges, type Versions } from "./review.ts";

const STATUS_TEXTS = {
  added: "diff.fileAdded",
  modified: "diff.fileModified",
  deleted: "diff.fileDeleted",
} as const;

/** Why a file stays as it is, where pressing "Reject" once more would change nothing. */
const LASTING_REASONS: Readonly<Record<string, string>> = {
  FILE_CHANGED_SINCE: "diff.staysChangedSince",
  FILE_TOO_LARGE: "diff.staysTooLarge",
  EARLIER_CONTENT_UNKNOWN: "diff.staysTooLate",
  HOLDS_OTHERS_WORK: "diff.staysOthersWork",
  PATH_OUTSIDE_PROJECT: "diff.staysOutside",
};

export interface DiffCard {
  readonly entry: FileDiff;
  readonly element: HTMLElement;
  isOpen(): boolean;
  /** Says whether the file could be taken back, as far as that was tried. */
  tellRefusal(): void;
}

/** One changed file: its name opens what has changed, and two buttons judge it. */
export function createDiffCard(entry: FileDiff, startsOpen: boolean, versions: Versions): DiffCard {
  const { filePath, fileName, stats } = entry;
  const status = statusOf(entry);
  const content = el("div", "diff-file-content", { dir: "ltr", tabindex: 0, "aria-label": fileName });
  const name = el("button", "diff-file-name", { type: "button", title: filePath });
  name.append(icon(chevron), labelOf(folderOf(filePath), fileName));
  const show = (isOpen: boolean): void => {
    name.setAttribute("aria-expanded", String(isOpen));
    content.hidden = !isOpen;
    if (isOpen) void fillContent(content, entry);
  };
  name.addEventListener("click", () => show(content.hidden === true));

  const actions = el("span", "diff-file-actions");
  const accept = el("button", "btn diff-accept-btn", { type: "button", title: t("diff.acceptHint") });
  accept.append(icon(check), t("diff.accept"));
  accept.addEventListener("click", () => void acceptFileChange(entry.sessionId, filePath));
  const reject = el("button", "btn diff-reject-btn", {
    type: "button",
    title: t(isNewFile(entry) ? "diff.rejectAddedHint" : "diff.rejectHint"),
  });
  reject.append(icon(undo, { hasDirection: true }), t("diff.reject"));
  reject.addEventListener("click", async () => {
    accept.disabled = true;
    reject.disabled = true;
    await rejectFileChanges([entry], { turnId: entry.turnId, versions });
    accept.disabled = false;
    reject.disabled = false;
  });
  const list = el("button", "btn", { type: "button", textContent: t("diff.versions") });
  list.addEventListener("click", versions.show);
  actions.append(list, reject, accept);
  const reason = el("p", "diff-file-reason");
  const tellRefusal = () => {
    const error = staysOutside(entry) ? "PATH_OUTSIDE_PROJECT" : refusalOf(entry);
    const text = LASTING_REASONS[error];
    reason.textContent = text ? t(text) : "";
    reason.hidden = !text;
    list.hidden = !text || entry.outside !== undefined;
    reject.hidden = Boolean(text);
  };
  tellRefusal();

  const hasMoved = entry.movedTo !== undefined || entry.movedFrom !== undefined;
  const header = el("div", `diff-file-header${hasMoved ? " is-moved" : ""}`);
  header.append(
    name,
    el("span", `diff-file-status ${status}`, {
      textContent: whatBecame(entry, status),
    }),
    statsElement(stats),
    actions,
  );
  const element = el("div", "diff-file", { "data-file-path": filePath });
  element.append(header, reason, content);
  show(startsOpen);
  return { entry, element, isOpen: () => content.hidden !== true, tellRefusal };
}

/** Of a file, or of a folder with its last slash. Where the room ends, the folders around it are cut. */
export function labelOf(folder: string, name: string): HTMLElement {
  const label = el("span", "diff-file-label", { dir: "auto" });
  // The line has the direction of the own name.
  const parent = el("span", "diff-file-folder", {
    dir: "auto",
    textContent: withNamesIsolated(folder.slice(0, -1)),
  });
  label.append(parent, folder.slice(-1), ...fileNameInOrder(name));
  return label;
}

/** One that is gone when it is rejected. Where the user has accepted it before, or written to it, older lines are shown. */
function isNewFile({ status, movedFrom, diff }: FileDiff): boolean {
  const types = new Set(diff.map(({ type }) => type));
  // Of a very long one there is a single line, which says so.
  return status === "added" && !movedFrom && !types.has("del") && types.size < 2;
}

/** One that is new since the user last judged it goes with all that waits, whatever was done to it last. */
function statusOf({ sessionId, filePath, status }: FileDiff): FileDiff["status"] {
  if (status !== "modified") return status;
  return changeList.open(sessionId).find((change) => change.filePath === filePath)?.status ?? status;
}

function whatBecame({ movedTo, movedFrom }: FileDiff, status: FileDiff["status"]): string {
  if (movedTo) return t("diff.fileMoved", { file: isolatedPath(inWorkspace(movedTo)) });
  if (movedFrom) return t("diff.fileMovedHere", { file: isolatedPath(inWorkspace(movedFrom)) });
  return t(STATUS_TEXTS[status]);
}

/** The latest change, and then what "Accept" covers too: what earlier tasks did and nobody has judged. */
async function fillContent(content: HTMLElement, entry: FileDiff): Promise<void> {
  const { sessionId, turnId, filePath } = entry;
  const noteOf = (text: string) => el("div", "diff-note", { dir: "auto", textContent: t(text) });
  const earlier = changeList
    .open(sessionId)
    .filter((change) => change.filePath === filePath && change.turnId !== turnId);
  const [shown = [], ...before] = await Promise.all([entry, ...earlier.reverse()].map(linesOfChange));
  content.replaceChildren(
    ...(shown.length > 0 ? shown : [noteOf("diff.noChanges")]),
    ...before.flatMap((lines) => (lines.length > 0 ? [noteOf("diff.earlierChange"), ...lines] : [])),
  );
}

const linesOfChange = async (change: FileDiff): Promise<HTMLElement[]> =>
  change.diff.length > 0 ? foldedLineElements(change.diff) : changesOfDocument(change);

async function changesOfDocument({
  sessionId,
  turnId,
  filePath,
  movedTo,
  movedFrom,
}: FileDiff): Promise<HTMLElement[]> {
  // As a whole, it says what it did before.
  if (movedTo ?? movedFrom) return [];
  try {
    const answer = await client.compareDocument(sessionId, filePath, turnId);
    if (!answer.ok) return [];
    return [...diffLineElements(changedLines(answer.diff)), ...documentChangeElements(answer.changes)];
  } catch (error) {
    console.error("[diff-panel] a document could not be compared:", error);
    return [];
  }
}

function statsElement({ adds, dels }: FileDiff["stats"]): HTMLElement {
  const stats = el("span", "diff-file-stats", { dir: "ltr" });
  if (adds > 0) stats.append(el("span", "diff-adds", { textContent: `+${adds}` }));
  if (dels > 0) stats.append(el("span", "diff-dels", { textContent: `−${dels}` }));
  return stats;
}
