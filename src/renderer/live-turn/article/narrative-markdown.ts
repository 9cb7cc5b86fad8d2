import { renderMarkdownFinal, renderStreamingMarkdown } from "../../content/index.ts";

/** A growing answer is drawn at most this often. */
const PACE_MS = 120;

interface Drawing {
  text: string;
  isWhole: boolean;
  drawnAt: number;
  /** The newest text, while it waits for its time. */
  waiting: string;
  timer: ReturnType<typeof setTimeout> | undefined;
}

const drawings = new WeakMap<HTMLElement, Drawing>();

function drawingOf(element: HTMLElement): Drawing {
  const known = drawings.get(element);
  if (known) return known;
  const drawing = {
    text: "",
    isWhole: false,
    drawnAt: Number.NEGATIVE_INFINITY,
    waiting: "",
    timer: undefined,
  };
  drawings.set(element, drawing);
  return drawing;
}

export interface NarrativeMarkdownOptions {
  /** The text is complete. */
  sealed: boolean;
  finish?: (tree: DocumentFragment) => void;
}

/** Shows the newest text of an answer: at an even pace while it grows, whole and at once when it is complete. */
export function scheduleNarrativeMarkdown(
  element: HTMLElement,
  text: string,
  { sealed, finish }: NarrativeMarkdownOptions,
): void {
  const drawing = drawingOf(element);
  if (sealed) {
    clearTimeout(drawing.timer);
    drawing.timer = undefined;
    if (drawing.isWhole && drawing.text === text) return;
    Object.assign(drawing, { text, isWhole: true });
    void renderMarkdownFinal(element, text, { finish });
    return;
  }
  drawing.waiting = text;
  if (drawing.timer !== undefined) return;
  const wait = drawing.drawnAt + PACE_MS - performance.now();
  if (wait <= 0) drawGrowing(element, drawing);
  else drawing.timer = setTimeout(() => drawGrowing(element, drawing), wait);
}

function drawGrowing(element: HTMLElement, drawing: Drawing): void {
  const { waiting: text } = drawing;
  drawing.timer = undefined;
  if (!text || text === drawing.text) return;
  Object.assign(drawing, { text, isWhole: false });
  renderStreamingMarkdown(element, text);
  drawing.drawnAt = performance.now();
}
