import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { createWebSystemSkill } from "./index.ts";
import { COPIED_SCRIPTS } from "./skill-folder.ts";

const BASE = "https://erp.example.com";
const SUCCESS = { ok: true, schemaVersion: 1 };

const action = (more: object = {}) => ({
  id: "query-orders",
  name: "Query orders",
  steps: ["Look."],
  ...more,
});
const specWith = (more: object = {}) => ({
  ...{ id: " Erp ", name: "ERP", baseUrl: BASE, allowedDomains: ["https://EXAMPLE.com/path"] },
  actions: [action()],
  ...more,
});

/** `inputs` holds the documents by their flags. */
function generator(inputs: Record<string, object>) {
  const cwd = scratchFolder();
  mkdirSync(path.join(cwd, "scripts"));
  for (const name of COPIED_SCRIPTS) writeFileSync(path.join(cwd, "scripts", name), name);
  const args = Object.entries({ spec: specWith(), ...inputs }).flatMap(([flag, document]) => {
    writeFileSync(path.join(cwd, `${flag}.json`), JSON.stringify(document));
    return [`--${flag}`, `${flag}.json`];
  });
  const folder = path.join(cwd, "learned-skills-inbox", "erp");
  const text = (name: string) => readFileSync(path.join(folder, name), "utf8");
  return {
    ...{ cwd, folder, text },
    json: (name: string) => JSON.parse(text(name)),
    async run(...more: string[]) {
      const env = { TOVIX_USER_DATA_DIR: cwd };
      const { stdout, stderr } = await runCommand(createWebSystemSkill, {
        args: [...args, ...more],
        cwd,
        env,
      });
      return JSON.parse(stdout || stderr);
    },
  };
}

const withAction = (more: object) => ({ spec: specWith({ actions: [action(more)] }) });

test.each([
  [{ spec: specWith({ id: "../x" }) }, "id must be lowercase letters/digits/hyphens and start with a letter"],
  [
    { spec: specWith({ allowedDomains: [" "] }) },
    "allowedDomains must include baseUrl host or parent domain: erp.example.com",
  ],
  [
    { spec: specWith({ actions: [action(), action({ id: "Query-Orders " })] }) },
    "duplicate action id: query-orders",
  ],
  [withAction({ risk: "Read" }), "actions[0].risk is invalid"],
  [
    withAction({ risk: "prepare", confirmation: "none" }),
    "actions[0] non-read actions require review or explicit confirmation",
  ],
  [withAction({ risk: "destructive" }), "actions[0] destructive actions require explicit confirmation"],
  [
    { scan: { ...SUCCESS, allowedDomains: ["com", "other.test"] } },
    "scan allowed domain is outside spec allowedDomains: other.test",
  ],
  [{ scan: { ...SUCCESS, pages: [{ tables: "none" }] } }, expect.any(String)],
  [
    { contracts: { schemaVersion: 1, contracts: [] } },
    "Invalid --contracts file (expected discover_contracts output)",
  ],
])("refuses %j and leaves the inbox alone", async (inputs, error) => {
  const { run, folder } = generator(inputs);
  expect(await run()).toEqual({ ok: false, error });
  expect(existsSync(folder)).toBe(false);
});

test("writes the whole skill, nothing in a dry run, and never a manifest beside half of one", async () => {
  const { run, folder, cwd, json } = generator({});
  expect(await run("--dry-run", "--out", folder)).toMatchObject({ ok: true, outDir: folder, dryRun: true });
  expect(existsSync(folder)).toBe(false);

  expect(await run()).toMatchObject({
    id: "erp",
    allowedDomains: ["example.com"],
    actionsWithoutRequest: ["Query orders"],
  });
  expect(readdirSync(folder)).toHaveLength(14);
  for (const file of Object.values<string>(json("skill.manifest.json").placeholders))
    expect(existsSync(path.join(folder, file)), file).toBe(true);

  rmSync(path.join(folder, "examples.jsonl"));
  mkdirSync(path.join(folder, "examples.jsonl"));
  expect((await run()).ok).toBe(false);
  expect(readdirSync(folder)).not.toContain("skill.manifest.json");

  rmSync(path.join(cwd, "scripts", "capture_session.cjs"));
  expect((await run("--out", "elsewhere")).error).toContain("capture_session");
  expect(existsSync(path.join(cwd, "elsewhere"))).toBe(false);
});

