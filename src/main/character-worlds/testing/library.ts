import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { afterAll, beforeAll, onTestFinished } from "vitest";
import { BlobStore, openMessageDatabase } from "../../store/index.ts";

const makeFolder = () => realpathSync(mkdtempSync(path.join(tmpdir(), "tovix-cards-")));
const removeFolder = (folder: string) => rmSync(folder, { recursive: true, force: true });

/** A folder for one test, with these folders inside. */
export function testFolder(...inside: string[]): (...parts: string[]) => string {
  const root = makeFolder();
  onTestFinished(() => removeFolder(root));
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
  const outDir = makeFolder();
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
  afterAll(() => removeFolder(outDir));
  return outDir;
}
