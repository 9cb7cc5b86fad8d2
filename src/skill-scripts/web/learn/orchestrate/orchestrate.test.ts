import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { runCommand, scratchFolder } from "../../../base/testing/index.ts";
import { BASE, jsonFile } from "../testing/index.ts";
import type { RunChild } from "./child-runner.ts";
import { learnWebSystem } from "./learn-web-system.ts";

const scanOf = (...urls: string[]) => ({
  ok: true,
  baseUrl: BASE,
  maxPages: 100,
  pages: urls.map((url) => ({ url })),
  coverage: { pageCount: urls.length, maxPages: 100 },
  ...{ actionCandidates: [], businessObjects: [], apiContracts: [], warnings: [] },
});

/** Each phase writes what `outputs` has for it, or fails where that is null. */
async function learn(outputs: Record<string, object | null>, args: string[] = [], cwd = scratchFolder()) {
  const commands = new Map<string, readonly string[]>();
  const write = (file: string, content: object) => {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify(content));
  };
  const runChild: RunChild = async (phase, command) => {
    commands.set(phase, command);
    const after = (flag: string) => (command.includes(flag) && command[command.indexOf(flag) + 1]) || "";
    if (outputs[phase] === null) return { ok: false, status: 2 };
    if (after("--har-path")) write(after("--har-path"), {});
    if (phase === "finalize") {
      write(path.join(cwd, "work/web-system-spec.json"), { id: "web-12-oa" });
      write(path.join(cwd, "work/finalize-result.json"), { learned: ["Query orders"] });
    } else write(after("--out"), outputs[phase] ?? scanOf("/"));
    return { ok: true };
  };
  const invocation = {
    cwd,
    env: { TOVIX_USER_DATA_DIR: cwd },
    args: ["--base-url", BASE, "--work-dir", "work", ...args],
  };
  const { status, stdout, stderr } = await runCommand(
    learnWebSystem(() => runChild),
    invocation,
  );
  const files = () => readdirSync(path.join(cwd, "work"), { recursive: true, encoding: "utf8" });
  return { status, result: JSON.parse(stdout || stderr), commands, cwd, files };
}

it("leaves the login where the skill's tools look for it, and no recording", async () => {
  const recipe = { unresolvedHeaders: [{ name: "X-CSRF" }] };
  const { result, commands, cwd, files } = await learn({ contractDiscovery: null, authRecipe: recipe }, [
    "--storage-state",
    jsonFile({ cookies: [] }),
  ]);
  expect(result.warnings).toEqual([
    "contractDiscovery failed; continuing with available evidence.",
    expect.stringContaining("X-CSRF"),
  ]);
  expect(result.learned).toEqual(["Query orders"]);
  expect(result.phases[7].closure).toMatchObject({ status: "converged", passesRun: 3 });
  expect(commands.get("finalize")).toContain(path.join(cwd, "work/scan-closed.json"));
  expect(files().filter((file) => file.endsWith(".har"))).toEqual([]);
  for (const [name, content] of Object.entries({
    "web-12-oa.json": { cookies: [] },
    "web-12-oa.auth-recipe.json": recipe,
  })) {
    const file = path.join(cwd, "web-sessions", name);
    expect([JSON.parse(readFileSync(file, "utf8")), statSync(file).mode & 0o777]).toMatchObject([
      content,
      0o600,
    ]);
  }
});

it("merges what a further pass finds, and then does not call the coverage closed", async () => {
  const { result, cwd } = await learn({ "coverageClosure.2": scanOf("/", "/new") });
  const closed = JSON.parse(readFileSync(path.join(cwd, "work/scan-closed.json"), "utf8"));
  expect(closed).toMatchObject({
    coverage: { pageCount: 2 },
    coverageClosure: { status: "not-converged", stablePassesObserved: 1 },
  });
  expect(result.phases.slice(8, 10)).toMatchObject([{ reason: "missing-storage-state" }, { skipped: true }]);
});

it("does not learn a system from the files of another, and removes only its own", async () => {
  const other = { ...scanOf("/"), baseUrl: "https://crm.example.test" };
  const { cwd } = await learn({ frontendSource: other });
  writeFileSync(path.join(cwd, "work/notes.txt"), "mine");
  const { result, commands, files } = await learn(
    { frontendSource: null, "coverageClosure.2": null },
    [],
    cwd,
  );
  expect(result.phases[4]).toMatchObject({ id: "expandedScan", reason: "missing-frontend-source-map" });
  expect(result.phases[7].closure.passes[1]).toEqual({
    pass: 2,
    ok: false,
    newEvidence: false,
    error: "exit 2",
  });
  expect(commands.get("finalize")).not.toContain("--frontend-source");
  expect(files()).toContain("notes.txt");
});

it.each<[Record<string, object | null>, string]>([
  [{ bootstrapScan: null }, "bootstrapScan failed"],
  [
    { bootstrapScan: { ok: false, code: "AUTH_NOT_RESTORED", message: "wall" } },
    "bootstrapScan failed: AUTH_NOT_RESTORED: wall",
  ],
  [
    {
      bootstrapScan: {
        ok: false,
        warnings: [{ code: "REQUEST_BLOCKED", detail: "GET https://api.test/me" }],
      },
    },
    "bootstrapScan failed: SCAN_NOT_OK: scan failed (held back: GET https://api.test/me)",
  ],
  [
    { bootstrapScan: { ...scanOf(), pages: [{ error: "TIMEOUT" }] } },
    "bootstrapScan failed: NO_PAGE_READ: TIMEOUT",
  ],
  [
    { "coverageClosure.2": { ok: true, relearnRecommended: true } },
    "coverageClosure.2 requires session recapture: AUTH_NOT_RESTORED",
  ],
])("leaves no skill, no recording and no summary of an earlier run after %j", async (outputs, error) => {
  const { status, result, commands, files } = await learn(outputs, [], (await learn({})).cwd);
  expect([status, result]).toEqual([1, { ok: false, error }]);
  expect([commands.has("finalize"), files().filter((file) => /summary|\.har$/.test(file))]).toEqual([
    false,
    [],
  ]);
});

it("only prints the plan when asked, with the host as the id of a system that has a Chinese name", async () => {
  const { result, commands } = await learn({}, [
    "--dry-run",
    "--name",
    "报销系统",
    "--allowlist",
    "HTTPS://Example.test:8443/a,",
  ]);
  expect([commands.size, result.allowedDomains]).toEqual([0, ["example.test"]]);
  expect(result.phases[2].command.at(-1)).toBe("--dry-run");
  expect(result.phases[10].command.slice(-4)).toEqual([
    "--system-id",
    "oa-example-test",
    "--name",
    "报销系统",
  ]);
});
