import { type Direction, directionOf } from "../../../shared/text-direction/index.ts";
import { directionAround } from "../../base/index.ts";

const DECIDING_LENGTH = 1000;

/** Each render of a host gets a number, so that what comes late can tell whether it is still wanted. */
const renders = new WeakMap<HTMLElement, number>();

/** Answers a test that holds until the host is rendered again. */
export function beginRender(host: HTMLElement): () => boolean {
  const mine = (renders.get(host) ?? 0) + 1;
  renders.set(host, mine);
  return () => renders.get(host) === mine;
}

/** How the texts around each host ran when that first mattered: a growing text stays on its side. */
const surroundings = new WeakMap<HTMLElement, Direction>();

export function directionAroundHost(host: HTMLElement): Direction {
  const around = surroundings.get(host) ?? directionAround();
  surroundings.set(host, around);
  return around;
}

/** The name of a file in code or a link says nothing about the sentence. In a text that still grows, its end is to come. */
function withoutNames(text: string): string {
  const words = text
    .slice(0, DECIDING_LENGTH)
    .replace(/`[^`\n]*(?:`|$)|\[[^\]\n]*(?:\]\([^)\n]*\)?|\]?$)/g, " ");
  return /\p{L}/u.test(words) ? words : text;
}

/** Runs a render. A text that breaks a library is shown as it was written; then the answer is false. */
export function renderOrShowPlain(host: HTMLElement, text: string, render: () => void): boolean {
  // Keeps whatever an answer holds within its own bounds.
  host.classList.add("markdown-body");
  // Most texts need not know how the others run, which takes a look at the whole conversation.
  const direction = /[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(text)
    ? directionOf(withoutNames(text), directionAroundHost(host))
    : "ltr";
  if (host.dir !== direction) host.dir = direction;
  try {
    render();
    host.classList.remove("markdown-fallback");
    return true;
  } catch (error) {
    console.error("[markdown] the text is shown as it was written:", error);
    host.classList.add("markdown-fallback");
    host.textContent = text;
    return false;
  }
}

/** Lets the page do whatever else there is to do. */
export const pageTurn = () => new Promise<void>((resolve) => setTimeout(resolve));

/** Runs the steps of a render: the first slice at once, the others with turns for the page, while it is current. */
export async function renderInSlices(
  host: HTMLElement,
  text: string,
  steps: Iterator<void>,
  { sliceMs, isCurrent }: { sliceMs: number; isCurrent: () => boolean },
): Promise<void> {
  let isDone = false;
  const runSlice = () => {
    const end = performance.now() + sliceMs;
    do isDone = steps.next().done === true;
    while (!isDone && performance.now() < end);
  };
  while (isCurrent() && renderOrShowPlain(host, text, runSlice) && !isDone) await pageTurn();
}
