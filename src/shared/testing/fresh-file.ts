import { afterAll, vi } from "vitest";

// Files that share a process import the packages once. Modules of the workbench are new for each file.
vi.resetModules();
afterAll(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
