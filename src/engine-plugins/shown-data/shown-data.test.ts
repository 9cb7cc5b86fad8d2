/*
 * Calls the plugin's hooks by hand, in the engine's order: `shell.env` gives a command the path of
 * a file, the test appends JSON lines there in the command's place, and `tool.execute.after` must
 * put them into the result's metadata.
 */
import { appendFileSync } from "node:fs";
import { expect, test } from "vitest";
import { SHOWN_DATA_VARIABLE } from "../../shared/engine-plugins/index.ts";
import { ShownDataPlugin } from "./index.ts";

type Handlers = Record<string, (input: object, output?: object) => Promise<void>>;

test("each call gets what its command has shown, also beside one of the same name, and a sub-agent shows nothing", async () => {
  const handlers = (await ShownDataPlugin({} as never)) as Handlers;
  const start = async (sessionID: string) => {
    const env: Record<string, string> = {};
    // The call id is the same for all sessions, so only the session id can keep their records
    // apart.
    await handlers["shell.env"]?.({ sessionID, callID: "call_0" }, { env });
    return env[SHOWN_DATA_VARIABLE];
  };
  const end = async (sessionID: string) => {
    const result = { output: "", metadata: { exit: 0 } };
    await handlers["tool.execute.after"]?.({ sessionID, callID: "call_0" }, result);
    return result.metadata;
  };
  const info = { id: "helper", parentID: "one" };
  // Has to come before the helper's start, since `parentID` is what marks it as a sub-agent.
  await handlers.event?.({ event: { type: "session.created", properties: { info } } });
  const [one = "", other = "", helper] = [await start("one"), await start("other"), await start("helper")];
  expect(helper).toBeUndefined();
  for (const file of ["/a", "/b"]) appendFileSync(one, `${JSON.stringify({ file, blocks: [] })}\n`);
  appendFileSync(other, `${JSON.stringify({ file: "/c", blocks: [] })}\n`);
  const shownData = [
    { file: "/a", blocks: [] },
    { file: "/b", blocks: [] },
  ];
  expect(await end("one")).toEqual({ exit: 0, shownData });
  expect(await end("other")).toMatchObject({ shownData: [{ file: "/c" }] });
  // The same ids again, with nothing written: the first run's two records must not return, and
  // `shownData` is absent, not empty.
  await start("one");
  expect(await end("one")).toEqual({ exit: 0 });
});
