/*
 * Runs the diagnostics with as little replaced as possible. Local HTTP servers play the model,
 * shell scripts play the engine, and a temporary folder holds the user data. Each test gets a new
 * folder, to which the runtime paths are bound before any check asks for them. Most cases go
 * through checkOf or a whole report, because the status that the user sees is decided there and
 * not in the finding.
 */
import { once } from "node:events";
import { chmodSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { bindRuntimePaths } from "../config/index.ts";
import { openDatabase } from "../store/index.ts";
import { type Configuration, defaultModelFinding, serviceConfigFinding } from "./checks/configuration.ts";
import { engineBootFinding } from "./checks/engine.ts";
import { conformanceFinding, connectivityFinding } from "./checks/model-endpoint.ts";
import { processesFinding } from "./checks/processes.ts";
import { checkOf } from "./finding.ts";
import {
  checkStoredData,
  runSupportDiagnosticsPublic,
  submitDiagnosticsFeedbackPublic,
  uploadDiagnostic,
} from "./index.ts";

// Keeps the real functions but lets a test replace one call, as failOnce does below.
vi.mock("node:fs", { spy: true });

/**
 * No pattern for keys fits it, so it can be removed only by comparison with the configured key.
 */
const KEY = "0a1b2c3d.of-no-known-form";
/**
 * A configuration without faults. Tests override just the fields they are about.
 */
const CONFIGURATION: Configuration = {
  hasService: true,
  overview: {
    activePresetId: "a",
    managedByService: true,
    presets: [{ id: "a", custom: false }],
    apiGateway: { mode: "builtin" },
  },
  connection: { ok: true, source: "api-key", managed: false },
  remoteReady: true,
  refresh: null,
};

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), "support-"));
  bindRuntimePaths({ userData: folder, home: folder, documents: folder });
  // Vitest runs the returned function after each test.
  return () => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  };
});

