import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";

/** The release whose plug-in types the engine would otherwise install from the network at its first session. */
const PLUGIN_PACKAGE = "@opencode-ai/plugin";
const PLUGIN_VERSION = "1.19.3";

export interface EngineHome {
  /** For `XDG_CONFIG_HOME`: the engine's settings folder lies inside it. */
  configHome: string;
  /** Where the engine looks for settings of its user; always empty. */
  userHome: string;
}

/**
 * Gives the engine a settings folder of its own, so that neither the user's engine settings nor plug-ins
 * reach the workbench. The prepared package entry spares the engine an installation of up to 25 s.
 */
export function prepareEngineHome(dataDir: string): EngineHome {
  const home = { configHome: path.join(dataDir, "config"), userHome: path.join(dataDir, "home") };
  const settings = path.join(home.configHome, "opencode");
  const installed = path.join(settings, "node_modules", ...PLUGIN_PACKAGE.split("/"));
  mkdirSync(home.userHome, { recursive: true });
  if (existsSync(path.join(installed, "package.json"))) return home;
  mkdirSync(installed, { recursive: true });
  const dependencies = { [PLUGIN_PACKAGE]: PLUGIN_VERSION };
  const lock = {
    name: "opencode",
    lockfileVersion: 3,
    requires: true,
    packages: { "": { dependencies }, [`node_modules/${PLUGIN_PACKAGE}`]: { version: PLUGIN_VERSION } },
  };
  writeFileSync(path.join(settings, "package.json"), JSON.stringify({ dependencies }));
  writeFileSync(path.join(settings, "package-lock.json"), JSON.stringify(lock));
  // Last, since its presence says that the folder is complete.
  const manifest = { name: PLUGIN_PACKAGE, version: PLUGIN_VERSION };
  writeFileSync(path.join(installed, "package.json"), JSON.stringify(manifest));
  return home;
}
