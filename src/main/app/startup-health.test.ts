import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { StartupHealth } from "../../shared/channels/index.ts";
import { reportStartupProblem, resolveStartupProblem } from "../base/index.ts";
import {
  buildFullStateSnapshot,
  collectStartupIssues,
  scheduleStartupHealthCheck,
} from "./startup-health.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // Keeps what is written to stderr out of the test's output.
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("failing diagnostics show nothing of their own", async () => {
  const push = vi.fn();
  // Calls the listener at once, like a page that has already loaded, so the delay starts right
  // away.
  const window = { isDestroyed: false, onPageReady: (listener: () => void) => listener() };
  scheduleStartupHealthCheck({
    getWindow: () => window,
    getAgentBootstrap: () => ({ ok: true }),
    runDiagnostics: () => Promise.reject(new Error("no")),
    push,
  });
  await vi.advanceTimersByTimeAsync(10_000);
  // The rejection is caught while the issues are gathered. The list stays empty, and an empty
  // first result is not pushed.
  expect(push).not.toHaveBeenCalled();
});

test("problems reach the page once it has loaded, and files found damaged later repeat the report", async () => {
  const reports: StartupHealth[] = [];
  const listeners: (() => void)[] = [];
  const pageReady = () => {
    for (const listener of listeners) listener();
  };
  // Keeps the listeners, so that the test decides when the page loads, and how often.
  const window = { isDestroyed: false, onPageReady: (listener: () => void) => void listeners.push(listener) };
  const checks = [
    { id: "a", status: "error", label: "A", detail: "broken" },
    { id: "b", status: "warning", label: "B", detail: "" },
    { id: "c", status: "error", label: "C", detail: "" },
  ];
  scheduleStartupHealthCheck({
    getWindow: () => window,
    getAgentBootstrap: () => ({ ok: false }),
    runDiagnostics: async () => ({ checks }),
    push: (report) => void reports.push(report),
  });
  // No timer runs before the page is ready, so even a minute brings no report.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reports).toEqual([]);
  pageReady();
  await vi.advanceTimersByTimeAsync(3999);
  expect(reports).toEqual([]);
  // A second load within the delay neither restarts the timer nor adds one: the report comes 4000
  // ms after the first load, and only once.
  pageReady();
  await vi.advanceTimersByTimeAsync(60_000);
  // The engine comes first, then the checks with status "error" in their order. The warning "b" is
  // dropped, and an empty detail leaves the bare label "C".
  const found = [
    { id: "engine.missing", code: "OPENCODE_ENGINE_MISSING", message: "AI 引擎缺失，无法开始对话。" },
    { id: "a", message: "A：broken" },
    { id: "c", message: "C" },
  ];
  expect(reports).toEqual([{ ok: false, issues: found }]);

  reportStartupProblem({ code: "FILE_DAMAGED", file: "/data/x.json", reason: "not JSON" });
  await vi.advanceTimersByTimeAsync(1000);
  // The page gets the base name in `params`, not the whole path.
  const problem = { id: "data.file", code: "FILE_DAMAGED", params: { file: "x.json" } };
  expect(reports[1]).toMatchObject({ ok: false, issues: [...found, problem] });
  resolveStartupProblem({ code: "FILE_DAMAGED", file: "/data/x.json" });
  await vi.advanceTimersByTimeAsync(1000);
  // The earlier findings are repeated from memory, without another run of the diagnostics.
  expect(reports[2]).toEqual({ ok: false, issues: found });
  // The window is looked at again just before each push, so the problem reported next stays unsent
  // and the count remains three.
  window.isDestroyed = true;
  reportStartupProblem({ code: "FILE_DAMAGED", file: "/data/y.json", reason: "not JSON" });
  await vi.advanceTimersByTimeAsync(1000);
  expect(reports).toHaveLength(3);
});

test("lost schedules are not told as lost messages", async () => {
  const file = "/data/scheduled-tasks.db.damaged-1";
  reportStartupProblem({ code: "DATABASE_LOST", file, reason: "malformed" });
  const issues = await collectStartupIssues({
    getAgentBootstrap: () => null,
    runDiagnostics: async () => ({}),
  });
  // Only the last issue is looked at, because a problem reported by an earlier test may still be
  // in the register.
  expect(issues.at(-1)).toMatchObject({ code: "SCHEDULES_DAMAGED", file });
});

test("the full state joins workspaces, conversations and runners", () => {
  const snapshot = buildFullStateSnapshot({
    projectState: { activeProjectId: "p", projects: [{ id: "p", name: "P" }] },
    sessionManager: { activeSessionId: "s", listForProject: () => [{ id: "s", messages: [1] }] },
    runnerPool: { getSessionIds: () => ["s"] },
    getRuntimeSnapshot: (id) => ({ busy: id }),
    agent: { ok: false, error: "OPENCODE_ENGINE_MISSING" },
    cliPath: "/engine",
    cliReady: true,
    models: [],
    permissions: {},
  });
  // `ok` follows the present readiness and replaces the false found at start-up, while the old
  // `error` is kept.
  expect(snapshot).toMatchObject({
    projects: [{ id: "p", name: "P", sessions: [{ id: "s" }] }],
    runtime: { sessions: { s: { busy: "s" } } },
    agent: { ok: true, ready: true, cliPath: "/engine", error: "OPENCODE_ENGINE_MISSING" },
  });
  // Checked apart, since toMatchObject overlooks additional properties.
  expect(snapshot.projects[0]?.sessions[0]).not.toHaveProperty("messages");
});
