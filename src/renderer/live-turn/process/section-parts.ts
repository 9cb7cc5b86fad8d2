import morphdom from "morphdom";
import { disposeRendererTree } from "../../content/index.ts";

/**
 * One thing that the process section shows. Its element is built once and from then on only brought up to date, so
 * what the user opened, selected or plays in it holds, also when it comes to stand elsewhere.
 */
export interface SectionPart {
  /** What it stands for: the same key finds the same element again. */
  readonly key: string;
  /** Null while there is nothing to show. */
  build(): HTMLElement | null;
  update?(element: HTMLElement): void;
  /** They stand in the element's last child. */
  readonly inside?: readonly SectionPart[];
}

type Elements = Map<string, HTMLElement>;

const sections = new WeakMap<HTMLElement, Elements>();

/** Makes the list hold exactly these parts, in this order. */
export function commitProcessDom(list: HTMLElement, parts: readonly SectionPart[]): void {
  const present = sections.get(list) ?? new Map();
  const shown: Elements = new Map();
  placeParts(list, parts, { present, shown });
  sections.set(list, shown);
  for (const [key, element] of present) {
    if (shown.has(key)) continue;
    disposeRendererTree(element);
    element.remove();
  }
}

function placeParts(
  host: Element,
  parts: readonly SectionPart[],
  elements: { present: Elements; shown: Elements },
): void {
  const { present, shown } = elements;
  let place = 0;
  for (const { key, build, update, inside } of parts) {
    if (shown.has(key)) continue;
    const known = present.get(key);
    const element = known ?? build();
    if (!element) continue;
    shown.set(key, element);
    if (known) update?.(element);
    placeAt(host, element, place);
    place += 1;
    if (inside && element.lastElementChild) placeParts(element.lastElementChild, inside, elements);
  }
}

/** An element that leaves the page for a moment loses its focus, so whatever stands before it makes way. */
function placeAt(host: Element, element: Element, place: number): void {
  if (element.parentElement !== host) host.insertBefore(element, host.children[place] ?? null);
  for (let other = host.children[place]; other && other !== element; other = host.children[place])
    host.append(other);
}

/** Makes an element equal to a fresh one. Only for elements without listeners of their own. */
export function redraw(element: HTMLElement, fresh: HTMLElement | null): void {
  if (!fresh) return;
  morphdom(element, fresh, {
    onBeforeElUpdated(present, wanted) {
      if (present instanceof HTMLDetailsElement && wanted instanceof HTMLDetailsElement)
        wanted.open = present.open;
      return !present.isEqualNode(wanted);
    },
  });
}
