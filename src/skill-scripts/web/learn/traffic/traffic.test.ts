import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { runCommand } from "../../../base/testing/index.ts";
import type { ContractsDocument } from "../../model/index.ts";
import { BASE, harEntry, harFile, jsonFile } from "../testing/index.ts";
import { EntrySplitter } from "./entry-splitter.ts";
import { convertRecording } from "./har-to-contracts.ts";
import { inferSchema } from "./infer-schema.ts";
import { detectPagination } from "./pagination.ts";

const convert = (har: string, ...args: string[]) =>
  runCommand(convertRecording, { args: ["--har", har, "--base-url", BASE, ...args] });
const documentOf = async (har: string, ...args: string[]): Promise<ContractsDocument> =>
  JSON.parse((await convert(har, ...args)).stdout);

it("cuts the same entries out of a recording wherever its chunks end", () => {
  const entries = [{ text: 'a "}]" \\', nested: [[{ entries: [{}] }]] }, { text: "中文 \\\\" }];
  const bytes = Buffer.from(JSON.stringify({ log: { pages: [{ id: 1 }], entries, after: [{}] } }, null, 1));
  for (const size of [1, 2, 7, bytes.length]) {
    const splitter = new EntrySplitter();
    const found: unknown[] = [];
    for (let at = 0; at < bytes.length; at += size)
      for (const text of splitter.take(bytes.subarray(at, at + size))) found.push(JSON.parse(text));
    expect(found).toEqual(entries);
    expect(JSON.parse(splitter.end())).toEqual({ log: { pages: [{ id: 1 }], entries: [0, 0], after: [{}] } });
  }
});

it.each<[unknown[], object]>([
  [
    [
      { a: 1, filter: "" },
      { a: 2.5, b: null, filter: "open" },
    ],
    {
      type: "object",
      properties: {
        a: { type: "number", examples: [1, 2.5] },
        b: { type: "string", nullable: true },
        filter: { type: "string" },
      },
      required: ["a"],
    },
  ],
  [["x", "x", "y"], { type: "string", examples: ["x", "y"] }],
  [[..."abcdefghijklm"], { type: "string" }],
  [["Ann Lee", "open", "closed"], { type: "string" }],
  [["13800138000", "13900139000"], { type: "string" }],
  [[13800138000, 13900139000], { type: "integer" }],
  [[[], null], { type: "array", items: {}, nullable: true }],
  [
    [{ "X-Api_Key": { inner: 1 } }, {}],
    { type: "object", properties: { "X-Api_Key": { type: "string", description: "redacted-sensitive" } } },
  ],
])("infers a schema without personal values from %j", (samples, schema) => {
  expect(inferSchema(samples)).toEqual(schema);
});

it.each<[object, string[], object | undefined]>([
  [{ rows: [], total: 1 }, ["pageNo"], { mode: "page", param: "pageNo", itemsPath: "rows", start: 1 }],
  [{ things: [] }, ["skip"], { mode: "offset", param: "skip", itemsPath: "things", start: 0 }],
  [
    { items: [], nextCursor: "" },
    [],
    { mode: "cursor", param: "cursor", itemsPath: "items", nextPath: "nextCursor" },
  ],
  [{ one: [], other: [] }, ["page"], undefined],
])("finds how %j pages with %j", (answer, keys, hint) => {
  expect(detectPagination(inferSchema([answer]), keys)).toEqual(hint);
});

it("makes one contract of each operation, with the inputs that a tool needs and no secret", async () => {
  const document = await documentOf(
    harFile(
      harEntry("GET /api/2/orders?status=open&access_token=hunter2", { answer: { rows: [{ id: 1 }] } }),
      harEntry("GET /api/2/orders?status=closed&owner=Ann+Lee", { status: 404, answer: { missing: true } }),
      harEntry("GET /api/2/orders/17", { answer: { id: 17 } }),
      harEntry("GET /api/2/orders/18", { answer: { id: 18 } }),
      harEntry("POST /api/orders/query", {
        sent: { filter: { customerName: "Ann Lee" }, password: "hunter2" },
      }),
      harEntry("POST /report/delete", { sent: "id=3" }),
      harEntry("GET /logo.png", { type: "image" }),
      harEntry("GET https://example.test.evil.test/api/x"),
    ),
  );
  expect(document.contracts).toMatchObject([
    {
      endpoint: `${BASE}/api/2/orders`,
      requestFields: [{ name: "status", in: "query", examples: ["open", "closed"] }, { name: "owner" }],
      responseShape: { rows: [{ id: "<integer>" }] },
      observedStatuses: [200, 404],
      sampleCount: 1,
    },
    { endpoint: `${BASE}/api/2/orders/{id}`, requestFields: [{ name: "id", in: "path", required: true }] },
    { risk: "read", contentType: "json", requestFields: [{ name: "filter.customerName", in: "body" }] },
    { risk: "submit", contentType: "form" },
  ]);
  expect(JSON.stringify(document)).not.toMatch(/hunter2|Ann|missing|enum/);
});

