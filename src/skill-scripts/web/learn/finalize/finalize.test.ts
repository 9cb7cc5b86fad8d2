/*
 * Checks how a scan and its contracts become actions and gaps, how finalizing deals with the two
 * programs that it runs, and how a system gets its id. Cases without files go through one helper,
 * which lays the given parts over a valid head, so that a case can also spoil that head. The
 * others write stub programs or capability maps into a scratch folder first, because the code
 * under test looks for them there.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import type { ApiContract } from "../../../../shared/web-systems/index.ts";
import { runCommand, scratchFolder } from "../../../base/testing/index.ts";
import { BASE, jsonFile } from "../testing/index.ts";
import { checkedScan, deriveSpec } from "./derive-spec.ts";
import { finalizeLearning } from "./finalize-learning.ts";
import { ownIdOf } from "./own-id.ts";

const SCAN = { ok: true, schemaVersion: 1, baseUrl: BASE };

/**
 * Splits a request such as "GET /orders" at the space. The same text is the id, without the base
 * address, unless the further fields bring another id.
 */
function contract(request: string, more: Partial<ApiContract> = {}): ApiContract {
  const [method = "", endpoint = ""] = request.split(" ");
  return { id: request, source: "har", method, endpoint: BASE + endpoint, ...more };
}

const derive = (scan: object, contracts: ApiContract[] = [], wanted = {}) =>
  deriveSpec(checkedScan({ ...SCAN, ...scan }), contracts, { systemId: "", name: "", ...wanted });

// An id that starts with a digit gets a prefix. One without Latin letters gives way to the name,
// which loses its accent, and if that has none either, the host remains. The empty scan has
// nothing to offer, so its one action is the overview.
it.each([
  [{ systemId: "123abc" }, "web-123abc"],
  [{ systemId: "报销", name: "Café Orders" }, "cafe-orders"],
  [{ name: "报销系统" }, "oa-example-test"],
])("names the system of %j %s", (wanted, id) => {
  expect(derive({}, [], wanted).spec).toMatchObject({
    id,
    allowedDomains: ["oa.example.test"],
    actions: [{ id: "view-overview" }],
  });
});

it("makes one action of each operation that can be called, and says what it left out", () => {
  // Neither list below mentions this form: it is no action, and no gap either.
  const scriptedForm = {
    action: `${BASE}/edit`,
    method: "get",
    riskHint: "mutating",
    fields: [{ name: "title" }],
    apiContract: contract("GET /edit"),
  };
  // The mark for one record keeps this form out of the actions and puts it among the gaps.
  const editForm = {
    ...{ action: `${BASE}/orders/3`, method: "post", submitButtons: ["Save"] },
    apiContract: contract("POST /orders/3", { oneRecord: true }),
  };
  const { spec, gaps } = derive(
    {
      pages: [
        { url: `${BASE}/`, title: "Home", formContracts: [scriptedForm, editForm] },
        { url: `${BASE}/slow`, error: "TIMEOUT" },
      ],
      apiContracts: [contract("GET /orders/7")],
      actionCandidates: [
        ...[1, 2].map((page) => ({
          kind: "link",
          label: "Help",
          riskHint: "read",
          sourceUrl: `${BASE}/${page}`,
          targetUrl: `${BASE}/help`,
        })),
        { kind: "link", label: "Delete", riskHint: "mutating", targetUrl: `${BASE}/?cmd=del&no=3` },
      ],
    },
    [
      contract("GET /orders/{id}", { operationId: "orders" }),
      contract("POST /orders/list", { operationId: "orders", risk: "submit" }),
      contract("POST /report/delete"),
      contract("GET /gone", { observedStatuses: [404] }),
      contract("GET /login"),
      contract("GET /cache/clear", { source: "frontend-hint", verified: false }),
    ],
  );
  // Both contracts called "orders" would be "query-orders", so the second gets a number. The one
  // sent by POST is still a query, in spite of its risk. The Help link stands on two pages but
  // counts once, by kind and label. The address that answered 404 and the login appear nowhere.
  expect(
    spec.actions.map(({ id, confirmation, entry }) => `${id} ${confirmation} ${entry.slice(BASE.length)}`),
  ).toEqual([
    "query-orders none /orders/{id}",
    "query-orders-2 none /orders/list",
    "submit-post-report-delete explicit /report/delete",
    "open-help none /help",
    "view-home none /",
  ]);
  expect(spec.actions[2]?.steps[0]).toBe("Use learned API contract POST /report/delete.");
  // The order is that of the groups in notLearned. The Delete link counts as not opened although
  // the home page was: without its parameters it has the same address, but its route was not
  // visited.
  expect(gaps.map(({ examples }) => examples)).toEqual([
    [`GET ${BASE}/cache/clear`],
    [`POST ${BASE}/orders/3`],
    [`${BASE}/slow`],
    [`Delete: ${BASE}/`],
  ]);
});

