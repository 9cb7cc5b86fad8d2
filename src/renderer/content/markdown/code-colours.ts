import workerAddress from "./code-colours-worker.ts?worker&url";
import { pageTurn } from "./host.ts";
import { sanitizeMarkdownHtml } from "./sanitize.ts";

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

/** The colours of code that was shown before. */
export const knownColours = (code: CodeToColour): CodeColours | null => known.get(keyOf(code)) ?? null;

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

const PLAIN_CODE = ".markdown-code-frame > pre:not(.markdown-diff) > code:not(.hljs)";

/** Gives the complete code that a host shows its colours, one block after the other. */
export async function colourCode(host: HTMLElement, isCurrent: () => boolean): Promise<void> {
  let end = performance.now() + SLICE_MS;
  for (const code of host.querySelectorAll(PLAIN_CODE)) {
    if (performance.now() > end) {
      await pageTurn();
      end = performance.now() + SLICE_MS;
    }
    const text = code.textContent;
    const name = [...code.classList].find((part) => part.startsWith("language-")) ?? "";
    const colours = await coloursOf({ text, language: name.slice("language-".length) });
    if (!isCurrent()) return;
    if (!colours || !code.isConnected) continue;
    code.className = colours.isGuess ? "hljs" : `hljs ${name}`;
    code.replaceChildren(sanitizeMarkdownHtml(colours.markup));
  }
}
