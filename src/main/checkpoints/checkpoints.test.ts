/*
 * Runs the checkpoint service against a session database and a workspace folder on disk, with the
 * engine, hooks and other adapters replaced by small functions. Before each test the session gets
 * three turns of two messages, the workspace starts empty and the event list is cleared. The usual
 * path is to take a checkpoint at t2, change something, restore, and compare files, transcript and
 * events. Refused paths and sizes are tried on captureFileComponents directly.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { SessionManager } from "../sessions/index.ts";
import { SessionsFixture } from "../sessions/sessions-fixture.ts";
import { checkpointHash, RuntimeCheckpointStore } from "../store/checkpoints/index.ts";
import { captureFileComponents } from "./file-components.ts";
import {
  deleteMessagesAfterTurn,
  RuntimeCheckpointService,
  type RuntimeCheckpointServiceOptions,
} from "./index.ts";

const fixture = new SessionsFixture();
let sessions: SessionManager;
let sessionId: string;
let workspacePath: string;
let events: string[];

beforeEach(() => {
  sessions = fixture.start();
  sessionId = sessions.create("p").id;
  workspacePath = fixture.path("work");
  mkdirSync(workspacePath);
  events = [];
  for (const turnId of ["t1", "t2", "t3"])
    for (const role of ["user", "assistant"] as const)
      sessions.pushMessageTo(sessionId, role, `${role} ${turnId}`, null, { turnId });
});

const write = (name: string, text: string) => writeFileSync(path.join(workspacePath, name), text);
/**
 * Null tells a missing file from an empty one, which would read as "".
 */
const read = (name: string) => {
  const file = path.join(workspacePath, name);
  return existsSync(file) ? readFileSync(file, "utf8") : null;
};
const turns = () => sessions.getConversation(sessionId).map(({ turnId }) => turnId);

/**
 * Options given by a test are spread last, so they replace the defaults here.
 */
function serviceWith(options: Partial<RuntimeCheckpointServiceOptions> = {}): RuntimeCheckpointService {
  const { db } = sessions.stores();
  return new RuntimeCheckpointService({
    store: new RuntimeCheckpointStore(db),
    // db.transaction only wraps the work in a function, so the second pair of parentheses runs it;
    // a throw inside rolls back its database writes.
    runInTransaction: (work) => db.transaction(work)(),
    emit: ({ type }) => void events.push(type),
    rewindSession: (id, turnId) => deleteMessagesAfterTurn(sessions, id, turnId),
    revertEngine: async () => true,
    ...options,
  });
}

/**
 * The engineMessageId makes a restore ask revertEngine; without it the engine step is skipped.
 */
const checkpoint = (service: RuntimeCheckpointService, filePaths: string[]) =>
  service.create({ sessionId, turnId: "t2", engineMessageId: "m2", workspacePath, filePaths });

describe("going back to a turn", () => {
  it("brings its files back, keeps the turn, and removes what followed", async () => {
    write("a.txt", "old");
    const service = serviceWith();
    // Three paths name two files: ./a.txt falls together with a.txt, and new.txt is recorded as
    // absent, which is why the restore later removes it.
    const { id } = await checkpoint(service, ["a.txt", path.join(workspacePath, "new.txt"), "./a.txt"]);
    write("a.txt", "changed");
    write("new.txt", "made later");
    const restored = await service.restore({ checkpointId: id, sessionId, workspacePath });
    expect([read("a.txt"), read("new.txt")]).toEqual(["old", null]);
    expect(turns()).toEqual(["t1", "t1", "t2", "t2"]);
    expect(restored.files).toEqual([
      { refId: "a.txt", action: "restored" },
      { refId: "new.txt", action: "removed" },
    ]);
    // The second commit is the safety checkpoint that the restore takes before it changes
    // anything.
    expect(events).toEqual([
      "checkpoint.committed",
      "checkpoint.committed",
      "checkpoint.restore.started",
      "checkpoint.restore.completed",
    ]);
    // The safety checkpoint belongs to t2 as well and has no engineMessageId, so going back to it
    // returns the files but neither asks the engine nor brings back the messages of t3.
    const undo = { checkpointId: restored.safetyCheckpointId, sessionId, workspacePath };
    await service.restore(undo);
    expect([read("a.txt"), read("new.txt")]).toEqual(["changed", "made later"]);
  });

  it.each([
    ["the engine refuses", { revertEngine: async () => false }, "RUNTIME_CHECKPOINT_ENGINE_RESTORE_FAILED"],
    [
      "the last step fails",
      {
        // Deletes for real before it throws, so all six messages are there afterwards only if the
        // transaction was rolled back.
        rewindSession: (id: string, turnId: string) => {
          deleteMessagesAfterTurn(sessions, id, turnId);
          throw new Error("disk full");
        },
      },
      "disk full",
    ],
  ])("changes nothing when %s", async (_, options, message) => {
    write("a.txt", "old");
    const unrevertEngine = vi.fn(async () => undefined);
    const service = serviceWith({ ...options, unrevertEngine });
    const { id } = await checkpoint(service, ["a.txt"]);
    write("a.txt", "changed");
    await expect(service.restore({ checkpointId: id, sessionId, workspacePath })).rejects.toThrow(message);
    expect([read("a.txt"), turns().length, events.at(-1)]).toEqual([
      "changed",
      6,
      "checkpoint.restore.failed",
    ]);
    // An engine that answered false has nothing to take back; in the other case it had already
    // reverted.
    expect(unrevertEngine).toHaveBeenCalledTimes("revertEngine" in options ? 0 : 1);
  });

  it("also brings back what only others can read, and refuses when nobody can", async () => {
    let graph = { step: 1 };
    const capture = () => {
      const hash = checkpointHash(graph);
      return { type: "agent_task_graph", refId: "g", hash, reversible: true, payload: graph };
    };
    const service = serviceWith({
      captureComponent: async () => capture(),
      restoreComponent: async ({ payload }) => {
        graph = payload as typeof graph;
      },
    });
    const { id } = await service.create({
      sessionId,
      turnId: "t2",
      workspacePath,
      extraComponents: [capture()],
    });
    graph = { step: 2 };
    const request = { checkpointId: id, sessionId, workspacePath };
    // This service has no restoreComponent, so it refuses before a safety checkpoint is taken, and
    // the graph stays at step 2.
    await expect(serviceWith().restore(request)).rejects.toThrow("RUNTIME_CHECKPOINT_ADAPTER_UNAVAILABLE");
    await service.restore(request);
    expect(graph).toEqual({ step: 1 });
  });

  it("happens one at a time", async () => {
    const service = serviceWith();
    const { id } = await checkpoint(service, []);
    const request = { checkpointId: id, sessionId, workspacePath };
    // Not awaited: restore marks the session as busy before its first await, so the second call
    // already finds the mark.
    const first = service.restore(request);
    await expect(service.restore(request)).rejects.toThrow("RUNTIME_CHECKPOINT_STATE_CONFLICT");
    await first;
  });
});

