export { browserOutputDir } from "./browser-runtime.ts";
export * from "./engine-choice.ts";
export * from "./engine-document.ts";
export { engineOutputDir, prepareEngineHome } from "./engine-home.ts";
export * from "./fingerprints.ts";
export { prepareLoginShellPath } from "./login-shell.ts";

export * from "./spawn-env.ts";
export { activeMcpConfigPath, removeActiveMcpConfig, writeActiveMcpConfig } from "./tool-servers.ts";
export type * from "./types.ts";
