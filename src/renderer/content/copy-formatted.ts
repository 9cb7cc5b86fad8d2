import { copyText } from "./copy-text.ts";
import { writeOutFormulas } from "./formula-text.ts";
import { renderMarkdownFinal } from "./markdown/complete.ts";
import { NOT_SAID, typedWords, wordsOnPage } from "./typed-words.ts";
import { WITHOUT_SIGNS, writeOutOrder } from "./written-order.ts";

/** What other programs understand; all else belongs to this page. */
const KEPT_ATTRIBUTES = ["href", "colspan", "rowspan", "start", "dir", "align", "alt", "src"];

/** Figures and signs, such as "030230", "3-2" and "1/2". */
const OF_FIGURES = /^[\d(+][\d\s()+/:.,e-]*$/i;
/** A worksheet shows these as they were written: eleven digits of a number, a day with its year and a time of day. */
const SHOWN_ALIKE = [
  /^\+?(?:0|[1-9]\d{0,10}|[1-9]\d{0,2}(?:[\s.,]\d{3})+)(?:[.,]\d+)?$/,
  /^(?:\d{4}([-/.])\d\d?\1\d\d?|\d\d?([-/.])\d\d?\2\d{4})?\s?(?:\d\d?:\d\d(?::\d\d)?)?$/,
];
const BLOCKS_OF_WORDS = "p, h1, h2, h3, h4, h5, h6, ul, ol, blockquote, table";

/**
 * Copies an answer so that a letter or a worksheet gets it as it looks, and a plain field as a person would type it.
 * `folder` is that of its workspace. Answers whether it is in the clipboard.
 */
export async function copyFormatted(markdown: string, folder = ""): Promise<boolean> {
  const host = document.createElement("div");
  await renderMarkdownFinal(host, markdown, { folder });
  // Whoever gets the copy has no use for folders that the page does not show either.
  for (const part of host.querySelectorAll(".markdown-folder")) part.remove();
  writeOutOrder(host);
  // Of a picture alone that is gone there are no words.
  const words = typedWords(host) || markdown;
  try {
    const html = new Blob([cleaned(host)], { type: "text/html" });
    const plain = new Blob([words], { type: "text/plain" });
    await navigator.clipboard.write([new ClipboardItem({ "text/html": html, "text/plain": plain })]);
    return true;
  } catch (error) {
    console.warn("[clipboard] an answer is copied without its formatting:", error);
    return copyText(words);
  }
}

/** Lets what is selected in an answer leave without the page's colours: a letter is not dark when the page is. */
export function initCopying(): void {
  document.addEventListener("copy", (event) => {
    const selection = getSelection();
    if (event.defaultPrevented || !selection || selection.isCollapsed) return;
    const range = withWholeFormulas(selection.getRangeAt(0));
    const { commonAncestorContainer: common } = range;
    const within = common instanceof HTMLElement ? common : common.parentElement;
    if (!within || !selection.toString().trim()) return;
    const host = document.createElement("div");
    host.dir = within.closest<HTMLElement>("[dir]")?.dir ?? "";
    host.style.whiteSpace = getComputedStyle(within).whiteSpace;
    host.append(withFrame(range.cloneContents(), within));
    for (const button of host.querySelectorAll(".markdown-code-copy")) button.remove();
    const isDrawn = host.querySelector(".katex, rt") !== null;
    // Where the page shows other words than it holds, the browser knows better.
    if (!isDrawn && withoutSpace(host.textContent) !== withoutSpace(selection.toString())) return;
    const hasSigns = !within.closest(WITHOUT_SIGNS) && writeOutOrder(host);
    const isFormatted = within.closest(".markdown-body") !== null;
    if (!isFormatted && !hasSigns) return;
    const copy = host.cloneNode(true) as HTMLElement;
    const words = isDrawn || hasSigns ? wordsOnPage(copy, (all) => [all]).join("") : selection.toString();
    if (isFormatted) event.clipboardData?.setData("text/html", cleaned(host));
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
  for (const line of host.querySelectorAll(".markdown-math-block, .markdown-math-inline:has(br)"))
    setApart(line);
  for (const element of host.querySelectorAll(NOT_SAID)) element.remove();
  for (const element of host.querySelectorAll("*")) clean(element);
  // Writers heed the direction of a cell, and not of a part of it.
  for (const kept of host.querySelectorAll<HTMLElement>(":is(td, th) > bdi[dir]:only-child")) {
    const cell = kept.parentElement;
    if (!cell || cell.textContent !== kept.textContent) continue;
    if (!cell.hasAttribute("align")) cell.setAttribute("align", kept.dir === "ltr" ? "right" : "left");
    cell.dir = kept.dir;
    kept.replaceWith(...kept.childNodes);
  }
  // A letter runs from the left unless its paragraphs say otherwise.
  if (host.dir === "rtl")
    for (const block of host.children)
      if (block.matches(`:is(${BLOCKS_OF_WORDS}):not([dir])`)) block.setAttribute("dir", "rtl");
  return host.innerHTML;
}

/** A formula that has a line of its own would run into the next one. */
function setApart(line: Element): void {
  const { previousSibling, nextSibling, parentElement } = line;
  if (parentElement?.matches("p")) {
    // A line break has no text.
    if (previousSibling?.textContent?.trim()) line.before(document.createElement("br"));
    if (nextSibling?.textContent?.trim()) line.after(document.createElement("br"));
    return;
  }
  const paragraph = document.createElement("p");
  paragraph.append(...line.childNodes);
  line.replaceWith(paragraph);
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
    if (!KEPT_ATTRIBUTES.includes(name)) element.removeAttribute(name);
  if (element.matches("table")) {
    element.setAttribute("border", "1");
    element.setAttribute("style", "border-collapse: collapse");
  }
  const text = element.matches("td, th") ? element.textContent.trim() : "";
  if (OF_FIGURES.test(text) && !SHOWN_ALIKE.some((figure) => figure.test(text))) {
    // The one is for Excel, the other for LibreOffice.
    element.setAttribute("style", "mso-number-format:'\\@'");
    element.setAttribute("sdnum", "1033;0;@");
  }
  if (element.matches("div, details, span")) element.replaceWith(...element.childNodes);
}
