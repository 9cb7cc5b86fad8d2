import { symlinkSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { beforeAll } from "vitest";
import { folderForFile } from "./folders.ts";

/** Threads and processes cannot run the sources, so these are built for the test file. Answers their folder. */
export function builtPrograms(...sources: readonly string[]): string {
  const outDir = folderForFile();
  beforeAll(async () => {
    // That is where they find their packages.
    const packages = fileURLToPath(new URL("../../../node_modules", import.meta.url));
    symlinkSync(packages, `${outDir}/node_modules`, "junction");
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
