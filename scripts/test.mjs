import { spawn } from "node:child_process";
import path from "node:path";
import { buildIfStale } from "./build.mjs";
import { ROOT, setUp } from "./setup.mjs";

const environment = (name) => `scripts/environments/tsconfig.${name}.json`;

/** The root's settings check everything, tests too; each of the others knows one environment's globals only. */
const TYPE_CHECKS = [
  ...["tsconfig.json", environment("page"), environment("shared")].map((config) => ["-p", config]),
  // This first checks the project that it refers to, "in-page".
  ["--build", "--force", environment("node")],
];

function runTool(name, args) {
  const entry = name === "node" ? args : [path.join(ROOT, "node_modules", ...name.split("/")), ...args];
  return new Promise((resolve) => {
    const child = spawn(process.execPath, entry, { cwd: ROOT, stdio: "inherit" });
    child.on("close", (code) => resolve(code === 0));
  });
}

const [, ...checks] = await setUp(() =>
  Promise.all([
    buildIfStale(),
    ...TYPE_CHECKS.map((args) => runTool("typescript/bin/tsc", args)),
    runTool("@biomejs/biome/bin/biome", ["check", "--error-on-warnings", "."]),
    runTool("knip/bin/knip.js", ["--no-progress", "--no-config-hints"]),
    runTool("node", ["scripts/check-layers.mjs"]),
  ]),
);
const passed =
  checks.every(Boolean) && (await runTool("vitest/vitest.mjs", ["run", ...process.argv.slice(2)]));
process.exit(passed ? 0 : 1);
