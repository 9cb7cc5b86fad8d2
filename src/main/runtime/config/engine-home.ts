import { existsSync, mkdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { ENGINE_SESSION_VARIABLE } from "../../../shared/generated-media/index.ts";
import { writeFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

/** The release whose plug-in types the engine would otherwise install from the network at its first session. */
const PLUGIN_PACKAGE = "@opencode-ai/plugin";
const PLUGIN_VERSION = "1.19.3";

/** What the plug-in below gives back: name to the user's own value, null where the user has none. */
const USER_ENVIRONMENT = "TOVIX_USER_ENVIRONMENT";

/** By these the engine finds settings, plug-ins, sign-ins and packages that the user gave to an engine of their own. */
const ENGINE_FOLDERS = {
  XDG_CONFIG_HOME: "config",
  XDG_DATA_HOME: "data",
  XDG_STATE_HOME: "state",
  XDG_CACHE_HOME: "cache",
} as const;

/**
 * Has the engine's allocator keep small gaps for good, and larger freed memory for ten seconds. By default it returns
 * both to the system at every pause, and to get them again, page by page, takes half of the time that the engine needs
 * for a model request.
 */
const ALLOCATOR = { MIMALLOC_PURGE_HOLES: "0", MIMALLOC_PURGE_DELAY: "10000" };

/**
 * Runs inside the engine, which has read its folders and its password by then. Commands and tool servers work
 * for the user: they get the user's environment, and nothing by which a command could steer the engine that runs it.
 */
const USER_ENVIRONMENT_PLUGIN = `export const UserEnvironment = async () => {
  for (const [name, value] of Object.entries(JSON.parse(process.env.${USER_ENVIRONMENT} || "{}"))) {
    if (value === null) delete process.env[name];
    else process.env[name] = value;
  }
  delete process.env.OPENCODE_SERVER_PASSWORD;
  return {
    "shell.env": async (call, output) => {
      output.env.${ENGINE_SESSION_VARIABLE} = call.sessionID;
      for (const name of Object.keys(process.env)) {
        if (name.startsWith("OPENCODE_") || name === "${USER_ENVIRONMENT}") output.env[name] = undefined;
      }
    },
  };
};
`;

/**
 * Gives the engine folders of its own inside `dataDir` and the environment that leads it there, so that neither
 * the user's engine settings nor those of an opened workspace loosen it. The user's HOME stays as it is.
 */
export function prepareEngineHome(dataDir: string, userEnv: NodeJS.ProcessEnv): Record<string, string> {
  const settings = path.join(dataDir, ENGINE_FOLDERS.XDG_CONFIG_HOME, "opencode");
  const emptyHome = path.join(dataDir, "home");
  mkdirSync(emptyHome, { recursive: true });
  preparePluginPackage(settings);
  ensureFile(path.join(settings, "plugin", "user-environment.js"), USER_ENVIRONMENT_PLUGIN);

  const names = Object.keys({ ...ENGINE_FOLDERS, ...ALLOCATOR });
  return {
    ...Object.fromEntries(
      Object.entries(ENGINE_FOLDERS).map(([name, folder]) => [name, path.join(dataDir, folder)]),
    ),
    ...ALLOCATOR,
    [USER_ENVIRONMENT]: JSON.stringify(
      Object.fromEntries(names.map((name) => [name, userEnv[name] ?? null])),
    ),
    // Where the engine looks for further settings of its user. Commands still see the real HOME.
    OPENCODE_TEST_HOME: emptyHome,
    OPENCODE_DISABLE_PROJECT_CONFIG: "1",
    OPENCODE_DISABLE_EXTERNAL_SKILLS: "1",
    OPENCODE_DISABLE_MODELS_FETCH: "1",
    OPENCODE_DISABLE_AUTOUPDATE: "1",
  };
}

/** Where the engine keeps outputs that are too long for an answer, and sends the model to read them. */
export const engineOutputDir = (): string => userDataPath(OPEN_DATA.engineOutput);

/** What an installation would leave behind; it spares the first session up to 25 s. */
function preparePluginPackage(settings: string): void {
  const dependencies = { [PLUGIN_PACKAGE]: PLUGIN_VERSION };
  const packages = { "": { dependencies }, [`node_modules/${PLUGIN_PACKAGE}`]: { version: PLUGIN_VERSION } };
  const lock = { name: "opencode", lockfileVersion: 3, requires: true, packages };
  const manifest = { name: PLUGIN_PACKAGE, version: PLUGIN_VERSION };
  ensureFile(path.join(settings, "package.json"), JSON.stringify({ dependencies }));
  ensureFile(path.join(settings, "package-lock.json"), JSON.stringify(lock));
  ensureFile(path.join(settings, "node_modules", PLUGIN_PACKAGE, "package.json"), JSON.stringify(manifest));
}

function ensureFile(filePath: string, content: string): void {
  if (!existsSync(filePath) || readFileSync(filePath, "utf8") !== content) writeFileAtomic(filePath, content);
}
