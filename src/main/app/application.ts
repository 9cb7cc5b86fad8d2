import type { DesktopShell, ShellWindow } from "../../shell/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import type { SessionManager } from "../sessions/index.ts";

/** Whether the agent engine was found when the application started. */
export type AgentBootstrap =
  { ok: true; mode: "opencode"; cliPath: string } | { ok: false; error: "OPENCODE_ENGINE_MISSING" };

/**
 * The running application as the ready sequence builds it up. The window and everything below it may be
 * missing: the ready sequence may have failed, and on macOS the window may be closed.
 */
export interface Application {
  readonly shell: DesktopShell;
  window: ShellWindow | null;
  /** Set by a second launch that finds no window yet. */
  focusWhenCreated: boolean;
  agentBootstrap: AgentBootstrap | null;
  readonly services: RunningServices;
}

/** What has to be ended when the application quits, as far as it was started. */
export interface RunningServices {
  longTasks?: { close(): unknown };
  runtimePackRepair?: { cancel(): unknown };
  schedules?: { close(): unknown };
  watchdog?: { stop(): void };
  projects?: ProjectManager;
  sessions?: SessionManager;
  turns?: { close(): void };
  runners?: { terminateAll(): unknown };
  controlServer?: { stop(): unknown };
  hookBridge?: { stop(): unknown };
  characterWorlds?: { close(): unknown };
  connectorBridge?: { stop(): unknown };
}
