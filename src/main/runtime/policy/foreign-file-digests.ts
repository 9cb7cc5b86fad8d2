import { readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { sha256Hex, statOrNull } from "../../base/index.ts";

const IMPORT = /(?:\bfrom|\bimport|\brequire)\s*\(?\s*["'`](\.{1,2}\/[^"'`\n]+)["'`]/g;
/** Settings list plug-ins by path, a package names its entry without a leading dot. */
const LISTED = /"((?:\.{1,2}\/|\/|[a-z]:[\\/]|file:)[^"\n]+)"/gi;
const PACKAGE_ENTRY = /"([^"\n]+\.[cm]?[jt]s)"/g;
const COMPLETIONS = ["", ".ts", ".js", ".mjs", ".cjs", "/package.json", "/index.ts", "/index.js"];

/**
 * The SHA-256 of each file and of the local files that it loads: a plug-in may stay as it is while the module
 * that it imports changes. Packages by name are not followed.
 */
export function digestWithImports(files: readonly string[]): Record<string, string> {
  const digests: Record<string, string> = {};
  const waiting = [...files];
  for (let file = waiting.pop(); file !== undefined; file = waiting.pop()) {
    if (file in digests) continue;
    const content = read(file);
    // A file that can't be read now counts as changed once it can.
    digests[file] = content ? sha256Hex(content) : "unreadable";
    if (content) waiting.push(...filesNamedIn(file, content.toString("utf8")));
  }
  return digests;
}

function read(file: string): Buffer | null {
  try {
    return readFileSync(file);
  } catch {
    return null;
  }
}

function filesNamedIn(file: string, text: string): string[] {
  const isSettings = /\.jsonc?$/.test(file);
  const patterns = !isSettings
    ? [IMPORT]
    : path.basename(file) === "package.json"
      ? [PACKAGE_ENTRY]
      : [LISTED];
  return patterns
    .flatMap((pattern) => [...text.matchAll(pattern)])
    .flatMap(([, named = ""]) => resolveFile(path.dirname(file), named));
}

function resolveFile(folder: string, named: string): string[] {
  const base = path.resolve(
    folder,
    named.startsWith("file://") ? pathOfUrl(named) : named.replace(/^file:/, ""),
  );
  const found = COMPLETIONS.map((completion) => base + completion).find((file) => statOrNull(file)?.isFile());
  return found === undefined ? [] : [found];
}

function pathOfUrl(address: string): string {
  try {
    return fileURLToPath(address);
  } catch {
    return address;
  }
}
