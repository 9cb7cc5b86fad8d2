import { readFileSync, utimesSync } from "node:fs";
import path from "node:path";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, namesIn, statOrNull, writeFileAtomic } from "../../base/index.ts";
import { APP_MANIFEST_FILE, readSmallRecord } from "../packs/app-manifest.ts";
import { broughtAt } from "./brought-files.ts";
import { installedCopiesOf } from "./installed-apps.ts";
import { STORE_FILE } from "./shipped-apps.ts";

/**
 * The programs of shipped apps change with the application, also when the version of their app stays, and only the present
 * ones get keys and network. Whoever has changed one since it was brought keeps it.
 */
export function renewBuiltPrograms(sources: string, builtScriptsDir: string): void {
  for (const source of namesIn(sources).map((name) => path.join(sources, name))) {
    const appId = textOf(readSmallRecord(path.join(source, APP_MANIFEST_FILE))?.appId);
    const programs = Object.entries(fieldsOf(readSmallRecord(path.join(source, STORE_FILE))?.builtScripts));
    for (const copy of appId ? installedCopiesOf(appId).instances : [])
      for (const [file, program] of programs)
        try {
          renew(copy.path, file, path.join(builtScriptsDir, `${textOf(program)}.cjs`));
        } catch (error) {
          getLogger("apps").warn("%s of %s was not renewed: %s", file, appId, errorMessage(error));
        }
  }
}

function renew(folder: string, file: string, source: string): void {
  const place = path.join(folder, file);
  const [brought, placed] = [broughtAt(folder), statOrNull(place)];
  if (!brought || !placed || placed.mtime > brought) return;
  const built = readFileSync(source);
  if (readFileSync(place).equals(built)) return;
  writeFileAtomic(place, built, { mode: 0o755 });
  utimesSync(place, brought, brought);
}
