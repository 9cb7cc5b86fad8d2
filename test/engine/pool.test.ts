/*
 * Drives the engine host with real project and session managers on temporary folders, while a
 * scripted gateway plays the model. Every test gets new managers and a new host, built after the
 * environment and the settings file are in place. A message goes through the helper that fetches a
 * runner, sends the text and waits until the runner's callbacks have added the turn's end to a
 * shared list. Between messages the tests change model or permission mode and then read the next
 * prompt at the gateway.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { agentConfigDir, opencodeSharedDir, userDataPath } from "../../src/main/config/index.ts";
import { ProjectManager } from "../../src/main/projects/index.ts";
import { createEngineHost, type EngineHost } from "../../src/main/runtime/provision/index.ts";
import { engineNeighbours } from "../../src/main/runtime/provision/neighbours-fixture.ts";
import type { OpencodeAgentSession, RunnerDonePayload } from "../../src/main/runtime/runner/index.ts";
import { SessionManager } from "../../src/main/sessions/index.ts";
import type { EngineServices, TurnRunnerPool } from "../../src/main/turn/index.ts";
import { folderForFile } from "../../src/shared/testing/folders.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";

const root = folderForFile();
const folder = (name: string) => {
  mkdirSync(path.join(root, name), { recursive: true });
  return path.join(root, name);
};
const bound = new Set<OpencodeAgentSession>();
/**
 * Holds the payload of a finished turn or the message of a failed one, so a failure also ends the
 * wait and shows up in the comparison.
 */
const ends: (RunnerDonePayload | string)[] = [];

let gateway: ScriptedGateway;
let sessions: SessionManager;
let sessionId: string;
let host: EngineHost;

/**
 * Needs the gateway's address, so it can be called only after the gateway has started. Each call
 * replaces the whole settings file.
 */
function chooseModel(model: string): void {
  const env = { TOVIX_API_BASE_URL: gateway.url, TOVIX_API_KEY: "secret", TOVIX_MODEL: model };
  mkdirSync(agentConfigDir(), { recursive: true });
  writeFileSync(path.join(agentConfigDir(), "settings.json"), JSON.stringify({ env }));
}

/** What the turns of the application do with a runner, as far as the engine host relies on it. */
function bindRunner(runner: OpencodeAgentSession): void {
  // A runner handed in again keeps its first binding; a second one would make every listener below
  // run twice.
  if (bound.has(runner)) return;
  bound.add(runner);
  runner.bindOrchestrator({
    ingest: () => undefined,
    notifyRunnerDone: (_sessionId, payload) => ends.push(payload),
    notifyRunnerError: (_sessionId, message) => ends.push(message),
    isTurnKept: () => false,
    textForEmptyEngineSession: (_id, text) => text,
  });
  // The engine's session id is stored with the conversation, so that a later runner can take up
  // the same context. When the engine declares that session invalid, the id is cleared and the
  // runner ended.
  runner.on("agent-resume-id", (engineSessionId) => sessions.setAgentResumeId(sessionId, engineSessionId));
  runner.on("engine-session-invalidated", () => {
    sessions.clearAgentResumeId(sessionId);
    host.pool.terminateSession(sessionId);
  });
}

async function ask(text: string): Promise<RunnerDonePayload | string | undefined> {
  // Counts from the ends so far: with none it is "turn-1", after one "turn-2". The text "The pass
  // of turn-1." in a prompt below depends on it.
  const turnId = `turn-${ends.length + 1}`;
  const { runner, ...answer } = await host.ensureSessionRunner(sessionId, { spawn: true, turnId });
  expect(answer).not.toHaveProperty("error");
  expect(runner?.sendUserMessage({ text, turnId })).toBe(true);
  const expected = ends.length + 1;
  await expect.poll(() => ends).toHaveLength(expected);
  return ends.at(-1);
}

const lastPrompt = () => gateway.turns().at(-1)?.body;

