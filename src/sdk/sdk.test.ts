/*
 * Tests the SDK through its public entry, together with the helpers that check its input and write
 * its arguments. Child runs get a small script in place of the runner, so real processes, exit
 * codes and signals take part. The desktop transport is held against a local server that notes
 * what it is asked. The tests share one folder, in which the scripts and discovery files overwrite
 * each other, so they rely on running one after another.
 */
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { Readable } from "node:stream";
import { describe, expect, it } from "vitest";
import { folderForFile } from "../shared/testing/folders.ts";
import { listenOnLoopback } from "../shell/loopback/index.ts";
import { argumentsOf, readCommandLine } from "./headless/command-line.ts";
import {
  createDesktopRuntimeTransport,
  createTovixClient,
  decodeRuntimeEventLine,
  encodeRuntimeEvent,
  type SdkRunInput,
} from "./index.ts";
import { checkRunInput } from "./run-input.ts";

const folder = folderForFile();

function fileWith(name: string, content: string): string {
  writeFileSync(path.join(folder, name), content);
  return path.join(folder, name);
}

/**
 * The control file doesn't exist, so no desktop application is found and the run goes to the
 * script.
 */
const clientWithRunner = (script: string) =>
  createTovixClient({ cliPath: fileWith("runner.cjs", script), controlFile: path.join(folder, "none") });

async function runWith(script: string, input: SdkRunInput = {}) {
  const events = [];
  for await (const event of clientWithRunner(script).run({ prompt: "go", ...input })) events.push(event);
  return events;
}

it("fills in and orders the fields of an event line", () => {
  // The cursor "?" is no number and becomes 0, and the payload "x" is no object and becomes {}.
  // The result is compared as text, which fixes the order of the fields too.
  const line = encodeRuntimeEvent(
    decodeRuntimeEventLine(' {"ts":5,"payload":"x","type":"a","cursor":"?"}\r'),
  );
  expect(line).toBe(
    '{"protocolVersion":1,"cursor":0,"type":"a","sessionId":"","turnId":"","taskRunId":"","ts":5,"payload":{}}\n',
  );
  // Broken JSON, an array and a blank type: one example for each reason to refuse.
  for (const bad of ["{", "[]", '{"type":" "}'])
    expect(() => decodeRuntimeEventLine(bad)).toThrow("TOVIX_SDK_EVENT_INVALID");
});

it("refuses wrong arguments before anything starts", () => {
  // Has only `run`, so there is nothing to make a checkpoint with. The errors below come from the
  // calls themselves, before an event is asked for.
  const client = createTovixClient({ transport: { run: () => Readable.from([]) } });
  expect(() => client.run({ prompt: " " })).toThrow("TOVIX_SDK_PROMPT_REQUIRED");
  expect(() => client.resume({})).toThrow("TOVIX_SDK_SESSION_REQUIRED");
  expect(() => client.steer("s", " ")).toThrow("TOVIX_SDK_STEER_TEXT_REQUIRED");
  expect(() => client.checkpoint("s")).toThrow("TOVIX_SDK_CHECKPOINT_UNAVAILABLE");
});

it("never reads a prompt as an option", () => {
  const input = { prompt: "--fork", workspace: folder, maxTurns: 3, deniedTools: ["bash", "edit"] };
  // The arguments end in `--` and "--fork". An undefined `fork` shows that the text was taken as
  // the prompt and not as the flag.
  expect(readCommandLine(argumentsOf(input), {}).run).toMatchObject({ ...input, fork: undefined });
});

it("keeps the limits that a caller without types gives loosely", () => {
  // The single name becomes a list of one. `Infinity` is cut to 999999999, the largest number that
  // the command line accepts; written out as it is, it would be refused there.
  const loose = { prompt: "go", deniedTools: "bash", timeoutMs: Number.POSITIVE_INFINITY };
  const { run } = readCommandLine(argumentsOf(checkRunInput(loose as never)), {});
  expect(run).toMatchObject({ deniedTools: ["bash"], timeoutMs: 999_999_999 });
});