it("finds the form that creates, although a list has one without a button at the same address", () => {
  // An array in a template is joined, so the ids are "form-Create" and "form-". They tell which of
  // two forms with the same method and address was kept.
  const forms = [["Create"], []].map((submitButtons) => ({
    ...{ action: `${BASE}/orders`, method: "post", submitButtons },
    apiContract: contract("POST /orders", { id: `form-${submitButtons}` }),
  }));
  const [first] = derive({ pages: [{ url: `${BASE}/`, formContracts: forms }] }).spec.actions;
  expect(first?.steps[0]).toBe("Use learned API contract form-Create.");
});

it("names a form after its page's main heading, and never after a part of a record", () => {
  // A heading is given as level, space and text: "h2 Drafts" is cut into "h2" and "Drafts".
  const pageOf = (address: string, headings: string[], endpoint: string, more = {}) => ({
    url: BASE + address,
    headings: headings.map((heading) => ({ level: heading.slice(0, 2), text: heading.slice(3) })),
    formContracts: [
      {
        ...{ action: BASE + endpoint, method: "post", submitButtons: ["Save"] },
        apiContract: { ...contract(`POST ${endpoint}`, more), submitButtons: ["Save"] },
      },
    ],
  });
  const ofRecord = { formPage: `${BASE}/orders/{id}` };
  const pages = [
    pageOf("/orders/1", ["h3 Notes (0)", "h2 Order 1"], "/orders/{id}", ofRecord),
    pageOf("/orders/2", ["h3 Notes (0)", "h2 Order 2"], "/orders/{id}", ofRecord),
    pageOf("/drafts", ["h3 Sort by", "h2 Drafts"], "/drafts"),
  ];
  const namesOf = (all: typeof pages) =>
    derive({ pages: all })
      .spec.actions.slice(0, 2)
      .map(({ name }) => name);
  // "Order 1" is said by one record only and "Notes (0)" is an h3 on a record's page, so neither
  // names the form. Its route gives "orders {id}", from which the placeholder is taken. On the
  // drafts page the h2 goes before the h3 that stands above it.
  expect(namesOf(pages)).toEqual(["Save (orders)", "Save (Drafts)"]);
  // Without the number both titles read "修改订货单". The records share that text and the drafts page
  // lacks it, so it can name their form.
  const titled = pages.map((page, at) => ({ ...page, title: at < 2 ? `修改订货单PO-${at}` : "" }));
  expect(namesOf(titled)).toEqual(["Save (修改订货单)", "Save (Drafts)"]);
});

it("learns a list once, though its page has two addresses and its search a third way to it", () => {
  const search = contract("POST /orders", {
    seenToRead: true,
    requestFields: [{ name: "since", type: "text", required: false }],
  });
  // The first two pages agree in title and columns and so count as one list under two addresses.
  const pages = ["/", "/orders", "/parts"].map((address) => ({
    url: BASE + address,
    ...(address === "/parts"
      ? { title: "Parts", tables: [{ headers: ["Size"], rowCount: 3 }] }
      : { title: "Orders", tables: [{ headers: ["Buyer"], rowCount: 3 }] }),
    formContracts: [],
  }));
  const opened = pages.map(({ url }) => contract(`GET ${url.slice(BASE.length)}`));
  const { spec } = derive({ pages }, [...opened, search]);
  // The search takes a field and shows the Orders list, so the plain requests for "/" and
  // "/orders" are dropped, as are the views of those pages. Parts has no search and keeps both its
  // query and its view.
  expect(spec.actions.map(({ name, entry }) => [name, entry.slice(BASE.length)])).toEqual([
    ["Query Parts", "/parts"],
    ["Query Orders", "/orders"],
    ["View Parts", "/parts"],
  ]);
});

