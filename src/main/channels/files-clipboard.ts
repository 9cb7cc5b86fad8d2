import { stat } from "node:fs/promises";
import path from "node:path";
import type { ShellClipboard } from "../../shell/index.ts";
import { localPathOf } from "../base/index.ts";

/**
 * The files that the latest paste carried: those copied in a file manager, and paths copied as text. Text counts
 * only when every line of it is the path of a file or folder. Anything else is text that the user wants to paste,
 * and must not attach a file that it happens to name.
 */
export async function extractClipboardFilePaths(clipboard: Pick<ShellClipboard, "read">): Promise<string[]> {
  const { text, filePaths } = await clipboard.read();
  const copied = await existing(filePaths);
  const lines = text
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter(Boolean);
  const named = await existing(lines.map(normalizeClipboardFilePath));
  const isListOfFiles = named.length === lines.length;
  return [...new Set(isListOfFiles ? [...copied, ...named] : copied)];
}

/** The path that a copied line names, without the quotes that some programs put around it; empty when none. */
function normalizeClipboardFilePath(line: string): string {
  const filePath = localPathOf(line.replace(/^["']/, "").replace(/["']$/, ""));
  const isDrive = filePath !== "" && path.parse(filePath).root === path.normalize(filePath);
  return isDrive ? "" : filePath;
}

async function existing(paths: readonly string[]): Promise<string[]> {
  const found = await Promise.all(
    paths.map(async (filePath) => {
      const stats = filePath ? await stat(filePath).catch(() => null) : null;
      return stats?.isFile() || stats?.isDirectory() ? [filePath] : [];
    }),
  );
  return found.flat();
}
