import { expect, it } from "vitest";
import { RawAnswer, runCommand, startService } from "../../../base/testing/index.ts";
import type { ContractsDocument } from "../../model/index.ts";
import { harEntry, harFile, jsonFile } from "../testing/index.ts";
import { probeCoverage } from "./probe-api-coverage.ts";

async function probe(
  base: string,
  apiHints: (string | object)[],
  ...args: string[]
): Promise<ContractsDocument> {
  const map = jsonFile({
    apiHints: apiHints.map((hint) => (typeof hint === "string" ? { path: hint } : hint)),
  });
  const scope = ["--base-url", base, "--allow-domain", "127.0.0.1"];
  return JSON.parse(
    (await runCommand(probeCoverage, { args: [...scope, "--frontend-source", map, ...args] })).stdout,
  );
}

it("confirms reads with the user's token, and sends nothing that might write or sign out", async () => {
  const { base, requests } = await startService({
    "GET /api/orders": { rows: [{ id: 7, code: "a.b" }, { id: 8 }] },
    "GET /api/orders/8": { id: 8 },
    "GET /api/salaries": new RawAnswer(403),
    "GET /api/notes": new RawAnswer(200, "<html>"),
    "GET /api/sessions": new RawAnswer(302, "", { location: "/api/auth/logout" }),
  });
  const session = jsonFile({ origins: [{ origin: base, localStorage: [{ name: "token", value: "t0k" }] }] });
  const har = harFile(harEntry(`GET ${base}/api/known`, { headers: { authorization: "Bearer t0k" } }));
  const earlier = jsonFile({
    ok: true,
    contracts: [{ id: "k", method: "POST", endpoint: `${base}/api/known` }],
  });
  const hints = [
    ...[
      "/api/orders/:id",
      "/api/known",
      "/api/orders",
      "/api/salaries",
      "/api/notes",
      "/api/sessions",
      "/api/orders/:a/:b",
    ],
    ...["/api/auth/logout", "/api/cache/clear", "/api/order/deleteAll", "/api/users/frobnicate"],
    { path: "/api/stock", methods: ["DELETE", "POST"] },
  ];
  const { contracts, sources } = await probe(
    base,
    hints,
    "--storage-state",
    session,
    "--har",
    har,
    "--contracts",
    earlier,
  );

  expect(requests.map(({ url }) => url.slice(5))).toEqual([
    "orders",
    "salaries",
    "notes",
    "sessions",
    "orders/7",
    "orders/8",
  ]);
  expect(requests.every(({ headers }) => headers.authorization === "Bearer t0k")).toBe(true);
  expect(
    contracts
      .slice(1)
      .map(({ method, endpoint, risk, verified }) => `${method} ${endpoint} ${risk} ${verified}`),
  ).toEqual([
    "GET /api/auth/logout write false",
    "GET /api/cache/clear write false",
    "GET /api/order/deleteAll write false",
    "GET /api/users/frobnicate write false",
    "DELETE /api/stock high false",
    "GET /api/orders read true",
    "GET /api/salaries read false",
    "GET /api/orders/:id read true",
  ]);
  const stats = { probed: 6, verified: 1, templatedVerified: 1, gated: 1, stale: 3 };
  expect(sources).toMatchObject([
    { stats: { ...stats, skippedWrite: 5, skippedTemplated: 1, skippedKnown: 1 } },
  ]);
});

it("stops at its budget, and still records what it need not send", async () => {
  const { base, requests } = await startService({});
  const hints = ["/lists", "/notes", "/files", "/lines/{id}", { path: "/e", method: "POST" }];
  const { contracts, warnings } = await probe(base, hints, "--max-probes", "2");
  expect(requests).toHaveLength(2);
  expect(warnings).toEqual(["probe budget (2) reached before templated pass; coverage may be partial"]);
  expect(contracts.map(({ endpoint }) => endpoint)).toEqual(["/e", "/lines/{id}"]);
});
