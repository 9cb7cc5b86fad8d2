import { getLogger } from "../base/index.ts";
import type { Application } from "./application.ts";
import { resolveRuntimeIconPath } from "./icon.ts";
import { openExternalUrl } from "./links.ts";

const log = getLogger("main-window");

/** What the browser needs to open the window before the application behind it stands. */
export const mainWindowFrame = () => ({
  title: "Tovix Workbench",
  width: 1400,
  height: 900,
  backgroundColor: "#0f1119",
  iconPath: resolveRuntimeIconPath(),
});

/** Opens the one main window. It stays on its page: every other address goes to the user's system. */
export async function createMainWindow(app: Application, onClosed: () => void): Promise<void> {
  const window = await app.shell.createWindow({
    ...mainWindowFrame(),
    minWidth: 1024,
    minHeight: 640,
    onForeignLink: (url) => openExternalUrl(app.shell.system, url),
    onPageDiagnostic: process.env.TOVIX_DEBUG_RENDERER
      ? (line) => process.stdout.write(`${line}\n`)
      : undefined,
  });
  app.window = window;
  window.onClosed(() => {
    if (app.window === window) app.window = null;
    onClosed();
  });
  if (app.focusWhenCreated) focusMainWindow(app);
}

/** Shows the window that a second launch asks for, as soon as there is one. */
export function focusMainWindow(app: Application): void {
  app.focusWhenCreated = app.window === null;
  app.window?.focus().catch((error) => log.warn("focus failed: %s", error));
}
