import { el } from "../../base/index.ts";
import { linkAddress } from "./addresses.ts";

const EXTENSIONS =
  "png|jpe?g|gif|webp|bmp|svg|pdf|docx?|xlsx?|pptx?|csv|txt|md|json|html?|zip|tar|gz|mp4|mov|mp3|wav";
const LONGEST_PATH = 1000;

/** An absolute path of a file, as it stands in a sentence. In "a / b" and "/help me" no path begins. */
const LOCAL_FILE_PATH = new RegExp(
  `(?<=^|[\\s([{:：,，])(?:/(?=[^\\s/]+(?:/|\\.\\w))|[a-z]:[\\\\/])[^<>\\n"'\`]{0,${LONGEST_PATH}}?\\.(?:${EXTENSIONS})(?![\\w-]|\\.\\w)`,
  "gi",
);
const FILE_END = new RegExp(`\\.(?:${EXTENSIONS})$`, "i");

/** Tells the relative address of a file from that of a page without its scheme. */
export const endsLikeFile = (address: string): boolean => FILE_END.test(address);

const NO_PATHS = "a, code, pre, button, textarea, script, style, .katex";

/** Makes links of the local files that the text names. */
export function autolinkLocalFilePaths(tree: Node): void {
  const texts = document.createTreeWalker(tree, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  for (let node = texts.nextNode(); node; node = texts.nextNode())
    if (node instanceof Text && /[\\/]/.test(node.data) && !node.parentElement?.closest(NO_PATHS))
      found.push(node);
  for (const text of found) linkPaths(text);
}

function linkPaths(text: Text): void {
  const parts: (string | Node)[] = [];
  let end = 0;
  for (const { 0: path, index } of text.data.matchAll(LOCAL_FILE_PATH)) {
    const link = el("a", "markdown-local-file-link", {
      href: linkAddress(path),
      "data-local-file-path": path,
      textContent: path,
      dir: "ltr",
    });
    parts.push(text.data.slice(end, index), link);
    end = index + path.length;
  }
  if (parts.length) text.replaceWith(...parts, text.data.slice(end));
}
