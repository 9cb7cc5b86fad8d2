/** Folders that are never copied into a user's data or shipped: archives and checkouts bring them along. */
export const SHIP_IGNORE_DIR_NAMES: ReadonlySet<string> = new Set([
  "__MACOSX",
  "node_modules",
  ".git",
  ".github",
]);

/** Files that operating systems scatter. */
export const SHIP_IGNORE_FILE_NAMES: ReadonlySet<string> = new Set([".DS_Store", "Thumbs.db", "desktop.ini"]);

/** A link counts as no folder, wherever it leads: `isFolder` is what a directory listing says. */
export function isShipIgnoredEntry(name: string, isFolder: boolean): boolean {
  if (isFolder) return SHIP_IGNORE_DIR_NAMES.has(name);
  return SHIP_IGNORE_FILE_NAMES.has(name) || name.startsWith("._");
}
