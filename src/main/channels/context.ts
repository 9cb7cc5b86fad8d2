import type { DesktopShell, ShellWindow } from "../../shell/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import type { EngineHost } from "../runtime/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { Turns } from "../turn/index.ts";

/**
 * What the channels of all groups stand on. A group that needs more declares it beside its channels and extends
 * this record; the composition root fills in one record for them all.
 */
export interface ChannelContext {
  readonly shell: Pick<
    DesktopShell,
    "channels" | "dialogs" | "clipboard" | "notifications" | "system" | "secrets"
  >;
  /** The window of this moment: on macOS the application outlives it, and the next one is another. */
  getWindow(): ShellWindow | null;
  readonly projects: ProjectManager;
  readonly sessions: SessionManager;
  readonly engine: EngineHost;
  readonly turns: Turns;
}
