export { standardFolders } from "./folders.ts";
export { acquireInstanceLock, isDataFolderInUse, tryInstanceLock } from "./instance-lock.ts";
export { showFatal } from "./services/index.ts";
export { startShell } from "./start-shell.ts";
export type * from "./types.ts";
export { WindowUnavailableError } from "./unavailable.ts";
