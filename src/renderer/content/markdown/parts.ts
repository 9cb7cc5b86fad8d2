import { el } from "../../base/index.ts";
import { patchChildren } from "./patch.ts";

/**
 * A long text stands in parts of about so many characters, or fewer with formulas in them, so that the page lays out
 * and paints only what is near the screen. The first part has no element of its own, and most texts have no other.
 */
export const PART_COST = 6_000;

/** The elements of the second and all further parts. */
const elements = new WeakMap<HTMLElement, HTMLElement[]>();

const furtherParts = (host: HTMLElement): HTMLElement[] =>
  (elements.get(host) ?? []).filter((part) => part.parentElement === host);

/** What holds the nodes of a part; null for one that is not there yet. */
export const partHolder = (host: HTMLElement, index: number): HTMLElement | null =>
  index === 0 ? host : (furtherParts(host)[index - 1] ?? null);

/** Makes a part, from one of its nodes on, equal to new ones. With the last part, what is left over goes. */
export function patchPart(
  host: HTMLElement,
  index: number,
  fresh: readonly ChildNode[],
  { from = 0, isLast }: { from?: number; isLast: boolean },
): void {
  const further = furtherParts(host);
  let holder = partHolder(host, index);
  if (!holder) {
    if (fresh.length === 0) return;
    holder = el("div", "markdown-part");
    host.append(holder);
    further.push(holder);
  }
  if (isLast) for (const part of further.splice(index)) part.remove();
  elements.set(host, further);
  patchChildren(holder, fresh, { from, until: index === 0 ? (further[0] ?? null) : null });
}
