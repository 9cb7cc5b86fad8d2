import { escapeRegExp } from "../../../shared/values/index.ts";
import { el, store } from "../../base/index.ts";
import { linkAddress } from "./addresses.ts";

/** Of any file: the disk knows whether there is such a one. */
const ENDING = "\\.(?=\\d*[a-z])[a-z\\d]{2,10}(?![\\w-]|\\.\\w)";
/** A name with blanks may go on behind others, as that of "St.Gallen 2026.pdf" does. */
const USUAL_ENDING =
  "\\.(?:png|jpe?g|gif|webp|bmp|svg|pdf|docx?|xlsx?|pptx?|csv|txt|md|json|html?|zip|tar|gz|mp4|mov|mp3|wav)(?![\\w-]|\\.\\w)";
/** In "a / b" and "/help me" no path begins. */
const BEGINNING = "(?:/(?=[^\\s/]+(?:/|\\.\\w))|[a-z]:[\\\\/])";
/** After a blank the next path begins. */
const NAMES = "(?:[^<>\\n\"'`](?<!\\s/)){0,1000}?";

/** In other places "/" parts two words. Arabic writes "and", "in" and "for" without a blank. */
const BEFORE_ANY = "(?<=(?:^|[\\s([{:：,，،؛«])[وفبلك]?)";
/** A folder that is known is taken for nothing else, also behind a Chinese word. It may be the end of an address. */
const BEFORE_KNOWN = "(?<![\\p{sc=Latin}\\p{N}/\\\\._~=&?%@$+-])";

/** An absolute path of a file, as it stands in a sentence. */
function pathWithin(folders: readonly string[]): RegExp {
  const any = `${BEFORE_ANY}${BEGINNING}`;
  const known = folders.map((folder) => `${BEFORE_KNOWN}${escapeRegExp(folder)}`);
  const ways = [
    ...[any, ...known].map((start) => `${start}${NAMES}${USUAL_ENDING}`),
    ...known.map((start) => `${start}${NAMES}${ENDING}`),
    `${any}[^\\s<>"'\`]{0,1000}?${ENDING}`,
  ];
  return new RegExp(ways.join("|"), "giu");
}

export const endsLikeFile = (address: string): boolean => /\.(?=\d*[a-z])[a-z\d]{1,10}$/i.test(address);

const NO_PATHS = "a, code, pre, button, textarea, script, style, .katex";

/** Words of a command in a text that still grows: the end of the code is to come. */
const isInOpenCode = (before: string) => /`[^`]+$/.test(before);

/** Makes links of the local files that the text names. */
export function autolinkLocalFilePaths(tree: Node, workspace: string, isGrowing: boolean): void {
  const texts = document.createTreeWalker(tree, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  for (let node = texts.nextNode(); node; node = texts.nextNode())
    if (node instanceof Text && /[\\/]/.test(node.data) && !node.parentElement?.closest(NO_PATHS))
      found.push(node);
  if (found.length === 0) return;
  const path = pathWithin(knownFolders(workspace));
  for (const text of found) linkPaths(text, path, isGrowing);
}

function linkPaths(text: Text, pattern: RegExp, isGrowing: boolean): void {
  const parts: (string | Node)[] = [];
  let end = 0;
  for (const { 0: path, index } of text.data.matchAll(pattern)) {
    if (isGrowing && isInOpenCode(text.data.slice(0, index))) break;
    const link = el("a", "markdown-local-file-link", {
      href: linkAddress(path),
      "data-local-file-path": path,
      textContent: path,
    });
    parts.push(text.data.slice(end, index), link);
    end = index + path.length;
  }
  if (parts.length) text.replaceWith(...parts, text.data.slice(end));
}

const KEPT_WHOLE = "pre, button, textarea, script, style, .katex, a:not(.markdown-local-file-link)";

const knownFolders = (workspace: string): string[] =>
  [workspace, store.get("homeFolder")]
    .filter((folder) => folder.length > 1)
    .map((folder) => `${folder}${folder.includes("\\") ? "\\" : "/"}`);

/**
 * Shows a path from the workspace on, or from the home folder on. What stands before that is there without a size, so that
 * it is copied with the rest. Of a text that still grows nobody sees a folder arrive that would vanish again.
 */
export function shortenPaths(tree: Node, workspace: string, isGrowing: boolean): void {
  const folders = knownFolders(workspace);
  if (folders.length === 0) return;
  const path = new RegExp(
    `${BEFORE_KNOWN}(${folders.map(escapeRegExp).join("|")})([^\\s\\\\/](?:\\S*[^\\s\\p{P}])?)`,
    "gu",
  );
  const texts = document.createTreeWalker(tree, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  for (let node = texts.nextNode(); node; node = texts.nextNode())
    if (node instanceof Text && node.data.trim()) found.push(node);
  for (const text of found) {
    if (!/[\\/]/.test(text.data) || text.parentElement?.closest(KEPT_WHOLE)) continue;
    if (isGrowing && text === found.at(-1)) hideUnfinished(text, folders);
    shortenIn(text, path);
  }
}

function shortenIn(text: Text, path: RegExp): void {
  const named = text.parentElement?.closest<HTMLElement>("a, code");
  const parts: (string | Node)[] = [];
  let end = 0;
  for (const { 0: whole, 1: folder = "", 2: rest = "", index } of text.data.matchAll(path)) {
    const before = text.data.slice(0, index);
    // A command is shown as it would run.
    if (named?.matches("code") ? before : isInOpenCode(before)) break;
    parts.push(text.data.slice(end, index));
    if (named) {
      named.title ||= named.textContent;
      parts.push(unseen(folder));
      // A name goes on behind a blank. In a text of its own, "0012-09.pdf" would be taken for one from the left.
      end = index + folder.length;
    } else {
      const shown = el("span", "", { title: whole });
      shown.append(unseen(folder), rest);
      parts.push(shown);
      end = index + whole.length;
    }
  }
  if (parts.length > 0) text.replaceWith(...parts, text.data.slice(end));
}

const unseen = (textContent: string) => el("span", "markdown-folder", { textContent });

/** Takes the beginning of one of the folders off the end of a text. */
function hideUnfinished(text: Text, folders: readonly string[]): void {
  const lengths = folders.flatMap((folder) =>
    folder.split("").flatMap((_, index) => (text.data.endsWith(folder.slice(0, index + 1)) ? index + 1 : [])),
  );
  const start = text.length - Math.max(0, ...lengths);
  if (start === text.length || !new RegExp(`${BEFORE_KNOWN}$`).test(text.data.slice(0, start))) return;
  text.after(unseen(text.data.slice(start)));
  text.data = text.data.slice(0, start);
}
