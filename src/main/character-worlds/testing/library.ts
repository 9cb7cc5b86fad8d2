import { mkdirSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { beforeAll, onTestFinished } from "vitest";
import { folderForFile, folderForTest } from "../../../shared/testing/folders.ts";
import { BlobStore, openMessageDatabase } from "../../store/index.ts";

/** A folder for one test, with these folders inside. */
export function testFolder(...inside: string[]): (...parts: string[]) => string {
  const root = folderForTest();
  for (const name of inside) mkdirSync(path.join(root, name));
  return (...parts) => path.join(root, ...parts);
}

export function testStores() {
  const db = openMessageDatabase(":memory:");
  onTestFinished(() => db.close());
  return { db, blobs: new BlobStore(testFolder()("blobs")) };
}

/** Threads and processes cannot run the sources, so their scripts are built for the test file. Answers their folder. */
export function builtScripts(): string {
  const outDir = folderForFile();
  const input = ["../import/import-worker.ts", "../destination/destination-broker-helper.ts"];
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
          input: input.map((source) => fileURLToPath(new URL(source, import.meta.url))),
          output: { format: "cjs", entryFileNames: "[name].js" },
        },
      },
    });
  });
  return outDir;
}
