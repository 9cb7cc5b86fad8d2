import { isUrl } from "../../shared/addresses/index.ts";
/** Of a `file:` address; null when it names no file on this machine. */
export function pathFromFileUrl(address: string): string | null {
  if (!isUrl(address)) return null;
  const url = new URL(address);
  if (url.protocol !== "file:" || url.host) return null;
  try {
    return decodeURIComponent(url.pathname).replace(/^\/(?=[a-z]:)/i, "");
  } catch {
    return null;
  }
}

export const isFileUrl = (value: string): boolean => /^file:/i.test(value);
export const isDrivePath = (value: string): boolean => /^[a-z]:[\\/]/i.test(value);
/**
 * The local file that an address names, as it is written there. An address with a host never counts: asking
 * for such a file would log on to whatever machine the text names.
 */
export function localFilePathFromUrl(value: string): string | null {
  const address = value.trim();
  if (isFileUrl(address)) return pathFromFileUrl(address) === null ? null : address;
  return /^\/(?![\\/])/.test(address) || isDrivePath(address) ? address : null;
}

/** Where the page gets the bytes of a local file; any other address as it is. */
export function localMediaUrlFromPath(path: string): string {
  const value = path.trim();
  const file = isFileUrl(value) ? pathFromFileUrl(value) : localFilePathFromUrl(value);
  return file ? `app-file://media/${encodeURIComponent(file)}` : value;
}
