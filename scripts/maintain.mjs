/** Upkeep of what ships: the offline skill catalogue, and litter. Without arguments it says how. */
import { readFileSync } from "node:fs";
import path from "node:path";
import { runnerImport } from "vite";
import { ROOT } from "./setup.mjs";

// A skill is checked against the version that it will ship with.
process.env.TOVIX_APP_VERSION ??= JSON.parse(readFileSync(path.join(ROOT, "package.json"), "utf8")).version;
const { module } = await runnerImport(path.join(ROOT, "src/main/skills/maintenance/index.ts"));
try {
  console.log(JSON.stringify(await module.maintain(ROOT, process.argv.slice(2)), null, 2));
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
