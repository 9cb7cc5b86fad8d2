import { mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, vi } from "vitest";

// Files that share a process import the packages once. Modules of the workbench are new for each file.
vi.resetModules();

// Everything in the temp folder is protected from a confined command one by one, so that it begins late in a full one, and
// the others wait for it. Each process of tests has its own, always by the same name, since packages remember that.
const name = `tests-${process.pid}`;
const temp = path.basename(tmpdir()) === name ? tmpdir() : path.join(tmpdir(), name);
mkdirSync(temp, { recursive: true });
process.env.TMPDIR = temp;

afterAll(async () => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  // What a program that is just ending still writes there goes after the next file.
  await rm(temp, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 }).catch(() => undefined);
});
