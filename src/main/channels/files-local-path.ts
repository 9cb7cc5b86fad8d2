import path from "node:path";
import { fileURLToPath } from "node:url";

/** The absolute path that a path or file address names; empty for anything else. No folder is ever guessed. */
export function localPathOf(address: string): string {
  const trimmed = address.trim();
  if (!/^file:/i.test(trimmed)) return path.isAbsolute(trimmed) ? trimmed : "";
  try {
    return fileURLToPath(trimmed);
  } catch {
    return "";
  }
}
