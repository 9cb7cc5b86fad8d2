/*
 * Drives the web-system server through a connected client and checks what would reach the
 * executor, what is refused before that, and how results come back. Most tests build capability
 * and contract pairs with `learned`, hand them to `serve`, and steer the mocked `execute`,
 * `relogin` and `isCurrent` that it returns. The last test leaves the server out and starts real
 * child processes through `runViaExecutor`.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { callableContractsOf, capabilityMapOf, PRESSED_BUTTON } from "../../../shared/web-systems/index.ts";
import { type ExecutorRun, runViaExecutor, serverNameForSystem } from "../../tools/index.ts";
import { connectTo } from "../client-fixture.ts";
import { createWebSystemMcpServer } from "./server.ts";

const ORDERS = "https://crm.test/api/orders";
const WAIT = { timeout: 30_000 };
const DONE = { ok: true };
/**
 * `stale` opens the way to a new login, and `failedOperation.target` is the address that `relogin`
 * is then given. A test below compares by identity, so this must stay one shared object.
 */
const STALE = { ok: false, code: "API_401", stale: true, failedOperation: { target: ORDERS } };

/** A capability with its contract. Each field has a parameter, whose id is "p" and its place in the list. */
function learned(id: string, risk: string, contract: LooseRecord, fields: LooseRecord[] = []) {
  const properties = Object.fromEntries(
    fields.map(({ name, param }, at) => [`p${at}`, { name, ...Object(param) }]),
  );
  // The contract's own entries come last and may replace the defaults. `{ id: "another" }` does so
  // to leave the capability's reference without a contract to match.
  return {
    capability: {
      id: `web.${id}`,
      title: id,
      risk,
      params: { properties },
      execution: { apiContractRefs: [id] },
    },
    contract: { id, endpoint: ORDERS, requestFields: fields, ...contract },
  };
}

/**
 * Every mock starts out agreeable: the skill is current, each run answers `DONE`, and a login is
 * renewed, which the empty text stands for.
 */
async function serve(entries: ReturnType<typeof learned>[], systemId = "crm") {
  const capabilities = entries.map(({ capability }) => capability);
  const map = capabilityMapOf({ systemId, systemName: "CRM", capabilities }, "");
  if (!map) throw new Error("no map");
  const folder = `/skills/learned-${systemId}`;
  const execute = vi.fn(async (_run: ExecutorRun): Promise<LooseRecord> => DONE);
  const relogin = vi.fn(async (_url: string) => "");
  const isCurrent = vi.fn(() => true);
  const contracts = callableContractsOf({ contracts: entries.map(({ contract }) => contract) });
  const client = await connectTo(
    createWebSystemMcpServer({ ...map, folder }, { contracts, isCurrent, execute, relogin }),
  );
  return { ...client, folder, isCurrent, execute, relogin };
}

// First case: both spellings of a placeholder, `%7Border_id%7D` and `:n`, are filled, "a/b?" is
// escaped so that it stays one path segment, and `unused` is left out for want of an argument.
// Second: the two `lines[]` fields share one element, "odata.type" stays one key because the
// schema lists it so, and the text `["x",1]` becomes a list. `JSON.parse` builds the expected
// body, since `__proto__` in an object literal would set the prototype. Third: the button's value
// is split at its first "=", so "do=save=1" becomes `do: "save=1"`.
test.each([
  {
    about: "a read's filters keep their spelling, and its id goes into the address",
    contract: { method: "get", endpoint: `${ORDERS}/%7Border_id%7D/lines/:n.json` },
    fields: [
      { name: "order_id", in: "path" },
      { name: "n", in: "path" },
      { name: "pageSize" },
      { name: "unused" },
    ],
    args: { p0: "a/b?", p1: "2", p2: "20" },
    sent: { method: "GET", url: `${ORDERS}/a%2Fb%3F/lines/2.json`, query: { pageSize: "20" } },
  },
  {
    about: "a JSON body is nested as it was recorded",
    contract: { method: "POST", requestSchema: { properties: { "odata.type": {} } } },
    fields: [
      { name: "notify", in: "query" },
      { name: "customer.name" },
      { name: "lines[].sku" },
      { name: "lines[].note" },
      { name: "odata.type" },
      { name: "tags", type: "array" },
      { name: "__proto__.polluted" },
    ],
    args: { p0: "1", p1: "{{name}}", p2: "A", p3: "B", p4: "T", p5: '["x",1]', p6: "yes" },
    sent: {
      method: "POST",
      query: { notify: "1" },
      body: JSON.parse(
        '{"customer":{"name":"{{name}}"},"lines":[{"sku":"A","note":"B"}],"odata.type":"T","tags":["x",1],"__proto__":{"polluted":"yes"}}',
      ),
      contentType: "json",
    },
  },
  {
    about: "a form is flat, and gets the chosen button and the ticks that the user takes away",
    contract: { method: "POST", contentType: "form" },
    fields: [
      { name: "order.title" },
      { name: "urgent", type: "checkbox", options: [{ value: "1" }], param: { type: "boolean" } },
      { name: "private", type: "checkbox", param: { type: "boolean" } },
      { name: PRESSED_BUTTON, type: PRESSED_BUTTON, options: [{ label: "Save", value: "do=save=1" }] },
    ],
    args: { p0: "Toner", p1: true, p2: false, p3: "Save" },
    sent: {
      method: "POST",
      query: {},
      body: { "order.title": "Toner", urgent: "1", private: null, do: "save=1" },
      contentType: "form",
    },
  },
])("$about", async ({ contract, fields, args, sent }) => {
  const risk = contract.method === "get" ? "read" : "submit";
  // A second capability with the same address comes first, so the plan must be found by the
  // contract's id.
  const { call, execute } = await serve([
    learned("other", "read", {}),
    learned("orders", risk, contract, fields),
  ]);
  await call("crm__orders", args);
  const operation = { type: "apiRequest", contractId: "orders", risk, literal: true, url: ORDERS, ...sent };
  expect(JSON.parse(JSON.stringify(execute.mock.calls.map(([run]) => run)))).toEqual([
    { plan: { action: "web.orders", params: args, operations: [operation] }, confirmed: risk !== "read" },
  ]);
  // Had the nested `__proto__` path been followed into the prototype, every new object would now
  // have the key.
  expect({}).not.toHaveProperty("polluted");
});

