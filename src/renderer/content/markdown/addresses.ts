import { isDrivePath, isFileUrl, localFilePathFromUrl, pathFromFileUrl } from "../../base/index.ts";

export { localFilePathFromUrl, localMediaUrlFromPath } from "../../base/index.ts";

const hasUrlScheme = (value: string): boolean => /^[a-z][a-z\d+.-]*:/i.test(value);

/** Whether a text may stand as a link's or an image's address; answers the address to use. */
export function sanitizeUrl(value: string, kind: "link" | "image"): string | null {
  const address = value.trim();
  if (!address) return null;
  if (/^[/#]/.test(address) || isDrivePath(address)) return address;
  if (/^(?:https?|mailto):/i.test(address)) return address;
  if (isFileUrl(address)) return localFilePathFromUrl(address);
  if (kind === "image" && (/^data:image\//.test(address) || /^(?:app-file|blob):/i.test(address)))
    return address;
  return null;
}

/** What stands in a link's `href`. The browser would take a drive's letter for a scheme. */
export function linkAddress(address: string): string {
  return isDrivePath(address) ? `file:///${encodeURI(address.replaceAll("\\", "/"))}` : address;
}

function isRelativeLocalReference(value: string): boolean {
  return value !== "" && !/^[#/]/.test(value) && !hasUrlScheme(value) && !isDrivePath(value);
}

function localPathDirectory(path: string): string | null {
  const file = isFileUrl(path) ? pathFromFileUrl(path) : path.trim();
  if (!file || !localFilePathFromUrl(file)) return null;
  const slashed = file.replaceAll("\\", "/");
  const end = slashed.lastIndexOf("/");
  return end > 0 ? slashed.slice(0, end).replace(/\/+$/, "") : null;
}

function normalizeLocalPath(path: string): string {
  const [, drive = "", rest = ""] = /^([a-z]:(?=\/))?(.*)$/is.exec(path.replaceAll("\\", "/")) ?? [];
  const segments: string[] = [];
  for (const segment of rest.split("/")) {
    if (segment === "..") segments.pop();
    else if (segment && segment !== ".") segments.push(segment);
  }
  return `${drive}${rest.startsWith("/") ? "/" : ""}${segments.join("/")}`;
}

/** The file that a document at `basePath` means by a relative address. */
export function resolveRelativeLocalPath(value: string, basePath: string): string | null {
  const reference = value.trim();
  const directory = basePath && isRelativeLocalReference(reference) ? localPathDirectory(basePath) : null;
  return directory ? normalizeLocalPath(`${directory}/${reference}`) : null;
}
