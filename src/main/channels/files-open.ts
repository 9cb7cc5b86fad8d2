/*
 * Answers two requests from the page: show a path in the file manager, or open it in the program
 * that it belongs to. Both go through one helper, which resolves the address, checks that
 * something stands there, runs the requested action and turns a throw into a refusal. The
 * resolving is exported on its own, for callers that need the path without showing it.
 */
import { stat } from "node:fs/promises";
import { assistantMembers, type IpcResult } from "../../shared/channels/index.ts";
import { errorMessage, getLogger, localPathOf } from "../base/index.ts";
import { longTaskDbPath } from "../config/index.ts";
import { findServedPage } from "../process-jobs/index.ts";
import type { FileChannelContext } from "./files.ts";
import { fields, serve, text, unread } from "./serve.ts";

const log = getLogger("files");

/** Shows files outside the application: in the file manager, or in the program that they belong to. */
export function registerOpenChannels(context: FileChannelContext): void {
  const { channels, system } = context.shell;
  const named = fields({ filePath: text, sessionId: unread });

  serve(channels, assistantMembers.revealInFolder, [named]).with(({ filePath }) =>
    withExistingPath(context, filePath, (path, isFolder) =>
      isFolder ? system.openPath(path) : system.revealPath(path),
    ),
  );
  serve(channels, assistantMembers.openLocalFile, [named]).with(({ filePath }) =>
    withExistingPath(context, filePath, async (path) => {
      // A failed lookup counts as no served address, so the page still opens as a plain file.
      const served = /\.html?$/i.test(path)
        ? await findServedPage(longTaskDbPath(), path).catch(() => null)
        : null;
      await (served ? system.openExternal(served) : system.openPath(path)).catch((error) => {
        log.warn("file not opened: %s", errorMessage(error));
        // The system's own message goes to the log; this code is what `withExistingPath` returns
        // as `error`.
        throw new Error("NO_PROGRAM");
      });
    }),
  );
}

async function withExistingPath(
  context: FileChannelContext,
  address: string,
  show: (path: string, isFolder: boolean) => Promise<void>,
): Promise<IpcResult<{ path: string }>> {
  try {
    const path = await findFile(context, address);
    const stats = path ? await stat(path).catch(() => null) : null;
    if (!stats) return { ok: false, error: "NOT_FOUND" };
    await show(path, stats.isDirectory());
    return { ok: true, path };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

/** Generated files are found again where they were moved to; every other path must lead somewhere as it stands. */
export async function findFile(
  context: Pick<FileChannelContext, "inspectLocalMediaPath">,
  address: string,
): Promise<string> {
  const path = localPathOf(address);
  // An existing path wins, so the media lookup runs only for an absolute path where nothing stands
  // any more. An empty path returns as it is, and the caller answers NOT_FOUND.
  if (!path || (await stat(path).catch(() => null))) return path;
  const media = context.inspectLocalMediaPath(path);
  return media.ok ? media.path : "";
}
