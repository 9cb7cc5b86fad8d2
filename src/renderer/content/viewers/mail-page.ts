import { el } from "../../base/index.ts";
import { buildPreviewDocument, readAsDataUrl } from "./html-preview.ts";

/** Nothing but what the mail itself brings: whoever has not sent it yet must not tell a server of it. */
const POLICY = "default-src 'none'; img-src data:; style-src 'unsafe-inline'";

/**
 * Of mail programs, for what the mail itself leaves open. One that fills its window would be a little higher than its frame whenever
 * that has grown.
 */
const USUAL_LOOK =
  "body { font: 14px / 1.4 sans-serif } html, body { height: auto !important; min-height: 0 !important }";

/** All pictures of one mail together. */
const PICTURE_BYTES = 24 * 1024 * 1024;

interface AttachedFile {
  readonly path: string;
  /** By which the mail's HTML places it. */
  readonly name: string;
}

export interface MailPage {
  /** For screen readers. */
  readonly title: string;
  readonly html: string;
  readonly files: readonly AttachedFile[];
}

/** A formatted mail as most of its recipients will see it, as high as it is. */
export function renderMailPage({ title, html, files }: MailPage): HTMLIFrameElement {
  const frame = el("iframe", "mail-page-frame", {
    title,
    // Its height can be read, and nothing in it runs that could read ours.
    sandbox: "allow-same-origin",
    referrerpolicy: "no-referrer",
  });
  const fit = () => {
    const { documentElement: page = null } = frame.contentDocument ?? {};
    if (page) frame.style.blockSize = `${Math.ceil(page.getBoundingClientRect().height)}px`;
  };
  // Within a conversation that is not on screen it has no height yet.
  const resized = new ResizeObserver(fit);
  frame.addEventListener("load", () => {
    resized.disconnect();
    if (frame.contentDocument) resized.observe(frame.contentDocument.documentElement);
  });
  void documentOf(html, files).then((page) => {
    frame.srcdoc = page;
  });
  return frame;
}

async function documentOf(html: string, files: readonly AttachedFile[]): Promise<string> {
  const page = new DOMParser().parseFromString(await buildPreviewDocument(html, ""), "text/html");
  // Not even the name of a server may be looked up.
  for (const element of page.querySelectorAll("link, base, meta")) element.remove();
  const budget = { bytes: PICTURE_BYTES };
  const pictures = [...page.querySelectorAll("img[src]")].map(async (image) => {
    const address = image.getAttribute("src") ?? "";
    const file = files.find(({ name }) => placesOf(name).includes(address));
    const data = file ? await readAsDataUrl(file.path, budget, true) : null;
    if (data) image.setAttribute("src", data);
  });
  await Promise.all(pictures);
  const policy = page.createElement("meta");
  policy.httpEquiv = "Content-Security-Policy";
  policy.content = POLICY;
  const look = page.createElement("style");
  look.textContent = USUAL_LOOK;
  page.head.prepend(policy, look);
  return `<!doctype html>${page.documentElement.outerHTML}`;
}

const placesOf = (name: string): string[] =>
  [name, encodeURI(name), encodeURIComponent(name)].map((place) => `cid:${place}`);
