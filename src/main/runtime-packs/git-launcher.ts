import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { writeFileAtomic } from "../base/index.ts";
import { isWindows } from "./folders.ts";
import { runtimeBinDir } from "./node-shim.ts";

/** For commands: the folders of the application's own programs, as a search path. */
export const OWN_PROGRAMS_VARIABLE = "TOVIX_PROGRAM_FOLDERS";

/** Under each of these names. */
const LAUNCHED = ["git", "node"];

const LAUNCHER = `#!/bin/sh
name=\${0##*/}
set -f
IFS=:
# Git sets this for all that it starts, also where it was called by its whole path.
if [ "$name" != git ] && [ -z "$GIT_EXEC_PATH" ]; then
  for folder in $PATH; do
    [ "$folder" = "\${0%/*}" ] || [ ! -x "$folder/$name" ] || exec "$folder/$name" "$@"
  done
fi
# What git starts, such as a hook, was written for the user's own programs: those of Tovix are found behind them.
users= own=
for folder in $PATH; do
  case :$${OWN_PROGRAMS_VARIABLE}: in
    *":$folder:"*) own=$own:$folder ;;
    *) [ -z "$folder" ] || [ "$folder" = "\${0%/*}" ] || users=$users:$folder ;;
  esac
done
PATH=$users$own
PATH=\${PATH#:}
exec "$name" "$@"
`;

/** The folder of a `git` and a `node` that commands find before any other. Empty on Windows, whose hooks get the same programs as commands. */
export function ensureGitLauncher(): string {
  if (isWindows) return "";
  const folder = path.join(runtimeBinDir(), "git");
  for (const file of LAUNCHED.map((name) => path.join(folder, name)))
    if (!existsSync(file) || readFileSync(file, "utf8") !== LAUNCHER)
      writeFileAtomic(file, LAUNCHER, { mode: 0o755 });
  return folder;
}
