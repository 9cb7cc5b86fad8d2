import { revealFrom } from "../reveal-button.ts";
import { openImageViewer } from "../viewers/image-viewer.ts";
import { localFilePathFromUrl } from "./addresses.ts";
import { copyCode, rememberExpandedCodeBlock } from "./code-frames.ts";
import { recoverImage } from "./images.ts";

const hosts = new WeakSet<Element>();

/** Hosts may lie within each other; an event belongs to the innermost one. */
function hostOf(node: EventTarget | null): Element | null {
  for (let element = node instanceof Element ? node : null; element; element = element.parentElement)
    if (hosts.has(element)) return element;
  return null;
}

/** Listens once for everything that a host will ever hold. */
export function listenToHost(host: HTMLElement): void {
  if (hosts.has(host)) return;
  hosts.add(host);
  const whenInside = (act: (target: Element, event: Event) => void) => (event: Event) => {
    if (event.target instanceof Element && hostOf(event.target) === host) act(event.target, event);
  };
  host.addEventListener("click", whenInside(onClick));
  host.addEventListener("keydown", whenInside(onKey));
  // These two do not bubble.
  const onError = (target: Element) => target instanceof HTMLImageElement && void recoverImage(host, target);
  host.addEventListener("error", whenInside(onError), { capture: true });
  const onToggle = (target: Element) =>
    target instanceof HTMLDetailsElement && rememberExpandedCodeBlock(target);
  host.addEventListener("toggle", whenInside(onToggle), { capture: true });
}

function onClick(target: Element, event: Event): void {
  const button = target.closest<HTMLElement>("button.markdown-code-copy");
  const link = target.closest("a");
  const image = target.closest<HTMLImageElement>("img.markdown-image");
  if (button) void copyCode(button);
  else if (link) followLink(link, event);
  else if (image?.dataset.localFilePath) reveal(image.dataset.localFilePath, image);
  else if (image) openImageViewer(image.currentSrc || image.src, image.alt);
}

function onKey(target: Element, event: Event): void {
  if (!(event instanceof KeyboardEvent && target instanceof HTMLImageElement)) return;
  if (event.key !== "Enter" && event.key !== " ") return;
  event.preventDefault();
  target.click();
}

/** Links to the web are left to the window, which opens them in the browser. */
function followLink(link: Element, event: Event): void {
  const address = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "";
  const path = link.getAttribute("data-local-file-path") ?? localFilePathFromUrl(address);
  if (path) {
    event.preventDefault();
    reveal(path, link);
  } else if (address.startsWith("#")) {
    event.preventDefault();
    goTo(address.slice(1), link);
  } else if (!(link instanceof HTMLAnchorElement)) {
    // The window does not know the links of a drawing.
    event.preventDefault();
    if (/^https?:/i.test(address)) window.open(address);
  }
}

/** The sanitizer puts a prefix before each name, so an answer reaches its own places only. */
function goTo(name: string, from: Element): void {
  const place = hostOf(from)?.querySelector(`#${CSS.escape(`user-content-${name}`)}`);
  place?.scrollIntoView({ block: "start" });
}

function reveal(path: string, from: Element): void {
  if (localFilePathFromUrl(path)) revealFrom(from, path);
}
