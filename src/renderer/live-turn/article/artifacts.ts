import { el } from "../../base/index.ts";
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
  host.hidden = host.childElementCount === 0;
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
