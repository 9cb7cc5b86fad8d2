/*
 * Checks which tool servers a conversation's list holds, and with which arguments, variables and
 * tool names. Before each test a fresh data folder is filled with empty server scripts, since the
 * list builder only looks whether a script exists. A test then adds skills, runtimes or
 * environment variables and calls `listServers`, which writes the real list and parses it back
 * from disk. No server is started.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { activeMcpConfigPath, removeActiveMcpConfig, writeActiveMcpConfig } from "./index.ts";
import { engineConfigServices } from "./services-fixture.ts";
import type { McpServerList, ToolServerRequest, ToolServerServices } from "./types.ts";

/**
 * Mail needs both values to be non-empty. Nothing connects to the address, as the entries are only
 * written down.
 */
const bridge = { TOVIX_CONNECTOR_BRIDGE_URL: "http://127.0.0.1:1", TOVIX_CONNECTOR_BRIDGE_TOKEN: "t" };

let folder = "";
/**
 * Reads `folder` at call time, so it belongs inside a test or hook: at module level the folder is
 * still empty.
 */
const at = (...segments: string[]) => path.join(folder, ...segments);

function touch(...segments: string[]): void {
  mkdirSync(path.dirname(at(...segments)), { recursive: true });
  writeFileSync(at(...segments), "");
}

/**
 * Takes the servers from the written file rather than from memory, so a test sees what survives
 * JSON. A null path, meaning no servers, becomes an empty list.
 */
function listServers(
  request: Partial<ToolServerRequest> = {},
  services: Partial<ToolServerServices> = {},
): McpServerList["mcpServers"] {
  const file = writeActiveMcpConfig(
    { outputPath: activeMcpConfigPath(), scriptsDir: at("scripts"), ...request },
    { ...engineConfigServices, ...services },
  );
  return file ? JSON.parse(readFileSync(file, "utf8")).mcpServers : {};
}

/**
 * A broker without a context variable gives null here, just as a missing broker does.
 */
const contextOf = (servers: McpServerList["mcpServers"]) =>
  JSON.parse(servers.tovix_tool_broker?.env.TOVIX_TOOL_BROKER_CONTEXT ?? "null");

beforeEach(() => {
  folder = dataFolderForTest();
  for (const name of ["TOVIX_TOOL_BROKER_CONTEXT", "TOVIX_RUNTIME_IDENTITY_V1", "TOVIX_CHARACTER_WORLDS"])
    vi.stubEnv(name, undefined);
  for (const name of ["broker", "file-intelligence", "process-jobs", "mail", "web-system"])
    touch("scripts", `${name}.js`);
});

test("the list is written for its owner alone, the same for the same request, and goes when told", () => {
  expect(listServers({ scriptsDir: at("none") })).toEqual({});
  // An older list that others may read: its content differs from the new one, so it is replaced,
  // and the mode checked below must come out as 0600.
  writeFileSync(activeMcpConfigPath(), "{}", { mode: 0o644 });
  const servers = listServers();
  expect(Object.keys(servers)).toEqual([
    "tovix_tool_broker",
    "tovix_file_intelligence",
    "tovix_process_jobs",
  ]);
  expect(servers.tovix_process_jobs).toEqual({
    command: process.execPath,
    args: [at("scripts", "process-jobs.js")],
    env: { TOVIX_LONG_TASK_DB: at("long-tasks.db"), TOVIX_PROCESS_JOBS_SCOPE_SECRET: "scope-secret" },
    timeout: 180_000,
  });
  const text = readFileSync(activeMcpConfigPath(), "utf8");
  if (process.platform !== "win32") expect(statSync(activeMcpConfigPath()).mode & 0o777).toBe(0o600);
  listServers();
  expect(readFileSync(activeMcpConfigPath(), "utf8")).toBe(text);
  removeActiveMcpConfig();
  // The second removal finds no file and must still not throw.
  removeActiveMcpConfig();
  expect(() => statSync(activeMcpConfigPath())).toThrow("ENOENT");
});

/**
 * Gives a system one reading and one submitting capability, so that a test can tell which of the
 * two counts as a reading tool.
 */
function installLearned(name: string, systemId = "crm"): void {
  const capabilities = ["read", "submit"].map((risk) => ({
    id: `web.${risk}-orders`,
    risk,
    execution: { apiContractRefs: [risk] },
  }));
  touch("tovix-config", "skills", name, "web-system-playbook.json");
  const map = { systemId, capabilities };
  writeFileSync(at("tovix-config", "skills", name, "capability-map.json"), JSON.stringify(map));
}

test("mail and the sign-in of web systems need the connector bridge", () => {
  const long = `learned-${"x".repeat(80)}`;
  const systems = ["learned-CRM System", "learned-客户", "learned-订单", `${long}-a`, `${long}-b`];
  for (const name of systems) installLearned(name);
  // With a playbook but no capability map it must not be listed; the count below stays at five.
  touch("tovix-config", "skills", "learned-no-map", "web-system-playbook.json");

  const servers = listServers({}, { getConnectorBridgeEnvSync: () => bridge });
  // The Chinese names leave the same key behind, and so do the long ones: none may replace another.
  expect(Object.keys(servers).filter((key) => key.startsWith("web_learned_"))).toHaveLength(systems.length);
  // The array has to match in full, so the submitting tool showing up among the reading ones would
  // fail here.
  expect(servers.web_learned_crm_system).toMatchObject({
    args: [at("scripts", "web-system.js"), "--system", at("tovix-config", "skills", systems[0] ?? "")],
    env: bridge,
    readingTools: ["web_learned_crm_system_crm__read_orders"],
  });
  expect(servers.mail?.env).toEqual(bridge);

  // Without the bridge mail drops out, which leaves three servers of our own ahead of the learned
  // one. That one is still offered, only without the token.
  const alone = listServers({ activeSkillIds: ["learned-CRM System"] });
  expect(Object.keys(alone).slice(3)).toEqual(["web_learned_crm_system"]);
  expect(alone.web_learned_crm_system?.env).not.toHaveProperty("TOVIX_CONNECTOR_BRIDGE_TOKEN");
});

