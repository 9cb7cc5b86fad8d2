/** The long form of the tests that repeat themselves: `npm test` runs a few rounds of each. */
import { spawnSync } from "node:child_process";
import path from "node:path";
import { buildIfStale } from "./build.mjs";
import { ROOT, setUp } from "./setup.mjs";

await setUp();
await buildIfStale();
const vitest = path.join(ROOT, "node_modules", "vitest", "vitest.mjs");
const env = { TOVIX_SOAK_ROUNDS: "50", ...process.env };
const result = spawnSync(process.execPath, [vitest, "run", "--project", "soak", ...process.argv.slice(2)], {
  cwd: ROOT,
  stdio: "inherit",
  env,
});
process.exit(result.status ?? 1);
