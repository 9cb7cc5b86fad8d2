/*
 * Fills a column with one numbered button for each page and draws a page's picture when its button
 * comes near the visible part. The observer starts the drawing and drops the button at the same
 * time, so scrolling back draws nothing again. The owner calls mark to show the current page and
 * those with matches, and dispose to stop observing and discard drawings under way.
 */
import { el, t } from "../../../base/index.ts";
import type { PDFDocumentProxy } from "./pdf-library.ts";

const WIDTH = 108;
const MAX_SCALE = 0.22;
const NEARNESS = 260;

export interface Thumbnails {
  mark(currentPage: number, pagesWithMatches: ReadonlySet<number>): void;
  dispose(): void;
}

/** Every page small, to go to. Each is drawn once, when it comes near the view. */
export function showThumbnails(
  document: PDFDocumentProxy,
  column: HTMLElement,
  goTo: (page: number) => void,
): Thumbnails {
  let isDisposed = false;
  const draw = async (button: HTMLElement, number: number) => {
    const page = await document.getPage(number);
    if (isDisposed) return;
    // A page 595 wide gets 108 / 595, about 0.18; one 300 wide would get 0.36 and is held at 0.22.
    // The inner 1 keeps a width of zero from dividing.
    const scale = Math.min(MAX_SCALE, WIDTH / Math.max(page.getViewport({ scale: 1 }).width, 1));
    // On a screen with ratio 2 the canvas gets twice the pixels each way, so the picture stays
    // sharp.
    const viewport = page.getViewport({ scale: scale * (devicePixelRatio || 1) });
    const canvas = el("canvas");
    canvas.width = Math.floor(viewport.width);
    canvas.height = Math.floor(viewport.height);
    await page.render({ canvas, viewport }).promise;
    if (isDisposed) return;
    // The blank canvas stays until the drawing is complete, so no half-drawn page is seen.
    button.querySelector("canvas")?.replaceWith(canvas);
    button.classList.add("is-rendered");
  };
  const visibility = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting || !(target instanceof HTMLElement)) continue;
        visibility.unobserve(target);
        draw(target, Number(target.dataset.page)).catch((error: unknown) => {
          if (!isDisposed) console.warn("[pdf] a thumbnail was not drawn:", error);
        });
      }
    },
    { root: column, rootMargin: `${NEARNESS}px 0px` },
  );
  const buttons = Array.from({ length: document.numPages }, (_, index) => {
    const number = index + 1;
    const button = el("button", "pdf-thumbnail", {
      type: "button",
      "data-page": number,
      "aria-label": t("renderer.pdfPage", { page: number }),
      onClick: () => goTo(number),
    });
    button.append(el("canvas"), el("span", "", { textContent: String(number) }));
    return button;
  });
  column.replaceChildren(...buttons);
  for (const button of buttons) visibility.observe(button);

  let active: HTMLElement | undefined;
  return {
    mark(currentPage, pagesWithMatches) {
      for (const [index, button] of buttons.entries())
        button.classList.toggle("has-match", pagesWithMatches.has(index + 1));
      const current = buttons[currentPage - 1];
      // Called on every change of state; leaving here keeps the column from scrolling back while
      // the page is the same.
      if (current === active) return;
      active?.classList.remove("is-active");
      active?.removeAttribute("aria-current");
      current?.classList.add("is-active");
      current?.setAttribute("aria-current", "page");
      current?.scrollIntoView({ block: "nearest" });
      active = current;
    },
    dispose() {
      isDisposed = true;
      visibility.disconnect();
    },
  };
}
