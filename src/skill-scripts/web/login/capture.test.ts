import { chmodSync, mkdirSync, statSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { RawAnswer, runCommand, scratchFolder, startService } from "../../base/testing/index.ts";
import { captureSession } from "./capture.ts";
import { keepAllowed, withLoginsOfOthers } from "./captured-state.ts";
import { awaitLogin, type LoginView } from "./login-window.ts";
import { renewedState } from "./renewed-state.ts";
import { sessionStorePath, writeSessionFileSecure } from "./session-file.ts";

const ARGS = ["--base-url", "https://crm.example", "--system-id", "Sales CRM (EU)"];

test("a stored login needs no browser, and a foreign sign-in page is refused before the bridge hears of it", async () => {
  const bridge = await startService({ "POST /v1/web-system/relogin": { ok: true, updated: 1 } });
  const env = {
    TOVIX_CONNECTOR_BRIDGE_URL: bridge.base,
    TOVIX_CONNECTOR_BRIDGE_TOKEN: "t",
    TOVIX_USER_DATA_DIR: "/data",
  };
  const foreign = await runCommand(captureSession, {
    args: [...ARGS, "--login-url", "https://evil.example/"],
    env,
  });
  expect([foreign.status, JSON.parse(foreign.stderr).error]).toEqual([
    1,
    "login URL host is not in the allowlist: https://evil.example/",
  ]);

  const sessionPath = path.resolve("/data/web-sessions/sales-crm-eu.json");
  const { stdout } = await runCommand(captureSession, { args: ARGS, env });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, mode: "credential", sessionPath });
  expect(bridge.requests).toMatchObject([
    { body: { url: "https://crm.example", sessionStatePath: sessionPath } },
  ]);
});

test("a saved login after which the system still asks for one is no login", async () => {
  const form = '<form method="post"><input name="user"><input type="password" name="pass"></form>';
  const system = await startService({ "GET /home": new RawAnswer(200, form) });
  const bridge = await startService({ "POST /v1/web-system/relogin": { ok: true, updated: 1 } });
  const { stderr } = await runCommand(captureSession, {
    args: ["--base-url", `${system.base}/home`, "--system-id", "crm"],
    env: {
      TOVIX_CONNECTOR_BRIDGE_URL: bridge.base,
      TOVIX_CONNECTOR_BRIDGE_TOKEN: "t",
      TOVIX_USER_DATA_DIR: scratchFolder(),
      TOVIX_SHELL_BROWSER: "/no/browser",
    },
  });
  expect(stderr).toContain("the system still asks for one");
});

test("systems with Chinese names have files of their own", () => {
  const names = ["报销", "考勤", "?!"].map((id) => path.basename(sessionStorePath(id, {})));
  expect(names).toEqual([
    expect.stringMatching(/^system-[\da-f]{8}\.json$/),
    expect.any(String),
    "system.json",
  ]);
  expect(names[0]).not.toBe(names[1]);
});

test("a session is never written where others can read it, and the mode of a foreign folder stays", async () => {
  const temporary = scratchFolder();
  vi.stubEnv("TMPDIR", temporary);
  onTestFinished(() => void vi.unstubAllEnvs());
  const planted = path.join(temporary, "tovix-userdata");
  mkdirSync(planted);
  for (const folder of [temporary, planted]) chmodSync(folder, 0o755);
  await expect(writeSessionFileSecure(sessionStorePath("crm", {}), {})).rejects.toThrow(
    "open to other users",
  );

  const file = path.join(temporary, "out.json");
  await writeSessionFileSecure(file, {});
  expect([file, temporary].map((one) => statSync(one).mode & 0o777)).toEqual([0o600, 0o755]);
});