test("nothing is sent without a contract, with a refused value, or to another address than the card has shown", async () => {
  const fields = [
    { name: "id", in: "path" },
    { name: "why", param: { type: "enum", options: [{ value: "double" }] } },
  ];
  const { call, isCurrent, execute } = await serve([
    learned("relative", "submit", { method: "POST", endpoint: "/orders" }),
    learned("remove", "destructive", { method: "DELETE", endpoint: `${ORDERS}/{id}` }, fields),
    learned("approve", "submit", { id: "another" }),
  ]);
  await expect(call("crm__approve")).rejects.toThrow("NEEDS_LEARNED_FLOW");
  await expect(call("crm__remove", { p0: "7", p1: "fun" })).rejects.toThrow("double");
  // Escaping leaves ".." as it is, and a URL parser would take it as a step up to `/api/`; an
  // empty value would leave `/orders/`. Both therefore count as missing.
  for (const args of [{ p0: ".." }, { p0: "" }, {}])
    await expect(call("crm__remove", args)).rejects.toThrow("The address needs a value for: id");
  await expect(call("crm__relative")).rejects.toThrow("NEEDS_LEARNED_FLOW");
  // The same arguments would pass the other checks, so this refusal comes from `isCurrent` alone.
  isCurrent.mockReturnValue(false);
  await expect(call("crm__remove", { p0: "7" })).rejects.toThrow("SKILL_CHANGED");
  expect(execute).not.toHaveBeenCalled();
});

// The columns after the name are the results of successive runs, whether the login is renewed, the
// expected number of runs, and a text from the expected failure. Only a result marked stale leads
// to a second run.
test.each([
  ["renews a stale login and runs once more", [STALE, DONE], true, 2, null],
  ["never runs a third time", [STALE, STALE], true, 2, "API_401"],
  ["tells of a login that it cannot renew", [STALE], false, 1, "key store is locked"],
  [
    "does not repeat what may have arrived",
    [{ ok: false, code: "WEB_ACTION_FAILED" }],
    true,
    1,
    "WEB_ACTION_FAILED",
  ],
  ["shows no tick for what was never sent", [{ ok: true, inputRequired: true }], true, 1, "inputRequired"],
])("%s", async (_about, results, isRenewed, runs, failure) => {
  const { call, execute, relogin } = await serve([learned("save", "submit", { method: "POST" })]);
  // Each result is queued for one use. A third run would fall back to `DONE` and succeed, which
  // the second case would notice.
  for (const result of results) execute.mockResolvedValueOnce(result);
  relogin.mockResolvedValue(isRenewed ? "" : "NO_SECRET");
  if (failure) await expect(call("crm__save")).rejects.toThrow(failure);
  else expect(await call("crm__save")).toEqual(DONE);
  expect(execute).toHaveBeenCalledTimes(runs);
  expect(relogin.mock.calls).toEqual(results[0] === STALE ? [[ORDERS]] : []);
});

