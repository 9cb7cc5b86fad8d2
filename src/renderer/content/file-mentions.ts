import eye from "lucide-static/icons/eye.svg?raw";
import folder from "lucide-static/icons/folder.svg?raw";
import { parseUrl } from "../../shared/addresses/index.ts";
import { PLAIN_TEXT_EXTENSIONS } from "../../shared/text-files/index.ts";
import { el, icon, isFileUrl, localFilePathFromUrl, t } from "../base/index.ts";
import { openLocalFile, revealLocalFileInFolder } from "./local-files.ts";

export interface FileMention {
  path: string;
  ext: string;
  /** The system has a program that shows such a file; any other is shown in its folder. */
  previewable: boolean;
}

/** A file of the turn, which an answer may name without its folder. */
export interface NamedFile {
  readonly type?: string;
  readonly path?: unknown;
  readonly relativePath?: unknown;
  readonly fileName?: unknown;
}

const PREVIEWABLE = new Set(
  "svg png jpg jpeg gif webp bmp tif tiff pdf html htm md txt csv json mp4 webm mp3 wav docx xlsx pptx doc xls ppt ics vcf odt ods odp rtf epub tsv eml".split(
    " ",
  ),
);
const ARCHIVES = ["zip", "gz", "tar", "tgz", "7z", "rar"];
const REVEALED = new Set("zip gz tar tgz 7z rar db sqlite exe dmg bin iso".split(" "));

const NOT_IN_A_PATH = /[<>|*?"\r\n]/;
const NOT_IN_A_NAME = /[\s:]/;

function extensionOf(path: string): string {
  const name = (isFileUrl(path) && parseUrl(path)?.pathname) || path;
  return /\.([a-z\d]{1,8})$/i.exec(name)?.[1]?.toLowerCase() ?? "";
}

/** The file that a piece of code names; null for version numbers, source files and all else. */
export function fileMentionInfo(text: string): FileMention | null {
  const path = text.trim();
  if (NOT_IN_A_PATH.test(path)) return null;
  if (!localFilePathFromUrl(path) && NOT_IN_A_NAME.test(path)) return null;
  const ext = extensionOf(path);
  const previewable = PREVIEWABLE.has(ext);
  return previewable || REVEALED.has(ext) ? { path, ext, previewable } : null;
}

/** The paths behind the names that a turn gave its files. Of two files with one name the first has it. */
function pathsByName(files: readonly NamedFile[]): Map<string, string> {
  const paths = new Map<string, string>();
  for (const { path, relativePath, fileName } of files) {
    if (typeof path !== "string" || !localFilePathFromUrl(path)) continue;
    for (const name of [path, relativePath, fileName]) {
      const alias = typeof name === "string" ? name.trim() : "";
      if (alias && !paths.has(alias)) paths.set(alias, path);
    }
  }
  return paths;
}

/** What will be opened decides what is done with it, not the name that an answer gives it. */
function canOpen(path: string): boolean {
  const extension = extensionOf(path.trim());
  return PREVIEWABLE.has(extension) || PLAIN_TEXT_EXTENSIONS.has(`.${extension}`);
}

/** Whether it is a file that a person reads or unpacks. Any other is shown in its folder: opening might run it. */
export const isOpenable = (path: string): boolean => canOpen(path) || ARCHIVES.includes(extensionOf(path));

export function showFile(path: string): void {
  void (isOpenable(path) ? openLocalFile : revealLocalFileInFolder)(path);
}

function createMentionButton(path: string, name: string, sessionId: string): HTMLButtonElement {
  const label = t(canOpen(path) ? "file.preview" : "file.reveal");
  const button = el("button", "file-mention-action", {
    type: "button",
    title: label,
    "aria-label": `${label}: ${name}`,
    "data-path": path,
    onClick(event: MouseEvent) {
      event.preventDefault();
      event.stopPropagation();
      // A later render may have given this button to another file.
      const { path: current = "" } = button.dataset;
      void (canOpen(current) ? openLocalFile : revealLocalFileInFolder)(current, sessionId);
    },
  });
  button.append(icon(canOpen(path) ? eye : folder));
  return button;
}

/** Puts a button beside each piece of code that names a file which the person can look at. */
export function enhanceFileMentions(
  root: ParentNode | null,
  sessionId: string,
  files: readonly NamedFile[] = [],
): void {
  const codes = root?.querySelectorAll<HTMLElement>("code") ?? [];
  if (codes.length === 0) return;
  const named = pathsByName(files);
  for (const code of codes) {
    if (code.dataset.fileAction === "1" || code.closest("pre")) continue;
    const name = code.textContent.trim();
    const known = named.get(name);
    // Only a name that the turn knows may have spaces: in other code they part words.
    if (!known && !fileMentionInfo(name)) continue;
    const path = known ?? localFilePathFromUrl(name);
    if (!path) continue;
    code.dataset.fileAction = "1";
    const place = el("span", "file-mention");
    code.replaceWith(place);
    place.append(code, createMentionButton(path, name, sessionId));
  }
}
