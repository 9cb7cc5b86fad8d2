import { build } from "vite";
import { beforeAll } from "vitest";
import { folderForFile } from "./folders.ts";

/** Threads and processes cannot run the sources, so these are built for the test file. Answers their folder. */
export function builtPrograms(...sources: readonly string[]): string {
  const outDir = folderForFile();
  beforeAll(async () => {
    await build({
      configFile: false,
      logLevel: "error",
      publicDir: false,
      build: {
        ssr: true,
        outDir,
        minify: false,
        rolldownOptions: {
          input: [...sources],
          output: { format: "cjs", entryFileNames: "[name].js" },
        },
      },
    });
  });
  return outDir;
}
