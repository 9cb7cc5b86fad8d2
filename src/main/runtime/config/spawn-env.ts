import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";
import { rgPath } from "@vscode/ripgrep";
import {
  agentBinDir,
  bundledNodeModulesDir,
  bundleRuntimeDir,
  nodeBinaryPath,
  opencodeSharedDir,
  ownLibrariesDir,
  type ProductEnvironment,
  toEngineEnv,
  userDataPath,
  userHome,
} from "../../config/index.ts";
import { getLocale } from "../../preferences/index.ts";
import { findWindowBrowser, OWN_PROGRAMS_VARIABLE } from "../../runtime-packs/index.ts";
import { bundledBrowsersDir } from "./browser-runtime.ts";
import { prepareEngineHome } from "./engine-home.ts";
import {
  discoverHostExecutablePaths,
  platformPathCandidates,
  sanitizeExecutablePathEntries,
} from "./search-path.ts";
import type { SpawnEnvServices } from "./types.ts";

type Env = Record<string, string>;

/** The only variables of the application's own environment that the engine inherits. */
export const INHERIT_KEYS: readonly string[] = [
  ...["HOME", "USER", "LOGNAME", "SHELL", "TMPDIR", "LANG", "TZ"],
  "TOVIX_LOCALE",
  // The switches and limits of our plug-ins.
  ...["TOVIX_CONTEXT_GUARD", "TOVIX_CONTEXT_PART_MAX_CHARS", "TOVIX_EMPTY_ASSISTANT_HISTORY_GUARD"],
  ...["TOVIX_FILEPART_COERCE", "TOVIX_FILEPART_TEXT_MAX_CHARS", "TOVIX_LIVE_FILE_GUARD"],
  ...["TOVIX_LOOP_DETECT", "TOVIX_LOOP_NO_PROGRESS", "TOVIX_LOOP_PING_PONG", "TOVIX_SUBTASK_GUARD"],
  ...["TOVIX_TOOL_OUTPUT_GUARD", "TOVIX_TOOL_OUTPUT_MAX_CHARS"],
  ...["TOVIX_COMPACTION_AUTOCONTINUE", "TOVIX_SKIP_LINT_VERIFY"],
  // Where the set-up script of the film app may download from.
  ...["TOVIX_FFMPEG_URL", "TOVIX_FFMPEG_SHA256", "TOVIX_FONT_URL"],
  ...["HTTP_PROXY", "HTTPS_PROXY", "NO_PROXY", "ALL_PROXY"],
  ...["http_proxy", "https_proxy", "no_proxy", "all_proxy"],
  // A company's own certificate authority, which signs its internal web systems.
  ...["NODE_EXTRA_CA_CERTS", "NODE_USE_SYSTEM_CA"],
  "SSH_AUTH_SOCK",
  ...["DISPLAY", "XAUTHORITY", "WAYLAND_DISPLAY", "DBUS_SESSION_BUS_ADDRESS"],
  ...["USERPROFILE", "USERNAME", "APPDATA", "LOCALAPPDATA", "PROGRAMDATA", "SYSTEMROOT", "SYSTEMDRIVE"],
  ...["WINDIR", "COMSPEC", "PATHEXT", "HOMEDRIVE", "HOMEPATH", "TEMP", "TMP"],
  ...["PROCESSOR_ARCHITECTURE", "NUMBER_OF_PROCESSORS", "OS"],
];

export const INHERIT_PREFIXES: readonly string[] = ["LC_", "XDG_"];

/**
 * The complete environment of the engine, and so of every command and tool server that it starts. A failing
 * neighbour is thrown, unless only a comfort depends on it.
 */
export function buildAgentSpawnEnv(
  services: SpawnEnvServices,
  tovixEnv: ProductEnvironment = services.resolveTovixEnv(),
): Env {
  services.ensureRuntimeNodeShim();
  services.ensureZipLauncher();
  const bundle = bundleRuntimeDir();
  return {
    ...pickInheritedEnv(process.env),
    ...toEngineEnv(tovixEnv),
    ...services.getSearchSpawnEnv(),
    ...services.getRuntimeEnvExtras(),
    // After the settings that came with the product, since the user chose these.
    ...services.getMediaProviderSpawnEnv(),
    ...services.getConnectorBridgeEnvSync(),
    ...browserLibraries(bundle),
    ...textSettings(process.env),
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    PATH: programPath(services, bundle),
    [OWN_PROGRAMS_VARIABLE]: joinPath(ownPrograms(services, bundle)),
    TOVIX_USER_DATA_DIR: userDataPath(),
    ...shippedPackRoots(services),
    TOVIX_LOCALE: locale(),
    ...prepareEngineHome(opencodeSharedDir(), process.env),
  };
}