it("keeps room for data, lists and writes, however many pages were met first", () => {
  const pages = Array.from({ length: 30 }, (_, index) => contract(`GET /page-${index}`));
  const late = [
    contract("GET /issues"),
    contract("GET /api/me", { responseSchema: {} }),
    contract("POST /issues"),
  ];
  const list = { url: `${BASE}/issues?sort=id`, tables: [{ headers: ["#", "Subject"], rowCount: 3 }] };
  const { spec, gaps } = derive({ pages: [list] }, [...pages, ...late]);
  // Of 33 operations 24 stay: 21 plain pages, then the three late ones in their given order. The
  // other 9 are the only gap.
  expect(spec.actions.slice(21).map(({ entry }) => entry)).toEqual(late.map(({ endpoint }) => endpoint));
  expect(gaps).toMatchObject([{ count: 9 }]);
});

// Each case spoils one part of a valid head. An empty domain list is refused, whereas a missing
// one would fall back to the base URL.
it.each([
  [{ ok: false }, "Invalid --scan file"],
  [{ baseUrl: "file:///etc" }, "scan.baseUrl must be http(s)"],
  [{ allowedDomains: [] }, "scan.allowedDomains is empty"],
])("refuses a scan with %j", (scan, error) => {
  expect(() => derive(scan)).toThrow(error);
});

it("goes on without a source map that failed, but passes on the generator's failure", async () => {
  const cwd = scratchFolder();
  mkdirSync(path.join(cwd, "scripts"));
  const program = (name: string, code: string) =>
    writeFileSync(path.join(cwd, "scripts", `${name}.cjs`), code);
  // The path of the scan is declared on the next line, which works because this function is not
  // called before then.
  const finalize = () => runCommand(finalizeLearning, { cwd, args: ["--scan", scan] });
  const scan = jsonFile({ ...SCAN, harPath: "file.json" });
  program("frontend_source_intelligence", `console.error("bad HAR"); process.exitCode = 1`);
  program("create_web_system_skill", `console.error("disk full"); process.exitCode = 1`);
  // Both programs fail here, but only the generator's message comes out.
  expect(JSON.parse((await finalize()).stderr)).toEqual({ ok: false, error: "disk full" });

  // The stub returns its own arguments, joined by commas, as the folder, so the result shows what
  // the generator was called with. The other program still fails, which now ends as a warning.
  program("create_web_system_skill", "console.log(JSON.stringify({ outDir: process.argv.slice(2).join() }))");
  const result = JSON.parse((await finalize()).stdout);
  expect(result).toMatchObject({
    frontendSourceAutoGenerated: false,
    frontendSourceWarning: "bad HAR",
    outDir: `--spec,${result.specPath},--scan,${scan}`,
  });
  expect(JSON.parse(readFileSync(result.specPath, "utf8")).id).toBe("oa-example-test");
});

it("gives a system an id of its own, and keeps it when the system is learned again", async () => {
  const userData = scratchFolder();
  // The id is read from the map's content; the folder's name plays no part.
  const learned = (folder: string, systemId: string, baseUrl: string) => {
    mkdirSync(path.join(userData, folder), { recursive: true });
    const map = { systemId, baseUrl, systemName: "OA" };
    writeFileSync(path.join(userData, folder, "capability-map.json"), JSON.stringify(map));
  };
  const idFor = (baseUrl: string, name = "OA") =>
    ownIdOf({ id: "oa", name, baseUrl }, { TOVIX_USER_DATA_DIR: userData });
  // Nothing has been learned yet and the folders do not exist, so the wanted id is free.
  expect(await idFor(`${BASE}/hr/`)).toBe("oa");
  learned("tovix-config/skills/learned-oa", "oa", `${BASE}/hr/`);
  // Compared are the folders of the addresses: "/hr/", "/hr/app/" and "/". Each begins with the
  // learned "/hr/" or is the beginning of it, so the different name does not matter.
  for (const page of ["/hr/login", "/hr/app/home", "/"])
    expect(await idFor(BASE + page, "Human resources")).toBe("oa");
  // The name is the same but the host is not, so the id gets six hex digits from a hash of the
  // address.
  const other = await idFor("https://oa.other.test/");
  // Travel shares the host with the learned system, but neither folder nor name, and its own
  // address gives other digits.
  expect([other, await idFor(`${BASE}/travel/`, "Travel")]).toEqual([
    expect.stringMatching(/^oa-[\da-f]{6}$/),
    expect.not.stringMatching(other),
  ]);
  learned("learned-skills-inbox/x", other, "https://oa.other.test/");
  // "oa" still belongs to the first system, yet this one gets back its suffixed id from the inbox,
  // as "/home/" lies below the learned "/".
  expect(await idFor("https://oa.other.test/home/start")).toBe(other);
});
