import { opendir, readdir, stat } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import {
  assistantMembers,
  type DirectoryEntry,
  type FoundFile,
  type Refusal,
} from "../../shared/channels/index.ts";
import { errorMessage } from "../base/index.ts";
import { extensionOf } from "../files/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, serve, text } from "./serve.ts";

const SEARCH_MAX_DEPTH = 6;
const SEARCH_SCAN_CAP = 5000;
const SEARCH_SKIP_DIRS: ReadonlySet<string> = new Set([
  "node_modules",
  "dist",
  "build",
  "release",
  "bundles",
  "__pycache__",
]);
const DEFAULT_HITS = 20;
const MAX_HITS = 50;

const ICON_EXTENSIONS: Readonly<Record<string, readonly string[]>> = {
  doc: [".md", ".txt", ".docx", ".doc"],
  json: [".json"],
  code: [".js", ".ts", ".py", ".html", ".css"],
  img: [".jpg", ".jpeg", ".png", ".gif", ".svg", ".webp"],
  sheet: [".xlsx", ".xls", ".csv"],
  pdf: [".pdf"],
  archive: [".zip", ".tar", ".gz"],
};
const ICON_MAP = new Map(
  Object.entries(ICON_EXTENSIONS).flatMap(([icon, extensions]) =>
    extensions.map((extension) => [extension, icon] as const),
  ),
);

/** How the page looks into the folders of a workspace. */
export function registerFolderChannels({ shell }: ChannelContext): void {
  const { channels } = shell;
  const search = fields({ rootPath: text, query: text, limit: z.number().nullish() });
  serve(channels, assistantMembers.searchFiles, [search]).with(({ rootPath, query, limit }) =>
    inFolder(rootPath, async () => ({ files: await searchWorkspaceFiles(rootPath, query, limit) })),
  );
  serve(channels, assistantMembers.listDirectory, [fields({ dirPath: text })]).with(({ dirPath }) =>
    inFolder(dirPath, async () => ({ entries: await listFolder(dirPath) })),
  );
}

async function inFolder<Answer extends object>(
  folder: string,
  read: () => Promise<Answer>,
): Promise<({ ok: true } & Answer) | Refusal> {
  if (!folder) return { ok: false, error: "INVALID_PATH" };
  try {
    if (!(await stat(folder)).isDirectory()) return { ok: false, error: "NOT_A_DIRECTORY" };
    return { ok: true, ...(await read()) };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

/**
 * The first files whose path below `root` holds the query, in the order in which the folders list them. Bounded in
 * depth and in the entries that it looks at, so that a huge tree answers as fast as a small one.
 */
export async function searchWorkspaceFiles(
  root: string,
  query: string,
  limit?: number | null,
): Promise<FoundFile[]> {
  const wanted = limit && limit > 0 ? Math.min(limit, MAX_HITS) : DEFAULT_HITS;
  const needle = query.toLowerCase();
  const hits: FoundFile[] = [];
  let examined = 0;
  const isDone = () => hits.length >= wanted || examined > SEARCH_SCAN_CAP;

  const walk = async (folder: string, depth: number): Promise<void> => {
    if (depth > SEARCH_MAX_DEPTH || isDone()) return;
    const entries = await opendir(folder).catch(() => []);
    for await (const entry of entries) {
      if (isDone()) return;
      examined += 1;
      const { name } = entry;
      if (name.startsWith(".")) continue;
      const absPath = path.join(folder, name);
      const relPath = path.relative(root, absPath);
      if (entry.isDirectory()) {
        if (!SEARCH_SKIP_DIRS.has(name)) await walk(absPath, depth + 1);
      } else if (relPath.toLowerCase().includes(needle)) {
        hits.push({ relPath, absPath, name });
      }
    }
  };
  await walk(root, 0);
  return hits;
}

/** One level, folders first. */
async function listFolder(folder: string): Promise<DirectoryEntry[]> {
  const names = (await readdir(folder)).filter((name) => !name.startsWith(".") && name !== "node_modules");
  const entries = await Promise.all(names.map((name) => classifyEntry(path.join(folder, name))));
  return entries
    .flatMap((entry) => entry ?? [])
    .sort(
      (one, other) =>
        Number(other.isDirectory) - Number(one.isDirectory) || one.name.localeCompare(other.name),
    );
}

/** Null for an entry that nobody can look at, such as a link to nowhere. */
async function classifyEntry(filePath: string): Promise<DirectoryEntry | null> {
  const stats = await stat(filePath).catch(() => null);
  if (!stats) return null;
  const isDirectory = stats.isDirectory();
  const ext = isDirectory ? "" : extensionOf(filePath);
  return {
    name: path.basename(filePath),
    path: filePath,
    isDirectory,
    size: isDirectory ? 0 : stats.size,
    ext,
    iconType: ICON_MAP.get(ext) ?? "file",
  };
}
