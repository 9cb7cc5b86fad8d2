import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import path from "node:path";
import { writeFileAtomic } from "../base/index.ts";
import { findProgram } from "./folders.ts";
import { runtimeBinDir } from "./node-shim.ts";

/** Comes with the C library, under one of these names. */
const UTF8_LOCALES = ["/usr/lib/locale/C.utf8", "/usr/lib/locale/C.UTF-8"];

const buildLauncher = (zip: string) => `#!/bin/sh
export LOCPATH="\${0%/*}/locales"
exec '${zip.replaceAll("'", "'\\''")}' "$@"
`;

/**
 * On Linux, `zip` takes names for UTF-8 only under "en_US.UTF-8", whatever locale is set. Where that is not installed, Windows garbles
 * the names that it writes, and it finds none that are marked as UTF-8: it would add a changed file a second time. So commands find a
 * `zip` that gets another locale by that name.
 */
export function ensureZipLauncher(): void {
  const launcher = path.join(runtimeBinDir(), "zip");
  const folders = (process.env.PATH ?? "").split(path.delimiter).filter(path.isAbsolute);
  const zip = findProgram(
    folders.filter((folder) => path.resolve(folder) !== runtimeBinDir()),
    "zip",
  );
  const locale = process.platform === "linux" && UTF8_LOCALES.find((place) => existsSync(place));
  if (!zip || !locale) {
    rmSync(launcher, { force: true });
    return;
  }
  const named = path.join(runtimeBinDir(), "locales", "en_US.UTF-8");
  if (!existsSync(named)) {
    mkdirSync(path.dirname(named), { recursive: true });
    rmSync(named, { force: true });
    symlinkSync(locale, named);
  }
  const content = buildLauncher(zip);
  if (!existsSync(launcher) || readFileSync(launcher, "utf8") !== content)
    writeFileAtomic(launcher, content, { mode: 0o755 });
}
