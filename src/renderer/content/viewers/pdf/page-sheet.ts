import { el, t } from "../../../base/index.ts";
import type { PDFDocumentProxy, RenderTask } from "./pdf-library.ts";

export interface PageSize {
  width: number;
  height: number;
}

interface Drawing {
  isCancelled: boolean;
  task: RenderTask | null;
}

/** One page on the screen. It holds its place from the start and keeps its old picture until the new one is done. */
export class PageSheet {
  readonly element: HTMLElement;
  readonly number: number;
  readonly #document: PDFDocumentProxy;
  readonly #sheet = el("div", "pdf-page-sheet");
  readonly #placeholder = el("span", "pdf-page-placeholder", { textContent: t("renderer.pdfPageLoading") });
  /** At scale 1. Until the page was read it is taken to be like the first one. */
  #size: PageSize;
  #drawing: Drawing | null = null;
  #drawnScale = 0;

  constructor(document: PDFDocumentProxy, number: number, size: PageSize) {
    this.#document = document;
    this.number = number;
    this.#size = size;
    this.element = el("figure", "pdf-page", { "data-page": number });
    const caption = el("figcaption", "pdf-page-number", { textContent: String(number) });
    this.#sheet.append(this.#placeholder);
    this.element.append(this.#sheet, caption);
  }

  /** Takes the room of the page at the scale that `scaleFor` gives for its width. */
  resize(scaleFor: (pageWidth: number) => number): void {
    const scale = scaleFor(this.#size.width);
    this.#sheet.style.inlineSize = `${Math.floor(this.#size.width * scale)}px`;
    this.#sheet.style.blockSize = `${Math.floor(this.#size.height * scale)}px`;
  }

  /** Draws the page unless it is drawn at this scale already. */
  async draw(scaleFor: (pageWidth: number) => number): Promise<void> {
    if (this.#drawing || this.#drawnScale === scaleFor(this.#size.width)) return;
    const drawing: Drawing = { isCancelled: false, task: null };
    this.#drawing = drawing;
    this.element.classList.add("is-rendering");
    this.element.classList.remove("is-error");
    try {
      const page = await this.#document.getPage(this.number);
      if (drawing.isCancelled) return;
      const { width, height } = page.getViewport({ scale: 1 });
      this.#size = { width, height };
      this.resize(scaleFor);
      const scale = scaleFor(width);
      const viewport = page.getViewport({ scale: scale * (devicePixelRatio || 1) });
      const canvas = el("canvas", "", {
        role: "img",
        "aria-label": t("renderer.pdfPage", { page: this.number }),
      });
      canvas.width = Math.floor(viewport.width);
      canvas.height = Math.floor(viewport.height);
      drawing.task = page.render({ canvas, viewport });
      await drawing.task.promise;
      if (drawing.isCancelled) return;
      this.#sheet.replaceChildren(canvas);
      this.#drawnScale = scale;
      this.element.classList.add("is-rendered");
    } catch (error) {
      if (!drawing.isCancelled) this.#fail(error);
    } finally {
      if (this.#drawing === drawing) {
        this.#drawing = null;
        this.element.classList.remove("is-rendering");
      }
    }
  }

  #fail(error: unknown): void {
    console.warn(`[pdf] page ${this.number} was not drawn:`, error);
    this.#clear();
    this.element.classList.add("is-error");
    this.#placeholder.textContent = t("renderer.pdfPageFailed");
  }

  cancel(): void {
    if (!this.#drawing) return;
    this.#drawing.isCancelled = true;
    this.#drawing.task?.cancel();
    this.#drawing = null;
    this.element.classList.remove("is-rendering");
  }

  /** Gives back the memory of the picture. */
  release(): void {
    this.cancel();
    this.#placeholder.textContent = t("renderer.pdfPageLoading");
    this.#clear();
  }

  #clear(): void {
    const canvas = this.#sheet.querySelector("canvas");
    if (canvas) canvas.width = 0;
    this.#sheet.replaceChildren(this.#placeholder);
    this.#drawnScale = 0;
    this.element.classList.remove("is-rendered");
  }
}
