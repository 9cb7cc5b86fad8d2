import { existsSync } from "node:fs";
import type { PromptServices } from "./types.ts";

/** Files as they are on disk; an archive is what ends in .zip. */
export const promptServices: PromptServices = {
  resolveLiveFilePath: ({ sourcePath, path, filePath }) => {
    const known = [sourcePath, path, filePath].filter((candidate) => typeof candidate === "string");
    return known.find((candidate) => existsSync(candidate)) ?? known[0] ?? "";
  },
  isArchiveFilePath: (path) => path.endsWith(".zip"),
};
