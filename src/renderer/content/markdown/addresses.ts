/** Of a `file:` address; null when it names no file on this machine. */
function pathFromFileUrl(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  if (url.protocol !== "file:" || url.host) return null;
  try {
    return decodeURIComponent(url.pathname).replace(/^\/(?=[a-z]:)/i, "");
  } catch {
    return null;
  }
}

const isFileUrl = (value: string): boolean => /^file:/i.test(value);
const isDrivePath = (value: string): boolean => /^[a-z]:[\\/]/i.test(value);
const hasUrlScheme = (value: string): boolean => /^[a-z][a-z\d+.-]*:/i.test(value);

/**
 * The local file that an address names, as it is written there. An address with a host never counts: asking
 * for such a file would log on to whatever machine the text names.
 */
export function localFilePathFromUrl(value: string): string | null {
  const address = value.trim();
  if (isFileUrl(address)) return pathFromFileUrl(address) === null ? null : address;
  return /^\/(?![\\/])/.test(address) || isDrivePath(address) ? address : null;
}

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

/** Where the page gets the bytes of a local file; any other address as it is. */
export function localMediaUrlFromPath(path: string): string {
  const value = path.trim();
  const file = isFileUrl(value) ? pathFromFileUrl(value) : localFilePathFromUrl(value);
  return file ? `app-file://media/${encodeURIComponent(file)}` : value;
}
