/*
 * Kills a separate process while it appends events to one turn, then opens its database and checks
 * that no stored event is lost from the turn or counted twice. The writer reports a number only
 * after storing that event, so the reports are a lower bound for what the file must hold.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { expect, it, onTestFinished } from "vitest";
import { builtPrograms } from "../../../shared/testing/built-programs.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { RuntimeEventStore } from "./index.ts";

/** Goes on with the stored turn until it is killed, and prints the number of each event that is stored. */
const WRITER = `
  const [program, file] = process.argv.slice(1);
  const { openMessageDatabase, RuntimeEventStore } = require(program);
  const store = new RuntimeEventStore(openMessageDatabase(file));
  const writeFrom = (seq) => {
    const type = seq % 300 === 0 ? "engine.notice" : "assistant.delta";
    store.appendRuntimeEvents("s", [{ id: "e" + seq, type, turnId: "t", seq, payload: { text: seq + " " } }]);
    // Not writeSync, which throws when the reader is behind and the pipe is full.
    process.stdout.write(seq + "\\n", () => writeFrom(seq + 1));
  };
  writeFrom(store.getLastRuntimeEventSeq("s") + 1);
`;

const program = path.join(builtPrograms(fileURLToPath(new URL("../index.ts", import.meta.url))), "index.js");

/** Answers the last number that the writer reported as stored. */
async function killWriterAfter(file: string, events: number): Promise<number> {
  const child = spawn(process.execPath, ["-e", WRITER, program, file], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Ends the child even when the test fails before the kill below.
  onTestFinished(() => void child.kill("SIGKILL"));
  let output = "";
  child.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
    // Splitting leaves one piece after the last line break, so more than 20 pieces means at least
    // 20 complete lines.
    if (output.split("\n").length > events) child.kill("SIGKILL");
  });
  // Unlike exit, close waits until the output has been read to its end.
  await once(child, "close");
  expect(child.signalCode).toBe("SIGKILL");
  // The last piece is empty or a half-written line, so the one before it counts.
  return Number(output.split("\n").at(-2));
}

it("has every stored piece of a turn once and in order, wherever its process was killed", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "messages.db");
  // Each round goes on in the same file, so the kills fall at ever later points of one turn.
  for (const events of [20, 280, 800]) {
    const reported = await killWriterAfter(file, events);
    const db = openMessageDatabase(file);
    const store = new RuntimeEventStore(db);
    const last = store.getLastRuntimeEventSeq("s");
    const projection = store.getTurnProjection("s", "t");
    db.close();
    const pieces = Array.from({ length: last }, (_, index) => index + 1).filter((seq) => seq % 300 !== 0);
    // The kill can fall between storing an event and reporting it, so the file may be ahead.
    expect(last).toBeGreaterThanOrEqual(reported);
    expect(projection).toMatchObject({
      assistantText: `${pieces.join(" ")} `,
      noticeCount: last - pieces.length,
    });
  }
});