it("lets a hook refuse a checkpoint before it is made, not after", async () => {
  const refusing = (event: string) =>
    serviceWith({ hooks: { run: async (asked) => ({ allow: asked !== event, reason: "no" }) } });
  await expect(checkpoint(refusing("checkpoint.before"), [])).rejects.toThrow(
    "RUNTIME_CHECKPOINT_HOOK_DENIED",
  );
  // The refusal comes before any file is captured, so nothing was committed or announced.
  expect(events).toEqual([]);
  // By now the checkpoint is committed, so the refusal is only logged.
  expect(await checkpoint(refusing("checkpoint.after"), [])).toMatchObject({ status: "committed" });
});

it("forks into a conversation of its own", async () => {
  const service = serviceWith({ createForkSession: async () => sessions.create("p") });
  const { id } = await checkpoint(service, []);
  const fork = await service.fork({ checkpointId: id, sessionId });
  expect(fork.checkpoint).toMatchObject({ kind: "fork", sessionId: fork.session.id, parentCheckpointId: id });
  await expect(serviceWith().fork({ checkpointId: id, sessionId })).rejects.toThrow("ADAPTER_UNAVAILABLE");
});

describe("the files of a checkpoint", () => {
  it.each(["../x", ".", "linked/secret.txt", "link.txt", "nowhere/x"])("are never outside: %s", (name) => {
    fixture.write("outside/secret.txt", "secret");
    symlinkSync(fixture.path("outside"), path.join(workspacePath, "linked"));
    symlinkSync(fixture.path("outside/secret.txt"), path.join(workspacePath, "link.txt"));
    // This link leads to a folder that doesn't exist, and a path through it must be refused rather
    // than pass for a file that is merely missing.
    symlinkSync(fixture.path("missing"), path.join(workspacePath, "nowhere"));
    expect(() => captureFileComponents(workspacePath, [name])).toThrow(
      "RUNTIME_CHECKPOINT_PATH_OUTSIDE_WORKSPACE",
    );
  });

  it("are not written through a folder that became a link", async () => {
    mkdirSync(path.join(workspacePath, "sub"));
    write("sub/a.txt", "old");
    const service = serviceWith();
    const { id } = await checkpoint(service, ["sub/a.txt"]);
    // The path was fine when it was captured, so the restore has to check it again.
    rmSync(path.join(workspacePath, "sub"), { recursive: true });
    fixture.write("outside/a.txt", "theirs");
    symlinkSync(fixture.path("outside"), path.join(workspacePath, "sub"));
    await expect(service.restore({ checkpointId: id, sessionId, workspacePath })).rejects.toThrow("OUTSIDE");
    expect(readFileSync(fixture.path("outside/a.txt"), "utf8")).toBe("theirs");
  });

  it("are of a size that can be kept", () => {
    for (const [name, megabytes] of [["film.mp4", 17], ...[1, 2, 3, 4, 5].map((part) => [`${part}`, 15])]) {
      write(String(name), "");
      // truncateSync stretches the empty file to its size, so no buffer of that length is needed.
      truncateSync(path.join(workspacePath, String(name)), Number(megabytes) * 1024 * 1024);
    }
    // One file of 17 MB is over the limit of 16 MB. Five of 15 MB pass one by one, but the fifth
    // lifts the total from 60 to 75 MB, over the limit of 64 MB.
    for (const names of [["film.mp4"], ["1", "2", "3", "4", "5"]])
      expect(() => captureFileComponents(workspacePath, names)).toThrow("RUNTIME_CHECKPOINT_LIMIT_EXCEEDED");
  });
});
