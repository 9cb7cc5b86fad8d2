import { expect, it } from "vitest";
import { WriteOrderPlugin } from "./index.ts";

const patchOf = (...files: string[]) => ({
  patchText: ["*** Begin Patch", ...files.map((file) => `*** Update File: ${file}`), "*** End Patch"].join(
    "\n",
  ),
});

async function startWork() {
  const hooks = await WriteOrderPlugin({ directory: "/work" } as never);
  const log: string[] = [];
  const call = (callID: string) => ({ tool: "apply_patch", sessionID: "ses_1", callID });
  return {
    log,
    begin: (callID: string, ...files: string[]) =>
      hooks["tool.execute.before"]?.(call(callID), { args: patchOf(...files) }).then(
        () => log.push(callID),
        () => log.push(`${callID} stopped`),
      ),
    end: (callID: string, status = "completed", metadata = {}) => {
      const part = { ...call(callID), type: "tool", state: { status, metadata } };
      return hooks.event?.({ event: { type: "message.part.updated", properties: { part } } as never });
    },
  };
}

it("runs patches of one file one after another, also after one that failed, and others beside them", async () => {
  const { log, begin, end } = await startWork();
  const all = [begin("a", "x.ts"), begin("b", "x.ts", "y.ts"), begin("c", "./y.ts"), begin("d", "z.ts")];
  await Promise.all([all[0], all[3]]);
  expect(log).toEqual(["a", "d"]);
  await end("a", "running");
  await end("a", "error");
  await all[1];
  expect(log).toEqual(["a", "d", "b"]);
  await end("b");
  await all[2];
  await end("c");
  await begin("e", "x.ts", "y.ts");
  expect(log).toEqual(["a", "d", "b", "c", "e"]);
});

it("runs nothing that still waited when the user pressed Stop", async () => {
  const { log, begin, end } = await startWork();
  const all = [begin("f", "w.ts"), begin("g", "w.ts")];
  await all[0];
  await end("f", "error", { interrupted: true });
  await all[1];
  expect(log).toEqual(["f", "g stopped"]);
});
