/*
 * Puts code blocks and quotations into frames, copies what a frame holds, and remembers which long
 * blocks stand open. The copy button gets no listener here: `copyCode` is handed the button and
 * finds the text through the frame around it. The memory is a set of `data-code-key` values, not
 * of elements, so it outlasts a block that is drawn anew.
 */
import { directionOf } from "../../../shared/text-direction/index.ts";
import { directedLines, el, t } from "../../base/index.ts";
import { copyText } from "../copy-text.ts";
import { typedWords } from "../typed-words.ts";
import { writeOutOrder } from "../written-order.ts";
import { directionAroundHost } from "./host.ts";

const EXPANDED_LIMIT = 200;
const COPY_NOTE_MS = 1400;

/** The long code blocks that the user opened: the same code opens again wherever it is shown. */
const expandedCodeBlocks = new Set<string>();

export function rememberExpandedCodeBlock(block: HTMLDetailsElement): void {
  const key = block.dataset.codeKey;
  if (!key) return;
  if (!block.open) {
    expandedCodeBlocks.delete(key);
    return;
  }
  expandedCodeBlocks.add(key);
  // A set keeps the order of insertion, so its first key is the oldest: the 201st key pushes out
  // the first. Closing and reopening a block moves its key to the end.
  const [oldest] = expandedCodeBlocks;
  if (expandedCodeBlocks.size > EXPANDED_LIMIT && oldest !== undefined) expandedCodeBlocks.delete(oldest);
}

export function openRememberedCode(tree: ParentNode): void {
  if (!expandedCodeBlocks.size) return;
  for (const block of tree.querySelectorAll<HTMLDetailsElement>("details.markdown-code-collapse"))
    if (expandedCodeBlocks.has(block.dataset.codeKey ?? "")) block.open = true;
}

/** Gives each code block a frame, and one that is complete a button to copy it. */
export function frameCode(tree: ParentNode, host: HTMLElement, isComplete: boolean): void {
  for (const code of tree.querySelectorAll("pre:not(.markdown-mermaid-source) > code")) {
    const block = code.parentElement;
    // A block that has its frame is passed over, so a second run over the same tree does not nest
    // frames.
    if (!block || block.closest(".markdown-code-frame")) continue;
    const isForReading = block.matches(".markdown-words");
    const dir = isForReading ? directionOf(code.textContent, directionAroundHost(host)) : "ltr";
    const frame = el("div", "markdown-code-frame", { dir });
    if (isForReading) code.replaceChildren(...directedLines(code.textContent, dir));
    // Among lines from the left it may be a command with an Arabic file name.
    if (dir === "ltr") for (const line of code.querySelectorAll("bdi")) line.dir = dir;
    // The frame takes the block's place before the block moves into it. The other way round, the
    // frame would have to replace its own child, which throws.
    block.replaceWith(frame);
    frame.append(block);
    if (isComplete) frame.append(copyButton(t("markdown.copyCode")));
  }
}

/** A message to send is often quoted. It gets a button as code does. */
export function frameQuotations(tree: ParentNode, isComplete: boolean): void {
  for (const quotation of tree.querySelectorAll<HTMLElement>("blockquote:not(blockquote *)")) {
    const frame = el("div", "markdown-code-frame", { dir: quotation.dir });
    quotation.replaceWith(frame);
    frame.append(quotation);
    if (isComplete) frame.append(copyButton(t("markdown.copyQuotation")));
  }
}

function copyButton(label: string): HTMLButtonElement {
  const button = el("button", "markdown-code-copy", { type: "button", textContent: t("markdown.copy") });
  button.title = label;
  button.ariaLabel = label;
  return button;
}

function sourceOf(frame: Element | null): string {
  // `writeOutOrder` works on a copy, so the quotation on the page stays as it is.
  const quotation = frame?.querySelector(":scope > blockquote")?.cloneNode(true);
  if (quotation instanceof HTMLElement) {
    writeOutOrder(quotation);
    return typedWords(quotation) || quotation.textContent.trim();
  }
  const lines = frame?.querySelectorAll(".markdown-diff > code > .markdown-diff-line");
  // The lines of a diff are spans with no line break between them; without the join, "+a" and "+b"
  // would be copied as "+a+b".
  if (lines?.length) return [...lines].map((line) => line.textContent).join("\n");
  const block = frame?.querySelector("pre")?.cloneNode(true);
  if (!(block instanceof HTMLElement)) return "";
  writeOutOrder(block);
  return block.textContent;
}

export async function copyCode(button: HTMLElement): Promise<void> {
  const isCopied = await copyText(sourceOf(button.closest(".markdown-code-frame")));
  button.textContent = t(isCopied ? "markdown.copied" : "markdown.copyFailed");
  button.classList.toggle("is-error", !isCopied);
  setTimeout(() => {
    button.textContent = t("markdown.copy");
    button.classList.remove("is-error");
  }, COPY_NOTE_MS);
}
