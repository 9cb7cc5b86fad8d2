/*
 * Measures the time and peak memory that the built script needs to turn a 300 MB traffic recording
 * into contracts. The recording is written to a temporary folder first, outside the timing. The
 * script then runs in a child process with a limited heap, which prints its peak memory as it
 * exits. The result is accepted only if it has as many contracts as the recording has operations.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { HarWriter } from "../src/skill-scripts/web/learn/traffic/har-writer.ts";
import { type Figure, rounded } from "./figures.ts";

const MEGABYTE = 1024 * 1024;
const OPERATIONS = 60;
const BASE = "https://oa.example.test";

/** Every answer is JSON that counts as a sample, which is the most work that a recording can cause. */
function writeRecording(file: string): void {
  const rows = Array.from({ length: 2000 }, (_, id) => ({
    id,
    title: `Order ${id}`,
    tags: ["a"],
    note: "备注".repeat(10),
  }));
  const responseBody = { text: JSON.stringify({ rows, total: rows.length }), mimeType: "application/json" };
  const rest = { headers: [], requestBody: { text: "", mimeType: "" }, isBase64: false, resourceType: "xhr" };
  const har = new HarWriter(file, (text) => text);
  // The size is read from the disk each time, so the loop needs a file that exists from the start
  // and grows as entries are added. Counts 0 and 60 both ask for /api/list0, with different pages,
  // so the paths stay at 60 however many entries fit.
  for (let count = 0; statSync(file).size < 300 * MEGABYTE; count++)
    har.add({
      url: `${BASE}/api/list${count % OPERATIONS}?page=${count}`,
      method: "GET",
      status: 200,
      secretParameters: [],
      responseBody,
      ...rest,
    });
  har.close();
}

export function run(): Figure[] {
  const folder = mkdtempSync(path.join(tmpdir(), "tovix-recording-"));
  try {
    const [har, out] = [path.join(folder, "scan.har"), path.join(folder, "contracts.json")];
    writeRecording(har);
    // A module written as a data URL, which --import loads before the script. Its exit handler
    // prints maxRSS, which Node gives in kilobytes.
    const printPeak =
      "data:text/javascript,process.on('exit',()=>console.log(process.resourceUsage().maxRSS))";
    // The limit holds for V8's old space only, while the reported peak covers the whole process
    // and may be higher.
    const node = [
      "--max-old-space-size=512",
      "--import",
      printPeak,
      path.resolve("dist/skill-scripts/har_to_contracts.cjs"),
    ];
    const start = performance.now();
    // The child's whole output is read as one number, so the script itself must print nothing
    // there, or the figure becomes NaN. A child that fails, for want of heap for example, makes
    // the call throw.
    const peakKilobytes = Number(
      execFileSync(process.execPath, [...node, "--har", har, "--base-url", BASE, "--out", out]),
    );
    const seconds = (performance.now() - start) / 1000;
    if (JSON.parse(readFileSync(out, "utf8")).contracts.length !== OPERATIONS)
      throw new Error("Operations were lost.");
    return rounded([
      {
        name: "a recording of 300 MB converts (goal: within 512 MB of heap), MB of the whole process",
        value: peakKilobytes / 1024,
      },
      { name: "  seconds", value: seconds },
    ]);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
