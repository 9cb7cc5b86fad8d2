/*
 * Checks how contracts are discovered from a system's published documents and how two sets of them
 * are compared. Most tests start a local service with prepared answers, run the command in a
 * scratch folder with a stored cookie, and look at the printed JSON and at the requests that
 * arrived. The drift test needs no service, only two files in such a folder.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import {
  makeCertificate,
  RawAnswer,
  runCommand,
  scratchFolder,
  startService,
} from "../../base/testing/index.ts";
import { discoverContracts, reportDrift } from "./index.ts";
import { normalizeOpenApi } from "./openapi.ts";

function folderWith(files: Record<string, object>): string {
  const cwd = scratchFolder();
  for (const [name, content] of Object.entries(files))
    writeFileSync(path.join(cwd, name), JSON.stringify(content));
  return cwd;
}

/**
 * Every run also checks that the cookie's value isn't printed. A fixture must therefore not bring
 * "s3" into the output by itself, for example in a path.
 */
async function discover(base: string, ...more: string[]) {
  const cwd = folderWith({ "state.json": { cookies: [{ name: "sid", value: "s3", domain: "127.0.0.1" }] } });
  const args = ["--base-url", base, "--storage-state", "state.json", ...more];
  const { stdout } = await runCommand(discoverContracts, { args, cwd });
  expect(stdout).not.toContain("s3");
  return JSON.parse(stdout);
}

const json = (schema: object) => ({ content: { "application/json": { schema } } });
/**
 * Resolves only in a document that has an `Order` among its component schemas. The schema below
 * uses it for its own `parent`, so following references blindly would never end.
 */
const ORDER = { $ref: "#/components/schemas/Order" };

test("takes the first published document, with references resolved and secrets left out", async () => {
  const document = {
    openapi: "3.0.1",
    info: { title: " Shop ", version: 2 },
    servers: [{ url: "https://foreign.test/" }, { url: "/v1" }],
    components: {
      parameters: { Size: { name: "pageSize", schema: { type: "integer" } } },
      schemas: {
        Order: {
          required: ["state"],
          properties: { state: { enum: ["open"] }, parent: ORDER, accessToken: {} },
        },
      },
    },
    paths: {
      "/orders/{id}": {
        parameters: [{ name: "id", in: "path", required: true }],
        put: { operationId: "Save order!", requestBody: json(ORDER) },
        get: {
          parameters: [
            { $ref: "#/components/parameters/Size" },
            { name: "sessionId" },
            { name: "X", in: "header" },
          ],
          responses: { 404: {}, 200: json({ type: "array", items: ORDER }) },
        },
      },
    },
  };
  // The first address answers 200 with something that isn't JSON, so the status alone must not
  // settle the search.
  const { base, requests } = await startService({
    "GET /openapi.json": new RawAnswer(200, "<html>"),
    "GET /swagger.json": document,
  });
  const found = await discover(base);
  // GraphQL is still asked after an OpenAPI document was found.
  expect(requests.map(({ route }) => route).slice(0, 3)).toEqual([
    "GET /openapi.json",
    "GET /swagger.json",
    "POST /graphql",
  ]);
  // The title loses its blanks and the numeric version becomes text. One path with two methods
  // counts as two endpoints.
  expect(found.sources).toEqual([
    { kind: "openapi3", url: `${base}/swagger.json`, title: "Shop", version: "2", endpointCount: 2 },
  ]);
  expect(found.coverage).toMatchObject({ withRequestSchema: 1, readEndpoints: 1, writeEndpoints: 1 });
  const id = { name: "id", in: "path", required: true };
  // `toMatchObject` wants arrays of equal length, so these lists also prove what is left out:
  // `sessionId`, the header `X` and the body's `accessToken`. The relative server "/v1" is taken
  // rather than the foreign one, and the braces of the path are percent-encoded. In the schema,
  // `parent` stops at a reference and `accessToken` keeps its name but not its content.
  expect(found.contracts).toMatchObject([
    {
      id: "get-orders-id",
      endpoint: `${base}/v1/orders/%7Bid%7D`,
      risk: "read",
      requestFields: [{ name: "pageSize", in: "query", type: "integer" }, id],
      responseShape: [{ state: "<string>" }],
    },
    {
      id: "save-order",
      risk: "submit",
      requestFields: [id, { name: "state", in: "body", required: true, enum: ["open"] }, { name: "parent" }],
      requestSchema: {
        properties: { parent: { $ref: "Order" }, accessToken: { description: "redacted-sensitive" } },
      },
    },
  ]);
});