test("no page title breaks the guide or adds a line to it", async () => {
  const steps = ["Read health.json, then /api/health.json"];
  const actions = [action({ name: "In | out\n## Rules", steps })];
  const { run, text } = generator({
    spec: specWith({ name: "ERP: $& #1\n---", baseUrl: `${BASE}/?a='b'`, actions }),
  });
  await run();
  const lines = text("SKILL.md").split("\n");
  expect(lines.slice(0, 4)).toEqual([
    "---",
    "name: erp",
    expect.stringMatching(/^description: "Use when the user asks Tovix to operate ERP: \$& #1 --- for .*"$/),
    "---",
  ]);
  expect(lines).toEqual(
    expect.arrayContaining([
      `  --base-url '${BASE}/?a='\\''b'\\''' \\`,
      "| In \\| out ## Rules | read | none | needs-learned-flow | In \\| out ## Rules |",
      "1. Read {{WEB_SYSTEM_HEALTH}}, then /api/health.json",
    ]),
  );
  expect(text("SKILL.md")).not.toContain("«");
});

const contract = (id: string, method: string, endpoint: string, more: object = {}) => ({
  id,
  method,
  endpoint,
  ...more,
});
const form = (id: string, endpoint: string, button: string) => ({
  apiContract: contract(id, "POST", endpoint, { source: "static-form", submitButtons: [button] }),
});
const ME = contract("me", "GET", "/api/me");
const EVIDENCE = {
  contracts: {
    ...SUCCESS,
    contracts: [
      contract("orders", "GET", "/api/orders"),
      contract("create", "POST", "/api/orders"),
      contract("clear", "DELETE", "/api/orders"),
      contract("user-list", "GET", "/api/user-list"),
      contract("user-list", "GET", "/api/user/list"),
      contract("search", "POST", "/api/orders/search", { risk: "submit" }),
      contract("report", "POST", "/api/reports", { risk: "submit", operationId: "createReport" }),
      contract("shell", "GET", "/"),
      contract("guess", "POST", "/api/guess", { risk: "write", verified: false }),
      contract("foreign", "GET", "https://other.test/api"),
      contract("gql-a", "POST", "/query", { risk: "read", graphqlOperation: "query", operationId: "a" }),
      contract("gql-b", "POST", "/query", { risk: "submit", graphqlOperation: "mutation", operationId: "b" }),
    ],
  },
  scan: {
    ...SUCCESS,
    pages: [
      { url: `${BASE}/#/orders`, networkContracts: [ME, contract("seen", "GET", "/api/orders")] },
      {
        url: `${BASE}/#/staff`,
        networkContracts: [contract("ranks", "GET", "/api/ranks"), contract("staff", "POST", "/api/staff")],
      },
      { url: `${BASE}/notes`, networkContracts: [ME], formContracts: [form("add", "/notes", "Add")] },
      {
        url: `${BASE}/leave`,
        formContracts: [form("yes", "/leave", "Approve"), form("no", "/leave", "Reject")],
      },
    ],
  },
};
const using = (id: string) => `Use learned API contract ${id}.`;

test.each([
  ["read", "Query", "/api/orders", "Look.", "GET /api/orders"],
  ["submit", "Run", "/api/orders", using("clear"), "DELETE /api/orders"],
  ["submit", "Run", "/api/orders", "Look.", null],
  ["read", "Query", "/api/orders", using("create"), null],
  ["read", "Query", "/api/orders", using("seen"), "GET /api/orders"],
  ["read", "Query", `${BASE}/api/user/list`, using("user-list"), "GET /api/user/list"],
  ["read", "Query", "/api/orders/search", using("search"), "POST /api/orders/search"],
  ["read", "Query", "/api/reports", using("report"), null],
  ["submit", "Run", "/api/guess", using("guess"), null],
  ["read", "Query", "/query", using("gql-a"), null],
  ["read", "View", `${BASE}/#/orders`, "Open the learned page.", "GET /api/orders"],
  ["read", "View", `${BASE}/#/staff`, "Open the learned page.", null],
  ["read", "View", `${BASE}/notes`, "Open the learned page.", null],
  ["submit", "Handle Add", `${BASE}/notes`, `Start from ${BASE}/notes.`, "POST /notes"],
  ["submit", "Handle Delete", `${BASE}/notes`, `Start from ${BASE}/notes.`, null],
  ["read", "Open Help", `${BASE}/`, `Start from ${BASE}/.`, null],
  ["read", "Open Home", `${BASE}/`, `Start from ${BASE}/notes.`, "GET /"],
  ["submit", "Run", "/leave", using("yes"), null],
  ["read", "Query", "Sales > Customers", "Look.", null],
  ["submit", "Approve", "Staff > Leave", "Look.", null],
])("the %s action %j at %s with %j sends %s", async (risk, name, entry, step, sent) => {
  const { run, json } = generator({ ...withAction({ risk, name, entry, steps: [step] }), ...EVIDENCE });
  await run();
  const [id] = json("capability-map.json").capabilities[0].execution.apiContractRefs;
  const bound = json("web-system-playbook.json").apiContracts.find((one: { id: string }) => one.id === id);
  expect(bound ? `${bound.method} ${bound.endpoint.slice(BASE.length)}` : null).toBe(sent);
});

