import { el } from "../../base/index.ts";

/** So far a pointer may stray and still count as held. */
export const HOLD_SLOP_PX = 4;
const EDGE_PX = 28;
const MIN_SCROLL_STEP_PX = 4;

/** One workspace on its way through the tree, which shows only its headers meanwhile. */
export class Drag {
  readonly #tree: HTMLElement;
  readonly #group: HTMLElement;
  readonly #marker = el("div", "workspace-order-marker", { "aria-hidden": "true" });
  readonly #startY: number;
  #y: number;
  #hasMoved = false;
  #frame = 0;

  constructor(tree: HTMLElement, group: HTMLElement, y: number) {
    this.#tree = tree;
    this.#group = group;
    this.#startY = y;
    this.#y = y;
    this.#keepingGroupInPlace(() => this.#mark(true));
    group.after(this.#marker);
  }

  /** The workspace before which the dragged one would land; undefined at the end. */
  get nextId(): string | undefined {
    const isBelowMarker = (group: HTMLElement) =>
      this.#marker.compareDocumentPosition(group) & Node.DOCUMENT_POSITION_FOLLOWING;
    return this.#others().find(isBelowMarker)?.dataset.projectId;
  }

  moveTo(y: number): void {
    // Folding may have brought another header under a pointer that has not moved.
    this.#hasMoved ||= Math.abs(y - this.#startY) > HOLD_SLOP_PX;
    if (!this.#hasMoved) return;
    this.#y = y;
    this.#placeMarker();
    this.#frame ||= requestAnimationFrame(() => this.#scroll());
  }

  /** `whileFolded` draws the new order, so that the tree unfolds around the workspace's new place. */
  end(whileFolded: () => void): void {
    cancelAnimationFrame(this.#frame);
    this.#marker.remove();
    whileFolded();
    this.#keepingGroupInPlace(() => this.#mark(false));
  }

  #mark(isDragging: boolean): void {
    this.#tree.classList.toggle("workspace-ordering", isDragging);
    this.#group.classList.toggle("is-dragging", isDragging);
  }

  #keepingGroupInPlace(change: () => void): void {
    const before = this.#group.getBoundingClientRect().top;
    change();
    const moved = this.#group.getBoundingClientRect().top - before;
    this.#tree.scrollBy(0, moved);
  }

  #others(): HTMLElement[] {
    return [...this.#tree.querySelectorAll<HTMLElement>(".project-group")].filter(
      (one) => one !== this.#group,
    );
  }

  #placeMarker(): void {
    const next = this.#others().find((group) => {
      const { top, height } = group.getBoundingClientRect();
      return top + height / 2 > this.#y;
    });
    this.#tree.insertBefore(this.#marker, next ?? null);
  }

  /** Near an edge, and the faster the further out; stops by itself at the end of the tree. */
  #scroll(): void {
    this.#frame = 0;
    const { top, bottom } = this.#tree.getBoundingClientRect();
    const [above, below] = [top + EDGE_PX - this.#y, this.#y - (bottom - EDGE_PX)];
    const depth = Math.max(above, below);
    if (depth <= 0) return;
    const before = this.#tree.scrollTop;
    this.#tree.scrollTop += Math.max(MIN_SCROLL_STEP_PX, Math.ceil(depth / 3)) * (above > 0 ? -1 : 1);
    if (this.#tree.scrollTop !== before) this.moveTo(this.#y);
  }
}