test("a document that knows nothing of its proxy is usable, and its bodies give fields that can be sent", async () => {
  // Both `id` fields are read-only, one in the order and one in its lines, and neither may show up
  // among the fields to send.
  const line = { properties: { sku: { type: "string" }, id: { readOnly: true } } };
  const order = {
    allOf: [
      { properties: { title: {}, id: { readOnly: true } }, required: ["title"] },
      { $ref: "#/components/schemas/Lines" },
    ],
  };
  const upload = { content: { "multipart/form-data": { schema: { properties: { file: {} } } } } };
  // The server names a host that only the proxy can reach. Its path is kept, with the default
  // filled in for the variable, and put on the base address: "/api/{version}" becomes "/api/v2".
  const { base } = await startService({
    "GET /openapi.json": {
      openapi: "3.0.1",
      servers: [{ url: "http://erp-backend:8080/api/{version}", variables: { version: { default: "v2" } } }],
      components: { schemas: { Lines: { properties: { lines: { type: "array", items: line } } } } },
      paths: {
        "/orders": { post: { requestBody: json(order) } },
        "/scans": { post: { requestBody: upload } },
      },
    },
  });
  // Both parts of `allOf` add to one list of fields, and the label of an array describes its
  // items.
  expect((await discover(base)).contracts).toMatchObject([
    {
      endpoint: `${base}/api/v2/orders`,
      contentType: "json",
      requestFields: [
        { name: "title", required: true },
        { name: "lines", type: "array", label: "lines, each {sku: string}" },
      ],
    },
    { contentType: "text" },
  ]);
  // Called directly, as this case needs a host name and https. The document says http for the same
  // host, and the endpoint must still get the https of the base URL. The empty object lets a null
  // answer fail at the expectation below.
  const { contracts } =
    normalizeOpenApi(
      { openapi: "3.0.1", servers: [{ url: "http://crm.test/api" }], paths: { "/a": { get: {} } } },
      { url: "https://crm.test/openapi.json", baseUrl: "https://crm.test/", allowedDomains: ["crm.test"] },
    ) ?? {};
  expect(contracts).toMatchObject([{ endpoint: "https://crm.test/api/a" }]);
});

test("types that all refer to each other do not multiply", async () => {
  // Each of the 150 types has 150 properties, one for each type. Written out, a body has 22,500
  // properties at the second level and 3,375,000 at the third.
  const names = Array.from({ length: 150 }, (_, n) => `T${n}`);
  const refs = Object.fromEntries(names.map((name) => [name, { $ref: `#/components/schemas/${name}` }]));
  const schemas = Object.fromEntries(names.map((name) => [name, { properties: refs }]));
  const paths = Object.fromEntries(
    names.map((name) => [
      `/${name}`,
      { post: { requestBody: json({ $ref: `#/components/schemas/${name}` }) } },
    ]),
  );
  const { base } = await startService({
    "GET /openapi.json": { openapi: "3.0.1", components: { schemas }, paths },
  });
  // Leaves about 400,000 characters for each of the 150 endpoints, far too few for a third level.
  expect(JSON.stringify(await discover(base)).length).toBeLessThan(60_000_000);
});

test("reads Swagger forms and GraphQL side by side, and stops at the cap", async () => {
  const post = { parameters: [{ name: "title", in: "formData", type: "string" }] };
  // One path more than the 1000 that are kept.
  const paths = Object.fromEntries(Array.from({ length: 1001 }, (_, n) => [`/r${n}:send`, { post }]));
  // The expected `required` comes from the outer NON_NULL, and the type from the name inside the
  // list.
  const named = (name: string) => ({ kind: "NON_NULL", ofType: { kind: "LIST", ofType: { name } } });
  const types = [
    {
      kind: "OBJECT",
      name: "Q",
      fields: [
        { name: "orders", type: named("Order"), args: [{ name: "ids", type: named("Int") }] },
        { name: "token" },
      ],
    },
    { kind: "OBJECT", name: "M", fields: [{ name: "pay", type: { name: "Int" } }] },
    { kind: "OBJECT", name: "Order", fields: [{ name: "paid", type: { name: "Boolean" } }] },
  ];
  // "/graphql" answers with a schema that has no types, so the search has to go on to "/query".
  const { base } = await startService({
    "GET /openapi.json": { swagger: "2.0", basePath: "/api", paths },
    "POST /graphql": { data: { __schema: { types: [] } } },
    "POST /query": { data: { __schema: { queryType: { name: "Q" }, mutationType: { name: "M" }, types } } },
  });
  const { contracts, warnings } = await discover(base);
  expect(warnings).toEqual(["ENDPOINT_CAP_REACHED"]);
  expect(contracts[0]).toMatchObject({ endpoint: `${base}/api/r0:send`, contentType: "form" });
  // The GraphQL contracts follow the 1000 others, so the cap doesn't cut them off. There are just
  // two, as the field `token` gives none.
  expect(contracts.slice(1000)).toMatchObject([
    {
      id: "gql-query-orders",
      risk: "read",
      requestFields: [{ type: "number", required: true }],
      responseShape: { paid: "<boolean>" },
    },
    { id: "gql-mutation-pay", risk: "submit", responseSchema: { type: "object" } },
  ]);
});

test("says why no request has reached the system", async () => {
  const { base } = await startService({}, makeCertificate());
  // The first warning alone would read as if the system published nothing; the second tells that
  // the connection failed.
  expect((await discover(base)).warnings).toEqual([
    expect.stringContaining("NO_PUBLISHED_CONTRACT_FOUND"),
    expect.stringContaining("certificate is not trusted"),
  ]);
});

