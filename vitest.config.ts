import { defineConfig } from "vitest/config";
import { findPageTests } from "./src/renderer/base/testing/page-tests.ts";

const PAGE_TESTS = findPageTests().files.map((file) => `src/renderer/${file}`);

/** A wait ends with what it waits for: only a failure takes this long, and a busy machine must not. */
const LIMITS = { testTimeout: 240_000, hookTimeout: 180_000, expect: { poll: { timeout: 60_000 } } };

/** Each of these brings a browser and an engine of its own, so they run after the others, five at a time. */
const LARGE = {
  ...LIMITS,
  maxWorkers: 5,
  sequence: { groupOrder: 1 },
  setupFiles: ["test/bench/each-file.ts"],
};

/**
 * "unit" tests stand beside their source and touch nothing but temporary folders. "page" tests stand there too,
 * and run modules of the page in one shared browser. "app" tests start the real application. "soak" tests repeat
 * one thing in random variations: a few rounds here, TOVIX_SOAK_ROUNDS of them in `npm run soak`.
 */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...LIMITS,
          name: "unit",
          include: ["src/**/*.test.ts", "scripts/**/*.test.ts"],
          exclude: PAGE_TESTS,
        },
      },
      {
        test: {
          ...LIMITS,
          name: "page",
          include: PAGE_TESTS,
          globalSetup: "src/renderer/base/testing/global-setup.ts",
        },
      },
      {
        test: {
          ...LARGE,
          name: "app",
          include: ["test/**/*.test.ts"],
          exclude: ["test/soak/**"],
        },
      },
      { test: { ...LARGE, name: "soak", include: ["test/soak/**/*.test.ts"], testTimeout: 45 * 60_000 } },
    ],
  },
});