/** What of that environment a runtime pack changes that comes or goes, as one text. */
export const searchPathsNow = (services: SpawnEnvServices): string =>
  [programPath(services, bundleRuntimeDir()), ...services.getRuntimePythonPaths()].join(path.delimiter);

const programPath = (services: SpawnEnvServices, bundle: string): string =>
  joinPath([
    services.ensureGitLauncher(),
    ...ownPrograms(services, bundle),
    ...discoverHostExecutablePaths(process.platform, userHome(), process.env),
  ]);

function ownPrograms(services: SpawnEnvServices, bundle: string): string[] {
  const bundledNode = bundle && nodeBinaryPath(bundle);
  return [
    ...(bundledNode ? [path.dirname(bundledNode)] : []),
    services.runtimeBinDir(),
    ...services.getRuntimePathEntries(),
    agentBinDir(),
    // The engine would download its search tool where it finds none.
    path.dirname(rgPath),
  ];
}

/** For when the above fails: enough to answer the user, and shielded in the same way. */
export function buildFallbackSpawnEnv(tovixEnv: ProductEnvironment): Env {
  return {
    ...pickInheritedEnv(process.env),
    ...tovixEnv,
    PATH: joinPath([
      path.dirname(rgPath),
      ...platformPathCandidates(process.platform, userHome(), process.env),
    ]),
    ...prepareEngineHome(opencodeSharedDir(), process.env),
  };
}

/** Credentials, loader hooks and start-up options of the application's environment stay behind. */
export function pickInheritedEnv(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Env {
  const inherited = Object.entries(env).filter((entry): entry is [string, string] => {
    // Windows writes some of its names in mixed case.
    const name = platform === "win32" ? entry[0].toUpperCase() : entry[0];
    const listed = INHERIT_KEYS.includes(name) || INHERIT_PREFIXES.some((prefix) => name.startsWith(prefix));
    return listed && entry[1] !== undefined;
  });
  return Object.fromEntries(inherited);
}

/** Every tool reads and writes UTF-8, so that file names in any script come back unchanged. */
function textSettings(env: NodeJS.ProcessEnv): Env {
  const utf8 = (locale: string | undefined) => (locale && writesUtf8(locale) ? locale : "C.UTF-8");
  return {
    TERM: "dumb",
    NO_COLOR: "1",
    LANG: utf8(env.LANG),
    LC_ALL: utf8(env.LC_ALL || env.LANG),
    PYTHONIOENCODING: "utf-8",
    PYTHONUTF8: "1",
  };
}

const known = new Map<string, boolean>();

/** Under a locale that is named and not installed, each command begins with a warning, and prints names as numbers. */
function writesUtf8(locale: string): boolean {
  if (!known.has(locale)) {
    const env = { PATH: process.env.PATH, LC_ALL: locale };
    const { stdout } = spawnSync("locale", ["charmap"], { env, encoding: "utf8", timeout: 2000 });
    known.set(locale, stdout?.trim() === "UTF-8");
  }
  return known.get(locale) === true;
}

/** For a program of ours that drives a browser, outside the engine. */
export function browserProgramEnv(): Env {
  const windowBrowser = findWindowBrowser();
  return {
    ...pickInheritedEnv(process.env),
    ...browserLibraries(bundleRuntimeDir()),
    ...(windowBrowser && { TOVIX_SHELL_BROWSER: windowBrowser }),
  };
}

function browserLibraries(bundle: string): Env {
  if (!bundle) return {};
  const libraries = bundledNodeModulesDir(bundle);
  const browsers = bundledBrowsersDir(bundle);
  return {
    ...(existsSync(libraries) && {
      NODE_PATH: [ownLibrariesDir(), libraries].join(path.delimiter),
      TOVIX_PLAYWRIGHT_NODE_MODULES: libraries,
    }),
    ...(existsSync(browsers) && { PLAYWRIGHT_BROWSERS_PATH: browsers }),
  };
}

function shippedPackRoots(services: SpawnEnvServices): Env {
  try {
    const roots = services.bundledPacksRootCandidates().filter((root) => existsSync(root));
    return roots.length ? { TOVIX_BUNDLED_RUNTIME_PACK_ROOTS: roots.join(path.delimiter) } : {};
  } catch {
    return {};
  }
}

/** Skill scripts write to the user in this language. */
function locale(): string {
  try {
    return getLocale() || "en";
  } catch {
    return "en";
  }
}

const joinPath = (folders: readonly string[]) =>
  sanitizeExecutablePathEntries(folders, process.platform).join(path.delimiter);
