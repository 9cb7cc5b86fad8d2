import { statSync } from "node:fs";
import path from "node:path";
import { loginShellPathEntries } from "./login-shell.ts";

const MAX_PATH_ENTRIES = 96;
const MAX_ENTRY_CHARS = 4096;

/** Where programs of the user live under the home folder, whatever the installation of the system says. */
const HOME_PROGRAMS = [".local/bin", ".cargo/bin", ".bun/bin", ".npm-global/bin", "go/bin"];
const MAC_FOLDERS = [
  "/usr/bin",
  "/bin",
  "/usr/sbin",
  "/sbin",
  "/opt/homebrew/bin",
  "/opt/homebrew/sbin",
  "/usr/local/bin",
  "/usr/local/sbin",
  "/opt/local/bin",
  "/opt/local/sbin",
];
const LINUX_FOLDERS = [
  "/usr/bin",
  "/bin",
  "/usr/sbin",
  "/sbin",
  "/usr/local/bin",
  "/usr/local/sbin",
  "/snap/bin",
  "/var/lib/flatpak/exports/bin",
];
const WINDOWS_FOLDERS = ["System32", "System32\\WindowsPowerShell\\v1.0", "System32\\Wbem"];

export function splitPathValue(value: string, platform: NodeJS.Platform): string[] {
  return value.split(platform === "win32" ? ";" : ":");
}

/** Keeps absolute, existing folders in their order, each once. */
export function sanitizeExecutablePathEntries(
  entries: Iterable<string>,
  platform: NodeJS.Platform,
  isDirectory: (folder: string) => boolean = isExistingDirectory,
): string[] {
  const rules = platform === "win32" ? path.win32 : path.posix;
  const seen = new Set<string>();
  const kept: string[] = [];
  for (const entry of entries) {
    const folder = String(entry ?? "").trim();
    if (!folder || folder.length > MAX_ENTRY_CHARS || !rules.isAbsolute(folder)) continue;
    // Unlike "normalize", this also drops a separator at the end.
    const normalized = rules.resolve(folder);
    const key = platform === "win32" ? normalized.toLowerCase() : normalized;
    if (seen.has(key) || !isDirectory(normalized)) continue;
    seen.add(key);
    kept.push(normalized);
    if (kept.length === MAX_PATH_ENTRIES) break;
  }
  return kept;
}

/** The folders that the application itself was started with, in their order, then the platform's well-known ones. */
export function platformPathCandidates(
  platform: NodeJS.Platform,
  home: string,
  env: NodeJS.ProcessEnv,
): string[] {
  return behindUsers(splitPathValue(env.PATH ?? "", platform), platform, home, env);
}

function behindUsers(
  users: readonly string[],
  platform: NodeJS.Platform,
  home: string,
  env: NodeJS.ProcessEnv,
): string[] {
  // Those of a package stand first while npm starts the application, and are no choice of the user's.
  const isOfPackage = (folder: string) => /[\\/]node_modules[\\/]/.test(folder);
  return [
    ...users.filter((folder) => !isOfPackage(folder)),
    ...wellKnownFolders(platform, home, env),
    ...users.filter(isOfPackage),
  ];
}

function wellKnownFolders(platform: NodeJS.Platform, home: string, env: NodeJS.ProcessEnv): string[] {
  if (platform === "win32") {
    const windows = env.WINDIR || env.SYSTEMROOT || "C:\\Windows";
    return WINDOWS_FOLDERS.map((folder) => path.win32.join(windows, folder));
  }
  const atHome = (folders: readonly string[]) => folders.map((folder) => path.posix.join(home, folder));
  if (platform === "darwin") return [...MAC_FOLDERS, ...atHome(HOME_PROGRAMS)];
  return [
    ...LINUX_FOLDERS,
    ...atHome([...HOME_PROGRAMS, ".nix-profile/bin"]),
    "/nix/var/nix/profiles/default/bin",
  ];
}

/**
 * Every folder in which the user's own programs are found, in the order of their terminal: a command must not find another
 * Python than they do.
 */
export function discoverHostExecutablePaths(
  platform: NodeJS.Platform,
  home: string,
  env: NodeJS.ProcessEnv,
): string[] {
  const inherited = splitPathValue(env.PATH ?? "", platform);
  const ofShell = loginShellPathEntries(platform, home, env);
  // Who starts it from a terminal may have set up more there. From the desktop it lacks what only the shell adds.
  const isFromTerminal = ofShell.every((folder) => inherited.includes(folder));
  const users = isFromTerminal ? inherited : [...ofShell, ...inherited];
  return sanitizeExecutablePathEntries(behindUsers(users, platform, home, env), platform);
}

function isExistingDirectory(folder: string): boolean {
  try {
    return statSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false;
  } catch {
    return false;
  }
}
