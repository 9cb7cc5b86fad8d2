import { clamp } from "../../../shared/values/index.ts";
import { createPace, type Pace } from "../../base/index.ts";
import {
  directionAroundHost,
  drawingCost,
  renderMarkdownFinal,
  renderStreamingMarkdown,
} from "../../content/index.ts";
import { atNextFrame } from "../store/index.ts";

/*
 * Models send their words in bursts, and a busy page gets many bursts at once. A reader sees them flow: what came
 * together is shown over a few frames, the more of it the faster, so that the page is never far behind.
 */

const PACE_MS = 30;
/** Characters that may appear at once; of a longer text that waits, a share does. */
const FEW = 30;
const SHARE = 1 / 3;
/** Drawing more would hold up the page. */
const MOST = 2_000;
/** A word appears whole, unless the language writes none apart. */
const REST_OF_WORD = /^\S{0,20}/u;

interface Drawing {
  text: string;
  isWhole: boolean;
  /** The newest text. */
  waiting: string;
  /** Since when an open name at its end is held back; 0 for none. */
  heldAt: number;
  /** The next step comes by itself. */
  isPlanned: boolean;
  folder: string;
  readonly pace: Pace;
}

/** As "- **Arabic name", while nothing tells yet from which side its line is read: it would jump there. */
const NAME = /^[^\p{L}|`[]*[\p{sc=Arabic}\p{sc=Hebrew}][^\p{sc=Latin}]*$/u;
const LONGEST_NAME = 4;
const NAME_WAITS_MS = 400;

function endsInOpenName(text: string): boolean {
  const line = text.slice(text.lastIndexOf("\n") + 1);
  return NAME.test(line) && line.split(/\s+/).filter((word) => /\p{L}/u.test(word)).length <= LONGEST_NAME;
}

const drawings = new WeakMap<HTMLElement, Drawing>();

function drawingOf(element: HTMLElement): Drawing {
  const known = drawings.get(element);
  if (known) return known;
  const drawing = {
    ...{ text: "", isWhole: false, waiting: "", heldAt: 0, isPlanned: false, folder: "" },
    pace: createPace(),
  };
  drawings.set(element, drawing);
  return drawing;
}

export interface NarrativeMarkdownOptions {
  /** The text is complete. */
  sealed: boolean;
  finish?: (tree: DocumentFragment) => void;
  /** The workspace, in which the answer's relative pictures and links lead. */
  folder: string;
}

/** Shows the newest text of an answer: at an even pace while it grows, whole and at once when it is complete. */
export function scheduleNarrativeMarkdown(
  element: HTMLElement,
  text: string,
  { sealed, finish, folder }: NarrativeMarkdownOptions,
): void {
  const drawing = drawingOf(element);
  if (!sealed) {
    Object.assign(drawing, { waiting: text, isWhole: false, folder });
    if (!drawing.isPlanned) drawGrowing(element, drawing);
    return;
  }
  if (drawing.isWhole && drawing.text === text) return;
  Object.assign(drawing, { text, isWhole: true });
  void renderMarkdownFinal(element, text, { finish, folder });
}

const isBehind = ({ text, waiting, isWhole }: Drawing): boolean =>
  !isWhole && waiting !== "" && waiting !== text;

function drawGrowing(element: HTMLElement, drawing: Drawing): void {
  drawing.isPlanned = isBehind(drawing);
  if (!drawing.isPlanned) return;
  const { waiting, folder } = drawing;
  let text = nextText(drawing.text, waiting);
  if (endsInOpenName(text) && directionAroundHost(element) === "ltr") {
    while (text !== waiting && endsInOpenName(text)) text = nextText(text, waiting);
    if (endsInOpenName(text)) {
      drawing.heldAt ||= performance.now();
      const before = text.slice(0, text.lastIndexOf("\n") + 1);
      if (performance.now() - drawing.heldAt < NAME_WAITS_MS)
        text = before.length > drawing.text.length ? before : drawing.text;
    }
  }
  if (text !== drawing.text) {
    drawing.pace.draw(() => renderStreamingMarkdown(element, text, { folder }));
    drawing.heldAt = 0;
  }
  drawing.text = text;
  planNext(element, drawing);
}

function planNext(element: HTMLElement, drawing: Drawing): void {
  const { pace } = drawing;
  setTimeout(() => {
    if (pace.wait(PACE_MS) > 0) planNext(element, drawing);
    else if (isBehind(drawing)) atNextFrame(() => drawGrowing(element, drawing));
    else drawing.isPlanned = false;
  }, pace.wait(PACE_MS));
}

/** How much of a growing text is shown after what is shown now. */
export function nextText(shown: string, whole: string): string {
  const start = whole.startsWith(shown) ? shown.length : 0;
  const waiting = whole.length - start;
  // What was said before the answer came on screen does not flow in once more.
  const wanted = start === 0 ? MOST : clamp(Math.ceil(waiting * SHARE), FEW, MOST);
  const cost = drawingCost(whole.slice(start, start + wanted));
  const step = Math.max(FEW, Math.floor(wanted * Math.min(1, MOST / cost)));
  if (step >= waiting) return whole;
  const end = start + step;
  const rest = REST_OF_WORD.exec(whole.slice(end, end + 40))?.[0] ?? "";
  return whole.slice(0, end + rest.length);
}
