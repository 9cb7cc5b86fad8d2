import { errorMessage, getLogger } from "../base/index.ts";
import { fileStagingDir } from "../config/index.ts";
import { emptyStagingFolder } from "../files/index.ts";
import { resetSharedServer } from "../runtime/server/index.ts";
import type { Application } from "./application.ts";

const log = getLogger("quit");

/**
 * Ends everything that the ready sequence has started. Each step is guarded on its own: a full disk in one must
 * not keep the engine and its tools alive. Nothing waits, the process is about to end.
 */
export function runQuitSequence({ services }: Application): void {
  const steps: [name: string, run: () => unknown][] = [
    ["long tasks", () => services.longTasks?.close()],
    ["runtime pack repair", () => services.runtimePackRepair?.cancel()],
    ["schedules", () => services.schedules?.close()],
    ["watchdog", () => services.watchdog?.stop()],
    ["turns", () => services.turns?.close()],
    ["runners", () => services.runners?.terminateAll()],
    ["conversation index", () => services.sessions?.saveImmediate()],
    ["control server", () => services.controlServer?.stop()],
    ["hook bridge", () => services.hookBridge?.stop()],
    ["character worlds", () => services.characterWorlds?.close()],
    ["engines", resetSharedServer],
    ["connector bridge", () => services.connectorBridge?.stop()],
    ["staged files", () => services.sessions && emptyStagingFolder(fileStagingDir(), services.sessions)],
    ["message database", () => services.sessions?.close()],
  ];
  for (const [name, run] of steps) {
    try {
      const pending = run();
      if (pending instanceof Promise) pending.catch((error) => log.warn("%s: %s", name, errorMessage(error)));
    } catch (error) {
      log.warn("%s: %s", name, errorMessage(error));
    }
  }
}
