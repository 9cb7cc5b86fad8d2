/*
 * Works out the home, documents and application data folders for the running system. Platform,
 * environment, home folder and file reader are passed in to the function that holds the rules, so
 * one machine can compute the answer for another platform.
 */
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import type { StandardFolders } from "./types.ts";

/** The user's folders as their system names them. */
export function standardFolders(): StandardFolders {
  return foldersOf(process.platform, process.env, homedir(), readOrEmpty);
}

export function foldersOf(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  home: string,
  read: (file: string) => string,
): StandardFolders {
  if (platform === "win32") {
    const { join } = path.win32;
    return {
      home,
      documents: join(home, "Documents"),
      appData: env.APPDATA ?? join(home, "AppData", "Roaming"),
    };
  }
  const { join } = path.posix;
  if (platform === "darwin") {
    return {
      home,
      documents: join(home, "Documents"),
      appData: join(home, "Library", "Application Support"),
    };
  }
  // An unset, empty or relative value counts as absent.
  const appData = absolute(env.XDG_CONFIG_HOME) ?? join(home, ".config");
  const named = env.XDG_DOCUMENTS_DIR ?? documentsLine(read(join(appData, "user-dirs.dirs")));
  // `$HOME` is replaced only as a whole first segment. With home `/home/a`, `$HOME/Dokumente`
  // gives `/home/a/Dokumente`, while `$HOMES/b` stays relative and so yields `/home/a/Documents`.
  const documents = absolute(named?.replace(/^\$HOME(?=\/|$)/, home)) ?? join(home, "Documents");
  return { home, documents, appData };
}

/** The desktop writes the names of translated folders here: `XDG_DOCUMENTS_DIR="$HOME/Dokumente"`. */
function documentsLine(text: string): string | undefined {
  return /^\s*XDG_DOCUMENTS_DIR="(.+)"\s*$/m.exec(text)?.[1];
}

function absolute(folder: string | undefined): string | null {
  return folder && path.posix.isAbsolute(folder) ? folder : null;
}

function readOrEmpty(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    // Without the file no line matches, and the default name applies.
    return "";
  }
}
