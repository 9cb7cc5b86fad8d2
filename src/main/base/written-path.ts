import path from "node:path";
import { fileURLToPath } from "node:url";

/**
 * A path as an answer may mean it that writes it like a web address: "My%20Folder" for "My Folder". Null where that
 * makes no difference.
 */
export function withoutPercentCodes(written: string): string | null {
  try {
    const decoded = decodeURIComponent(written);
    return decoded === written ? null : decoded;
  } catch {
    return null;
  }
}

/** The absolute path that a path or file address names; empty for anything else. No folder is ever guessed. */
export function localPathOf(address: string): string {
  const text = address.trim();
  if (!/^file:/i.test(text)) return path.isAbsolute(text) ? path.normalize(text) : "";
  try {
    return fileURLToPath(text);
  } catch {
    // A share, another computer, or no address at all.
    return "";
  }
}
