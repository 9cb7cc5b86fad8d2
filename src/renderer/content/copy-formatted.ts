import { copyText } from "./copy-text.ts";
import { writeOutFormulas } from "./formula-text.ts";
import { renderMarkdownFinal } from "./markdown/complete.ts";

/** What other programs understand; all else belongs to this page. */
const KEPT_ATTRIBUTES = ["href", "colspan", "rowspan", "start", "dir", "align", "alt", "src"];
const KEPT_IN_FORMULAS = ["xmlns", "mathvariant", "width", "accent", "fence", "linethickness"];
const BLOCKS_OF_WORDS = "p, h1, h2, h3, h4, h5, h6, ul, ol, blockquote, table";
const NOT_SAID = "button, summary, svg, style, script, input, .katex-html, .markdown-image-error";

/**
 * Copies an answer so that a letter or a worksheet gets it as it looks, and a plain field as it was written. Answers
 * whether it is in the clipboard.
 */
export async function copyFormatted(markdown: string): Promise<boolean> {
  try {
    const html = new Blob([await formattedText(markdown)], { type: "text/html" });
    const plain = new Blob([markdown], { type: "text/plain" });
    await navigator.clipboard.write([new ClipboardItem({ "text/html": html, "text/plain": plain })]);
    return true;
  } catch (error) {
    console.warn("[clipboard] an answer is copied without its formatting:", error);
    return copyText(markdown);
  }
}

async function formattedText(markdown: string): Promise<string> {
  const host = document.createElement("div");
  await renderMarkdownFinal(host, markdown);
  return cleaned(host);
}

/** Lets what is selected in an answer leave without the page's colours: a letter is not dark when the page is. */
export function initCopying(): void {
  document.addEventListener("copy", (event) => {
    const selection = getSelection();
    if (event.defaultPrevented || !selection || selection.isCollapsed) return;
    const range = withWholeFormulas(selection.getRangeAt(0));
    const { commonAncestorContainer: common } = range;
    const within = common instanceof Element ? common : common.parentElement;
    if (!within?.closest(".markdown-body") || !selection.toString().trim()) return;
    const host = document.createElement("div");
    host.dir = within.closest<HTMLElement>("[dir]")?.dir ?? "";
    host.append(withFrame(range.cloneContents(), within));
    const hasFormula = host.querySelector(".katex") !== null;
    const words = hasFormula ? plainWords(host) : selection.toString();
    const html = cleaned(host);
    // Where the page shows other words than it holds, the browser knows better.
    if (!hasFormula && withoutSpace(host.textContent) !== withoutSpace(words)) return;
    event.clipboardData?.setData("text/html", html);
    event.clipboardData?.setData("text/plain", words);
    event.preventDefault();
  });
}

/** A piece of one says nothing. */
function withWholeFormulas(selected: Range): Range {
  const range = selected.cloneRange();
  const formulaAt = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest(".katex");
  const first = formulaAt(range.startContainer);
  const last = formulaAt(range.endContainer);
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  return range;
}

/** The browser counts the signs of a formula twice, each on a line of its own. */
function plainWords(host: HTMLElement): string {
  const shown = host.cloneNode(true) as HTMLElement;
  writeOutFormulas(shown, true);
  for (const element of shown.querySelectorAll(NOT_SAID)) element.remove();
  shown.style.cssText = "position: fixed; left: -9999px";
  document.body.append(shown);
  // biome-ignore lint/performance/useDomNodeTextContent: paragraphs and cells would run into each other
  const words = shown.innerText;
  shown.remove();
  return words;
}

const withoutSpace = (text: string) => text.replace(/\s+/g, "");

/** Rows are nothing without their table, nor items without their list. */
function withFrame(part: Node, within: Element): Node {
  if (!within.matches("table, thead, tbody, tr, ul, ol, pre, pre *")) return part;
  const frame = within.cloneNode(false);
  frame.appendChild(part);
  return within.parentElement ? withFrame(frame, within.parentElement) : frame;
}

function cleaned(host: HTMLElement): string {
  writeOutFormulas(host, false);
  for (const element of host.querySelectorAll(NOT_SAID)) element.remove();
  for (const element of host.querySelectorAll("*")) clean(element);
  // A letter runs from the left unless its paragraphs say otherwise.
  if (host.dir === "rtl")
    for (const block of host.children)
      if (block.matches(`:is(${BLOCKS_OF_WORDS}):not([dir])`)) block.setAttribute("dir", "rtl");
  return host.innerHTML;
}

function clean(element: Element): void {
  const isElsewhere = /^(?:https?|mailto|data):/i.test(
    element.getAttribute("href") ?? element.getAttribute("src") ?? "data:",
  );
  // Nobody else can load or open what lies behind an address of this page.
  if (!isElsewhere) {
    element.replaceWith(...(element.matches("img") ? [] : element.childNodes));
    return;
  }
  for (const name of element.getAttributeNames())
    if (!(element.closest("math") ? KEPT_IN_FORMULAS : KEPT_ATTRIBUTES).includes(name))
      element.removeAttribute(name);
  if (element.matches("table")) {
    element.setAttribute("border", "1");
    element.setAttribute("style", "border-collapse: collapse");
  }
  if (element.matches("div, details, span")) element.replaceWith(...element.childNodes);
}
