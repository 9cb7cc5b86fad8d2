import type { DesktopShell, ShellWindow } from "../../shell/index.ts";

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
  /** What the quit sequence has to end, in the order in which it ends it. */
  readonly quitSteps: QuitStep[];
}

export interface QuitStep {
  name: string;
  run(): unknown;
}