test("the catalogue keeps every GraphQL operation with its risk, and no guess or foreign host", async () => {
  const { run, json, folder } = generator(EVIDENCE);
  await run();
  const { contracts } = json("api-map.json");
  expect(
    contracts.filter(({ endpoint }: { endpoint: string }) => /query|guess/.test(endpoint)),
  ).toMatchObject([
    { id: "gql-a", risk: "read" },
    { id: "gql-b", risk: "submit" },
  ]);
  for (const name of readdirSync(folder).filter((file) => file.endsWith(".json")))
    expect(JSON.stringify(json(name)), name).not.toContain("other.test");
});

test("a published GET that changes something is no read", async () => {
  const contracts = ["/api/cache/clear", "/api/orders"].map((endpoint) => ({ endpoint, risk: "read" }));
  const { run, json } = generator({ contracts: { ...SUCCESS, contracts } });
  await run();
  expect(json("api-map.json").contracts).toMatchObject([{ risk: "submit" }, { risk: "read" }]);
});

test("a tool asks for what the user can give, and restricts only to published lists", async () => {
  const options = [
    { label: "Any", value: "" },
    { label: "High", value: "1" },
    { label: "Low", value: "0" },
  ];
  const requestFields = [
    { name: "user_id", type: "integer", required: true },
    { name: "user.id", examples: ["a", "b"] },
    { name: "state", enum: ["open", "paid"] },
    { name: "priority", type: "radio", options },
    { name: "urgent", type: "checkbox", options: options.slice(1, 2) },
    { name: "csrf", type: "hidden" },
    { name: "password", sensitive: true },
    { name: "commit", type: "submit" },
    { name: "total", readonly: true },
  ];
  const contracts = { ...SUCCESS, contracts: [contract("save", "POST", "/orders/:id", { requestFields })] };
  const selectors = [{ name: "state", required: true }, "#save"];
  const { run, json } = generator({
    ...withAction({ risk: "submit", entry: "/orders/:id", selectors }),
    contracts,
  });
  await run();
  const { required, properties } = json("capability-map.json").capabilities[0].params;
  expect(required).toEqual(["id", "user-id", "state"]);
  expect(Object.values(properties)).toMatchObject([
    { name: "id" },
    { name: "user_id", type: "number" },
    { name: "user.id", type: "string", examples: ["a", "b"] },
    { name: "state", type: "enum", source: "api:save+selector" },
    { name: "priority", type: "enum", options: options.slice(1) },
    { name: "urgent", type: "boolean" },
  ]);
  expect(json("web-system-playbook.json").apiContracts[0].requestFields).toContainEqual(
    expect.objectContaining({ name: "csrf", fromPage: true }),
  );
});

test("a list is searched by the fields of its own form, and a group of boxes keeps each tick", async () => {
  const orders = { endpoint: "/orders", method: "GET" };
  const requestFields = [
    { name: "q" },
    { name: "state", type: "array", options: [{ value: "1" }, { value: "2" }] },
  ];
  const search = { ...orders, id: "form", source: "static-form", submitButtons: ["Go"], requestFields };
  const page = { ...orders, id: "page", source: "har", requestFields: [{ name: "sort", in: "query" }] };
  const { run, json } = generator({
    ...withAction({ entry: "/orders", steps: [using("page")] }),
    contracts: { ...SUCCESS, contracts: [page] },
    scan: { ...SUCCESS, pages: [{ url: `${BASE}/orders`, formContracts: [{ apiContract: search }] }] },
  });
  await run();
  expect(Object.values(json("capability-map.json").capabilities[0].params.properties)).toMatchObject([
    { name: "q" },
    { name: "state", type: "string", json: "array" },
    { name: "sort" },
  ]);
});

test.each([
  [{}, "ready-for-review", []],
  [{ maxPages: 3 }, "partial", ["PAGE_BUDGET_EXHAUSTED"]],
  [
    { coverageClosure: { enabled: true, status: "not-converged" } },
    "partial",
    ["COVERAGE_CLOSURE_NOT_CONVERGED"],
  ],
  [{ pages: [], warnings: [{ code: "TIMEOUT" }] }, "partial", ["API_CONTRACTS_MISSING"]],
])("health tells what a scan with %j has left out", async (more, status, codes) => {
  const { run, json } = generator({
    ...withAction({ entry: "/api/orders" }),
    scan: { ...EVIDENCE.scan, ...more },
    "frontend-source": { ...SUCCESS, kind: "frontend-source-map" },
  });
  await run();
  expect(json("health.json")).toMatchObject({ status, gaps: codes.map((code) => ({ code })) });
});
