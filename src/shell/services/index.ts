/*
 * Assembles the shell's services around one shared context. Those that talk to the page register
 * their handlers on the context's link while they are built, so a message that arrives before this
 * call finds none of them. The caller keeps the returned object and ends it through its dispose
 * method.
 */
import type { ShellServiceContext } from "../internal.ts";
import type {
  ShellClipboard,
  ShellDialogs,
  ShellNotifications,
  ShellPageFiles,
  ShellPower,
  ShellSecrets,
  ShellSystem,
} from "../types.ts";
import { createClipboard } from "./clipboard.ts";
import { createDialogs } from "./dialogs.ts";
import { createNotifications } from "./notifications.ts";
import { servePathsOfPageFiles } from "./page-files.ts";
import { grantPagePermissions } from "./page-permissions.ts";
import { createPower } from "./power.ts";
import { createSecrets } from "./secrets.ts";
import { createSystem } from "./system.ts";

export { showFatal } from "./fatal.ts";

export interface ShellServices {
  dialogs: ShellDialogs;
  clipboard: ShellClipboard;
  notifications: ShellNotifications;
  pageFiles: ShellPageFiles;
  system: ShellSystem;
  secrets: ShellSecrets;
  power: ShellPower;
  /** Ends the timers of the services. */
  dispose(): void;
}

/** Builds every service once; they find the page of the moment through the context. */
export function createShellServices(context: ShellServiceContext): ShellServices {
  // The protocol is asked for at each hello, so the grant goes to the window open then; with none
  // open, nothing is granted.
  context.link.handle("page:hello", () => grantPagePermissions(context.protocol()));
  const power = createPower(context.link);
  return {
    dialogs: createDialogs(context),
    clipboard: createClipboard(context),
    notifications: createNotifications(context),
    pageFiles: servePathsOfPageFiles(context),
    system: createSystem(),
    secrets: createSecrets(context.appName),
    power,
    dispose: () => power.dispose(),
  };
}
