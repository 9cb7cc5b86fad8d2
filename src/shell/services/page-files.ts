import type { BrowserProtocol, ShellServiceContext } from "../internal.ts";
import type { ShellPageFiles } from "../types.ts";

/** Under this symbol the page half lays out the files whose paths it asks for. */
export const PAGE_FILES_KEY = "shell.files";

/**
 * Lets the page ask for the local path of a file object that it holds. The browser itself tells the path, and
 * only for files which the user dropped, pasted or picked, so the page cannot make one up.
 */
export function servePathsOfPageFiles(context: ShellServiceContext): ShellPageFiles {
  const given = new Set<string>();
  context.link.handle("files:path", async (id) => {
    const path = await pathOfPageFile(context.protocol(), String(id));
    if (path) given.add(path);
    return path;
  });
  return { hasPath: (path) => given.has(path) };
}

/** The empty text for a file that has no place on disk. */
export async function pathOfPageFile(protocol: BrowserProtocol | null, id: string): Promise<string> {
  if (!protocol) throw new Error("No window is open that could hold a file.");
  const { result } = await protocol.command<{ result: { objectId?: string } }>("Runtime.evaluate", {
    expression: `globalThis[Symbol.for(${JSON.stringify(PAGE_FILES_KEY)})]?.get(${JSON.stringify(id)})`,
  });
  if (!result.objectId) throw new Error("The page no longer holds this file.");
  try {
    const info = await protocol.command<{ path: string }>("DOM.getFileInfo", { objectId: result.objectId });
    return info.path;
  } finally {
    // The page may have gone in the meantime, and the object with it.
    await protocol.command("Runtime.releaseObject", { objectId: result.objectId }).catch(() => undefined);
  }
}
