import { el, t } from "../../base/index.ts";
import { disposeRendererTree } from "../../content/index.ts";
import type { ArtifactsView, TurnSlots } from "../view/index.ts";
import { slotHost } from "./hosts.ts";

type ArtifactSlots = Pick<TurnSlots, "renderResultBlocks" | "renderGeneratedMedia">;

/** Draws what a turn made: its result blocks, and below them the pictures, films and recordings of its tools. */
export function renderTurnArtifacts(
  slots: ArtifactSlots,
  article: HTMLElement,
  { visibleResultBlocks, hoistedMediaGroups }: ArtifactsView,
  options: { sessionId: string },
): void {
  const host = slotHost(article, "artifacts");
  if (!host) return;
  const before = mediaBox(host);
  slots.renderResultBlocks(host, visibleResultBlocks, options);
  const key = hoistedMediaGroups.length > 0 ? JSON.stringify(hoistedMediaGroups) : "";
  // A film that plays goes on playing as long as nothing has changed.
  if (!before || !host.contains(before) || before.dataset.mediaKey !== key) {
    if (before) disposeRendererTree(before);
    before?.remove();
    if (key) appendHoistedGeneratedMedia(slots, host, hoistedMediaGroups, options, key);
  }
  if (host.dataset.folding !== "opened") foldFiles(host);
  host.hidden = host.childElementCount === 0;
}

/** More cards would push the answer out of sight. */
const MOST_FILES = 6;
/** As many as the style sheet leaves. */
const FIRST_FILES = 3;

/** Puts most of many files behind one line, until the person asks for them. */
function foldFiles(host: HTMLElement): void {
  const files = host.querySelectorAll<HTMLElement>(':scope > [data-block-file]:not([data-block-file=""])');
  host.querySelector(":scope > .assistant-all-files")?.remove();
  host.dataset.folding = files.length > MOST_FILES ? "folded" : "";
  if (!host.dataset.folding) return;
  const button = el("button", "btn btn-edged assistant-all-files", {
    type: "button",
    textContent: t("message.allFiles", { count: files.length }),
    onClick: () => {
      host.dataset.folding = "opened";
      button.remove();
      files[FIRST_FILES]?.querySelector("button")?.focus({ preventScroll: true });
    },
  });
  files[files.length - 1]?.after(button);
}

const mediaBox = (host: HTMLElement): HTMLElement | null =>
  host.querySelector<HTMLElement>(":scope > .assistant-hoisted-media");

function appendHoistedGeneratedMedia(
  slots: ArtifactSlots,
  host: HTMLElement,
  groups: ArtifactsView["hoistedMediaGroups"],
  options: { sessionId: string },
  key: string,
): void {
  const box = el("div", "assistant-hoisted-media", { "data-media-key": key });
  if (slots.renderGeneratedMedia(box, groups, options)) host.append(box);
}
