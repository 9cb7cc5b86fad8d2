/*
 * Builds the cards for media and the lists for files that a call made. renderGeneratedMedia makes
 * one card for each group and one figure for each file in it, while renderGeneratedFiles gives
 * bare paths only. Both use filePathNodes, so a path can be opened in the same way wherever it
 * stands. The session id is passed down unchanged to the handlers that show a file in its folder.
 */
import { el, t } from "../../base/index.ts";
import {
  createMediaElement,
  createRevealButton,
  localFilePathFromUrl,
  revealFrom,
} from "../../content/index.ts";
import type { GeneratedFile, GeneratedMediaBlock } from "../view/types.ts";

type MediaKind = "image" | "video" | "audio";

const KINDS: Readonly<Record<string, MediaKind>> = {
  image: "image",
  video: "video",
  audio: "audio",
  speech: "audio",
};

/**
 * The type comes from markup. The own-property test keeps a word like "constructor" from finding
 * what every object inherits; such a type counts as "file".
 */
const kindOf = (type: string): MediaKind | "file" =>
  (Object.hasOwn(KINDS, type) ? KINDS[type] : undefined) ?? "file";

/** A path in code type. One on this machine shows its file when it is clicked, and has a button for that. */
function filePathNodes(path: string, sessionId: string): HTMLElement[] {
  const code = el("code", "assistant-generated-file-path", { dir: "auto", textContent: path });
  // A path that does not lead to a local file stays plain text, without click or button.
  if (localFilePathFromUrl(path) === null) return [code];
  code.classList.add("is-clickable");
  code.title = t("file.reveal");
  code.addEventListener("click", () => revealFrom(code, path, sessionId));
  return [code, createRevealButton(path, sessionId)];
}

/** Files as a list of their paths, without a look inside. */
export function renderGeneratedFiles(paths: readonly string[], sessionId: string): HTMLElement {
  const list = el("div", "assistant-generated-files");
  for (const path of paths) {
    const row = el("div", "assistant-generated-file-row");
    row.append(...filePathNodes(path, sessionId));
    list.append(row);
  }
  return list;
}

const mediaTitle = (type: string): string => t(`tool.media.${kindOf(type)}`);
const mediaAlt = (kind: MediaKind, index: number): string => t(`tool.media.${kind}Alt`, { index });

function mediaFigure({ path, type }: GeneratedFile, blockType: string, index: number, sessionId: string) {
  const figure = el("figure", "assistant-generated-media-item", { "data-block-file": path });
  // The file's own type goes before that of its group. For the kind "file" there is nothing to
  // play or show, and the figure has its caption only.
  const kind = kindOf(type || blockType);
  const media =
    kind === "file" ? null : createMediaElement({ kind, source: path, name: mediaAlt(kind, index) });
  const caption = el("figcaption");
  caption.append(el("span", "", { textContent: t("tool.media.savedTo") }), ...filePathNodes(path, sessionId));
  if (media) figure.append(media);
  figure.append(caption);
  return figure;
}

/** Shows media that a turn made, each with the place where it was saved. Answers false for none. */
export function renderGeneratedMedia(
  root: HTMLElement,
  groups: readonly GeneratedMediaBlock[],
  { sessionId = "" }: { sessionId?: string } = {},
): boolean {
  for (const { type, taskId, files } of groups) {
    // The type becomes part of a class name, so one with other characters gives "is-file":
    // "image/png" does, while "speech" gives "is-speech" although its title is that of audio.
    const card = el("div", `assistant-generated-media is-${/^[\w-]+$/.test(type) ? type : "file"}`);
    const head = el("div", "assistant-generated-media-head");
    head.append(el("span", "", { textContent: mediaTitle(type) }));
    if (taskId) head.append(el("code", "", { textContent: taskId }));
    const grid = el("div", "assistant-generated-media-grid");
    // Numbers for the alternative texts start at 1 in each group and count all its files, whatever
    // their kind.
    grid.append(...files.map((file, index) => mediaFigure(file, type, index + 1, sessionId)));
    card.append(head, grid);
    root.append(card);
  }
  return groups.length > 0;
}