test("a read that the system failed is a failure, and a huge body is cut and says so", async () => {
  const { call, execute } = await serve([learned("list", "read", {})]);
  const answer = (response: object) => {
    execute.mockResolvedValueOnce({ ok: true, apiResponses: [response] });
    return call("crm__list");
  };
  const huge = "x".repeat(3_000_000);
  const failure = await answer({ status: 500, ok: false, body: huge }).catch(String);
  // The failure text must stay short although the body has three million characters.
  expect([failure.includes("status 500"), failure.length < 5000]).toEqual([true, true]);
  await expect(answer({ status: 200, ok: true, body: { success: false } })).rejects.toThrow(
    "WEB_ACTION_FAILED",
  );
  // Only its words say whether such a form was taken.
  const open = await answer({ status: 200, ok: true, unconfirmed: "Read it", body: "Too dear" });
  // Compared as text, so the order counts: the notice precedes the body, and both `ok` marks are
  // gone.
  expect(JSON.stringify(open)).toBe(
    '{"unconfirmed":"Read it","apiResponses":[{"status":200,"body":"Too dear"}]}',
  );
  const [cut] = (await answer({ status: 200, ok: true, body: huge })).apiResponses;
  expect([cut.body.length, cut.bodyChars, cut.truncated]).toEqual([2_000_000, 3_000_000, expect.any(String)]);
});

test("the model learns of a system whose files are too old for tools that change records", async () => {
  const { tools } = await serve([learned("orders", "read", {}), learned("other", "read", {})]);
  expect((await tools()).map(({ description }) => /learned again/.test(description ?? ""))).toEqual([
    true,
    false,
  ]);
});

test("every tool has a name of its own that model services take", async () => {
  // "a-b" and "a--b" would meet if a run of hyphens became one underscore, and the two long ids
  // differ only after 52 characters.
  const ids = ["list", "a-b", "a--b", `${"query-orders-".repeat(4)}open`, `${"query-orders-".repeat(4)}paid`];
  const { tools, folder } = await serve(
    ids.map((id) => learned(id, "read", {})),
    "customer-relations-of-the-northern-region",
  );
  const names = (await tools()).map(({ name }) => `${serverNameForSystem(folder)}_${name}`);
  expect(new Set(names).size).toBe(ids.length);
  // The prefix "web_learned_" has 12 characters, so the whole name ends at 64.
  for (const name of names) expect(name).toMatch(/^web_learned_\w{1,52}$/);
});

test("the executor gets the files that exist and a plan that is gone afterwards; its silence is a failure, and Stop ends it", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "learned-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const at = (name: string) => path.join(folder, name);
  const files = {
    executor: at("executor.cjs"),
    folder,
    sessionPath: at("session.json"),
    authRecipePath: at("none.json"),
  };
  // One signal serves all runs and stays aborted, so the stopped run must come last.
  const stop = new AbortController();
  const run = () =>
    runViaExecutor(files, { plan: { action: "web.save", operations: [] }, confirmed: true }, stop.signal);
  expect(await run()).toMatchObject({ ok: false, code: "EXECUTOR_MISSING" });

  writeFileSync(files.sessionPath, "{}");
  writeFileSync(files.executor, "console.log(JSON.stringify({ args: process.argv.slice(2) }))");
  const args = (await run()).args as string[];
  // No flag for the auth recipe appears, because "none.json" was never written.
  expect(args.filter((arg) => arg.startsWith("--")).join(" ")).toBe(
    "--playbook --action --plan --storage-state --confirmed --audit-log",
  );
  // `args[5]` is the value after `--plan`. The name in the error shows that it was the temporary
  // plan file, already removed.
  expect(() => readFileSync(args[5] ?? "")).toThrow(/ENOENT.*tovix-mcp-plan-/);

  writeFileSync(files.executor, 'console.error("plan is invalid"); process.exitCode = 1');
  expect(await run()).toEqual({
    ok: false,
    code: "EXECUTOR_OUTPUT",
    message: "plan is invalid\n",
    mayHaveWritten: true,
  });

  const started = `require("fs").writeFileSync(${JSON.stringify(at("pid"))}, String(process.pid))`;
  writeFileSync(files.executor, `${started}; setInterval(() => {}, 1000)`);
  const running = run();
  // The file may exist before it has content; `Number` of an empty file is 0, which keeps the wait
  // going.
  const pid = await vi.waitUntil(() => existsSync(at("pid")) && Number(readFileSync(at("pid"))), WAIT);
  stop.abort();
  await running;
  // Signal 0 ends nothing and only asks whether the process exists. The wait allows for an end
  // that comes a little after the answer.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"), WAIT);
});
