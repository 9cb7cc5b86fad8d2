/* What the engine, and so every command of the agent, gets to know of the base runtime and the packs. */

import path from "node:path";
import { extractorScriptPath } from "../config/index.ts";
import {
  basePathEntries,
  getBundledPythonPathsAtRoot,
  libreOfficeDirsIn,
  resolveBundledRuntimeRoot,
  resolveSofficeDir,
} from "./base-runtime.ts";
import { resolveCjkFontPath } from "./cjk-font.ts";
import { distinctFolders, existingIn, joinSearchPath, subfolderNames } from "./folders.ts";
import { baseProvidedPackDir, findWindowBrowser } from "./host-programs.ts";
import { effectivePackEntries, type RuntimePackEntry } from "./installed-packs.ts";
import { packSpec } from "./specs.ts";

type Env = Record<string, string>;

/**
 * Entries with an empty `dir` are left out: joined to an empty folder, a relative path such as
 * `bin` would be looked up in the current working folder.
 */
const packsWithFolder = () => effectivePackEntries().filter(({ dir }) => dir);

/** Earlier versions recorded Python packs that have no specification any more. */
function isPythonPack({ id }: RuntimePackEntry): boolean {
  const spec = packSpec(id);
  // An id without a specification counts as a Python pack, so its folder still gets onto Python's
  // search path; a known pack counts only when its `pythonPath` is exactly true.
  return spec ? spec.pythonPath === true : true;
}

/** Where a Python pack keeps its programs and the native libraries that its modules load. */
export const pythonLibraryFolders = (packDir: string): string[] =>
  existingIn(packDir, ["bin", "Scripts", ...subfolderNames(packDir).filter((name) => /\.libs$/i.test(name))]);

/**
 * The pack's own folder is tried before its `libreoffice` subfolder, so a layout found directly in
 * the pack comes first in the result.
 */
export const libreOfficeDirsOfPack = (packDir: string): string[] =>
  [packDir, path.join(packDir, "libreoffice")].flatMap(libreOfficeDirsIn);

const packLibreOfficeDirs = (packs: readonly RuntimePackEntry[]): string[] =>
  packs.filter(({ id }) => id === "libreoffice").flatMap(({ dir }) => libreOfficeDirsOfPack(dir));

/** Python's search path: the packs, then the base runtime. */
export const getRuntimePythonPaths = (): string[] =>
  pythonPathsOf(resolveBundledRuntimeRoot(), packsWithFolder());

function pythonPathsOf(root: string | null, packs: readonly RuntimePackEntry[]): string[] {
  // A pack without a specification or a priority ranks as 0. `filter` makes a new array, so
  // sorting it leaves the caller's list alone, and equal ranks keep their order: priorities 0, 10,
  // 0 become 10, 0, 0.
  const priority = ({ id }: RuntimePackEntry) => packSpec(id)?.pythonPathPriority ?? 0;
  const ranked = packs.filter(isPythonPack).sort((one, other) => priority(other) - priority(one));
  // Python takes a module from the first folder that has it, so a pack's copy wins over the one in
  // the base runtime.
  return [...ranked.map(({ dir }) => dir), ...getBundledPythonPathsAtRoot(root)];
}

/** Highest priority first. */
export function getRuntimePathEntries(): string[] {
  const root = resolveBundledRuntimeRoot();
  const packs = packsWithFolder();
  // Here the base runtime comes before the packs, the reverse of Python's search path. A folder
  // that is reached twice keeps its first, higher place.
  return distinctFolders([
    ...(root ? basePathEntries(root) : []),
    ...packLibreOfficeDirs(packs),
    ...packs.flatMap((pack) => [
      ...existingIn(pack.dir, packSpec(pack.id)?.pathEntries ?? []),
      ...(isPythonPack(pack) ? pythonLibraryFolders(pack.dir) : []),
    ]),
  ]);
}

export function getRuntimeEnvExtras(): Env {
  const root = resolveBundledRuntimeRoot();
  const packs = packsWithFolder();
  // Order matters, as a later entry replaces an earlier one of the same name: a pack's variable
  // can replace `PYTHONPATH`, and the LibreOffice variables replace those of a pack. LibreOffice
  // itself is taken from the base runtime, else from a pack, else from the host.
  const variables = {
    TOVIX_RUNTIME_ROOT: root,
    PYTHONPATH: joinSearchPath(pythonPathsOf(root, packs)),
    ...Object.fromEntries(packs.flatMap(packVariables)),
    ...libreOfficeVariables(
      (root && resolveSofficeDir(root)) || packLibreOfficeDirs(packs)[0] || hostLibreOfficeDir(),
    ),
    TOVIX_CJK_FONT_PATH: resolveCjkFontPath(),
    TOVIX_EXTRACT_SCRIPT: extractorScriptPath(),
    TOVIX_SHELL_BROWSER: findWindowBrowser(),
  };
  // Null, undefined and empty values are dropped, so a child finds such a variable absent from
  // these extras, not set to an empty text.
  return Object.fromEntries(
    Object.entries(variables).flatMap(([name, value]) => (value ? [[name, value]] : [])),
  );
}

/** For a child of the main process that may start the runtime's Python. */
export const getBundledPythonEnv = (): Env => ({
  PATH: joinSearchPath([...getRuntimePathEntries(), process.env.PATH]),
  PYTHONPATH: joinSearchPath(getRuntimePythonPaths()),
});

/**
 * A variable is set only when the path it would name exists in the pack.
 */
const packVariables = ({ id, dir }: RuntimePackEntry): [name: string, value: string][] =>
  Object.entries(packSpec(id)?.envEntries ?? {}).flatMap(([name, relative]) =>
    existingIn(dir, [relative]).map((place): [string, string] => [name, place]),
  );

function hostLibreOfficeDir(): string {
  const spec = packSpec("libreoffice");
  return spec ? baseProvidedPackDir(spec) : "";
}

/** LibreOffice then needs no display and does not wait for printers. */
export const headlessOfficeEnv = (): Env => ({
  SAL_USE_VCLPLUGIN: process.env.SAL_USE_VCLPLUGIN || "svp",
  SAL_DISABLE_SYNCHRONOUS_PRINTER_DETECTION: process.env.SAL_DISABLE_SYNCHRONOUS_PRINTER_DETECTION || "1",
});

function libreOfficeVariables(programDir: string): Env {
  if (!programDir) return {};
  // `path.join` resolves the `..`, so `X.app/Contents/MacOS` leads to `X.app/Contents/Resources`.
  // Where that is missing, and for any other layout, `UNO_PATH` is the program folder itself.
  const [resources] = path.basename(programDir) === "MacOS" ? existingIn(programDir, ["../Resources"]) : [];
  return { TOVIX_LIBREOFFICE_PROGRAM: programDir, UNO_PATH: resources ?? programDir, ...headlessOfficeEnv() };
}
