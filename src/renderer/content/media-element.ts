import { el, t } from "../base/index.ts";
import { showFile } from "./file-mentions.ts";
import { findLocalMedia, renewedMediaUrl } from "./local-media.ts";
import { localFilePathFromUrl } from "./markdown/addresses.ts";
import { openImageViewer } from "./viewers/image-viewer.ts";

const LOADABLE = /^(?:https?|app-file|app-blob|blob|data):/i;

export interface MediaSource {
  kind: "image" | "video" | "audio";
  /** A local path or an address. */
  source: string;
  /** What it shows, for those who can't see it. */
  name: string;
}

type MediaElement = HTMLImageElement | HTMLMediaElement;

/**
 * A picture, film or recording. A local file that does not load is looked for, since it may still be written or
 * have moved. Null for what the page has no way to load.
 */
export function createMediaElement({ kind, source, name }: MediaSource): MediaElement | null {
  const url = renewedMediaUrl(source);
  if (!LOADABLE.test(url)) return null;
  const element = kind === "image" ? createImage(name) : createPlayer(kind, name);
  element.classList.add("rich-media");
  const path = localFilePathFromUrl(source);
  if (path) element.dataset.localFilePath = path;
  const onError = () =>
    path ? void recoverLocalMediaElement(element, path) : element.classList.add("is-missing");
  element.addEventListener("error", onError, { once: true });
  element.src = url;
  return element;
}

function createImage(name: string): HTMLImageElement {
  const image = el("img", "", {
    alt: name,
    loading: "lazy",
    tabindex: 0,
    onClick: () => openImageViewer(image.currentSrc || image.src, name),
    onKeydown: (event: KeyboardEvent) => event.key === "Enter" && image.click(),
  });
  return image;
}

function createPlayer(kind: "video" | "audio", name: string): HTMLMediaElement {
  return el(kind, "", { "aria-label": name, controls: "", preload: "metadata" });
}

async function recoverLocalMediaElement(element: MediaElement, path: string): Promise<void> {
  element.classList.add("is-sought");
  const found = await findLocalMedia(path, () => element.isConnected);
  element.classList.remove("is-sought");
  if (!found?.ok) {
    element.classList.add("is-missing");
    if (found?.error === "NOT_FOUND")
      element.replaceWith(el("span", "rich-media-gone", { textContent: t("file.revealNotFound") }));
    if (found?.error === "NOT_AUTHORIZED" || found?.error === "KEPT_PRIVATE")
      element.replaceWith(createOpener(path));
    return;
  }
  element.dataset.localFilePath = found.path;
  element.dataset.mediaRecoveryDone = "true";
  element.title = found.path;
  element.addEventListener("error", () => element.classList.add("is-missing"), { once: true });
  element.src = found.url;
}

/** The page loads nothing that is private or lies outside of the workspaces, but other programs show it. */
const createOpener = (path: string): HTMLElement =>
  el("button", "btn btn-edged", {
    type: "button",
    textContent: t("file.preview"),
    onClick: () => showFile(path),
  });
