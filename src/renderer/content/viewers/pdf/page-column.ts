import { clamp } from "../../../../shared/values/index.ts";
import { PageSheet } from "./page-sheet.ts";
import type { PDFDocumentProxy } from "./pdf-library.ts";

export interface PageColumnLimits {
  /** Taken for the width of a column that is narrower, or has none yet. */
  minWidth: number;
  unknownWidth: number;
  /** Beside a page. */
  margin: number;
  maxScale: number;
  maxZoom: number;
  /** Pages this near to the view are drawn. */
  nearness: number;
}

const MIN_ZOOM = 0.7;
const ZOOM_STEP = 0.15;
/** Pages away from the view keep their pictures up to this many; each one takes some ten megabytes. */
const KEPT_PAGES = 10;
const RESIZE_PAUSE_MS = 120;

/** The pages of an open document, one below the other in a scrolling element. */
export class PageColumn {
  readonly pageCount: number;
  readonly #scroller: HTMLElement;
  readonly #limits: PageColumnLimits;
  readonly #onChange: () => void;
  readonly #sheets: readonly PageSheet[];
  /** In the order in which they came near. */
  readonly #visited = new Set<PageSheet>();
  readonly #near = new Set<PageSheet>();
  readonly #visibility: IntersectionObserver;
  readonly #resizing: ResizeObserver;
  #resizeTimer: ReturnType<typeof setTimeout> | undefined;
  #width = 0;
  #zoom = 1;
  #current = 1;
  #isJumping = false;

  /** Rejects when the document has no first page to show. */
  static async open(
    document: PDFDocumentProxy,
    scroller: HTMLElement,
    limits: PageColumnLimits,
    onChange: () => void,
  ): Promise<PageColumn> {
    const first = (await document.getPage(1)).getViewport({ scale: 1 });
    const size = { width: first.width, height: first.height };
    const sheets = Array.from(
      { length: document.numPages },
      (_, index) => new PageSheet(document, index + 1, size),
    );
    return new PageColumn(scroller, sheets, limits, onChange);
  }

