import { readdirSync, readFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import path from "node:path";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { findPageTests } from "./src/renderer/base/testing/page-tests.ts";

/** Each start of Node.js would read these, which takes it a third of its time. Tests connect to nothing but this machine. */
delete process.env.NODE_EXTRA_CA_CERTS;
if (process.platform === "linux")
  process.env.FONTCONFIG_FILE = path.join(import.meta.dirname, "test/bench/fonts.conf");

const PAGE_TESTS = findPageTests().files.map((file) => `src/renderer/${file}`);
const SOURCES = path.join(import.meta.dirname, "src");
/** A module that one file replaces would stay replaced for the later files of its process. */
const MOCKING_TESTS = readdirSync(SOURCES, { recursive: true, encoding: "utf8" })
  .filter((file) => file.endsWith(".test.ts"))
  .filter((file) => /\bvi\.(mock|doMock)\(/.test(readFileSync(path.join(SOURCES, file), "utf8")))
  .map((file) => `src/${file.split(path.sep).join("/")}`);

/** A wait ends with what it waits for: only a failure takes this long, and a busy machine must not. */
const LIMITS = { testTimeout: 240_000, hookTimeout: 180_000, expect: { poll: { timeout: 60_000 } } };

/** Starting a process and loading packages takes longer than most of these tests, so their files share some. */
const SHARING = { ...LIMITS, isolate: false, setupFiles: ["src/shared/testing/fresh-file.ts"] };

/** Each of these brings a browser and an engine of its own. */
const LARGE = {
  ...SHARING,
  setupFiles: [...SHARING.setupFiles, "test/bench/each-file.ts"],
  ...(process.platform === "linux" && {
    env: { OPENCODE_BIN: path.join(import.meta.dirname, "test/bench/engine.sh") },
  }),
};

/** The files that take longest, about in that order. Begun late, one of them would run on alone. */
const BEGIN_FIRST = [
  "test/documents/extraction.test.ts",
  "src/main/workspace/turn-file-changes.test.ts",
  "src/main/workspace/versions/versions.test.ts",
  "src/main/runtime/confinement/measured.test.ts",
  "src/main/workspace/renamed-files.test.ts",
  "src/main/workspace/staged-changes.test.ts",
  "test/updates/updates.test.ts",
  "test/sdk/sdk.test.ts",
  "test/page/accessibility.test.ts",
  "test/tasks/evidence.test.ts",
  "test/web-systems/learning.test.ts",
  "test/permissions/permissions.test.ts",
  "test/damage/damage.test.ts",
  "test/web-systems/in-browser.test.ts",
  "test/turns/history.test.ts",
  "test/trouble/engine.test.ts",
  "test/web-systems/redmine.test.ts",
  "test/trouble/model-service.test.ts",
  "test/soak/history.test.ts",
  "test/page/page.test.ts",
  "src/skill-scripts/office/office.test.ts",
  "test/skills/office.test.ts",
  "test/characters/characters.test.ts",
  "test/turns/turns.test.ts",
  "test/memory/remembering.test.ts",
  "test/turns/kept-words.test.ts",
  "test/start/start.test.ts",
  "test/workspaces/apps.test.ts",
  "test/documents/application.test.ts",
  "test/schedules/schedules.test.ts",
  "test/whole/working-day.test.ts",
  "test/jobs/application.test.ts",
  "test/mail/application.test.ts",
].map((file) => path.join(import.meta.dirname, file));

const placeOf = ({ moduleId }: TestSpecification) => {
  const place = BEGIN_FIRST.indexOf(path.normalize(moduleId));
  return place < 0 ? BEGIN_FIRST.length : place;
};

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    // A process is shared by the files of one project that follow each other.
    return sorted.sort((a, b) => placeOf(a) - placeOf(b) || a.project.name.localeCompare(b.project.name));
  }
}

/**
 * "unit" tests stand beside their source and touch nothing but temporary folders; those that replace modules are
 * called "mocking". "page" tests stand there too, and run modules of the page in one shared browser. "app" tests
 * start the real application. "soak" tests repeat one thing in random variations: a few rounds here,
 * TOVIX_SOAK_ROUNDS of them in `npm run soak`.
 */
export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    // Half of their time, tests wait for an engine, a browser or git.
    maxWorkers: Math.ceil(availableParallelism() * 1.25),
    projects: [
      {
        test: {
          ...SHARING,
          name: "unit",
          include: ["src/**/*.test.ts", "scripts/**/*.test.ts"],
          exclude: [...PAGE_TESTS, ...MOCKING_TESTS],
        },
      },
      { test: { ...LIMITS, name: "mocking", include: MOCKING_TESTS } },
      {
        test: {
          ...SHARING,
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
