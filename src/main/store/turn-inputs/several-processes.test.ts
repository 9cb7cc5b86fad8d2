/*
 * Lets three real processes compete for the same scheduled runs in one database file and kills one
 * of them midway. Each worker reports readiness, waits for input, then admits and claims every
 * run, printing a turn id only after its claim succeeded. The test compares those printed ids with
 * the rows left in the ledger.
 */
import { type ChildProcessByStdio, spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import type { Readable, Writable } from "node:stream";
import { fileURLToPath } from "node:url";
import { afterEach, expect, it } from "vitest";
import { builtPrograms } from "../../../shared/testing/built-programs.ts";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { TurnInputStore } from "./index.ts";

const RUNS = 120;
const OWNER = "profile:account:me";

/** Admits every scheduled run and dispatches what it may; each line it prints is a turn given to the engine. */
const WORKER = `
  const [program, file, name] = process.argv.slice(1);
  const { openMessageDatabase, TurnInputStore, createQueueRecoveryEnvelope } = require(program);
  const ledger = new TurnInputStore(openMessageDatabase(file), { currentSnapshot: () => null });
  const { writeSync } = require("node:fs");
  writeSync(1, "ready\\n");
  process.stdin.once("data", () => {
    for (let run = 0; run < ${RUNS}; run += 1) {
      const { turn } = ledger.admitQueuedTurnInput(
        "s1",
        { turnId: name + run },
        {
          ownerScope: "${OWNER}",
          queueRecoveryEnvelope: createQueueRecoveryEnvelope({
            item: { id: name },
            options: { scheduledTaskRunId: "run " + run },
          }),
        },
      );
      const claim = { attemptId: name + " " + run, ownerScope: "${OWNER}" };
      if (ledger.claimTurnInputDispatch("s1", turn.turnId, claim).ok) writeSync(1, turn.turnId + "\\n");
    }
    process.exit(0);
  });
`;

/**
 * The workers are plain Node processes that load the store with require, so it has to be built to
 * JavaScript first.
 */
const program = path.join(builtPrograms(fileURLToPath(new URL("../index.ts", import.meta.url))), "index.js");

type Worker = { child: ChildProcessByStdio<Writable, Readable, null>; lines: () => string[] };

const folder = folderForFile();
const workers: Worker[] = [];

// Also reaches workers that a failed assertion left waiting for input.
afterEach(() => {
  for (const { child } of workers) child.kill("SIGKILL");
});

async function start(file: string, name: string): Promise<Worker> {
  // With -e there is no script path in argv, so the worker finds its own three arguments from
  // index 1.
  const child = spawn(process.execPath, ["-e", WORKER, program, file, name], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  let output = "";
  child.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
  });
  // Drops the "ready" line and whatever follows the last line break: "ready\na0\na1\n" gives a0
  // and a1, and a line cut off by the kill is not counted.
  const worker = { child, lines: () => output.split("\n").slice(1, -1) };
  workers.push(worker);
  // The first output is "ready", so the database is open and no worker pays its start-up time
  // during the race.
  await once(child.stdout, "data");
  return worker;
}

it("runs each turn once, however many processes ask for it and whichever is killed", async () => {
  const file = path.join(folder, "messages.db");
  // Opened once beforehand, so the file exists before three processes open it together.
  openMessageDatabase(file).close();
  const racing = await Promise.all(["a", "b", "c"].map((name) => start(file, name)));
  // Listening starts before the go signal, so no end is missed. The close event comes after the
  // output streams have closed, which makes the lines complete.
  const ends = racing.map(({ child }) => once(child, "close"));
  for (const { child } of racing) child.stdin.write("go");
  const [victim] = racing;
  if (victim) {
    // On a busy machine the others may have taken every turn before it got one.
    await Promise.race([once(victim.child.stdout, "data"), ends[0]]);
    victim.child.kill("SIGKILL");
  }
  await Promise.all(ends);

  const given = racing.flatMap((worker) => worker.lines());
  // A turn claimed by two workers would be printed twice and make the set smaller than the list.
  expect(new Set(given).size).toBe(given.length);
  const db = openMessageDatabase(file);
  const ledger = new TurnInputStore(db, { currentSnapshot: () => null });
  ledger.markInterruptedDispatches();
  const rows = db.all<{ turnId: string; run: string; seq: number }>(
    "SELECT turn_id AS turnId, scheduled_task_run_id AS run, admitted_seq AS seq FROM turn_inputs ORDER BY seq",
  );
  // Three workers ask for 120 runs each, yet the numbers must go from 1 to 120 without a gap: a
  // repeated request adds no row and uses up no number.
  expect(rows.map((row) => row.seq)).toEqual(Array.from({ length: RUNS }, (_, index) => index + 1));
  expect(new Set(rows.map((row) => row.run)).size).toBe(RUNS);
  expect(ledger.pendingTurnInputs("s1")).toEqual([]);
  expect(rows.map((row) => row.turnId)).toEqual(expect.arrayContaining(given));
  // The killed one may have taken one more turn than it could tell: that turn is in doubt and not run again.
  expect(RUNS - given.length).toBeLessThanOrEqual(1);
  db.close();
});
