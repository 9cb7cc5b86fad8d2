/*
 * Finds the application's icon on disk, as a path for the window and as a data URL for the page.
 * Both look through `iconCandidates` in order and take the first file that exists.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { getLogger } from "../base/index.ts";
import { hostFacts, isPackaged, PROJECT_ROOT } from "../config/index.ts";

const log = getLogger("app-icon");
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/**
 * Holds only a success: after a null the next call searches and reads again.
 */
let cachedDataUrl: string | null = null;

export function iconCandidates(fileName: string): string[] {
  const resourcesDir = isPackaged() ? hostFacts()?.resourcesDir : undefined;
  const installed = resourcesDir
    ? [path.join(resourcesDir, "resources", fileName), path.join(resourcesDir, fileName)]
    : [];
  // Installed places come first; the project's own folder is the fallback, and the only candidate
  // when not packaged.
  return [...installed, path.join(PROJECT_ROOT, "resources", fileName)];
}

/** The icon file for the window, or undefined. */
export function resolveRuntimeIconPath(): string | undefined {
  // On Windows every place is tried for `icon.ico` before any is tried for `icon.png`.
  const names = process.platform === "win32" ? ["icon.ico", "icon.png"] : ["icon.png"];
  return names.flatMap(iconCandidates).find((candidate) => existsSync(candidate));
}

/** The icon as a data address for the page, which may not read local files. */
export function resolveRuntimeIconDataUrl(): string | null {
  if (cachedDataUrl) return cachedDataUrl;
  const file = iconCandidates("icon.png").find((candidate) => existsSync(candidate));
  if (!file) return null;
  try {
    const bytes = readFileSync(file);
    // The name alone proves nothing, so the first eight bytes must match before the content is
    // labelled `image/png`.
    if (bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) {
      cachedDataUrl = `data:image/png;base64,${bytes.toString("base64")}`;
      return cachedDataUrl;
    }
    log.warn("failed to load: %s", file);
  } catch (error) {
    log.warn("failed to load: %s", error instanceof Error ? error.message : file);
  }
  return null;
}
