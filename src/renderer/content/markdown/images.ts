import { el, t } from "../../base/index.ts";
import { type FoundMedia, findLocalMedia } from "../local-media.ts";
import { localFilePathFromUrl } from "./addresses.ts";

/**
 * What became of the local images of one host that did not load, by the path that the answer names. It outlives
 * each render, so that a growing answer neither loses a found image nor looks for a lost one again.
 */
const searches = new WeakMap<HTMLElement, Map<string, FoundMedia | "searching">>();

function imagesOf(tree: ParentNode, path: string): HTMLImageElement[] {
  const images = tree.querySelectorAll<HTMLImageElement>("img.markdown-local-file-image");
  return [...images].filter((image) => namedPath(image) === path);
}

const namedPath = (image: HTMLImageElement): string =>
  image.dataset.namedFilePath ?? image.dataset.localFilePath ?? "";

const REASONS: Readonly<Record<string, string>> = {
  NOT_AUTHORIZED: "markdown.imageOutside",
  KEPT_PRIVATE: "markdown.imagePrivate",
};

function showFound(image: HTMLImageElement, found: FoundMedia): void {
  if (found.ok) {
    image.dataset.namedFilePath = namedPath(image);
    image.dataset.localFilePath = found.path;
    image.src = found.url;
    image.title = found.path;
    return;
  }
  // A tag that leads to no picture was spoken of: it is a part of the sentence.
  if (image.alt.startsWith("<")) {
    image.replaceWith(image.alt);
    return;
  }
  const reason = t(REASONS[found.error] ?? "markdown.imageMissing");
  const box = el("span", "markdown-image-error", {
    "data-local-file-path": found.path,
    "data-error": found.error,
    title: found.path,
    textContent: `${image.alt || t("markdown.image")} (${reason})`,
  });
  image.replaceWith(box);
}

/** Gives freshly rendered images what was found out about them before. */
export function showKnownImages(tree: ParentNode, host: HTMLElement): void {
  for (const [path, found] of searches.get(host) ?? [])
    if (found !== "searching") for (const image of imagesOf(tree, path)) showFound(image, found);
}

/** Looks for a local image that did not load; one that fails again after it was found is given up. */
export async function recoverImage(host: HTMLElement, image: HTMLImageElement): Promise<void> {
  const path = namedPath(image);
  if (!image.matches(".markdown-local-file-image") || !localFilePathFromUrl(path)) return;
  const known = searches.get(host) ?? new Map<string, FoundMedia | "searching">();
  searches.set(host, known);
  const before = known.get(path);
  if (before === "searching") return;
  if (before) {
    const failed: FoundMedia = { ok: false, error: "LOAD_FAILED", path: before.path };
    known.set(path, failed);
    showFound(image, failed);
    return;
  }
  known.set(path, "searching");
  const found = await findLocalMedia(path, () => host.isConnected && imagesOf(host, path).length > 0);
  if (!found) {
    known.delete(path);
    return;
  }
  known.set(path, found);
  for (const wanted of imagesOf(host, path)) showFound(wanted, found);
}
