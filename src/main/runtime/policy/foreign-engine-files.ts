import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";

const SETTINGS_FILES = ["opencode.json", "opencode.jsonc"];
const PLUGIN_FOLDERS = ["plugin", "plugins"];

/**
 * Engine settings and plug-ins that a workspace brings along. The engine runs such plug-ins with no way to
 * switch that off, so whoever opens a workspace that somebody else made would run their code.
 *
 * Looks in every folder up to the root of the disk. The engine stops at a repository's root, but a `.git` folder
 * that git doesn't accept (an empty one, another owner's, or without git at hand) doesn't stop it.
 */
export function findForeignEngineFiles(workspace: string): string[] {
  const found: string[] = [];
  for (let folder = path.resolve(workspace); ; folder = path.dirname(folder)) {
    found.push(...settingsIn(folder), ...engineFolderFiles(path.join(folder, ".opencode")));
    if (path.dirname(folder) === folder) return found;
  }
}

function settingsIn(folder: string): string[] {
  const files = SETTINGS_FILES.map((name) => path.join(folder, name)).filter((file) => existsSync(file));
  const generic = path.join(folder, "config.json");
  return listsPlugins(generic) ? [...files, generic] : files;
}

function engineFolderFiles(folder: string): string[] {
  const plugins = PLUGIN_FOLDERS.flatMap((name) => filesBelow(path.join(folder, name)));
  return [...settingsIn(folder), ...plugins.filter((file) => /\.[cm]?[jt]sx?$/.test(file))];
}

function filesBelow(folder: string): string[] {
  try {
    return readdirSync(folder).map((name) => path.join(folder, name));
  } catch {
    return [];
  }
}

/** Many programs keep a `config.json`; only one that names plug-ins concerns the engine. */
function listsPlugins(file: string): boolean {
  try {
    // The engine reads escapes in a key, and a comment between the key and its colon.
    const text = readFileSync(file, "utf8").replace(/\\u([\da-f]{4})/gi, (_escape, digits: string) =>
      String.fromCharCode(Number.parseInt(digits, 16)),
    );
    return /"plugins?"\s*[:/]/.test(text);
  } catch {
    return false;
  }
}
