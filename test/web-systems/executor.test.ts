/*
 * Runs plans of web actions against a small office system on this computer, and compares what
 * arrived there with what the executor answered and logged. Each test starts a run of its own,
 * with routes that replace or add to the system's, and saves the session or recipe files that its
 * plans depend on. Execution takes an action, its operations or a whole plan, and flags such as
 * the confirmation. The tests go from refusals before sending, through forms and lists, to expired
 * logins, writes of unknown outcome and paging. Many check the requests the office received, since
 * an answer alone does not show that nothing was sent.
 */
import { brotliCompressSync, deflateRawSync, gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { buildApiPlan, capabilityMapOf } from "../../src/shared/web-systems/index.ts";
import { makeCertificate, startService } from "../../src/skill-scripts/base/testing/index.ts";
import { type OfficeAnswer, type OfficeRequest, redirectTo } from "../bench/office-system.ts";
import { startOfficeRun } from "./office-run.ts";

const api = (fields: object) => ({ type: "apiRequest", ...fields });
/**
 * Only the contract is named; the method and the address, GET /api/tickets, come from it.
 */
const LIST = api({ contractId: "list" });
const ADD = api({ contractId: "add", method: "POST", body: { title: "Broken chair" } });
/**
 * Opening a page needs a browser, so this serves wherever a test wants a plan that requests alone
 * cannot carry out.
 */
const FALLBACK = [{ type: "goto" }];

test("a read goes out with the session, and neither answer nor log keeps a secret", async () => {
  const { office, session, read, execute } = await startOfficeRun();
  const answer = await execute("read", [
    { ...LIST, query: { status: "closed", q: "", tag: ["a", "b"] } },
    { type: "wait", ms: 60_000 },
  ]);
  // The empty q is left out, and a list becomes one parameter for each of its values.
  expect(office.requests.map(({ url }) => url)).toEqual(["/api/tickets?status=closed&tag=a&tag=b"]);
  expect(answer).toMatchObject({ status: 0, ok: true, action: "web.read", transport: "http" });
  // The answer keeps the names of the query but not the values. Its two tags are told as one.
  expect(answer.apiResponses).toMatchObject([
    { url: `${office.base}/api/tickets?status=%3Credacted%3E&tag=%3Credacted%3E`, body: { total: 1 } },
  ]);
  expect(answer.extracted[0].text).toContain("New badge for Omar");
  const log = read("audit.jsonl")
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  expect(log).toMatchObject([{ op: "apiRequest", risk: "read" }, { op: "wait" }, { result: "ok" }]);
  expect(JSON.stringify([answer, log])).not.toContain(session.cookies[0]?.value);
});

test("a certificate that this computer does not trust is named, and no sign-in is advised", async () => {
  const { execute } = await startOfficeRun();
  // This second service signs its own certificate. The office plays no part here.
  const { base } = await startService({}, makeCertificate());
  const answer = await execute("web.read", [api({ url: `${base}/api/tickets` })]);
  expect(answer).toMatchObject({
    ok: false,
    code: "CERTIFICATE_NOT_TRUSTED",
    message: expect.stringContaining("certificate is not trusted on this computer (self-signed certificate)"),
    relearnRecommended: false,
    recovery: [expect.stringContaining("IT department")],
  });
});

test("a plan cannot leave its action's risk or the allow-list", async () => {
  const { office, execute } = await startOfficeRun();
  const overRisk = "operations[0] risk submit exceeds action risk read";
  // A declared risk cannot lower what the operation itself shows. DELETE, an unknown POST and a
  // button named Approve count as submitting, and so do addresses such as /tickets/del and
  // /logout.do, though they are only read or opened. The target //localhost/x looks like a path
  // but names another host. The type constructor is a name that plain objects inherit, so a
  // careless lookup among the known types would find it.
  const refused: [object, string][] = [
    [api({ method: "DELETE", path: "/api/tickets/1", risk: "read" }), overRisk],
    [api({ contractId: "list", method: "POST", risk: "read" }), overRisk],
    [api({ contractId: "find", path: "/api/tickets", risk: "read" }), overRisk],
    [api({ contractId: "purge" }), overRisk],
    [api({ contractId: "sneak" }), overRisk],
    [api({ path: "/tickets/del?id=1" }), overRisk],
    [{ type: "goto", path: "/logout.do" }, overRisk],
    [{ type: "click", text: "Approve", risk: "read" }, overRisk],
    [api({ contractId: "add" }), "operations[0] API contract risk submit exceeds action risk read"],
    [{ type: "fill", label: "Title" }, "operations[0] risk prepare exceeds action risk read"],
    [api({ url: "//localhost/x" }), "operations[0] apiRequest target is outside allowedDomains"],
    [
      { ...LIST, headers: { "X-Api-Token": "t" } },
      "operations[0] apiRequest must not include credential header: X-Api-Token",
    ],
    [{ ...LIST, body: {} }, "operations[0] GET apiRequest cannot include body"],
    [{ type: "constructor" }, "operations[0].type is invalid: constructor"],
    [{ type: "assertText" }, "operations[0] assertText requires text or selector"],
  ];
  // Equality is exact, so a refusal carries nothing besides its status and its words.
  for (const [operation, error] of refused)
    expect(await execute("web.read", [operation])).toEqual({ status: 1, ok: false, error });
  // Operations for undoing are checked before the first request too, even if they would never be
  // needed.
  const rollback = { operations: [LIST], rollbackOperations: [{ type: "goto", url: "http://localhost/" }] };
  expect((await execute("web.read", rollback)).error).toBe(
    "rollbackOperations[0] target URL is outside allowedDomains",
  );
  // This action's own risk is a word the executor does not know, and confirming the run does not
  // help.
  expect((await execute("web.odd", [ADD], "--confirmed")).error).toBe("action risk is invalid: medium");
  expect(office.log()).toEqual([]);

  // The same contract with the same declared risk was refused above for /api/tickets. With a
  // query's address, its POST passes as a read.
  const find = api({
    contractId: "find",
    method: "POST",
    path: "/api/customers/query",
    risk: "read",
    body: {},
  });
  expect((await execute("web.read", [find])).extracted[0].text).toContain("Harbour Foods");
});

test("neither a redirect nor a bound value makes a write of a read, and a tool call sends only its own query", async () => {
  const { office, execute } = await startOfficeRun({
    routes: { "GET /next": () => redirectTo("/tickets/del?id=1") },
  });
  // The address looks harmless until verb is filled in and it becomes /tickets/del?id=1, so the
  // risk has to be judged again after the filling.
  const bound = { params: { verb: "del" }, operations: [api({ path: "/tickets/{{verb}}?id=1" })] };
  for (const plan of [[api({ path: "/next" })], bound])
    expect((await execute("web.read", plan)).message).toContain("may change the system");
  // This contract was refused above. Marked literal, it goes out with the operation's own query
  // only, which is none, so the address is bare.
  await execute("web.read", [api({ contractId: "sneak", literal: true })]);
  // The redirect was not followed, and the bound address was never sent.
  expect(office.requests.map(({ url }) => url)).toEqual(["/next", "/api/tickets"]);
});

test("a record is read once learning has opened one, as the file beside the session says", async () => {
  const page = () => ({ body: "<p>Harbour Foods</p>" });
  const routes = { "GET /customer.php": page, "GET /refund.php": page };
  const { office, save, execute } = await startOfficeRun({ routes });
  // The star stands for any id, so a record other than the one seen in learning may be read.
  const recipe = { shownRoutes: [`${office.base}/customer.php?id=*`] };
  // Both files say the same, so a refusal below comes from which file was named, not from what it
  // holds.
  for (const name of ["recipe.json", "session.auth-recipe.json"]) save(name, recipe);
  const own = ["--auth-recipe", "session.auth-recipe.json"];
  const open = (path: string, ...args: string[]) => execute("web.read", [api({ path })], ...args);
  expect(await open("/customer.php?id=7", ...own)).toMatchObject({ ok: true });
  // The first lacks the flag that names the file beside the session; the second has it, but its
  // page is not among the shown routes.
  for (const refused of [await open("/customer.php?id=7"), await open("/refund.php?id=7", ...own)])
    expect(refused.error).toContain("exceeds action risk read");
  // Of the three attempts only the first reached the system.
  expect(office.log()).toEqual(["GET /customer.php"]);
});

test("a page's token goes only to the hosts of its own recipe, and an answer that repeats it does not tell it", async () => {
  const routes = {
    "GET /me": ({ session }: OfficeRequest) => ({ body: { home: `/;jsessionid=${session.id}` } }),
  };
  const { office, session, save, execute } = await startOfficeRun({ routes });
  const page = "http://crm.test";
  save("session.json", {
    ...session,
    origins: [{ origin: page, localStorage: [{ name: "token", value: "t" }] }],
  });
  // The token belongs to a page on another host than the office, which answers at 127.0.0.1.
  const headerRules = [{ name: "X-Token", source: "localStorage", key: "token", origin: page }];
  // Without the office's host in the list the request still goes out, but without the token; with
  // it, the token goes along. Hence undefined first, then "t".
  for (const allowedDomains of [["crm.test"], ["crm.test", "127.0.0.1"]]) {
    save("recipe.json", { allowedDomains, headerRules });
    const { apiResponses } = await execute("web.read", [api({ path: "/me" })]);
    expect(apiResponses[0].body).toEqual({ home: "/;jsessionid=<redacted>" });
  }
  expect(office.requests.map(({ headers }) => headers["x-token"])).toEqual([undefined, "t"]);
});

test("a token that the pages send in the address or in the body goes out the same way, once", async () => {
  const { office, session, save, execute } = await startOfficeRun();
  // The plus sign matters: left bare in a query it would be read as a space, so it has to go out
  // as %2B.
  const localStorage = [{ name: "token", value: "t+1" }];
  save("session.json", { ...session, origins: [{ origin: office.base, localStorage }] });
  const rule = { name: "key", source: "localStorage", key: "token" };
  // One rule for each place, so a write carries the token in its address and in its body.
  save("recipe.json", { parameterRules: ["query", "body"].map((place) => ({ ...rule, in: place })) });
  const operations = [
    { ...LIST, query: { q: "门" } },
    api({ path: "/api/tickets?key=own" }),
    ADD,
    api({ contractId: "form", method: "POST", body: { title: "Lamp" } }),
  ];
  const answer = await execute("web.write", operations, "--confirmed");
  // The form's page is fetched before it is sent, and that request is not compared here.
  const sent = office.requests.filter(({ route }) => route !== "GET /tickets/new");
  // A key that the address already has is neither replaced nor doubled, and the token does not
  // follow the redirect to the list.
  expect(sent.map(({ url }) => url)).toEqual([
    "/api/tickets?q=%E9%97%A8&key=t%2B1",
    "/api/tickets?key=own",
    "/api/tickets?key=t%2B1",
    "/tickets?key=t%2B1",
    // Where the system has sent it on to.
    "/tickets",
  ]);
  expect(sent.map(({ body }) => body.key)).toEqual([undefined, undefined, "t+1", "t+1", undefined]);
  expect(JSON.stringify(answer)).not.toContain("t%2B1");
});

test.each([
  ["gb2312", "c3c5bdfb", "门禁", "%C3%C5%BD%FB"],
  ["windows-1256", "c8c7c8", "باب", "%C8%C7%C8"],
  ["iso-8859-1", "8035", "€5", "%805"],
])("a page in %s is read, and its form is sent, in that charset", async (charset, bytes, word, sent) => {
  // The header names no charset, so the meta tag has to decide. The bytes in hex are the word in
  // that charset, and the last column shows the same bytes as the form sends them. Under the name
  // iso-8859-1 browsers read windows-1252, where byte 80 is the euro sign.
  const body = Buffer.concat([Buffer.from(`<meta charset="${charset}">`), Buffer.from(bytes, "hex")]);
  const page = () => ({ headers: { "content-type": "text/html" }, body });
  const { office, execute } = await startOfficeRun({
    routes: { "GET /tickets/new": page, "POST /tickets": page },
  });
  // The Thai letter is in none of these charsets, so it goes out as the reference &#3585;,
  // percent-encoded.
  const form = api({ contractId: "form", method: "POST", body: { title: `${word} ก` } });
  expect((await execute("web.write", [form], "--confirmed")).extracted[0].text).toBe(word);
  // The first request fetched the form, so the second is the one that sends it.
  expect(office.requests[1]?.sent).toBe(`title=${sent}+%26%233585%3B`);
});

test("nothing is sent before the input is whole, the write confirmed and a browser allowed", async () => {
  const { office, save, read, execute } = await startOfficeRun();
  const capability = { id: "write", action: "web.write", params: { required: ["title", "count"] } };
  save("map.json", { schemaVersion: 1, capabilities: [capability] });
  // A title of blanks counts as missing, while a count of 0 is a value.
  const asked = await execute(
    "web.write",
    { params: { title: " ", count: 0 } },
    "--capability-map",
    "map.json",
  );
  expect(asked).toMatchObject({ inputRequired: true, missingParams: ["title"] });
  expect(await execute("web.write", [ADD])).toMatchObject({ reviewRequired: true, confirmation: "review" });
  // Confirmed but dry, the run checks everything and stops short of sending.
  expect(await execute("web.write", [ADD], "--confirmed", "--dry-run")).toMatchObject({
    reviewRequired: false,
  });
  expect(await execute("web.read", FALLBACK)).toMatchObject({
    status: 0,
    code: "BROWSER_EXECUTION_DISABLED",
  });
  // Only the run that waits for review and the dry one note a result; those stopped for input or
  // for want of a browser add none.
  expect(read("audit.jsonl").match(/(?<="result":")[\w-]+/g)).toEqual(["review-required", "validated"]);
  expect(office.log()).toEqual([]);
});

test("values pass from answer to request, and a write with a hole in it is not sent", async () => {
  const { office, execute } = await startOfficeRun();
  // Positions count from zero, so this takes the id of the second ticket, which is 2.
  const first = { ...LIST, bind: { id: "items.1.id" } };
  const write = { ...ADD, body: { title: "{{note}} ({{id}})", parent: "{{ id }}" } };
  // The note looks like a placeholder itself. It must come out as written, since filled-in values
  // are not filled again.
  const plan = {
    params: { note: "{{id}}" },
    operations: [first, api({ path: "/api/tickets/{{id}}" }), write],
  };
  expect((await execute("web.write", plan, "--confirmed")).ok).toBe(true);
  // Marked literal, the same write sends its braces as they stand.
  expect((await execute("web.write", [{ ...write, literal: true }], "--confirmed")).ok).toBe(true);
  // A placeholder within a text becomes part of it, while one that is the whole value keeps its
  // type, so parent is the number 2.
  expect(office.requests.slice(1)).toMatchObject([
    { url: "/api/tickets/2" },
    { body: { title: "{{id}} (2)", parent: 2 } },
    { body: write.body },
  ]);

  // In this run no params and no earlier answer give a value, so the write stops before it is
  // sent.
  expect((await execute("web.write", [write], "--confirmed")).message).toContain("{{note}} has no value");
  // With two dots for the id the path would climb out of /api/tickets/ to /api/x.
  const climbing = { params: { id: ".." }, operations: [api({ path: "/api/tickets/{{id}}/x" })] };
  expect((await execute("web.read", climbing)).code).toBe("API_DOMAIN_BLOCKED");
  // Three requests come from the first plan and one from the literal write; the last two runs sent
  // none.
  expect(office.requests).toHaveLength(4);
});

test("a form is sent once, with the token of its page", async () => {
  const { office, execute } = await startOfficeRun();
  const form = [api({ contractId: "form", method: "POST", body: { title: "R&D 门禁", urgent: true } })];
  const { ok, extracted } = await execute("web.write", form, "--confirmed");
  // The answer is the page behind the redirect, where the new row shows the title and the id 4
  // that it was given.
  expect([ok, extracted[0].text]).toEqual([
    true,
    expect.stringMatching(/^Tickets\nHome Tickets.*\nR&D 门禁 \| × \[id=4\]$/s),
  ]);
  expect(office.log()).toEqual(["GET /tickets/new", "POST /tickets", "GET /tickets"]);
  expect(office.tickets.at(-1)?.title).toBe("R&D 门禁");
  // A checkbox is sent with the value that the page gives it, not as true.
  expect(office.requests[1]?.body).toMatchObject({ urgent: "yes" });
  office.expireSessions();
  // The form's page now leads to the sign-in, so there is no token and nothing is posted.
  expect(await execute("web.write", form, "--confirmed")).toMatchObject({ code: "API_401", stale: true });
  expect(office.log().slice(3)).toEqual(["GET /tickets/new", "GET /login"]);
});

test.each<[answer: string, isShown: boolean, body: (form: string) => string, told: string, was?: string[]]>([
  ["the saved record", true, () => "<table><tr><td>Chair<td>Ann Lee<td>7</table>", ""],
  [
    "the record with its change",
    true,
    () => "<table><tr><td>Chair<td>Ann Lee<td>By the door</table>",
    "",
    ["Chair", "Bo"],
  ],
  [
    "the record as it was",
    false,
    () => "<p>Locked</p><table><tr><td>Chair<td>Bo<td>By the door</table>",
    "Locked",
    ["Chair", "Bo"],
  ],
  ["words that name what was sent", false, () => "<p>Chair is too dear for Ann Lee</p>", "too dear"],
  ["words that only sound like a refusal", false, () => "<p class=error>Saved, 2 left</p>", "Saved, 2 left"],
  [
    "words of a script that leads on",
    false,
    () => '<script>alert("No such chair");location.href="/"</script>',
    "No such",
  ],
  ["the form, still filled in", false, (form) => `<td>Chair<td>Ann Lee${form}`, "still filled in"],
])("a form that is answered with %s is taken for saved: %s", async (_, isShown, answer, told, was = []) => {
  // The last column of the table fills this form as it opens. The note has the same value each
  // time, so finding it in an answer says nothing about what was saved.
  const form = (title = "", buyer = "") =>
    `<b>3 overdue</b><form method="post" action="/tickets"><input type="hidden" name="csrf" value="t"><input name="title" value="${title}"><input name="buyer" value="${buyer}"><input name="note" value="By the door"></form>`;
  // The count changes from 3 to 4 with the answer, as a live page might. A page that merely
  // differs from the one before must not pass for a saved record.
  const routes = {
    "GET /tickets/new": () => ({ body: form(...was) }),
    "POST /tickets": () => ({ body: answer(form("Chair", "Ann Lee").replace("3", "4")) }),
  };
  const { office, execute } = await startOfficeRun({ routes });
  const send = api({ contractId: "form", method: "POST", body: { title: "Chair", buyer: "Ann Lee" } });
  const [response] = (await execute("web.write", [send], "--confirmed")).apiResponses;
  // The flag lets the pattern run across lines. An empty last part fits any doubt, but those rows
  // expect none.
  const doubt = expect.stringMatching(
    new RegExp(`Look in the system before you send it again.*${told}`, "s"),
  );
  // A record counts as shown only with the values that were changed: a row still naming Bo is the
  // old one, though Chair is in it.
  expect(response.unconfirmed).toEqual(isShown ? undefined : doubt);
  // The next step may build on what was not saved.
  const further = await execute("web.write", [send, LIST], "--confirmed");
  // Doubt about the first write ends the run, so the list after it is never asked for.
  expect([further.ok, office.log().includes("GET /api/tickets")]).toEqual([isShown, isShown]);
});

/**
 * No order is from May, the month that the page opens with. A search that keeps the page's own
 * month therefore finds nothing, which makes the difference visible.
 */
const ORDERS = [
  ["Ann", "April", "Desk"],
  ["Ann", "March", "Lamp"],
];
const orderTable = (rows: string[][]) =>
  `<table><tr><th>Buyer<th>Month<th>Goods</tr>${rows.map((row) => `<tr><td>${row.join("<td>")}</tr>`).join("")}</table>`;

/** The page opens with the orders of May. It may insist on a month. */
const orderSearch = (needsMonth: boolean) => {
  const page = (since: unknown, rows: string[][]) => ({
    body: `<form method="post" action="/orders/search"><input name="buyer"><input name="since" value="${since}"><button>Search</button></form>${orderTable(rows)}`,
  });
  // An empty month finds every order, unless the system insists on one; then it answers with words
  // in place of a table.
  return {
    "GET /orders": () => page("May", []),
    "POST /orders/search": ({ body }: OfficeRequest) =>
      needsMonth && !body.since
        ? { body: "<p>Choose a month</p>" }
        : page(
            body.since,
            ORDERS.filter(([, month]) => !body.since || month === body.since),
          ),
  };
};

test.each([
  ["is left out, and told", false, { buyer: "Ann" }, true, "only what fits since = May"],
  [
    "stays where the system insists on it, and is told",
    true,
    { buyer: "Ann" },
    false,
    "may NOT be the whole list",
  ],
  ["is the caller's own", false, { since: "May" }, false, undefined],
])("what a list's page limits a search to %s", async (_, needsMonth, body, findsAll, limits) => {
  // With only a buyer given, May is left out and Desk is found. If the system refuses that, May
  // goes back in, nothing is found, and the answer warns of it. When the caller asks for May,
  // finding nothing is the right answer and needs no remark.
  const { execute } = await startOfficeRun({ routes: orderSearch(needsMonth) });
  const search = api({ contractId: "search", method: "POST", risk: "read", body });
  const [answer] = (await execute("web.read", [search])).apiResponses;
  expect([answer.body.includes("Desk"), answer.limits]).toEqual([
    findsAll,
    limits && expect.stringContaining(limits),
  ]);
});

test("a list that opens with a choice of its own gives all that it has to whoever chooses all", async () => {
  // A missing state means open, so all can be had only by sending the parameter with an empty
  // value. Leaving it out, as is done with an empty query value elsewhere, would bring back the
  // open ones.
  const { office, execute } = await startOfficeRun({
    routes: {
      "GET /stock": ({ query: { state = "open" } }) => ({
        body: `<form action="/stock"><select name="state"><option value="">All<option${state && " selected"}>open</select></form>${orderTable(
          // Page by page, so that what is open need not stand among the first of all.
          state ? [["Ann", "May", "Lamp"]] : [["Ann", "April", "Desk"]],
        )}`,
      }),
    },
  });
  const capability = capabilityMapOf(
    { capabilities: [{ id: "web.read", params: { properties: { state: {} } } }] },
    "office",
  )?.capabilities[0];
  const field = { name: "state", type: "select", required: false };
  // The label All stands for the empty value, which is what the plan has to make of the caller's
  // word.
  const contract = {
    ...{
      id: "stock",
      endpoint: `${office.base}/stock`,
      method: "GET",
      contentType: "",
      source: "static-form",
    },
    requestFields: [{ ...field, options: [{ label: "All", value: "" }] }],
    bodyMembers: [],
  };
  // The lookup above may yield nothing as far as the types can tell; after this line the
  // capability is certain.
  if (!capability) throw new Error("The map has no capability");
  const [answer] = (await execute("web.read", buildApiPlan(capability, contract, { state: "All" })))
    .apiResponses;
  // Desk is only in the full list, so its presence shows that the empty choice was sent.
  expect([answer.body.includes("Desk"), answer.limits]).toEqual([true, undefined]);
});

test("a page that is only opened tells of its limits, and of the next page that it links to", async () => {
  // Both parts link to both pages, so the next page has to be worked out from the address that was
  // asked for and not from the links alone.
  const parts = ({ query }: OfficeRequest) => ({
    body: `${orderTable([["Ann", "May", `Part ${query.page === "2" ? "B" : "A"}`]])}<a href="/parts?page=1">1</a> <a href="/parts?page=2">2</a>`,
  });
  const { execute } = await startOfficeRun({ routes: { ...orderSearch(false), "GET /parts": parts } });
  const paths = ["/orders", "/parts", "/parts?page=2"];
  const { apiResponses } = await execute(
    "web.read",
    paths.map((path) => api({ path })),
  );
  expect(apiResponses).toMatchObject([
    { limits: expect.stringContaining("since = May") },
    { goesOn: expect.stringContaining("Ask for page 2 next") },
    {},
  ]);
  // An empty object above matches anything, so the missing hint on the last page needs a check of
  // its own.
  expect(apiResponses[2]).not.toHaveProperty("goesOn");
});

// The raw form of deflate lacks the wrapper that the encoding's name calls for, yet some servers
// send it.
test.each([
  ["gzip", gzipSync],
  ["deflate", deflateRawSync],
  ["br", brotliCompressSync],
])("an answer that comes as %s is read", async (encoding, compress) => {
  const headers = { "content-encoding": encoding, "content-type": "application/json" };
  const routes = { "GET /api/tickets": () => ({ headers, body: compress('{"total":7}') }) };
  const { execute } = await startOfficeRun({ routes });
  expect((await execute("web.read", [LIST])).apiResponses).toMatchObject([{ body: { total: 7 } }]);
});

test.each<[string, OfficeAnswer]>([
  ["a redirect to the sign-in page", redirectTo("/login")],
  ["a redirect to the sign-out address", redirectTo("/logout.do")],
  ["a redirect to another host", redirectTo("http://localhost:1/")],
  ["a sign-in form in its place", { body: '<form><input type="password"></form>' }],
  ["a 401 inside a 200", { body: { code: 401, msg: "expired" } }],
  [
    "a script that leads to the sign-in page",
    { body: `<script>alert("超时");top.location.href="/login"</script>` },
  ],
  [
    "a script that leads to an entry page with the login",
    { body: "<script>location.replace('/entry')</script>" },
  ],
])("%s is an expired login, not an answer", async (_, answer) => {
  // The address of this page does not speak of signing in; only its password field gives it away,
  // so the script's target has to be opened.
  const entry = () => ({ body: '<form><input type="password"></form>' });
  const { execute } = await startOfficeRun({
    routes: { "GET /api/tickets": () => answer, "GET /entry": entry },
  });
  // The list is asked for twice, so that an answer wrongly taken for good could show up in either
  // place.
  const result = await execute("web.read", { operations: [LIST, LIST], fallbackOperations: FALLBACK });
  expect(result).toMatchObject({ ok: false, code: "API_401", stale: true, browserFallbackSkipped: true });
  // Being told of an expired login is not enough: no response may be passed on as a good one.
  expect(result.apiResponses).not.toContainEqual(expect.objectContaining({ ok: true }));
});

// The last column tells whether the write may have been carried out. A 422 is a plain refusal, so
// it is false there; in the other rows the system may have saved before it answered.
test.each<[string, OfficeAnswer, string, boolean]>([
  ["422", { status: 422, body: { error: "Title is blank" } }, "WEB_ACTION_FAILED", false],
  ["500", { status: 500 }, "WEB_ACTION_FAILED", true],
  [
    "the form again",
    { body: '<p class="error">Title is blank</p><form method="post">' },
    "WEB_ACTION_FAILED",
    true,
  ],
  ["a failure inside a 200", { body: '{"code":500,"msg":"Title is blank"}' }, "WEB_ACTION_FAILED", true],
  ["no answer", "cut", "WEB_ACTION_FAILED", true],
  ["a redirect to a missing page", redirectTo("/gone"), "API_404", true],
  ["a redirect to a forbidden page", redirectTo("/secret"), "API_403", true],
])(
  "a write answered with %s ends the run, and nothing invites a second one",
  async (_, answer, code, unsure) => {
    const routes = { "POST /api/tickets": () => answer, "GET /secret": () => ({ status: 403 }) };
    const { office, save, read, execute } = await startOfficeRun({ routes });
    // A way to renew the session is at hand, so the single request below shows that a write is not
    // repeated by way of a renewal.
    save("recipe.json", { refreshCandidates: [{ endpoint: `${office.base}/` }] });
    const result = await execute(
      "web.write",
      { operations: [ADD, LIST], fallbackOperations: FALLBACK },
      "--confirmed",
    );
    expect(result).toMatchObject({ ok: false, code, stale: false });
    // The browser is offered only where nothing can have been written, since it would do the same
    // write over again.
    expect([result.mayHaveWritten, result.browserFallbackAvailable]).toEqual(
      unsure ? [true, undefined] : [undefined, true],
    );
    // The filter drops pages reached by redirect. What remains shows one write, and no list after
    // it.
    expect(office.log().filter((route) => route.includes("/api/"))).toEqual(["POST /api/tickets"]);
    expect(read("audit.jsonl")).not.toContain("Title is blank");
  },
);

test("after a write that worked, a later failure is neither stale nor recovered in a browser", async () => {
  const { execute } = await startOfficeRun();
  const plan = { operations: [ADD, api({ path: "/gone" })], fallbackOperations: FALLBACK };
  // Even the flag that allows the browser must not bring it in, because the first operation has
  // already changed the system.
  const result = await execute("web.write", plan, "--confirmed", "--allow-browser-fallback");
  expect(result).toMatchObject({
    code: "API_404",
    transport: "http",
    stale: false,
    failedOperation: { index: 1 },
  });
  // The advice has to name the danger, or whoever reads it might run the whole plan again.
  expect(result.recovery[0]).toContain("Do not send it again");
});

test("a write that times out may have arrived, and one that found no server has not", async () => {
  // This promise never settles, so only the time limit of 1 ms can end the request.
  const { office, execute } = await startOfficeRun({
    routes: { "POST /api/tickets": () => new Promise(() => undefined) },
  });
  expect(await execute("web.write", [{ ...ADD, timeoutMs: 1 }], "--confirmed")).toMatchObject({
    ok: false,
    message: "The system did not answer within 1 ms",
    mayHaveWritten: true,
  });
  // With the server closed no connection comes about, so the write cannot have arrived and the
  // warning must be absent.
  office.close();
  expect(await execute("web.write", [ADD], "--confirmed")).not.toHaveProperty("mayHaveWritten");
});

test("only an idempotent write is repeated, with the same key", async () => {
  // The connection is cut each time, which leaves the outcome open and gives a reason to repeat.
  const { office, execute } = await startOfficeRun({ routes: { "POST /api/tickets": () => "cut" } });
  await execute("web.write", [{ ...ADD, idempotent: true }], "--confirmed");
  // Exactly one repeat is expected, with the key of the first attempt, so that the system can tell
  // the two are one. A UUID written with hyphens has 36 characters.
  const [key, ...others] = office.requests.map(({ headers }) => headers["idempotency-key"]);
  expect([key?.length, others]).toEqual([36, [key]]);
});

test("the recipe finds the token, and renews the session once without touching its file", async () => {
  // The handler reads token only when it is called, so it may stand above the line that declares
  // it. The cookie holds JSON in percent-encoding, which the second recipe has to undo.
  const routes = {
    "POST /renew": () => ({
      headers: { "set-cookie": `auth=${encodeURIComponent(JSON.stringify({ token }))}` },
    }),
    "GET /api/forbidden": () => ({ status: 403 }),
  };
  // The office now looks for the token in a header, so the cookie of the session is not enough
  // without a rule.
  const { office, session, save, read, execute } = await startOfficeRun({ routes, tokenInHeader: true });
  const token = session.cookies[0]?.value;
  const bearer = { name: "Authorization", format: "Bearer {{value}}" };
  save("recipe.json", { headerRules: [{ ...bearer, source: "sessionStorage", key: "token" }] });
  expect((await execute("web.read", [LIST])).ok).toBe(true);

  // Only the last of these may be called: the first is on another host, and the second would sign
  // the user out.
  const endpoints = ["http://localhost:1/renew", `${office.base}/logout.do`, `${office.base}/renew`];
  // The cookie named here does not exist until the renewal sets it, so the first request has to
  // fail before the rule can work.
  save("recipe.json", {
    headerRules: [{ ...bearer, source: "cookie", key: "auth", decode: true, jsonPath: "token" }],
    refreshCandidates: endpoints.map((endpoint) => ({ method: "POST", endpoint })),
  });
  // The renewed session is good, so the 403 is told as it is and does not set off another renewal.
  expect((await execute("web.read", [LIST, api({ path: "/api/forbidden" })])).code).toBe("API_403");
  // The list fails, the session is renewed and the list is asked for again; the slice drops the
  // read from the first recipe.
  expect(office.log().slice(1)).toEqual([
    "GET /api/tickets",
    "POST /renew",
    "GET /api/tickets",
    "GET /api/forbidden",
  ]);
  // The new cookie serves this run only and is not written to the file.
  expect(JSON.parse(read("session.json"))).toEqual(session);
});

// Each row gives the way of paging, the values asked for after the first page, the number of items
// gathered and the reason for the end. With a size of 2, the second page holds one item and must
// be the last. Starting at 8, the next page is 9, which leads to the sign-in, and the two items
// already read are kept. An offset grows by the items received: 2 after the first page, then 3.
test.each([
  [{ mode: "page", param: "n" }, ["2", "3"], 3, "empty-page"],
  [{ mode: "page", param: "n", size: 2 }, ["2"], 3, "last-page"],
  [{ mode: "page", param: "n", maxPages: 1 }, [], 2, "max-pages"],
  [{ mode: "page", param: "n", start: 8 }, ["9"], 2, "page-401"],
  [{ mode: "offset", param: "n" }, ["2", "3"], 3, "empty-page"],
  [{ mode: "cursor", param: "n", nextPath: "next" }, ["2"], 3, "no-cursor"],
  [{ mode: "cursor" }, [], 2, "no-cursor"],
])("pages by %j", async (paging, asked, total, stopped) => {
  // A page that is not listed here comes back empty, which is how paging without a size finds its
  // end.
  const pages: Record<string, OfficeAnswer> = {
    1: { body: { items: ["a", "b"], next: 2 } },
    2: { body: { items: ["c"] } },
    9: redirectTo("/login"),
  };
  const { office, execute } = await startOfficeRun({
    routes: { "GET /api/tickets": ({ query }) => pages[query.n ?? 1] ?? { body: { items: [] } } },
  });
  const { extracted } = await execute("web.read", [
    { ...LIST, pagination: { ...paging, itemsPath: "items" } },
  ]);
  // The first request carries no n, so it adds nothing to this list.
  expect(office.requests.flatMap(({ query }) => query.n ?? [])).toEqual(asked);
  // The first entry belongs to the single answer; the second joins the items of all pages.
  expect(extracted[1]).toMatchObject({ label: "list (all pages)", total, stopped });
});
