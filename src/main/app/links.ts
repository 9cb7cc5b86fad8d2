import { existsSync, statSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { parseUrl } from "../../shared/addresses/index.ts";
import type { ShellSystem } from "../../shell/index.ts";
import { getLogger } from "../base/index.ts";

const log = getLogger("links");
const WEB_SCHEMES = new Set(["http:", "https:", "mailto:"]);

const logFailure = (error: unknown) =>
  log.warn("opening failed: %s", error instanceof Error ? error.message : error);

/** Hands a link of the page to the user's system. False when it is no web, mail or file address. */
export function openExternalUrl(system: ShellSystem, address: string): boolean {
  const url = parseUrl(address);
  if (!url) return false;
  if (url.protocol === "file:") return openLocalFileUrl(system, address);
  if (!WEB_SCHEMES.has(url.protocol)) return false;
  system.openExternal(url.href).catch(logFailure);
  return true;
}

/**
 * Opens a folder and shows a file in its folder. An address with a host is refused before the disk is asked:
 * on Windows the mere look at another machine's share hands that machine the user's login.
 */
export function openLocalFileUrl(system: ShellSystem, address: string): boolean {
  const url = parseUrl(address);
  if (url?.protocol !== "file:" || (url.host !== "" && url.host !== "localhost")) return false;
  let filePath: string;
  try {
    url.host = "";
    filePath = fileURLToPath(url);
  } catch {
    return false;
  }
  if (filePath.startsWith("\\\\")) return false;
  if (!existsSync(filePath)) return true;
  // A macOS application is a folder, and opening it would start it.
  const opens = statSync(filePath).isDirectory() && !/\.app\/?$/i.test(filePath);
  (opens ? system.openPath(filePath) : system.revealPath(filePath)).catch(logFailure);
  return true;
}