test("a system that was learned again gets another server, and the same one keeps its own", () => {
  installLearned("learned-crm");
  const before = listServers().web_learned_crm;
  expect(listServers().web_learned_crm).toEqual(before);
  // Another map file changes the stamp in the entry's environment, and with it the entry.
  writeFileSync(at("tovix-config", "skills", "learned-crm", "api-map.json"), "{}");
  expect(listServers().web_learned_crm).not.toEqual(before);
});

test("a stranger's skill cannot give one of its tools the name of another system's", () => {
  installLearned("learned-crm");
  installLearned("learned-my-crm");
  // Folder `learned-my` with system `crm-crm` and folder `learned-my-crm` with system `crm` both
  // come to `web_learned_my_crm_crm__read_orders`. Neither of the two is listed, while
  // `learned-crm` keeps its server.
  installLearned("learned-my", "crm-crm");
  expect(Object.keys(listServers()).filter((key) => key.startsWith("web_"))).toEqual(["web_learned_crm"]);
});

test("the broker knows its own conversation only", () => {
  vi.stubEnv("TOVIX_TOOL_BROKER_CONTEXT", '"inherited"');
  expect(contextOf(listServers())).toBe("inherited");
  const brokerContext = { platformOnly: true, runtime: { os: "x" } };
  expect(contextOf(listServers({ brokerContext, activeSkillIds: ["s"] }))).toEqual({
    platformOnly: true,
    activeSkillIds: ["s"],
    runtime: { os: "x", browserAvailable: false },
  });
  // A list in the context itself wins over the request's, even when it is empty.
  const withList = { activeSkillIds: [] };
  expect(contextOf(listServers({ brokerContext: withList, activeSkillIds: ["s"] })).activeSkillIds).toEqual(
    [],
  );
  // JSON cannot hold a BigInt, so writing the context throws. The variable is then left out, and
  // the inherited one, still set here, doesn't step in.
  expect(contextOf(listServers({ brokerContext: { circle: 1n } }))).toBeNull();

  const runtimeIdentity = { secret: "s", registryPath: "/r" };
  expect(listServers({ runtimeIdentity }).tovix_tool_broker?.env).toMatchObject({
    TOVIX_RUNTIME_IDENTITY_V1: "1",
    TOVIX_RUNTIME_IDENTITY_SECRET: "s",
    TOVIX_RUNTIME_IDENTITY_REGISTRY: "/r",
  });
  vi.stubEnv("TOVIX_RUNTIME_IDENTITY_V1", "0");
  const { env } = listServers({ runtimeIdentity }).tovix_tool_broker ?? {};
  expect(env).not.toHaveProperty("TOVIX_RUNTIME_IDENTITY_SECRET");
});

// The database path and the secret are set together, so a throw over the secret leaves out both,
// yet the server stays listed.
test("background jobs are offered without their database when their secret cannot be had", () => {
  const ensureLongTaskSecret = () => {
    throw new Error("LONG_TASK_SECRET_INVALID");
  };
  expect(listServers({}, { ensureLongTaskSecret }).tovix_process_jobs?.env).toEqual({});
});

test("the browser comes from the pack, else from the bundle, else it is the window's", () => {
  touch("browser");
  vi.stubEnv("TOVIX_SHELL_BROWSER", at("browser"));
  const bundleRuntimeDir = at("runtime");
  const webAutomationPackDir = at("pack");
  const node = process.platform === "win32" ? "node.exe" : "node";
  const cli = ["node_modules", "@playwright", "mcp", "cli.js"];
  touch("runtime", "web", ...cli);
  // The bundle has the server's script but no Node.js to run it yet, so no browser is offered.
  expect(listServers({ bundleRuntimeDir })).not.toHaveProperty("playwright");
  touch("runtime", "node", node);
  const request = { bundleRuntimeDir, webAutomationPackDir, brokerContext: {} };
  const servers = listServers(request);
  expect(servers.playwright).toMatchObject({ command: at("runtime", "node", node), env: {} });
  expect(servers.playwright?.args.join(" ")).toContain(
    `${at("runtime", "web", ...cli)} --executable-path ${at("browser")} --headless --isolated --output-dir`,
  );
  expect(contextOf(servers).runtime).toEqual({ browserAvailable: true });
  // The same request now finds a server and browsers in the pack, which take precedence over the
  // bundle and the window's browser.
  touch("pack", ...cli);
  mkdirSync(at("pack", "browsers"));
  expect(listServers(request).playwright).toMatchObject({
    args: expect.arrayContaining([at("pack", ...cli), "--browser", "chromium"]),
    env: { PLAYWRIGHT_BROWSERS_PATH: at("pack", "browsers") },
  });
});
