import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import {
  assistantMembers,
  type DirectoryEntry,
  type FoundFile,
  type Refusal,
} from "../../shared/channels/index.ts";
import { forFinding, textOrder } from "../../shared/values/index.ts";
import { errorMessage } from "../base/index.ts";
import { extensionOf } from "../files/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, serve, text } from "./serve.ts";

const SEARCH_MAX_DEPTH = 6;
/** A folder of photos must not keep the documents beside it from being found. */
const SEARCH_SCAN_CAP = 50_000;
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
 * Files whose path below `root` holds the query: first those that begin with it, then those with it elsewhere in their
 * name, then those in a folder of that name. Bounded in depth and in the entries that it looks at, the nearest ones
 * first, so that a huge tree answers in time.
 */
export async function searchWorkspaceFiles(
  root: string,
  query: string,
  limit?: number | null,
): Promise<FoundFile[]> {
  const wanted = limit && limit > 0 ? Math.min(limit, MAX_HITS) : DEFAULT_HITS;
  const needle = comparable(query);
  const hits = { beginning: [] as FoundFile[], inName: [] as FoundFile[], inPath: [] as FoundFile[] };
  let examined = 0;
  const isDone = () => hits.beginning.length >= wanted || examined > SEARCH_SCAN_CAP;

  /** Paths below the root. */
  let level = [""];
  for (let depth = 0; depth <= SEARCH_MAX_DEPTH && level.length > 0; depth += 1) {
    const below: string[] = [];
    for (const folder of level) {
      if (isDone()) break;
      const entries = await readdir(path.join(root, folder), { withFileTypes: true }).catch(() => []);
      const prefix = folder && `${folder}${path.sep}`;
      const comparablePrefix = comparable(prefix);
      for (const entry of entries) {
        if (isDone()) break;
        examined += 1;
        const { name } = entry;
        if (name.startsWith(".")) continue;
        const relPath = prefix + name;
        if (entry.isDirectory()) {
          if (!SEARCH_SKIP_DIRS.has(name)) below.push(relPath);
          continue;
        }
        const comparableName = comparable(name);
        const place = comparableName.indexOf(needle);
        if (place < 0 && !(comparablePrefix + comparableName).includes(needle)) continue;
        const rank = place === 0 ? "beginning" : place > 0 ? "inName" : "inPath";
        hits[rank].push({ relPath, absPath: path.join(root, relPath), name });
      }
    }
    level = below;
  }
  return [...hits.beginning, ...hits.inName, ...hits.inPath].slice(0, wanted);
}

/** A Mac may store "é" as two signs, where a keyboard writes one. */
const comparable = (text: string): string => forFinding(text);

/** One level, folders first. */
async function listFolder(folder: string): Promise<DirectoryEntry[]> {
  const compareNames = textOrder();
  const names = (await readdir(folder)).filter((name) => !name.startsWith(".") && name !== "node_modules");
  const entries = await Promise.all(names.map((name) => classifyEntry(path.join(folder, name))));
  return entries
    .flatMap((entry) => entry ?? [])
    .sort(
      (one, other) =>
        Number(other.isDirectory) - Number(one.isDirectory) || compareNames(one.name, other.name),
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
