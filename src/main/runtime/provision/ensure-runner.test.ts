/*
 * Drives a whole engine host over real session records and a folder on disk, with the neighbours
 * replaced by fixtures. Each test starts with a fresh session in project "p" and an environment
 * that lets a runner be prepared. The tests then change one thing, such as the folder, the busy
 * state or the turn, and look at which runner comes back and with which options. Spies on the
 * runner take the place of a working engine where its state matters.
 */
import { mkdirSync, rmSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { opencodeDbPath } from "../../config/index.ts";
import { buildResumeBinding } from "../../sessions/index.ts";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import { createEngineHost, type EngineHost } from "./index.ts";
import { engineNeighbours } from "./neighbours-fixture.ts";

const fixture = new SessionsFixture();
const env = { TOVIX_API_BASE_URL: "http://127.0.0.1:1", TOVIX_API_KEY: "secret", TOVIX_MODEL: "chat-model" };

/**
 * Used by both the host and the resume binding, so that the binding fits what preparation finds.
 */
const skills = ["writing"];

let folder: string;
let host: EngineHost;
let sessions: ReturnType<SessionsFixture["start"]>;
let sessionId: string;
const bindRunner = vi.fn();
/**
 * Gives undefined unless a test says otherwise, so a prepared turn normally counts as no longer
 * open.
 */
const isOpenTurn = vi.fn();

function startHost(tovixEnv = env, projectIds = ["p"]): EngineHost {
  return createEngineHost({
    sessions,
    projects: {
      // The path is put together at each lookup, so a test that reassigns `folder` moves the
      // project under a host that already exists.
      find: (id) => (id && projectIds.includes(id) ? { id, name: "P", path: fixture.path(folder) } : null),
    },
    bindRunner,
    isOpenTurn,
    neighbours: {
      ...engineNeighbours,
      resolveTovixEnv: () => tovixEnv,
      resolveSessionSkillIds: () => skills,
    },
  });
}

beforeEach(() => {
  // The Node binary that runs the tests is a file that surely exists, so it can pass for the
  // engine.
  vi.stubEnv("OPENCODE_BIN", process.execPath);
  vi.stubEnv("TOVIX_HOME", fixture.folder);
  vi.stubEnv("SHELL", "");
  folder = "workspace";
  mkdirSync(fixture.path("workspace"));
  sessions = fixture.start();
  sessionId = sessions.create("p").id;
  // The host takes `sessions` over when it is created, so the records have to be started first.
  host = startHost();
  fixture.write(path.relative(fixture.folder, opencodeDbPath()), "filled");
});

/** The conversation continues an engine session that was opened for the skills and folder of now. */
async function prepareWithResume() {
  const session = sessions.findById(sessionId);
  const project = { id: "p", path: fixture.path("workspace") };
  // Made from the same project path and skills that preparation will see; a later change of folder
  // makes the binding stale.
  const binding = buildResumeBinding({ session, project, activeSkillIds: skills, resumeId: "ses_1" });
  sessions.setAgentResumeId(sessionId, "ses_1", binding);
  return host.ensureSessionRunner(sessionId);
}

test("a runner gets ready with its engine session and the conversation's own choices", async () => {
  sessions.setPermissionMode(sessionId, "plan");
  const { runner, ...facts } = await prepareWithResume();
  expect(facts).toMatchObject({ usedResume: true, coldStart: false });
  expect(runner?.spawnOptions).toMatchObject({ resumeSessionId: "ses_1", permissionMode: "plan" });
  // No `spawn` was asked for, so the runner has its options but no process yet.
  expect(runner?.isAlive()).toBe(false);
  expect(bindRunner).toHaveBeenCalledWith(runner);
});

test("an engine session that was opened for another folder is given up, but never under a turn", async () => {
  const { runner } = await prepareWithResume();
  folder = "elsewhere";
  mkdirSync(fixture.path(folder));
  if (!runner) throw new Error("There is no runner.");
  // `busy` is a getter and is therefore spied on as one; `isBusy()` is a separate method.
  const busy = vi.spyOn(runner, "busy", "get").mockReturnValue(true);
  const before = runner.spawnOptions;
  // The project has moved already, but a busy runner is answered before the resume check, so the
  // session's resume id still stands.
  expect(await host.ensureSessionRunner(sessionId)).toMatchObject({ runner, usedResume: true });
  // Compares identity: even an equal set of new options would mean that the runner had been
  // prepared again.
  expect(runner.spawnOptions).toBe(before);

  busy.mockReturnValue(false);
  // Now the runner is idle and the check takes place. The stale resume id is cleared and another
  // runner takes over.
  const fresh = await host.ensureSessionRunner(sessionId);
  expect(fresh).toMatchObject({ usedResume: false });
  expect(fresh.runner).not.toBe(runner);
  expect(sessions.findById(sessionId)?.agentResumeId).toBeUndefined();
});

test("while the engine is being stopped, a look changes nothing, and the next turn brings its settings", async () => {
  const { runner } = await host.ensureSessionRunner(sessionId);
  if (!runner) throw new Error("There is no runner.");
  // Only `isBusy()` says yes while `busy` stays false, which is how a runner looks while its
  // engine is being stopped.
  vi.spyOn(runner, "isBusy").mockReturnValue(true);
  // Without a turn id this is a mere look, so the mode passed along has no effect.
  await host.ensureSessionRunner(sessionId, { permissionMode: "full" });
  expect(runner.spawnOptions?.permissionMode).toBe("ask");
  // With a turn id only `busy` counts, so the runner is prepared anew with the turn's settings.
  await host.ensureSessionRunner(sessionId, { permissionMode: "full", turnId: "turn-1" });
  expect(runner.spawnOptions).toMatchObject({
    permissionMode: "full",
    guidance: expect.stringContaining("The pass of turn-1."),
  });
});

test("a turn's limits outlast a look during its start and a wider mode, and end with the turn", async () => {
  sessions.setPermissionMode(sessionId, "full");
  const limits = { permissionMode: "plan", disallowedTools: ["bash"] };
  const { runner } = await host.ensureSessionRunner(sessionId, { ...limits, turnId: "turn-1" });
  // A copy, so that later changes to the runner's options can't alter what they are compared with.
  const held = { ...runner?.spawnOptions };
  // Holds for a single question: the next look finds the turn open, and the one after the mode
  // change finds it over.
  isOpenTurn.mockReturnValueOnce(true);
  await host.ensureSessionRunner(sessionId);
  // The turn brought its own mode, so a change across the pool has to pass it by.
  host.pool.applyPermissionMode("full");
  expect(runner?.spawnOptions).toEqual(held);
  await host.ensureSessionRunner(sessionId);
  expect(runner?.spawnOptions?.permissionMode).toBe("full");
});

test("an engine that is dead right after its start is built anew once", async () => {
  const { runner } = await host.ensureSessionRunner(sessionId);
  if (!runner) throw new Error("There is no runner.");
  // The spy sits on this one instance, which therefore never comes alive; the runner built in its
  // place is not affected.
  vi.spyOn(runner, "ensureProcess").mockReturnValue(undefined);
  // Keeps the start from getting as far as a process.
  fixture.write("workspace/opencode.json", {});
  const { runner: rebuilt, ...facts } = await host.ensureSessionRunner(sessionId, { spawn: true });
  expect(rebuilt).not.toBe(runner);
  expect(facts).toMatchObject({ coldStart: true });
});

test("whatever is missing is answered, not thrown", async () => {
  expect(await host.ensureSessionRunner("unknown")).toMatchObject({ runner: null, error: "NO_SESSION" });
  expect(host.diagnoseSendBlocker("unknown")).toMatchObject({ error: "NO_SESSION" });

  expect(await startHost(env, []).ensureSessionRunner(sessionId)).toMatchObject({ error: "NO_PROJECT" });
  // The message starts with none of the code prefixes that `refusal` looks for, so it arrives as
  // readable detail.
  expect(await startHost({ ...env, TOVIX_MODEL: "" }).ensureSessionRunner(sessionId)).toMatchObject({
    error: "RUNNER_ERROR",
    detail: "OPENCODE_CONFIG_INVALID:no model selected (TOVIX_MODEL missing)",
  });

  rmSync(fixture.path("workspace"), { recursive: true });
  expect(await host.ensureSessionRunner(sessionId)).toMatchObject({ error: "INVALID_WORKDIR" });
  expect(host.diagnoseSendBlocker(sessionId)).toMatchObject({ error: "INVALID_WORKDIR" });
});

test("a change of settings waits for running turns and ends idle engines", async () => {
  const { runner } = await host.ensureSessionRunner(sessionId);
  if (!runner) throw new Error("There is no runner.");
  const busy = vi.spyOn(runner, "isBusy").mockReturnValue(true);
  const change = vi.fn(async () => ({ ok: true }));
  // The refusal comes before the change is called, so no setting is altered under a running turn.
  expect(await host.withRunnerChange(change)).toEqual({ ok: false, error: "BUSY" });
  expect(host.applyPermissionModeLive("full")).toEqual({ ok: false, error: "BUSY" });
  expect(change).not.toHaveBeenCalled();

  busy.mockReturnValue(false);
  // Alive but not busy: an idle engine, the kind that a successful change ends.
  vi.spyOn(runner, "isAlive").mockReturnValue(true);
  // A change that fails leaves the runner in the pool, since nothing it was started with has
  // become outdated.
  expect(await host.withRunnerChange(async () => ({ ok: false, error: "OTHER" }))).toMatchObject({
    ok: false,
  });
  expect(host.pool.has(sessionId)).toBe(true);
  expect(await host.withRunnerChange(change)).toEqual({ ok: true });
  expect(host.pool.has(sessionId)).toBe(false);
});