test.each([
  ["two polls inside the system", "inside outside inside inside inside", {}, true, 4],
  [
    "the end of the time on the sign-in page",
    "outside outside outside outside outside outside",
    {},
    false,
    5,
  ],
  ["a closed window", "inside", {}, false, 2],
  ["the named cookie, wherever the page is", "outside", { sessionCookie: "sid" }, true, 1],
  ["nothing else when a cookie is named", "inside inside", { sessionCookie: "other" }, false, 3],
])("the wait for a login ends with %s", async (_, pages, exact, completed, polls) => {
  const state = {
    cookies: [{ name: "sid", value: "anonymous", domain: "crm.example", path: "/" }],
    origins: [],
  };
  const views = pages
    .split(" ")
    .map((page): LoginView => ({ url: "https://crm.example/", state, isInside: page === "inside" }));
  const wait = {
    loginUrl: "https://crm.example",
    allowedDomains: [],
    timeoutMs: 5000,
    sessionCookie: "",
    successUrlContains: "",
  };
  const pauses: number[] = [];
  const clock = { now: () => pauses.length * 1000, pause: async (ms: number) => void pauses.push(ms) };
  const result = await awaitLogin(async () => views.shift() ?? null, { ...wait, ...exact }, clock);
  expect([result.completed, pauses.length]).toEqual([completed, polls]);
});

test("a system below /sso counts as entered once its pages stay", async () => {
  const at = (path: string, looksInside: boolean): LoginView => ({
    url: `https://crm.example${path}`,
    state: { cookies: [{ name: "sid", value: "1", domain: "crm.example", path: "/" }], origins: [] },
    isInside: false,
    looksInside,
  });
  const views = [at("/sso/login", false), at("/sso/login", true), ...Array(9).fill(at("/sso/home", true))];
  const wait = {
    loginUrl: "",
    allowedDomains: [],
    timeoutMs: 60_000,
    sessionCookie: "",
    successUrlContains: "",
  };
  let seconds = 0;
  const clock = { now: () => seconds * 1000, pause: async () => void seconds++ };
  const result = await awaitLogin(async () => views.shift() ?? null, wait, clock);
  expect([result.completed, seconds]).toEqual([true, 8]);
});

test("a login takes over what the system has renewed, and loses nothing", () => {
  const origin = "https://crm.example";
  const cookie = (path: string, value: string) => ({ name: "sid", value, domain: "crm.example", path });
  const items = (values: Record<string, string>) =>
    Object.entries(values).map(([name, value]) => ({ name, value }));
  const stored = {
    cookies: [cookie("/sso", "kept"), cookie("/", "old")],
    origins: [{ origin, localStorage: items({ token: "old", user: "kept" }) }],
  };
  const read = { origin, localStorage: items({ token: "new", draft: "a letter" }), sessionStorage: [] };
  expect(renewedState(stored, [cookie("/", "new")], read)).toMatchObject({
    cookies: [cookie("/sso", "kept"), cookie("/", "new")],
    origins: [{ localStorage: items({ token: "new", user: "kept" }) }],
  });
});

test("a captured login leaves that of another system in the same file", () => {
  const loginOf = (host: string, value: string) => ({
    cookies: [{ name: "sid", value, domain: `.${host}`, path: "/" }],
    origins: [{ origin: `https://${host}`, localStorage: [{ name: "token", value }] }],
  });
  const first = { ...loginOf("crm.example", "a"), tovixSessionStorage: [] };
  const both = withLoginsOfOthers(loginOf("oa.example", "b"), first, ["oa.example"]);
  expect(keepAllowed(both, ["crm.example"])).toEqual(first);
  const shared = { name: "sso", value: "s", domain: ".company.example", path: "/" };
  const signedOn = { cookies: [shared, { ...shared, domain: "hr.company.example" }], origins: [] };
  expect(keepAllowed(signedOn, ["erp.company.example"]).cookies).toEqual([shared]);
  const renewed = withLoginsOfOthers(loginOf("oa.example", "c"), both, ["oa.example"]);
  expect(renewed.cookies.map(({ value }) => value)).toEqual(["a", "c"]);
});
