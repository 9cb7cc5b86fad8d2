/*
 * Finds and loads the browser library at run time; the import of its types above leaves nothing
 * behind in the running program. Node's ordinary lookup from this module comes first, then the
 * folders that the environment names, in order. Each failure is noted instead of thrown, and the
 * notes end up in the error if no place works.
 */
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import type { BrowserType } from "playwright-core";
import { firstText } from "../../../shared/values/index.ts";
import { type Environment, errorText } from "../../base/index.ts";

const LIBRARY = "playwright-core";
const FOLDER_VARIABLES = ["TOVIX_PLAYWRIGHT_NODE_MODULES", "PLAYWRIGHT_NODE_MODULES", "NODE_PATH"];
const NOTES_IN_MESSAGE = 12;

export interface BrowserLibrary {
  readonly chromium: BrowserType;
  /** "default", or the module folder that it was loaded from. */
  readonly __tovixPlaywrightSource: string;
}

export class MissingLibrary extends Error {
  readonly code = "PLAYWRIGHT_NODE_MISSING";
  readonly tried: readonly string[];

  constructor(tried: readonly string[]) {
    super(
      "The browser-automation module was not found. Set TOVIX_PLAYWRIGHT_NODE_MODULES to the web runtime's " +
        `module folder, or install the web runtime pack. Tried sources: ${tried.slice(0, NOTES_IN_MESSAGE).join("; ")}`,
    );
    // Holds every note, while the message stops after twelve.
    this.tried = tried;
  }
}

/** Never the working folder: a workspace that was cloned from a stranger could bring a library of its own. */
export function candidatePlaywrightLocations(env: Environment = process.env) {
  // One variable may list several folders. An unset one gives an empty path, which the filter
  // below drops because it isn't absolute.
  const folders = FOLDER_VARIABLES.flatMap((reason) =>
    (env[reason] ?? "").split(path.delimiter).map((folder) => ({ path: folder.trim(), reason })),
  );
  const root = env.TOVIX_RUNTIME_ROOT;
  if (root) folders.push({ path: path.join(root, "web", "node_modules"), reason: "TOVIX_RUNTIME_ROOT" });
  // Of equal folders the first stays, so its variable is the one named in the notes.
  return folders.filter(
    (folder, index) =>
      path.isAbsolute(folder.path) && folders.findIndex((one) => one.path === folder.path) === index,
  );
}

/** Takes half a second, so call it only when a page is needed. Throws `MissingLibrary`. */
export function requirePlaywright(env: Environment = process.env): BrowserLibrary {
  const tried: string[] = [];
  const load = (name: string, reason: string, source: string): BrowserLibrary | null => {
    try {
      // An ES module has no `require` of its own, and this one takes a package name as well as an
      // absolute folder.
      return { ...createRequire(import.meta.url)(name), __tovixPlaywrightSource: source };
    } catch (error) {
      tried.push(
        `${reason}: ${firstText(error instanceof Error && "code" in error && error.code, errorText(error))}`,
      );
      return null;
    }
  };
  const nearby = load(LIBRARY, "default", "default");
  if (nearby) return nearby;
  for (const { path: folder, reason } of candidatePlaywrightLocations(env)) {
    const place = path.join(folder, LIBRARY);
    // Tells a folder without the library from one whose library fails to load, which `load` notes
    // with its error.
    if (!existsSync(path.join(place, "package.json"))) {
      tried.push(`${reason}: missing`);
      continue;
    }
    const library = load(place, reason, folder);
    if (library) return library;
  }
  throw new MissingLibrary(tried);
}
