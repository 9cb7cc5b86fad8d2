/*
 * Reads and writes the clipboard by calls over the link, and turns the file ids that a read
 * returns into paths.
 */
import type { PastedContent, ShellServiceContext } from "../internal.ts";
import type { ClipboardSnapshot, ShellClipboard } from "../types.ts";
import { pathOfPageFile } from "./page-files.ts";

export function createClipboard({ link, protocol }: ShellServiceContext): ShellClipboard {
  return {
    async read(): Promise<ClipboardSnapshot> {
      const { fileIds, ...pasted } = (await link.call("clipboard:read")) as PastedContent;
      // The paths keep the order of the ids, and one failed lookup fails the whole read.
      const paths = await Promise.all(fileIds.map((id) => pathOfPageFile(protocol(), id)));
      // A copied picture is a file without a path.
      return { ...pasted, filePaths: paths.filter((path) => path !== "") };
    },
    async writeText(text) {
      await link.call("clipboard:write-text", text);
    },
  };
}
