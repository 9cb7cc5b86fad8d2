/*
 * The runtime that ships with the application. Ours holds Node.js and its libraries; one that `TOVIX_RUNTIME_ROOT`
 * names may hold Python, uv and LibreOffice, which are then handed to the agent too.
 */

import path from "node:path";
import { fieldsOf } from "../../shared/values/index.ts";
import { readJsonFile } from "../base/index.ts";
import { bundleFolderCandidates } from "../config/index.ts";
import { existingIn, holding, isWindows, programFile, subfolderNames } from "./folders.ts";

const WINDOWS_LIBRARIES = "venv/Lib/site-packages";
const OFFICE_LAYOUTS = [
  "LibreOffice.app/Contents/MacOS",
  "usr-lib/program",
  "program",
  "Program",
  "opt/libreoffice/program",
];

/** Null when no candidate has a manifest that names a platform. */
export function resolveBundledRuntimeRoot(): string | null {
  const candidates = [process.env.TOVIX_RUNTIME_ROOT ?? [], bundleFolderCandidates("runtime")].flat();
  return candidates.find((root) => root && namesPlatform(root)) ?? null;
}

function namesPlatform(root: string): boolean {
  const manifest = readJsonFile(path.join(root, "runtime-manifest.json"));
  return manifest.state === "ok" && Boolean(fieldsOf(manifest.value).platform);
}

/** On Windows the virtual environment's own launcher needs a file that an installed application may not rewrite. */
function relocatablePython(root: string): string | undefined {
  if (!isWindows) return undefined;
  return subfolderNames(path.join(root, "python"))
    .filter((name) => /^cpython-/i.test(name))
    .flatMap((name) => existingIn(path.join(root, "python", name), ["python.exe", "python/python.exe"]))[0];
}

export function resolveVenvPython(root = resolveBundledRuntimeRoot()): string | null {
  if (!root) return null;
  const [ofVenv] = existingIn(root, [isWindows ? "venv/Scripts/python.exe" : "venv/bin/python3"]);
  return relocatablePython(root) ?? ofVenv ?? null;
}

/** What the relocatable interpreter does not find by itself. */
export const getBundledPythonPathsAtRoot = (root: string | null): string[] =>
  root && relocatablePython(root) ? existingIn(root, [WINDOWS_LIBRARIES]) : [];

export const resolveBundledUv = (root: string): string | null =>
  existingIn(root, [path.join("bin", programFile("uv"))])[0] ?? null;

/** The folders with `soffice` in an unpacked LibreOffice of any platform. */
export const libreOfficeDirsIn = (folder: string): string[] =>
  existingIn(folder, OFFICE_LAYOUTS).filter(holding("soffice"));

export const resolveSofficeDir = (root: string): string | undefined =>
  libreOfficeDirsIn(path.join(root, "libreoffice"))[0];

/** Python's browser driver brings a `node` of its own. */
function resolveBundledNodeDir(root: string): string | undefined {
  const libraries = isWindows
    ? [WINDOWS_LIBRARIES]
    : subfolderNames(path.join(root, "venv", "lib"))
        .filter((name) => name.startsWith("python3."))
        .map((name) => `venv/lib/${name}/site-packages`);
  return libraries.map((folder) => path.join(root, folder, "playwright", "driver")).find(holding("node"));
}

/** Highest priority first. */
export function basePathEntries(root: string): string[] {
  const python = isWindows ? resolveVenvPython(root) : null;
  return [
    existingIn(root, ["bin"]),
    python ? path.dirname(python) : [],
    existingIn(root, [isWindows ? "venv/Scripts" : "venv/bin"]),
    resolveSofficeDir(root) ?? [],
    resolveBundledNodeDir(root) ?? [],
  ].flat();
}
