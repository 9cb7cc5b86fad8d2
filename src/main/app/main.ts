import { readFileSync } from "node:fs";
import path from "node:path";
import {
  acquireInstanceLock,
  showFatal,
  standardFolders,
  startShell,
  WindowUnavailableError,
} from "../../shell/index.ts";
import { getLogger } from "../base/index.ts";
import { bindRuntimePaths, PROJECT_ROOT, setHostFacts, userDataPath } from "../config/index.ts";
import { bindSystemLocale, operatingSystemLocale } from "../preferences/index.ts";
import type { Application } from "./application.ts";
import { createMainWindow, focusMainWindow, mainWindowFrame } from "./main-window.ts";
import { runQuitSequence } from "./quit-sequence.ts";
import { runReadySequence } from "./ready-sequence.ts";

const log = getLogger("app");
const APP_NAME = "Tovix Workbench";

/** The data folder keeps its name when the display name changes, so that stored data never moves. */
function bindFolders(): void {
  const folders = standardFolders();
  const { version } = JSON.parse(readFileSync(path.join(PROJECT_ROOT, "package.json"), "utf8")) as {
    version: string;
  };
  const userData = path.join(folders.appData, "tovix-workbench");
  const bound = { userData, home: folders.home, documents: folders.documents };
  setHostFacts({ appVersion: version, isPackaged: false, folder: (name) => bound[name] });
  bindRuntimePaths(bound);
  bindSystemLocale(operatingSystemLocale);
}

async function main(): Promise<void> {
  bindFolders();
  const lock = await acquireInstanceLock(userDataPath());
  if (!lock) return;

  const shell = await startShell({
    appName: APP_NAME,
    userDataDir: userDataPath(),
    pageDir: path.join(PROJECT_ROOT, "dist", "renderer"),
    window: mainWindowFrame(),
  });
  const app: Application = {
    shell,
    window: null,
    focusWhenCreated: false,
    agentBootstrap: null,
    services: {},
  };

  let quitting = false;
  const quit = async (exitCode: number) => {
    if (quitting) return;
    quitting = true;
    lock.beginEnd();
    runQuitSequence(app);
    await shell.close();
    lock.release();
    process.exit(exitCode);
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void quit(0));

  const onWindowClosed = () => {
    if (process.platform !== "darwin") void quit(0);
  };
  let isReady = false;
  // On macOS the application outlives its window, and whoever opens it again gets a new one.
  lock.onSecondLaunch(() => {
    if (isReady && !app.window) createMainWindow(app, onWindowClosed).catch((error) => log.error(error));
    else focusMainWindow(app);
  });
  try {
    await runReadySequence(app, onWindowClosed);
    isReady = true;
  } catch (error) {
    // Without this the process would live on unseen and hold the lock, and every later launch would end at once.
    const reason = error instanceof Error ? error.message : String(error);
    const expected = error instanceof WindowUnavailableError;
    log.error(expected ? reason : `start failed: ${error instanceof Error ? error.stack : reason}`);
    await shell.dialogs.fatal(`${APP_NAME} could not start`, reason);
    await quit(1);
  }
}

void main().catch(async (error) => {
  const reason = error instanceof Error ? error.message : String(error);
  log.error(reason);
  await showFatal(`${APP_NAME} could not start`, reason);
  process.exit(1);
});