it("asks a list as its page does, and shows no record that nobody has named", async () => {
  const list = { status: "", sort: "desc", warehouse: 12 };
  const har = harFile(
    harEntry("POST /orders/list", { sent: { ...list, pageNo: 1 } }),
    harEntry("POST /orders/list", { sent: { ...list, sort: "asc", pageNo: 2 } }),
    harEntry("POST /orders/detail", { sent: { no: "PO-17", lang: "en" } }),
    // Recorded when the page was turned, once from a form that held the number 1 at first.
    { ...harEntry("POST /bills/list", { sent: "pos=3&state=" }), _atFirst: { pos: "1" } },
    { ...harEntry("POST /notes/list", { sent: { pageNo: 2, state: "" } }), _atFirst: {} },
  );
  const { contracts } = await documentOf(har);
  const needed = contracts.map(({ fixedBody, requestFields = [] }) => [
    fixedBody,
    requestFields.filter(({ required }) => required).map(({ name }) => name),
  ]);
  expect(needed).toEqual([
    [{ status: "", pageNo: 1 }, ["sort", "warehouse"]],
    [{ lang: "en" }, ["no"]],
    [{ pos: "1", state: "" }, []],
    [{ state: "" }, ["pageNo"]],
  ]);
});

it("adds to a document only what it lacks, under ids that differ", async () => {
  const published = {
    id: "listUsers",
    source: "openapi",
    method: "GET",
    endpoint: `${BASE}/users/%7BuserId%7D`,
  };
  const earlier = jsonFile({ ok: true, contracts: [published], coverage: { sourceCount: 1 } });
  const har = harFile(
    ...["/users/4", "/api/user-list", "/api/user/list"].map((url) => harEntry(`GET ${url}`)),
  );
  const { contracts, sources, coverage } = await documentOf(har, "--merge", earlier);
  const id = "har-get-https-oa-example-test-api-user-list";
  expect(contracts).toMatchObject([published, { id }, { id: expect.stringMatching(`^${id}-[0-9a-f]{6}$`) }]);
  expect(sources).toEqual([{ kind: "har", endpointCount: 3, mergedNew: 2 }]);
  expect(coverage).toEqual({ sourceCount: 1, endpointCount: 3, harLearned: 3, harWriteEndpoints: 0 });
});

it("warns of JSON that is no recording, and writes nothing for one that was cut off", async () => {
  expect((await documentOf(jsonFile({ log: {} }), "--merge", "absent.json")).warnings).toEqual(["NOT_A_HAR"]);
  const cutOff = jsonFile(null);
  writeFileSync(cutOff, `{"log":{"entries":[${JSON.stringify(harEntry("GET /a"))},{"req`);
  const { status, stderr, cwd } = await convert(cutOff, "--out", "out.json");
  expect([status, JSON.parse(stderr).ok, existsSync(path.join(cwd, "out.json"))]).toEqual([1, false, false]);
});

it("gives each call of a body its own operation, and leaves out icons", async () => {
  const call = (method: string, params: unknown, answer: unknown) =>
    harEntry("POST /erp/", { sent: { id: 7, method, params }, answer: { id: 7, result: answer } });
  const graphql = {
    operationName: "Orders",
    query: "query Orders($first: Int) { orders { id } }",
    variables: { first: 20 },
  };
  const har = harFile(
    call("party.search", [[["name", "=", "Ann Lee"]], 0, 50, [["name", "ASC"]]], [1]),
    call("party.create", [{ name: "Ann Lee" }], 2),
    harEntry("POST /graphql", { sent: graphql, answer: { data: { orders: [] } } }),
    harEntry("GET /images/search.svg", { content: { mimeType: "image/svg+xml" } }),
  );
  const { contracts } = await documentOf(har);
  expect(contracts).toMatchObject([
    {
      operationId: "party.search",
      risk: "read",
      fixedBody: { id: 7, method: "party.search" },
      requestFields: [
        { name: "params", type: "array", examples: ['[[["name","=",""]],0,50,[["name","ASC"]]]'] },
      ],
    },
    {
      bodyOperation: "*",
      risk: "submit",
      requestFields: [{ name: "method", required: true }, { name: "params" }],
    },
    {
      operationId: "Orders",
      risk: "read",
      fixedBody: { query: graphql.query, operationName: "Orders" },
      requestFields: [{ name: "variables.first", type: "integer" }],
    },
    {
      bodyOperation: "*",
      risk: "submit",
      requestFields: [{ name: "query" }, { name: "variables", type: "object" }],
    },
  ]);
});
