import type { PageLink } from "../../internal.ts";
import { installClipboard } from "./clipboard.ts";
import { installDialogs } from "./dialogs/index.ts";
import { createFileRegistry } from "./file-registry.ts";
import { watchIdleState } from "./idle.ts";
import { installNotifications } from "./notifications.ts";

export interface PageServices {
  /** The local path of a dropped, pasted or picked file; empty when the page itself made the file. */
  pathForFile(file: File): Promise<string>;
}

/**
 * Installs the page halves of the shell's services. Call it once, as early as the page can: a paste or an
 * Escape must reach the shell before the application's own listeners.
 */
export function installPageServices(link: PageLink): PageServices {
  const files = createFileRegistry();
  installDialogs(link);
  installClipboard(link, files);
  installNotifications(link);
  link
    .call("page:hello")
    .then(() => watchIdleState(link))
    .catch((error: unknown) => console.warn("The shell could not set up this page:", error));
  return {
    pathForFile: async (file) => {
      const id = files.register(file);
      try {
        return String(await link.call("files:path", id));
      } finally {
        files.release(id);
      }
    },
  };
}
