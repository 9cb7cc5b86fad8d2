/* A program that the machine has counts as its pack. */

import { existsSync } from "node:fs";
import path from "node:path";
import { findBrowser } from "../../shell/browser/find-browser.ts";
import { resolveBundledRuntimeRoot, resolveSofficeDir } from "./base-runtime.ts";
import { findProgram, isWindows, realPathOr } from "./folders.ts";
import { PACK_SPECS, type PackSpec } from "./specs.ts";

/** An application that the desktop starts often has a short search path, and LibreOffice's installer adds to none. */
function hostFolders(): string[] {
  const usual = isWindows
    ? [path.join(process.env.ProgramFiles ?? "C:\\Program Files", "LibreOffice", "program")]
    : process.platform === "darwin"
      ? ["/opt/homebrew/bin", "/usr/local/bin", "/Applications/LibreOffice.app/Contents/MacOS"]
      : [];
  return [...(process.env.PATH ?? "").split(path.delimiter).filter(path.isAbsolute), ...usual];
}

export const findWindowBrowser = (): string | null =>
  findBrowser({ platform: process.platform, env: process.env, exists: existsSync });

/** The folder of the pack's program, where the base runtime or the machine has it; else empty. */
export function baseProvidedPackDir({ id, installKind, hostPrograms = [] }: PackSpec): string {
  if (installKind === "node-browser-runtime") {
    const browser = findWindowBrowser();
    return browser ? path.dirname(browser) : "";
  }
  const root = id === "libreoffice" && resolveBundledRuntimeRoot();
  const folders = [(root && resolveSofficeDir(root)) || [], hostFolders()].flat();
  const programs = hostPrograms.map((name) => findProgram(folders, name));
  return programs[0] && programs.every(Boolean) ? path.dirname(realPathOr(programs[0])) : "";
}

/** By pack id. */
export const baseProvidedRuntimePackMap = (): Map<string, string> =>
  new Map(
    Object.values(PACK_SPECS)
      .map((spec) => [spec.id, baseProvidedPackDir(spec)] as const)
      .filter(([, folder]) => folder),
  );