async function modelThat(answers: RequestListener) {
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  const server = createServer(answers).listen(0, "127.0.0.1");
  await once(server, "listening");
  // Closing alone would wait for open connections, and some tests leave a response unfinished.
  onTestFinished(() => void server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  return { TOVIX_API_BASE_URL: `http://127.0.0.1:${port}/v1`, TOVIX_API_KEY: KEY, TOVIX_MODEL: "m" };
}

function engineThat(script: string): string {
  const file = path.join(folder, "engine");
  writeFileSync(file, `#!/bin/sh\n${script}\n`);
  chmodSync(file, 0o755);
  return file;
}

// The same key appears plain, percent-encoded and with escaped slashes as in JSON. The last case
// guards against taking a package version for a mail address.
test.each([
  ["bad other/model+key", "bad [redacted-key]"],
  ["at /v1/other%2Fmodel%2Bkey", "at /v1/[redacted-key]"],
  ['["other\\/model+key"]', '["[redacted-key]"]'],
  ["ann.lee+ai@mail.example.org has no credit.", "[redacted-address] has no credit."],
  ["in tool@1.2.3", "in tool@1.2.3"],
])("a turn's report of %j leaves as %j", async (rawError, sent) => {
  const reportRuntimeDiagnostic = vi.fn();
  const uploader = {
    reportRuntimeDiagnostic,
    // The environment names no key, so the redaction depends on openedKeys alone.
    resolveTovixEnv: () => ({}),
    openedKeys: () => ["other/model+key"],
  };
  await uploadDiagnostic(uploader, { trace: { rawError } });
  expect(reportRuntimeDiagnostic).toHaveBeenCalledWith({ trace: { rawError: sent } });
});

test("a refused key is found, and stands neither in the report nor in its upload", async () => {
  // The padding still leaves room for all three marks: they end at character 167 of the 180 that
  // the snippet keeps.
  const env = await modelThat((_, response) =>
    response.writeHead(401).end(`${"x".repeat(120)} sk-abcdef1 tovixgw.a.b ${KEY} and more`),
  );
  vi.stubEnv("OPENCODE_BIN", engineThat("exit 0"));
  const reportRuntimeDiagnostic = vi.fn(async (_: object) => ({ ok: true as const, json: { id: "d1" } }));
  const sources = {
    refreshService: async () => ({ ok: false, error: "TIMEOUT" }),
    readConfiguration: async () => ({ ...CONFIGURATION, policyRegion: "" }),
    resolveTovixEnv: () => env,
    openedKeys: () => [],
    // "plain" does not look like a key and is hidden because of its field's name. The empty value
    // stays, so the report still shows that there was none.
    getLastWatchdogSnapshot: () => ({ apiKey: "plain", emptyKey: "" }),
    reportRuntimeDiagnostic,
  };
  const diagnostic = await runSupportDiagnosticsPublic(sources);
  const found = Object.fromEntries(diagnostic.checks.map((check) => [check.id, check]));
  expect(diagnostic).toMatchObject({
    summary: { status: "error" },
    recommendedActions: expect.arrayContaining([{ id: "refresh_service_config", label: "刷新服务配置" }]),
    context: { watchdog: { apiKey: "[redacted]", emptyKey: "" } },
  });
  expect(found["service.config"]).toMatchObject({ status: "warning", detail: "服务配置刷新失败：TIMEOUT" });
  expect(found["model.connectivity"]?.detail).toMatch(
    /401.*\[redacted-key] \[redacted-token] \[redacted-key]/,
  );
  expect(found["engine.boot"]?.status).toBe("ok");

  // The key is also in the user's own words, which must be redacted like the report.
  const answer = await submitDiagnosticsFeedbackPublic(sources, { message: `I use ${KEY}`, diagnostic });
  expect(answer).toEqual({ ok: true, id: "d1" });
  expect(reportRuntimeDiagnostic.mock.lastCall?.[0]).toMatchObject({
    eventSubtype: "model_connectivity_error",
    severity: "error",
    summary: "I use [redacted-key]",
  });
  // Looks for the first six characters only, so that a key cut short is noticed too.
  expect(JSON.stringify([diagnostic, reportRuntimeDiagnostic.mock.calls])).not.toContain(KEY.slice(0, 6));
});

// The first response is never ended, so it passes only if reading stops at the first byte. The
// redirection must not be followed: its 307 is itself the answer, and falls through to
// DIAG_PROBE_REFUSED.
test.each<[string, RequestListener, string, string]>([
  ["one byte of a stream that stays open", (_, response) => response.write("d"), "ok", "DIAG_PROBE_PASSED"],
  ["an empty success", (_, response) => response.end(), "warning", "DIAG_PROBE_EMPTY"],
  ["503", (_, response) => response.writeHead(503).end(), "warning", "DIAG_PROBE_UPSTREAM"],
  ["404", (_, response) => response.writeHead(404).end(), "error", "DIAG_PROBE_NOT_FOUND"],
  [
    "a redirection",
    (_, response) => response.writeHead(307, { location: "/" }).end(),
    "error",
    "DIAG_PROBE_REFUSED",
  ],
  ["a cut line", (request) => request.destroy(), "error", "DIAG_PROBE_UNREACHABLE"],
])("a model that answers with %s", async (_, answers, status, code) => {
  const finding = await connectivityFinding(await modelThat(answers));
  expect(checkOf("model.connectivity", finding)).toMatchObject({ status, code });
});

test("a silent model runs out of time, and only a proven defect is an error", async () => {
  // The server accepts the request and never answers, so the 20 ms below must run out.
  const env = await modelThat(() => undefined);
  expect((await connectivityFinding(env, 20)).code).toBe("DIAG_PROBE_TIMEOUT");
  // The probe is replaced, but the environment has to be usable, since the settings are checked
  // before the probe is called.
  const failingWith = async (error: string) =>
    checkOf("model.agent_conformance", await conformanceFinding(env, async () => ({ ok: false, error })));
  expect(await failingWith("MODEL_REASONING_ONLY")).toMatchObject({
    status: "error",
    action: "restore_default_model",
  });
  // This error is not in the table of model defects, so it proves nothing against the model and
  // stays a warning.
  expect(await failingWith("MODEL_PROBE_TIMEOUT")).toMatchObject({ status: "warning", action: "" });
});

test("a model of the user's own is a finding only where a service has a default", () => {
  const overview = { ...CONFIGURATION.overview, presets: [{ id: "a", custom: true }] };
  // Both findings are judged under one check id, as only their status is compared.
  const statuses = (hasService: boolean) =>
    [defaultModelFinding, serviceConfigFinding].map(
      (find) =>
        checkOf("model.default", find({ ...CONFIGURATION, overview, remoteReady: false, hasService })).status,
    );
  expect([statuses(true), statuses(false)]).toEqual([
    ["warning", "warning"],
    ["ok", "ok"],
  ]);
});

// The engine here is a shell script, which Windows cannot start.
test.skipIf(process.platform === "win32")("an engine that ends at once, or never", async () => {
  expect(await engineBootFinding(engineThat("exit 3"))).toEqual({
    code: "DIAG_BOOT_EXITED",
    params: { exitCode: "3" },
  });
  // With exec, sleep takes the place of the shell, so there is no child that could outlive the
  // engine.
  expect((await engineBootFinding(engineThat("exec sleep 60"), 20)).code).toBe("DIAG_BOOT_TIMEOUT");
});

test("stored data: new, sound, damaged and not writable", async () => {
  const codes = async () => (await checkStoredData(folder)).map(({ code }) => code);
  // The order is fixed: the session store first, then the access to the folders.
  expect(await codes()).toEqual(["DIAG_STORE_NEW", "DIAG_ACCESS_PASSED"]);
  // The access probe must have deleted its file.
  expect(readdirSync(folder)).toEqual([]);

  // Stays open during the next check, which must manage beside a live connection.
  const db = openDatabase(path.join(folder, "messages.db"));
  db.exec("CREATE TABLE notes (text)");
  // An empty session file counts as intact.
  writeFileSync(path.join(folder, "sessions.json"), "");
  expect(await codes()).toContain("DIAG_STORE_INTACT");
  db.close();

  writeFileSync(path.join(folder, "messages.db"), "no database at all ".repeat(20));
  writeFileSync(path.join(folder, "sessions-index.json"), "{");
  // Only the next write fails. Workspace and data folder are the same here, so there is just one
  // probe, and it meets the failure.
  const failOnce = (code: string) =>
    vi.mocked(writeFileSync).mockImplementationOnce(() => {
      throw Object.assign(new Error(code), { code });
    });
  failOnce("EROFS");
  // The names follow the order in which the files are checked, and the empty sessions.json is not
  // among them.
  expect(await checkStoredData(folder)).toMatchObject([
    { status: "error", params: { files: "sessions-index.json, messages.db" } },
    { status: "error", action: "grant_workspace_permission", params: { folders: folder } },
  ]);
  // A busy file is no refusal by the system.
  failOnce("EBUSY");
  expect(await codes()).toContain("DIAG_ACCESS_PASSED");
});

// The first four are ours, a browser's child process, or name the product only in an option. The
// last folder begins like our own, but "-old" follows where a slash or a blank would have to.
test.each([
  ['"C:\\Apps\\Tovix Workbench\\node.exe" server.js', false],
  ["/usr/bin/chromium --user-data-dir=/opt/tovix-workbench/window", false],
  ["/old/tovix-workbench/browser --type=renderer", false],
  ["/usr/bin/editor --title=Tovix Workbench", false],
  ['"D:\\Old\\Tovix Workbench.exe"', true],
  ["/opt/tovix-workbench-old/opencode serve", true],
])("the process %s is of another install: %s", (command, isForeign) => {
  // No real process has the id -1. The empty folder must be ignored: otherwise every command with
  // a slash would count as our own.
  const { code } = processesFinding(
    [{ pid: -1, command }],
    ["C:\\Apps\\Tovix Workbench", "/opt/tovix-workbench/", ""],
  );
  expect(code).toBe(isForeign ? "DIAG_PROCESSES_FOUND" : "DIAG_PROCESSES_CLEAN");
});
