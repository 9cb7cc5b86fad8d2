/*
 * Shows the files that a turn changed as a fold with a heading, one row for each file and, where
 * something can be taken back, a revert button. Rendering builds the whole group from the list and
 * the place it belongs to. Updating renders a second group and moves over only what differs, so
 * the element that is already on the page stays the same.
 */
import file from "lucide-static/icons/file-text.svg?raw";
import { el, icon, t } from "../../base/index.ts";
import { revealLocalFileInFolder } from "../../content/index.ts";
import { type ChangedFile, staysOutside } from "../changes/index.ts";
import { createFold, writeFoldText } from "./fold.ts";
import type { EntryContext } from "./model/render-view.ts";
import { counted } from "./model/summary.ts";
import { createRevertButton } from "./revert-turn.ts";

type Place = Pick<EntryContext, "sessionId" | "turnId" | "isStopped">;

/** The files that a turn changed, and the way to take all of that back. */
export function renderChangedFilesGroup(
  files: readonly ChangedFile[],
  { sessionId, turnId, isStopped }: Place,
): HTMLElement {
  const body = el("div", "assistant-process-changes");
  const list = el("div", "assistant-process-changes-list");
  list.append(...files.map(renderFile));
  body.append(list);
  // One file that is neither unclear nor outside is enough for the button. `every` is true of an
  // empty list, so that gets none.
  if (sessionId && turnId && !files.every((file) => isPerhapsYours(file) || staysOutside(file)))
    body.append(createRevertButton({ sessionId, turnId }, files));
  return createFold("assistant-process-group assistant-process-group-changes", {
    text: headingOf(files, isStopped),
    body,
  });
}

export function updateChangedFilesGroup(
  group: HTMLElement,
  files: readonly ChangedFile[],
  place: Place,
): void {
  // Whose a change is may be found out later.
  writeFoldText(group, headingOf(files, place.isStopped));
  const fresh = renderChangedFilesGroup(files, place);
  // The last child of the fold is its body. Equal bodies are left alone, which keeps the rows and
  // the focus in them; `isEqualNode` ignores listeners, but a row's title holds its path, so
  // another path makes the rows differ.
  const [present, wanted] = [group, fresh].map((element) => element.lastElementChild);
  if (present && wanted && !present.isEqualNode(wanted)) present.replaceWith(wanted);
}

const isPerhapsYours = ({ userWork }: ChangedFile): boolean => userWork === "unclear";

/** A file that is gone may be the price of a mistake, such as two photos that got one name. */
function headingOf(files: readonly ChangedFile[], isStopped: boolean): string {
  // Deleted files are counted across both kinds. Of three files, one unclear and one deleted, the
  // heading counts 2 changed, 1 deleted and 1 perhaps the user's.
  const deleted = files.filter(({ isDeleted }) => isDeleted).length;
  const yours = files.filter(isPerhapsYours).length;
  const own = files.length - yours;
  return [
    own > 0 && counted(isStopped ? "timeline.changedBeforeStop" : "timeline.changedFiles", own),
    deleted > 0 && counted("timeline.deletedFiles", deleted),
    yours > 0 && counted("timeline.perhapsYours", yours),
  ]
    .filter(Boolean)
    .join(" · ");
}

function renderFile({ filePath, fileName, isDeleted }: ChangedFile): HTMLElement {
  const row = el("button", "assistant-process-change-row", {
    type: "button",
    title: isDeleted ? filePath : `${filePath} — ${t("file.reveal")}`,
  });
  row.append(icon(file), el("bdi", "assistant-process-change-name", { fileName: fileName || filePath }));
  if (isDeleted)
    row.append(el("span", "assistant-process-change-gone", { textContent: t("diff.fileDeleted") }));
  // Without a path, or with the file gone, there is nothing to reveal, and a disabled button gets
  // no clicks.
  row.disabled = !filePath || isDeleted;
  row.classList.toggle("is-clickable", !row.disabled);
  row.addEventListener("click", () => void revealLocalFileInFolder(filePath));
  return row;
}
