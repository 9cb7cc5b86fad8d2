/*
 * Gives tests their own folders, stores and built programs. The database lives in memory and the
 * blobs in a test folder, so stores from separate calls share nothing.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { onTestFinished } from "vitest";
import { builtPrograms } from "../../../shared/testing/built-programs.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { BlobStore, openMessageDatabase } from "../../store/index.ts";

/** A folder for one test, with these folders inside. */
export function testFolder(...inside: string[]): (...parts: string[]) => string {
  const root = folderForTest();
  // Not recursive: a parent has to be named before a folder inside it.
  for (const name of inside) mkdirSync(path.join(root, name));
  return (...parts) => path.join(root, ...parts);
}

export function testStores() {
  const db = openMessageDatabase(":memory:");
  // Vitest accepts this hook only while a test runs, so `testStores` has to be called within one.
  onTestFinished(() => db.close());
  return { db, blobs: new BlobStore(testFolder()("blobs")) };
}

/** The folder of this area's programs, built for the test file. */
export function builtScripts(): string {
  const sources = ["../import/import-worker.ts", "../destination/destination-broker-helper.ts"];
  // Resolved against this module, so the working directory does not matter.
  return builtPrograms(...sources.map((source) => fileURLToPath(new URL(source, import.meta.url))));
}
