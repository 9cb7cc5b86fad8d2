import { el } from "../../base/index.ts";
import workerAddress from "./code-colours-worker.ts?worker&url";
import { pageTurn } from "./host.ts";

export interface CodeToColour {
  readonly text: string;
  readonly language: string;
}

export interface CodeColours {
  readonly markup: string;
  /** The language was not named, or is not known. */
  readonly isGuess: boolean;
}

const CACHE_LIMIT = 500;
/** Longer code stays plain. */
const LENGTH_LIMIT = 60_000;
const SLICE_MS = 8;

/** By language and text; null for code that has no colours. */
const known = new Map<string, CodeColours | null>();
const keyOf = ({ text, language }: CodeToColour): string => `${language}\n${text}`;

type Answer = (colours: CodeColours | null) => void;

let worker: Worker | null = null;
let isWorkerLost = false;
/** In the order in which the worker was asked, which is that of its answers. */
const waiting: Answer[] = [];

function startWorker(): Worker {
  const started = new Worker(workerAddress, { type: "module" });
  started.addEventListener("message", ({ data }: MessageEvent<CodeColours | null>) =>
    waiting.shift()?.(data),
  );
  started.addEventListener("error", (event) => {
    console.warn("[markdown] code stays without colours:", event.message);
    isWorkerLost = true;
    for (const answer of waiting.splice(0)) answer(null);
  });
  return started;
}

/** For code that is being written: it is about to need its colours. */
export function prepareColours(): void {
  worker ??= startWorker();
}

async function coloursOf(code: CodeToColour): Promise<CodeColours | null> {
  const key = keyOf(code);
  const before = known.get(key);
  if (before !== undefined) return before;
  if (isWorkerLost || code.text.length > LENGTH_LIMIT) return null;
  prepareColours();
  worker?.postMessage(code);
  const colours = await new Promise<CodeColours | null>((resolve) => waiting.push(resolve));
  known.set(key, colours);
  const [oldest] = known.keys();
  if (known.size > CACHE_LIMIT && oldest !== undefined) known.delete(oldest);
  return colours;
}

const PLAIN_CODE = ".markdown-code-frame > pre:not(.markdown-diff, .markdown-words) > code:not(.hljs)";

const languageClass = (code: Element): string =>
  [...code.classList].find((part) => part.startsWith("language-")) ?? "";

const sourceOf = (code: Element): CodeToColour => ({
  text: code.textContent,
  language: languageClass(code).slice("language-".length),
});

const CHARACTERS: Record<string, string> = {
  "&amp;": "&",
  "&lt;": "<",
  "&gt;": ">",
  "&quot;": '"',
  "&#x27;": "'",
};

/**
 * The markup of coloured code, which is spans and text only. Whatever else might be in it stays text, so it needs no
 * sanitizer, which would hold up the page at long code.
 */
function spansOf(markup: string): DocumentFragment {
  const tree = new DocumentFragment();
  let holder: ParentNode = tree;
  for (const [piece, name] of markup.matchAll(/<span class="([^"]*)">|<\/span>|[^<]+|</g)) {
    if (name !== undefined) {
      const span = el("span", name);
      holder.append(span);
      holder = span;
    } else if (piece === "</span>") holder = holder.parentNode ?? tree;
    else
      holder.append(piece.replace(/&(?:amp|lt|gt|quot|#x27);/g, (written) => CHARACTERS[written] ?? written));
  }
  return tree;
}

function paint(code: Element, { markup, isGuess }: CodeColours): void {
  code.className = isGuess ? "hljs" : `hljs ${languageClass(code)}`;
  code.replaceChildren(spansOf(markup));
}

/** Code that was shown before comes into the page with its colours. */
export function showKnownColours(tree: DocumentFragment): void {
  for (const code of tree.querySelectorAll(PLAIN_CODE)) {
    const colours = known.get(keyOf(sourceOf(code)));
    if (colours) paint(code, colours);
  }
}

/** Gives the complete code that a host shows its colours, one block after the other. */
export async function colourCode(host: HTMLElement, isCurrent: () => boolean): Promise<void> {
  let end = performance.now() + SLICE_MS;
  for (const code of host.querySelectorAll(PLAIN_CODE)) {
    if (performance.now() > end) {
      await pageTurn();
      end = performance.now() + SLICE_MS;
    }
    const colours = await coloursOf(sourceOf(code));
    if (!isCurrent()) return;
    if (colours && code.isConnected) paint(code, colours);
  }
}
