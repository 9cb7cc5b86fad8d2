/*
 * Times reads of a learned office system through its tool server, which the client starts as a
 * child process and talks to over standard input and output. The office system must run first,
 * since the skill is prepared from it, and the skill must be written before the server starts with
 * it. The client connects once, outside the timing, and the calls follow one another.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { startOfficeSystem } from "../test/bench/office-system.ts";
import { prepareOfficeSkill } from "../test/web-systems/office-skill.ts";
import { type Figure, median, rounded } from "./figures.ts";

/**
 * An odd count has a true middle: the 11th of the sorted times.
 */
const ROUNDS = 21;

/** A read of a learned system, from the call at its tool server to the answer. */
export async function run(): Promise<Figure[]> {
  const office = await startOfficeSystem();
  const userData = mkdtempSync(path.join(tmpdir(), "web-system-"));
  const client = new Client({ name: "bench", version: "1" });
  try {
    const skill = path.join(userData, "office");
    // Blocks until the skill is written and throws if the child fails, so the server is not
    // started on half a skill.
    execFileSync(process.execPath, [...prepareOfficeSkill(office, userData, userData), "--out", skill]);
    const args = [path.resolve("dist/tool-servers/web-system.js"), "--system", skill];
    const env = { TOVIX_USER_DATA_DIR: userData };
    await client.connect(new StdioClientTransport({ command: process.execPath, args, env }));
    const times: number[] = [];
    while (times.length < ROUNDS) {
      const start = performance.now();
      const answer = await client.callTool({ name: "office__tickets", arguments: { status: "open" } });
      times.push(performance.now() - start);
      // An error answer ends the whole run, so the time just stored for it reaches no figure.
      if (answer.isError) throw new Error(JSON.stringify(answer.content));
    }
    return rounded([
      { name: "a learned read with its new process, median ms (goal: 300)", value: median(times) },
      { name: "a learned read with its new process, longest ms", value: Math.max(...times) },
    ]);
  } finally {
    // Closed first, so that the server is told to end before the folder it works from is removed.
    await client.close();
    office.close();
    rmSync(userData, { recursive: true });
  }
}