describe("a child run", () => {
  it("gets its mode, and its events get rising cursors", async () => {
    // Prints an empty line between two events. It must be skipped without using up a cursor, so
    // the second event has 2. That event's type is the mode found in the environment.
    const script = `console.log('{"type":"a"}\\n\\n{"type":"' + process.env.TOVIX_HEADLESS_PERMISSION_MODE + '"}')`;
    expect(await runWith(script, { permissionMode: "plan" })).toMatchObject([
      { type: "a", cursor: 1 },
      { type: "plan", cursor: 2 },
    ]);
  });

  // What the script writes to stderr becomes the message, and without any the exit code does. A
  // killed process has no exit code of its own and is given 12. Output that is no event fails the
  // run even when the script ends well.
  it.each([
    ["process.exit(11)", { message: "TOVIX_SDK_RUN_FAILED: exit 11", exitCode: 11 }],
    ["console.error('no model'); process.exitCode = 20", { message: "TOVIX_SDK_RUN_FAILED: no model" }],
    ["process.kill(process.pid, 'SIGKILL')", { exitCode: 12 }],
    ["console.log('hello')", { code: "TOVIX_SDK_EVENT_INVALID" }],
  ])("fails for %s", (script, failure) => expect(runWith(script)).rejects.toMatchObject(failure));

  it("names a workspace that is not there", () =>
    expect(runWith("", { workspace: path.join(folder, "gone") })).rejects.toMatchObject({
      code: "INVALID_WORKDIR",
    }));

  // About five million characters, more than Linux, macOS or Windows take as one argument.
  it("says what to do with a prompt that is too long for an argument", () =>
    expect(runWith("", { prompt: "long ".repeat(1_000_000) })).rejects.toMatchObject({
      code: "TOVIX_SDK_PROMPT_TOO_LONG",
    }));

  // Runs until it is interrupted, then leaves a file in its working folder and exits with 12. The
  // interval keeps the process alive.
  const waits = `
    process.on("SIGINT", () => { require("fs").writeFileSync("interrupted", ""); process.exit(12); });
    console.log('{"type":"a","sessionId":"made"}');
    setInterval(() => {}, 1000);`;

  it.each(["key", "old", "made"])("is cancelled by the id %s", async (id) => {
    const client = clientWithRunner(waits);
    const events = client.run({ prompt: "go", taskRunId: "key", resume: "old", workspace: folder });
    // Nothing starts before the first event is asked for, and the id "made" is known only once
    // that event has arrived.
    await events.next();
    expect(await client.cancel(id)).toBe(true);
    await expect(events.next()).rejects.toMatchObject({ exitCode: 12 });
  });

  it("is interrupted when its caller stops reading", async () => {
    // The cancelled runs above leave the same file in this folder. If it stayed, the test would
    // pass without any interrupt.
    rmSync(path.join(folder, "interrupted"), { force: true });
    // Leaving the loop closes the generator, and that has to reach the child as an interrupt.
    for await (const _first of clientWithRunner(waits).run({ prompt: "go", workspace: folder })) break;
    // Polled, because the child writes the file in its own time.
    await expect.poll(() => existsSync(path.join(folder, "interrupted"))).toBe(true);
  });
});

it("gives no prompt to a stranger who has the port of a stale discovery file", async () => {
  const asked: unknown[] = [];
  let answer = "";
  const { port, close } = await listenOnLoopback(
    createServer((request, response) => {
      asked.push(request.url);
      response.end(answer);
    }),
  );
  const healthy = '{"ok":true,"protocolVersion":1}';
  // Sets what the server will say, then writes a discovery file that is valid except for the given
  // changes.
  const isAvailable = (changes: object, health: string) => {
    answer = health;
    const valid = { protocolVersion: 1, url: `http://127.0.0.1:${port}/`, token: "t", pid: process.pid };
    const controlFile = fileWith("control.json", JSON.stringify({ ...valid, ...changes }));
    return createDesktopRuntimeTransport({ controlFile }).available();
  };
  // A version given as text, a process id far above those Linux hands out, and a host name in
  // place of 127.0.0.1.
  for (const changes of [{ protocolVersion: "1" }, { pid: 2 ** 30 }, { url: `http://localhost:${port}` }])
    expect(await isAvailable(changes, healthy)).toBe(false);
  // The file alone must rule these out, before a single request goes to the port.
  expect(asked).toEqual([]);
  // Here the file is in order and the server is asked, but one answer is no JSON and the other
  // names no protocol version.
  for (const health of ["<html>", '{"ok":true}']) expect(await isAvailable({}, health)).toBe(false);
  // The unchanged file with the right answer is accepted, so the refusals above are due to what
  // was altered.
  expect(await isAvailable({}, healthy)).toBe(true);
  await close();
});
