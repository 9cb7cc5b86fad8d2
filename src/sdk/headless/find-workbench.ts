import { spawn } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { WITHOUT_WINDOW_FLAG } from "../../shared/control/index.ts";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { type ControlAddress, reachServer } from "../control-request.ts";

const APPLICATION_FROM_HERE = "../main/main.js";
const LOOK_MS = 50;
/** How long another process that holds the data folder gets to answer before it is asked again whether it does. */
const RESTART_MS = 2_000;

/**
 * The control server of the process that holds the user's data folder. Only one process may hold it, so that is the
 * desktop application when it runs, and else one that is started here without a window. That one is not ours to end:
 * other runners may join it, and the user may open its window.
 */
export async function findWorkbench(signal: AbortSignal): Promise<ControlAddress> {
  for (;;) {
    const started = startWithoutWindow();
    const restartAt = Date.now() + RESTART_MS;
    while (!started.hasEnded || Date.now() < restartAt) {
      if (started.failure) throw new Error(started.failure);
      const server = started.controlFile && (await reachServer(started.controlFile).catch(() => null));
      if (server) return server;
      await pause(LOOK_MS, undefined, { signal });
    }
  }
}

function startWithoutWindow() {
  const started = { controlFile: "", failure: "", hasEnded: false };
  const program = fileURLToPath(new URL(APPLICATION_FROM_HERE, import.meta.url));
  const child = spawn(process.execPath, [program, WITHOUT_WINDOW_FLAG], {
    detached: true,
    stdio: ["ignore", "ignore", "ignore", "ipc"],
    windowsHide: true,
  });
  child.on("message", (message) => {
    started.controlFile ||= textOf(fieldsOf(message).controlFile);
    started.failure ||= textOf(fieldsOf(message).failure);
  });
  child.on("error", (error) => {
    started.failure = error.message;
  });
  child.on("close", (code) => {
    started.hasEnded = true;
    if (code !== 0) started.failure ||= "The workbench ended while it started.";
  });
  child.unref();
  child.channel?.unref();
  return started;
}