beforeEach(async () => {
  vi.stubEnv("TOVIX_USER_DATA_DIR", folder("data"));
  vi.stubEnv("TOVIX_HOME", folder("home"));
  vi.stubEnv("HOME", folder("home"));
  vi.stubEnv("XDG_CONFIG_HOME", undefined);
  // Emptied in place, since the callbacks push into this same array; turn numbers thus start at 1
  // in each test.
  ends.length = 0;
  gateway = await startGateway();
  chooseModel("first-model");
  const projects = new ProjectManager({
    defaultPath: folder("workspace"),
    readWorkspaceAppRuntime: () => null,
  });
  projects.load();
  sessions = new SessionManager({
    projects,
    leftovers: {
      clearSessionSummary: () => undefined,
      forgetLessons: () => undefined,
      deleteWorldBookCheckpointsForSession: () => 0,
    },
    resolveOwnerScope: () => "owner",
    currentSnapshot: () => null,
  });
  sessions.load();
  // The new session belongs to the active project, so the projects must be loaded by now.
  sessionId = sessions.create(projects.activeProjectId ?? "").id;
  host = createEngineHost({ sessions, projects, neighbours: engineNeighbours, bindRunner });
  host.pool.prepare();
});

afterEach(async () => {
  // Engines end before the sessions and the gateway they work with. The optional chaining covers a
  // setup that broke off halfway.
  await host?.pool.terminateAll();
  sessions?.close();
  await gateway?.stop();
  vi.unstubAllEnvs();
});

test("the engine host is what turns ask for an engine", () => {
  // The two annotations are part of the test: the type check fails if the host or its pool no
  // longer fits what turns expect.
  const engine: Partial<EngineServices> = host;
  const runnerPool: TurnRunnerPool = host.pool;
  expect(engine.diagnoseSendBlocker?.(sessionId, {})).toBeNull();
  expect(runnerPool.get(sessionId)).toBeNull();
});

test("a conversation keeps its context through a change of the permission mode, which holds at once", async () => {
  await host.warmUpSession(sessionId);
  gateway.reply("Hello, I am here.");
  expect(await ask("Hello")).toMatchObject({ code: 0, output: "Hello, I am here." });
  const first = JSON.stringify(lastPrompt()?.messages);
  expect(first).toContain("You are the assistant of Tovix Workbench.");
  expect(first).toContain("The pass of turn-1.");

  expect(host.applyPermissionModeLive("plan")).toMatchObject({ ok: true, activeModeId: "plan" });
  // The change ends the runner at once instead of waiting for the next message. The following ask
  // gets a new runner, whose prompt must still contain the earlier answer.
  expect(host.pool.get(sessionId)?.isAlive()).toBe(false);
  const file = path.join(root, "workspace", "notes.txt");
  gateway.reply([{ tool: "write", input: { filePath: file, content: "x" } }]);
  await ask("Write a file");
  expect(JSON.stringify(lastPrompt()?.messages)).toContain("Hello, I am here.");
  // The model did call the write tool, but in plan mode no file may come of it.
  expect(existsSync(file)).toBe(false);
});

test("another model counts from the next message on", async () => {
  await ask("Hello");
  // Only the file changes here; nothing tells the host, so it has to notice by itself at the next
  // message.
  chooseModel("second-model");
  gateway.reply("Another voice.");
  expect(await ask("Who are you?")).toMatchObject({ code: 0, output: "Another voice." });
  expect(lastPrompt()?.model).toBe("second-model");
});

test("after the end no engine lives and no secret is left on the disk", async () => {
  await ask("Hello");
  const sharedFiles = () => readdirSync(opencodeSharedDir()).join(" ");
  // The process ids are part of the file names: "opencode-server-4711" gives 4711. At least one
  // must be found, or the loop below would check nothing.
  const engines = [...sharedFiles().matchAll(/opencode-server-(\d+)/g)].map(([, pid]) => Number(pid));
  expect(engines.length).toBeGreaterThan(0);
  await host.pool.terminateAll();
  // Signal 0 delivers nothing and only tests whether the process exists; a throw means that it is
  // gone.
  for (const pid of engines) expect(() => process.kill(pid, 0)).toThrow();
  expect(host.pool.getSessionIds()).toEqual([]);
  expect(sharedFiles()).not.toMatch(/opencode-(?:server|config)-/);
  expect(existsSync(userDataPath("opencode-mcp.json"))).toBe(false);
});
