import file from "lucide-static/icons/file-text.svg?raw";
import { el, icon, t } from "../../base/index.ts";
import { revealLocalFileInFolder } from "../../content/index.ts";
import type { ChangedFile } from "../changes/index.ts";
import { createFold, writeFoldText } from "./fold.ts";
import type { EntryContext } from "./model/render-view.ts";
import { counted } from "./model/summary.ts";
import { createRevertButton } from "./revert-turn.ts";

type Place = Pick<EntryContext, "sessionId" | "turnId">;

/** The files that a turn changed, and the way to take all of that back. */
export function renderChangedFilesGroup(
  files: readonly ChangedFile[],
  { sessionId, turnId }: Place,
): HTMLElement {
  const body = el("div", "assistant-process-changes");
  const list = el("div", "assistant-process-changes-list");
  list.append(...files.map(renderFile));
  body.append(list);
  if (sessionId && turnId) body.append(createRevertButton({ sessionId, turnId }, files.length));
  return createFold("assistant-process-group assistant-process-group-changes", {
    text: counted("timeline.changedFiles", files.length),
    body,
  });
}

export function updateChangedFilesGroup(
  group: HTMLElement,
  files: readonly ChangedFile[],
  place: Place,
): void {
  const fresh = renderChangedFilesGroup(files, place);
  const [present, wanted] = [group, fresh].map((element) => element.lastElementChild);
  if (!present || !wanted || present.isEqualNode(wanted)) return;
  writeFoldText(group, counted("timeline.changedFiles", files.length));
  present.replaceWith(wanted);
}

function renderFile({ filePath, fileName }: ChangedFile): HTMLElement {
  const row = el("button", "assistant-process-change-row", {
    type: "button",
    title: `${filePath} — ${t("file.reveal")}`,
  });
  row.append(icon(file), el("span", "assistant-process-change-name", { textContent: fileName || filePath }));
  row.disabled = !filePath;
  row.classList.toggle("is-clickable", Boolean(filePath));
  row.addEventListener("click", () => void revealLocalFileInFolder(filePath));
  return row;
}
