import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { RuntimeEventStore } from "./index.ts";

/** Goes on with the stored turn until it is killed, and prints the number of each event that is stored. */
const WRITER = `
  const { runnerImport } = await import("vite");
  const load = async (file) =>
    (await runnerImport("./src/main/store/" + file, { configFile: false, logLevel: "error" })).module;
  const { openMessageDatabase } = await load("schema/index.ts");
  const { RuntimeEventStore } = await load("events/index.ts");
  const store = new RuntimeEventStore(openMessageDatabase(process.argv[1]));
  for (let seq = store.getLastRuntimeEventSeq("s") + 1; ; seq += 1) {
    const type = seq % 300 === 0 ? "engine.notice" : "assistant.delta";
    store.appendRuntimeEvents("s", [{ id: "e" + seq, type, turnId: "t", seq, payload: { text: seq + " " } }]);
    // Not writeSync, which throws when the reader is behind and the pipe is full.
    await new Promise((written) => process.stdout.write(seq + "\\n", written));
  }
`;

/** Answers the last number that the writer reported as stored. */
async function killWriterAfter(file: string, events: number): Promise<number> {
  const child = spawn(process.execPath, ["--input-type=module", "-e", WRITER, file], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  onTestFinished(() => void child.kill("SIGKILL"));
  let output = "";
  child.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
    if (output.split("\n").length > events) child.kill("SIGKILL");
  });
  await once(child, "close");
  expect(child.signalCode).toBe("SIGKILL");
  return Number(output.split("\n").at(-2));
}

it("has every stored piece of a turn once and in order, wherever its process was killed", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "messages.db");
  for (const events of [20, 280, 800]) {
    const reported = await killWriterAfter(file, events);
    const db = openMessageDatabase(file);
    const store = new RuntimeEventStore(db);
    const last = store.getLastRuntimeEventSeq("s");
    const projection = store.getTurnProjection("s", "t");
    db.close();
    const pieces = Array.from({ length: last }, (_, index) => index + 1).filter((seq) => seq % 300 !== 0);
    expect(last).toBeGreaterThanOrEqual(reported);
    expect(projection).toMatchObject({
      assistantText: `${pieces.join(" ")} `,
      noticeCount: last - pieces.length,
    });
  }
});
