import { readFileSync } from "node:fs";
import path from "node:path";
import { setFlagsFromString } from "node:v8";
import { CONTROL_FILE_NAME, WITHOUT_WINDOW_FLAG } from "../../shared/control/index.ts";
import {
  acquireInstanceLock,
  type DesktopShell,
  type InstanceLock,
  showFatal,
  standardFolders,
  startShell,
  tryInstanceLock,
  WindowUnavailableError,
} from "../../shell/index.ts";
import { errorMessage, getLogger, redactSecrets } from "../base/index.ts";
import { bindRuntimePaths, PROJECT_ROOT, setHostFacts, userDataPath } from "../config/index.ts";
import { bindSystemLocale, getLocale, operatingSystemLocale } from "../preferences/index.ts";
import { catchLastErrors } from "./last-error.ts";
import { LifeCycle } from "./life-cycle.ts";
import { MainWindow, mainWindowFrame } from "./main-window.ts";
import { adviceAbout } from "./start-failure.ts";
import { adoptSystemCertificates } from "./system-certificates.ts";
import { adoptSystemProxy } from "./system-proxy.ts";

const log = getLogger("app");
const APP_NAME = "Tovix Workbench";
const FATAL_TITLES = {
  start: { en: `${APP_NAME} could not start`, "zh-CN": `${APP_NAME} 无法启动`, ar: `تعذّر تشغيل ${APP_NAME}` },
  run: {
    en: `${APP_NAME} met an error and has to close`,
    "zh-CN": `${APP_NAME} 遇到错误，需要关闭`,
    ar: `واجه ${APP_NAME} خطأ ويجب إغلاقه`,
  },
};

// Its helper threads compete with engine, tools and browser, and this thread would stand still until the last is done.
setFlagsFromString("--no-parallel-scavenge");
// `fetch` parses answers in WebAssembly. Optimizing that takes a third of a second, and saves microseconds an answer.
setFlagsFromString("--liftoff-only");
// After a quick start V8 would let garbage pile up to four times the memory in use, which takes some thirty turns.
setFlagsFromString("--heap-growing-percent=30");

const lifeCycle = new LifeCycle();
/** What the areas stand on, as far as the start has come. */
const ground: { lock?: InstanceLock; shell?: DesktopShell } = {};
let isWindowless = process.argv.includes(WITHOUT_WINDOW_FLAG);
let shuttingDown: Promise<void> | undefined;

/** The data folder keeps its name when the display name changes, so that stored data never moves. */
function bindFolders(): void {
  const folders = standardFolders();
  const { version, packaged } = JSON.parse(readFileSync(path.join(PROJECT_ROOT, "package.json"), "utf8")) as {
    version: string;
    /** Written by `npm run package`. */
    packaged?: true;
  };
  const userData = path.join(folders.appData, "tovix-workbench");
  const bound = { userData, home: folders.home, documents: folders.documents };
  setHostFacts({ appVersion: version, isPackaged: packaged === true, folder: (name) => bound[name] });
  bindRuntimePaths(bound);
  bindSystemLocale(operatingSystemLocale);
}

async function main(): Promise<void> {
  bindFolders();
  // The headless runner reads there where to send its run, whichever process comes to hold the data folder.
  if (isWindowless) await tellRunner({ controlFile: path.join(userDataPath(), CONTROL_FILE_NAME) });
  const lock = await (isWindowless ? tryInstanceLock : acquireInstanceLock)(userDataPath());
  if (!lock) return;
  ground.lock = lock;

  adoptSystemCertificates();
  const proxyIsKnown = adoptSystemProxy();
  const shell = await startShell({
    appName: APP_NAME,
    userDataDir: userDataPath(),
    pageDir: path.join(PROJECT_ROOT, "dist", "renderer"),
    ...(!isWindowless && { window: mainWindowFrame() }),
  });
  ground.shell = shell;

  const quit = () => void shutDown().finally(() => process.exit(process.exitCode));
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);

  const window = new MainWindow(shell, () => {
    if (process.platform !== "darwin" && !lifeCycle.isStopping) quit();
  });
  // Loaded only now, so that the browser starts beside it.
  const { runReadySequence } = await import("./ready-sequence.ts");
  await proxyIsKnown;
  if (lifeCycle.isStopping) return;
  const app = { shell, lifeCycle, getWindow: () => window.current, isWindowless: () => isWindowless, quit };
  await runReadySequence(app, () => window.open());

  // On macOS the application outlives its window, and for the headless runner it starts without one.
  const show = async () => {
    isWindowless = false;
    if (window.current) window.focus();
    else await window.open();
    await lifeCycle.reach("windowOpen");
  };
  lock.onSecondLaunch(() => void show().catch((error) => void endWithError("start", error)));
  if (!isWindowless) await lifeCycle.reach("windowOpen");
}

/** The headless runner that started this process may be gone by now. */
function tellRunner(message: { controlFile: string } | { failure: string }): Promise<void> {
  return new Promise((resolve) => (process.send ? process.send(message, () => resolve()) : resolve()));
}

function shutDown(): Promise<void> {
  shuttingDown ??= (async () => {
    ground.lock?.beginEnd();
    await lifeCycle.stop();
    await ground.shell?.close();
    ground.lock?.release();
  })();
  return shuttingDown;
}

/** Stops first: a process that waits for its dialog to be closed must not hold the lock against the next launch. */
async function endWithError(moment: keyof typeof FATAL_TITLES, error: unknown): Promise<void> {
  process.exitCode = 1;
  try {
    await shutDown().catch((failure) => log.error(failure));
    const locale = readLocale();
    const reason = redactSecrets(errorMessage(error));
    // Nobody would close a dialog.
    if (isWindowless) return await tellRunner({ failure: reason });
    const advice = adviceAbout(error, moment, locale);
    await showFatal(FATAL_TITLES[moment][locale], advice ? `${advice}\n\n${reason}` : reason);
  } finally {
    process.exit(1);
  }
}

/** The failure may be that there is no data folder to read the language from. */
function readLocale(): ReturnType<typeof getLocale> {
  try {
    return getLocale();
  } catch {
    return "en";
  }
}

catchLastErrors((error) => void endWithError("run", error));
main().catch((error) => {
  // A window that is closed while it opens is a quit, not a failed start.
  if (lifeCycle.isStopping) return;
  log.error(error instanceof WindowUnavailableError ? error.message : error);
  void endWithError("start", error);
});
