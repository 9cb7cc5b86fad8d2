import { copyText } from "./copy-text.ts";
import { renderMarkdownFinal } from "./markdown/complete.ts";

/** What other programs understand; all else belongs to this page. */
const KEPT_ATTRIBUTES = ["href", "colspan", "rowspan", "start", "dir", "align", "alt", "src"];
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
  for (const element of host.querySelectorAll(NOT_SAID)) element.remove();
  for (const element of host.querySelectorAll("*")) clean(element);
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
    if (!KEPT_ATTRIBUTES.includes(name)) element.removeAttribute(name);
  if (element.matches("table")) {
    element.setAttribute("border", "1");
    element.setAttribute("style", "border-collapse: collapse");
  }
  if (element.matches("div, details, span")) element.replaceWith(...element.childNodes);
}
