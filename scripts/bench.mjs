/** Prints the figures of every file in bench/: each exports `run()`, which answers named values. */
import { readdirSync, writeSync } from "node:fs";
import path from "node:path";
import { runnerImport } from "vite";
import { buildIfStale } from "./build.mjs";
import { ROOT, setUp } from "./setup.mjs";

await setUp();
await buildIfStale();
const wanted = process.argv[2] ?? "";
const files = readdirSync(path.join(ROOT, "bench")).filter(
  (name) => name.endsWith(".bench.ts") && name.includes(wanted),
);
for (const file of files) {
  const { module } = await runnerImport(path.join(ROOT, "bench", file), { root: ROOT, logLevel: "error" });
  const rows = await withoutLogLines(module.run);
  const width = Math.max(...rows.map((row) => row.name.length));
  console.log(`\n${file.replace(".bench.ts", "")}`);
  for (const { name, value } of rows) console.log(`  ${name.padEnd(width)}  ${value}`);
}
process.exit(0);

/** What runs in this process logs to its output. That is shown only when the benchmark fails. */
async function withoutLogLines(run) {
  const streams = [process.stdout, process.stderr];
  const lines = [];
  for (const stream of streams) stream.write = (text) => lines.push(text) > 0;
  try {
    return await run();
  } catch (error) {
    writeSync(process.stderr.fd, lines.join(""));
    throw error;
  } finally {
    for (const stream of streams) delete stream.write;
  }
}
