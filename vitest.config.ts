import { defineConfig } from "vitest/config";

/**
 * "unit" tests stand beside their source and touch nothing but temporary folders.
 * "app" tests start the real application; they run one after another, since each one
 * brings a browser and an engine of its own. "soak" tests repeat one thing in random variations:
 * a few rounds here, TOVIX_SOAK_ROUNDS of them in `npm run soak`.
 */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["src/**/*.test.ts", "scripts/**/*.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 20_000 } },
        },
      },
      {
        test: {
          name: "app",
          include: ["test/**/*.test.ts"],
          exclude: ["test/soak/**"],
          fileParallelism: false,
          testTimeout: 90_000,
          expect: { poll: { timeout: 20_000 } },
          hookTimeout: 90_000,
        },
      },
      {
        test: {
          name: "soak",
          include: ["test/soak/**/*.test.ts"],
          fileParallelism: false,
          testTimeout: 45 * 60_000,
          hookTimeout: 90_000,
        },
      },
    ],
  },
});
