import { withDigitsInOrder } from "../../shared/text-direction/index.ts";
import { decodePercents } from "../../shared/values/index.ts";
import { writeOutFormulas, writtenSmall } from "./formula-text.ts";
import { sourceOfDrawing } from "./markdown/diagrams.ts";
import { numberWithSigns } from "./written-order.ts";

/** What stands on the page and is no part of an answer. */
export const NOT_SAID = "button, summary, svg, style, script, input, .katex-html, .markdown-image-error";

/** As a person would type it: with the marks of lists, which are drawn only, and the addresses behind links. */
export function typedWords(host: HTMLElement): string {
  const typed = host.cloneNode(true) as HTMLElement;
  for (const point of typed.querySelectorAll("li")) {
    const line = point.querySelector(":scope > p:first-child") ?? point;
    const mark = document.createElement("span");
    mark.style.whiteSpace = "pre";
    mark.textContent = markOf(point, line.querySelector(":scope > input"));
    line.prepend(mark);
  }
  for (const link of typed.querySelectorAll("a")) {
    // As it was written: the browser spells out what is not Latin, and gives a file an address of this page.
    const address = link.getAttribute("href") ?? "";
    const shown = link.textContent.replace(/[\u200e\u200f]/g, "");
    const isShown = decodePercents(address).includes(decodePercents(shown));
    if (/^https?:/i.test(address) && !isShown) link.append(` (${address})`);
  }
  for (const drawn of typed.querySelectorAll<HTMLElement>(".markdown-mermaid")) {
    const source = document.createElement("pre");
    source.textContent = sourceOfDrawing(host, drawn);
    drawn.replaceWith(source);
  }
  // A worksheet takes the table itself, and gets no signs into its cells. Where it takes the words, a search needs the blanks.
  for (const kept of typed.querySelectorAll("table bdo"))
    kept.replaceWith(withPlainBlanks(numberWithSigns(kept)));
  keepRowsInOrder(typed);
  for (const place of ["sub", "sup"] as const)
    for (const one of typed.querySelectorAll(place)) one.replaceWith(writtenSmall(place, one.textContent));
  // A price that is crossed out must not stand as a second one.
  for (const gone of typed.querySelectorAll("del, s")) gone.replaceWith("~~", ...gone.childNodes, "~~");
  for (const picture of typed.querySelectorAll("img")) {
    const address = picture.getAttribute("src") ?? "";
    picture.replaceWith([picture.alt, /^https?:/i.test(address) && `(${address})`].filter(Boolean).join(" "));
  }
  for (const part of typed.querySelectorAll(".markdown-part")) part.replaceWith(...part.childNodes);
  for (const code of typed.querySelectorAll("details")) code.open = true;
  return wordsOnPage(typed, ({ children }) => [...children])
    .map((words) => words.replace(/^\n+|\s+$/g, ""))
    .filter(Boolean)
    .join("\n\n");
}

const withPlainBlanks = (text: string): string => text.replace(/[\u00a0\u202f](?![٠-٩])/g, " ");

/** A plain field takes each row for a line of its own, and goes by its first letter. A number alone stays one for a worksheet. */
function keepRowsInOrder(typed: HTMLElement): void {
  for (const row of typed.querySelectorAll("tr")) {
    if ((row.closest<HTMLElement>("[dir]") ?? typed).dir !== "rtl") continue;
    for (const quantity of row.querySelectorAll(":is(td, th) > bdi[dir=ltr]")) {
      const text = quantity.textContent;
      if (/[\p{L}\p{Sm}%]/u.test(text) && !/^\p{L}(?:.*[\p{L}\p{N}])?$/su.test(text))
        quantity.textContent = withPlainBlanks(withDigitsInOrder(text)).replace(/^\u200f/, "");
    }
    const first = [...row.cells].find(({ textContent }) => /[\p{L}\u200e]/u.test(textContent));
    if (first && !/^[^\p{L}\u200e]*[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(first.textContent))
      first.prepend("\u200f");
  }
}

function markOf(point: Element, box: HTMLInputElement | null): string {
  const list = point.parentElement;
  const outer = list?.closest("li");
  const room = outer ? markOf(outer, null).replace(/\S/g, " ") : "";
  if (box) return `${room}[${box.checked ? "x" : " "}]`;
  if (!(list instanceof HTMLOListElement)) return `${room}- `;
  return `${room}${list.start + [...list.children].indexOf(point)}. `;
}

/** The browser counts the signs of a formula twice, each on a line of its own, and joins a character with its pinyin. */
export function wordsOnPage(shown: HTMLElement, partsOf: (shown: HTMLElement) => Element[]): string[] {
  writeOutFormulas(shown, true);
  for (const reading of shown.querySelectorAll("rt")) reading.replaceWith(`(${reading.textContent.trim()})`);
  for (const element of shown.querySelectorAll(NOT_SAID)) element.remove();
  shown.style.position = "fixed";
  shown.style.left = "-9999px";
  document.body.append(shown);
  // biome-ignore lint/performance/useDomNodeTextContent: paragraphs and cells would run into each other
  const words = partsOf(shown).map((part) => (part as HTMLElement).innerText);
  shown.remove();
  return words;
}