test("neither a redirect nor a cookie reaches a host that is not its own", async () => {
  // Both names lead to this machine, but they are different hosts to the allowlist and to the
  // cookie, which belongs to 127.0.0.1.
  const other = await startService({});
  const elsewhere = other.base.replace("127.0.0.1", "localhost");
  // One document redirects to the other host. The next is valid JSON but carries 9 MiB of blanks,
  // and yields no contract either.
  const { base, requests } = await startService({
    "GET /openapi.json": new RawAnswer(302, "", { location: `${elsewhere}/moved` }),
    "GET /swagger.json": new RawAnswer(200, `{"openapi":"3","x":"${" ".repeat(9 * 2 ** 20)}"}`),
  });
  const { warnings } = await discover(base, "--graphql-url", `${elsewhere}/graphql`);
  expect(warnings).toEqual([expect.stringContaining("NO_PUBLISHED_CONTRACT_FOUND")]);
  // Proves that the cookie was loaded and sent to its own host. Without this, its absence in the
  // requests below would say nothing.
  expect(requests[0]?.headers.cookie).toBe("sid=s3");
  expect(other.requests).toEqual([]);

  // With the other host allowed, whatever the case of its letters, the redirect is followed and
  // GraphQL is asked, but still without the cookie.
  await discover(base, "--allowlist", "127.0.0.1,LOCALHOST", "--graphql-url", `${elsewhere}/graphql`);
  expect(other.requests.map(({ route, headers }) => [route, headers.cookie])).toEqual([
    ["GET /moved", undefined],
    ["POST /graphql", undefined],
  ]);
});

test("a dry run only names its probes, and a foreign base URL is refused", async () => {
  const { base, requests } = await startService({});
  // Probes are resolved beside the last part of the path, so "/app/home" leads to
  // "/app/openapi.json".
  expect((await discover(`${base}/app/home`, "--dry-run")).plannedOpenApiProbes[0]).toBe(
    `${base}/app/openapi.json`,
  );
  // Naming allowed domains doesn't add the host of the base URL to them.
  expect(
    await runCommand(discoverContracts, { args: ["--base-url", base, "--allow-domain", "a.test"] }),
  ).toMatchObject({
    status: 1,
    stderr: '{"ok":false,"error":"Base URL host 127.0.0.1 is not in the allowlist"}\n',
  });
  // Covers both runs above: neither the dry one nor the refused one has sent anything.
  expect(requests).toEqual([]);
});

test("the drift report names what breaks, also among GraphQL operations of one address", async () => {
  const at = (name: string, more: object = {}) => ({
    endpoint: `https://a.test/${name}`,
    risk: "read",
    ...more,
  });
  // These share address and method, so only `operationId` tells them apart.
  const query = (operationId: string) =>
    at("graphql", { method: "POST", graphqlOperation: "query", operationId });
  const takes = (...names: string[]) => ({ requestFields: names.map((name) => ({ name, in: "query" })) });
  // Each endpoint is named after what happens to it. "probed" stays the same although its address
  // becomes relative and its keys change places, and "grown" is still recognised when the new file
  // names the method that the old one lacks.
  const cwd = folderWith({
    "old.json": {
      contracts: [
        query("gone"),
        query("stays"),
        at("renamed", takes("q")),
        at("grown"),
        at("risk"),
        at("probed", { responseSchema: { a: 1, b: 2 } }),
      ],
      dataSchemas: { Order: { required: ["a", "b"] } },
    },
    "new.json": {
      baseUrl: "https://a.test",
      contracts: [
        query("stays"),
        at("renamed", takes("text")),
        at("grown", { method: "get", ...takes("page") }),
        at("risk", { risk: "submit" }),
        { endpoint: "/probed", risk: "read", responseSchema: { b: 2, a: 1 } },
      ],
      dataSchemas: { Order: { required: ["b", "a"] }, User: {} },
    },
  });
  const report = async (old: string) =>
    JSON.parse(
      (await runCommand(reportDrift, { args: ["--baseline", old, "--new", "new.json"], cwd })).stdout,
    );
  // Three contracts changed, but "grown" isn't among the breaking ones, since a new optional field
  // leaves old requests valid. The third breaking entry is the removed query. `Order` counts as
  // changed because the order within a list matters, unlike that of keys.
  expect(await report("old.json")).toMatchObject({
    drift: true,
    summary: { added: 0, removed: 1, changed: 3 },
    breaking: [
      { key: "POST https://a.test/graphql query gone" },
      { changes: [{ values: ["query:text"] }, { field: "requestFields.removed", values: ["query:q"] }] },
      { changes: [{ field: "risk", from: "read", to: "submit" }] },
    ],
    dataSchemaChanges: { added: ["User"], removed: [], changed: ["Order"] },
  });
  // A file compared with itself must show no drift.
  expect((await report("new.json")).drift).toBe(false);
});
