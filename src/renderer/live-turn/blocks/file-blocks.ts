import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { el, fileNameInOrder, t } from "../../base/index.ts";
import {
  createMediaElement,
  createRevealButton,
  isOpenable,
  openLocalFile,
  showFile,
} from "../../content/index.ts";
import {
  artifactDisplayName,
  artifactSourceUrl,
  bytesText,
  dataUrl,
  inferArtifactType,
} from "../view/index.ts";
import { fileIcon } from "./file-icons.ts";

const nameOf = (block: ResultBlock): string => artifactDisplayName(block, t("artifact.untitled"));

export function fileNameNodes(block: ResultBlock): HTMLElement[] {
  const name = nameOf(block);
  const path = el("code", "assistant-generated-file-path", { title: name, dir: "auto" });
  const start = Math.max(name.lastIndexOf("/"), name.lastIndexOf("\\")) + 1;
  // Of the way from the disk's root on there would be room for its beginning alone.
  const folder = name.slice(0, start).replace(/^(?:[a-z]:)?[/\\].*[/\\](?=[^/\\]+[/\\]$)/i, "…/");
  if (folder) path.append(el("span", "assistant-file-folder", { textContent: folder }));
  path.append(...fileNameInOrder(name.slice(start)));
  const nodes: HTMLElement[] = [path];
  const size = bytesText(block.bytes);
  if (size) nodes.push(el("span", "assistant-renderer-meta", { textContent: size, dir: "ltr" }));
  return nodes;
}

/** The file's own ending decides whether it is opened: a name that an answer gives it may say anything. */
export function createOpenButton(path: string): HTMLElement | null {
  if (!path || !isOpenable(path)) return null;
  return el("button", "btn btn-edged", {
    type: "button",
    textContent: t("file.open"),
    onClick: () => void openLocalFile(path),
  });
}

/** Wherever a card is pressed, its file opens. The buttons in it do that by keyboard, and whatever else they say. */
export function openOnClick(card: HTMLElement, path: string): HTMLElement {
  if (!path) return card;
  card.classList.add("is-clickable");
  card.addEventListener("click", ({ target }) => {
    const isOwn = target instanceof Element && target.closest("button, a, video, audio, img");
    // Somebody who marks the name wants to copy it.
    if (!isOwn && getSelection()?.isCollapsed !== false) showFile(path);
  });
  return card;
}

/** A file that the turn made: a picture, film or recording to look at, any other as a card. */
export function renderArtifactBlock(block: ResultBlock, kind = inferArtifactType(block)): HTMLElement {
  const path = textOf(block.path);
  const isMedia = kind === "image" || kind === "video" || kind === "audio";
  const source = dataUrl(block) || path || artifactSourceUrl(block);
  const media = isMedia ? createMediaElement({ kind, source, name: nameOf(block) }) : null;
  const figure = el(
    "figure",
    `assistant-renderer-block assistant-renderer-artifact is-${media ? kind : "file"}`,
  );
  const caption = el("figcaption");
  const open = media ? null : createOpenButton(path);
  caption.append(...fileNameNodes(block), createRevealButton(path), ...(open ? [open] : []));
  figure.append(media ?? fileIcon(block), caption);
  return openOnClick(figure, path);
}

/** A file outside the workspaces: the page loads nothing from there, and a preview of it would look broken. */
export const renderFileElsewhere = (block: ResultBlock): HTMLElement => renderArtifactBlock(block, "file");

/** A file that only a tool of the turn mentions. */
export function renderCompactArtifactBlock(block: ResultBlock): HTMLElement {
  const figure = el("figure", "assistant-renderer-block assistant-renderer-artifact is-file is-compact");
  const caption = el("figcaption");
  const path = textOf(block.path);
  caption.append(...fileNameNodes(block), createRevealButton(path));
  figure.append(fileIcon(block), caption);
  return openOnClick(figure, path);
}