  private constructor(
    scroller: HTMLElement,
    sheets: readonly PageSheet[],
    limits: PageColumnLimits,
    onChange: () => void,
  ) {
    this.#scroller = scroller;
    this.#sheets = sheets;
    this.#limits = limits;
    this.#onChange = onChange;
    this.pageCount = sheets.length;
    this.#width = scroller.clientWidth;
    for (const sheet of sheets) sheet.resize(this.#scaleFor);
    scroller.replaceChildren(...sheets.map((sheet) => sheet.element));
    scroller.addEventListener("scroll", this.#updateCurrent, { passive: true });
    scroller.addEventListener("scrollend", this.#endJump);
    const rootMargin = `${limits.nearness}px 0px`;
    this.#visibility = new IntersectionObserver(this.#onVisibility, { root: scroller, rootMargin });
    for (const sheet of sheets) this.#visibility.observe(sheet.element);
    this.#resizing = new ResizeObserver(() => {
      clearTimeout(this.#resizeTimer);
      this.#resizeTimer = setTimeout(() => this.#fitWidth(), RESIZE_PAUSE_MS);
    });
    this.#resizing.observe(scroller);
  }

  get currentPage(): number {
    return this.#current;
  }

  get zoom(): number {
    return this.#zoom;
  }

  get canZoomOut(): boolean {
    return this.#zoom > MIN_ZOOM;
  }

  get canZoomIn(): boolean {
    return this.#zoom < this.#limits.maxZoom;
  }

  /** One step nearer (1) or farther (-1), or back to the width of the column (0). */
  changeZoom(direction: -1 | 0 | 1): void {
    const stepped = Math.round((this.#zoom + direction * ZOOM_STEP) * 100) / 100;
    this.#zoom = direction === 0 ? 1 : clamp(stepped, MIN_ZOOM, this.#limits.maxZoom);
    this.#redraw();
    this.#onChange();
  }

  goTo(page: number): void {
    const sheet = this.#sheets[page - 1];
    if (!sheet) return;
    const { scrollTop, scrollHeight, clientHeight } = this.#scroller;
    const wanted = scrollTop + this.#topOf(sheet);
    const top = Math.max(0, Math.min(wanted, scrollHeight - clientHeight));
    const distance = Math.abs(top - scrollTop);
    // On a long way every page would be drawn in passing.
    const isNear = distance < 2 * clientHeight && !matchMedia("(prefers-reduced-motion: reduce)").matches;
    this.#isJumping = distance >= 1;
    this.#current = page;
    this.#scroller.scrollTo({ top, behavior: isNear ? "smooth" : "instant" });
    this.#onChange();
  }

  dispose(): void {
    clearTimeout(this.#resizeTimer);
    this.#visibility.disconnect();
    this.#resizing.disconnect();
    this.#scroller.removeEventListener("scroll", this.#updateCurrent);
    this.#scroller.removeEventListener("scrollend", this.#endJump);
    for (const sheet of this.#sheets) sheet.release();
  }

  readonly #scaleFor = (pageWidth: number): number => {
    const { minWidth, unknownWidth, margin, maxScale } = this.#limits;
    const available = Math.max(minWidth, this.#width || unknownWidth) - margin;
    // Posters become as small as they have to.
    return Math.min((available / Math.max(pageWidth, 1)) * this.#zoom, maxScale);
  };

  #fitWidth(): void {
    if (this.#scroller.clientWidth === this.#width) return;
    this.#width = this.#scroller.clientWidth;
    this.#redraw();
  }

  /** Gives every page its new size around the place that is being read, and draws those in sight again. */
  #redraw(): void {
    const anchor = this.#sheets[this.#current - 1];
    const before = anchor && { top: this.#topOf(anchor), height: anchor.element.offsetHeight };
    for (const sheet of this.#sheets) {
      sheet.cancel();
      sheet.resize(this.#scaleFor);
    }
    if (before)
      this.#scroller.scrollTop +=
        this.#topOf(anchor) - (before.top * anchor.element.offsetHeight) / before.height;
    for (const sheet of this.#near) void sheet.draw(this.#scaleFor);
  }

  /** Where a page begins, seen from the upper edge of the view. */
  #topOf(sheet: PageSheet): number {
    return sheet.element.getBoundingClientRect().top - this.#scroller.getBoundingClientRect().top;
  }

  readonly #onVisibility = (entries: IntersectionObserverEntry[]): void => {
    for (const { target, isIntersecting } of entries) {
      const sheet = this.#sheets[Number((target as HTMLElement).dataset.page) - 1];
      if (!sheet) continue;
      if (isIntersecting) {
        this.#near.add(sheet);
        this.#visited.delete(sheet);
        this.#visited.add(sheet);
        void sheet.draw(this.#scaleFor);
      } else {
        this.#near.delete(sheet);
        sheet.cancel();
      }
    }
    const away = [...this.#visited].filter((sheet) => !this.#near.has(sheet));
    for (const sheet of away.slice(0, -KEPT_PAGES)) {
      this.#visited.delete(sheet);
      sheet.release();
    }
  };

  readonly #endJump = (): void => {
    this.#isJumping = false;
  };

  readonly #updateCurrent = (): void => {
    if (this.#isJumping) return;
    const nearest = this.#pageInTheMiddle();
    if (nearest === this.#current) return;
    this.#current = nearest;
    this.#onChange();
  };

  /** The page whose middle lies nearest to that of the view. A document may have thousands, so they are halved. */
  #pageInTheMiddle(): number {
    const view = this.#scroller.getBoundingClientRect();
    const distance = (index: number) => {
      const page = this.#sheets[index]?.element.getBoundingClientRect();
      return page ? page.top + page.height / 2 - (view.top + view.height / 2) : Number.POSITIVE_INFINITY;
    };
    let [first, end] = [0, this.#sheets.length];
    while (first < end) {
      const middle = Math.floor((first + end) / 2);
      if (distance(middle) < 0) first = middle + 1;
      else end = middle;
    }
    const isEarlierNearer = first > 0 && -distance(first - 1) <= distance(first);
    return isEarlierNearer ? first : first + 1;
  }
}
