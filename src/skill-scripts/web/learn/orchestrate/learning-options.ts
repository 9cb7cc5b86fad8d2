import path from "node:path";
import type { Flags, Terminal } from "../../../base/index.ts";
import { SCOPE_FLAGS, type Scope, scopeOf } from "../common/scope.ts";
import { systemIdFrom } from "../common/slug.ts";
import { SOURCE_MAP_FILE } from "../common/work-files.ts";

const DEFAULT_MAX_PAGES = 120;
const DEFAULT_TIMEOUT_MS = 60_000;
const DEFAULT_CLOSURE_MAX_PASSES = 3;
const DEFAULT_CLOSURE_STABLE_PASSES = 2;
const DEFAULT_WORK_DIR = ".tovix-work/web-system-learning";

export const LEARNING_FLAGS = {
  usage: `Usage: learn_web_system --base-url <url> --allow-domain <host> --storage-state <session.json> [options]
  --system-id <id>              id of the generated skill
  --name <text>                 display name of the generated skill
  --work-dir <folder>           work folder (default ${DEFAULT_WORK_DIR})
  --out <folder>                output folder of the generated skill
  --max-pages <n>               page limit of each scan (default ${DEFAULT_MAX_PAGES})
  --timeout-ms <n>              time-out for each page (default ${DEFAULT_TIMEOUT_MS})
  --headful                     show the scanner's browser
  --learning-mode <mode>        read-only (default), contract-probe or test-lab
  --test-environment <name>     the non-production environment, for test-lab
  --allow-mutating-learning     only with test-lab
  --closure-passes <n>          most scans of the coverage closure (default ${DEFAULT_CLOSURE_MAX_PASSES})
  --closure-stable-passes <n>   scans without new evidence that end it (default ${DEFAULT_CLOSURE_STABLE_PASSES})
  --plan-only                   print the plan and end
  --dry-run                     print the plan with dry-run scans and end`,
  values: [
    ...SCOPE_FLAGS,
    ...["storage-state", "system-id", "name", "work-dir", "out", "max-pages", "timeout-ms"],
    ...["learning-mode", "test-environment", "closure-passes", "closure-stable-passes"],
  ],
  switches: ["headful", "allow-mutating-learning", "plan-only", "dry-run"],
  aliases: { "allowed-domain": "allow-domain", "session-path": "storage-state" },
};

function buildPaths(workDir: string) {
  const inWorkDir = (name: string) => path.join(workDir, name);
  return {
    workDir,
    contracts: inWorkDir("api-contracts.json"),
    bootstrapHar: inWorkDir("scan-bootstrap.har"),
    bootstrapScan: inWorkDir("scan-bootstrap.json"),
    frontendSource: inWorkDir(SOURCE_MAP_FILE),
    expandedHar: inWorkDir("scan-expanded.har"),
    expandedScan: inWorkDir("scan.json"),
    closureDir: inWorkDir("coverage-closure"),
    closureScan: inWorkDir("scan-closed.json"),
    closureManifest: inWorkDir("coverage-closure.json"),
    authRecipe: inWorkDir("auth-recipe.json"),
    advice: inWorkDir("link-advice.json"),
    summary: inWorkDir("learning-summary.json"),
  };
}

export type WorkPaths = Readonly<ReturnType<typeof buildPaths>>;

/** Texts are empty when they were not given. */
export interface LearningOptions extends Scope {
  /** The orchestrator's own file, beside which the programs of the phases lie. */
  readonly script: string;
  readonly paths: WorkPaths;
  readonly sessionFile: string;
  readonly systemId: string;
  readonly name: string;
  readonly out: string;
  readonly maxPages: number;
  readonly timeoutMs: number;
  readonly headful: boolean;
  readonly learningMode: string;
  readonly testEnvironment: string;
  readonly allowMutatingLearning: boolean;
  readonly closurePasses: number;
  readonly closureStablePasses: number;
  readonly dryRun: boolean;
}

export function learningOptionsOf(
  flags: Flags,
  { cwd, script }: Pick<Terminal, "cwd" | "script">,
): LearningOptions {
  const scope = scopeOf(flags);
  return {
    ...scope,
    script,
    paths: buildPaths(path.resolve(cwd, flags.text("work-dir") || DEFAULT_WORK_DIR)),
    sessionFile: flags.text("storage-state"),
    systemId: flags.text("system-id") || systemIdFrom([flags.text("name")], scope.baseUrl) || "web-system",
    name: flags.text("name"),
    out: flags.text("out"),
    maxPages: flags.number("max-pages") || DEFAULT_MAX_PAGES,
    timeoutMs: flags.number("timeout-ms") || DEFAULT_TIMEOUT_MS,
    headful: flags.has("headful"),
    learningMode: flags.text("learning-mode") || "read-only",
    testEnvironment: flags.text("test-environment"),
    allowMutatingLearning: flags.has("allow-mutating-learning"),
    closurePasses: Math.max(flags.number("closure-passes") || DEFAULT_CLOSURE_MAX_PASSES, 1),
    closureStablePasses: Math.max(flags.number("closure-stable-passes") || DEFAULT_CLOSURE_STABLE_PASSES, 1),
    dryRun: flags.has("dry-run"),
  };
}
