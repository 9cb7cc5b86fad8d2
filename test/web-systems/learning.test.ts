/*
 * Runs the learner of web systems against small offices served on this machine, then calls the
 * tools it leaves and compares the answers with what reached the server. A table of routes
 * describes an office, and signedInOffice starts it and stores a login in a file. For the first
 * four tests learnOffice runs the built learner as a child process and connects a client to a tool
 * server for the skill folder it wrote. The last test runs the scan by itself. The built files
 * must exist in dist beforehand, and within a test the order of calls matters, since the office's
 * request log keeps growing.
 */
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "../../src/shell/browser/find-browser.ts";
import { runProgram } from "../../src/skill-scripts/base/index.ts";
import { runCommand, scratchFolder } from "../../src/skill-scripts/base/testing/index.ts";
import { scanWebSystem } from "../../src/skill-scripts/web/learn/scan/scan-web-system.ts";
import type { ScanDocument } from "../../src/skill-scripts/web/model/index.ts";
import {
  type OfficeRequest,
  type OfficeRoutes,
  officePage,
  redirectTo,
  startOfficeSystem,
} from "../bench/office-system.ts";

/**
 * Looked up once in the full environment of the test process, because the learner and the scan are
 * each given a small environment of their own that would otherwise name no browser.
 */
const TOVIX_SHELL_BROWSER =
  findBrowser({ platform: process.platform, env: process.env, exists: existsSync }) ?? "";
/**
 * Planted twice in the customers page of TRAPS, once as plain text and once in the query of a
 * link. The test on secrets searches the learner's files and output for this exact string.
 */
const API_KEY = "9f335ad925005cfedb565c111996a08b415ca016";

const scriptFile = (text: string) => ({ headers: { "content-type": "text/javascript" }, body: text });

/** Ways by which a crawl could change the system, lose its login or keep a secret. */
const TRAPS: OfficeRoutes = {
  "GET /customers": ({ session }) =>
    officePage(
      "Customers",
      `<a href="/shortcut">Shortcut</a> <a href="/password">Password</a> <a href="/feed.atom?key=${API_KEY}">Feed</a>
       <a href="/tickets/1/follow" data-method="post">Follow</a> <p>Your API key: ${API_KEY}</p>
       <input aria-label="Secret" value="${session.id}">
       <div role="menuitem" onclick="fetch('/api/bye')">Log out</div>
       <div role="menuitem" onclick="fetch('/api/stop')">停用</div>
       <div role="menuitem" onclick="call('/api/tickets/1/pass', 'POST')">通过</div>
       <a href="/tickets/1/allot">划拨</a> <a href="/show?action=allot;id=1">Show</a>
       <nav><div role="menuitem" onclick="fetch('/api/tickets/1/allot')">划拨</div> <a href="/frob?order=3">Frob</a></nav>
       <div role="tab" onclick="call('/api/tickets/2'); call('/api/tickets/1', 'DELETE'); this.innerHTML = 'Latest <h2>Ticket</h2>'">Latest</div>
       <table><tr><th>Name</th></tr><tr><td><a href="/customers/7">Harbour Foods</a></td></tr></table>
       ${["Old Mill", "North Clinic"].map((name, at) => `<TABLE><TR><TD>${name}<TD><FORM METHOD=POST ACTION="/customers/drop"><INPUT TYPE=HIDDEN NAME=no VALUE=${at + 8}><INPUT TYPE=HIDDEN NAME=csrf VALUE="${session.csrfToken}"><BUTTON>Drop</BUTTON></FORM></TABLE>`).join("")}
       <script src="/app.js"></script>`,
    ),
  "GET /customers/7": ({ session }) =>
    officePage(
      "Harbour Foods",
      `<form method="post"><input type="hidden" name="csrf" value="${session.csrfToken}">
        <input name="customerName" value="Harbour Foods"><input name="terms"><textarea name="note">
Call
first</textarea><button>Save</button></form>`,
    ),
  "POST /customers/7": () => redirectTo("/customers/7"),
  "POST /customers/drop": () => redirectTo("/customers"),
  "GET /app.js": () =>
    scriptFile(`const call = (url, method, body) =>
        fetch(url, { method, body, headers: { authorization: "Bearer " + sessionStorage.token } });
      call("/api/customers/query", "POST", '{"customerName":""}');
      new WebSocket("ws://" + location.host + "/live");
      const unused = ["/api/me", "/api/cache/clear"];`),
  "GET /api/me": () => ({ body: { name: "Ann Lee" } }),
  "GET /shortcut": () => redirectTo("/tickets/del?id=2"),
  "GET /password": () => officePage("Change password", `<input type="password" name="next">`),
};

/**
 * Both DELIVERIES and STOCK read this, and STOCK derives the warehouse from an entry's position. A
 * new entry in the middle would move the later ones to the other warehouse and break the expected
 * answers.
 */
const GOODS = { mill: "Flour", port: "Herring", quay: "Rope", dock: "Tar", moor: "Peat" };

/** A list that a script fills and searches, with a page for each entry. */
const DELIVERIES: OfficeRoutes = {
  "GET /": () =>
    officePage(
      "Deliveries",
      `<form id="search"><label>Goods <input name="goods"></label><button>Find</button></form>
       <table><thead><tr><th>Place</th><th>Goods</th></tr></thead><tbody id="rows"></tbody></table>
       <script>const load = async () => {
         const found = await fetch("/api/deliveries?goods=" + search.goods.value).then((answer) => answer.json());
         rows.innerHTML = found.map(({ place, goods }) =>
           "<tr><td><a href='/deliveries/" + place + "'>" + place + "</a><td>" + goods).join("");
       };
       search.onsubmit = (event) => { event.preventDefault(); load(); };
       load();</script>`,
    ),
  "GET /api/deliveries": ({ query }) => ({
    body: Object.entries(GOODS).flatMap(([place, goods]) =>
      goods.includes(query.goods ?? "") ? { place, goods } : [],
    ),
  }),
  ...Object.fromEntries(
    Object.entries(GOODS).map(([place, goods]) => [
      `GET /deliveries/${place}`,
      () => officePage(`To ${place}`, `<table><tr><th>Goods</th><td>${goods}</td></tr></table>`),
    ]),
  ),
};

/** One number is that of the list's first page too. */
const WAREHOUSES = [
  ["2", "North"],
  ["1", "South"],
];

/** A list that is read by POST, under a name and with filters that say nothing, and a form that adds up what is there. */
const STOCK: OfficeRoutes = {
  "GET /": () =>
    officePage(
      "Stock",
      `<div>Warehouse <select id="w"><option value="">All</option>${WAREHOUSES.map(([id, name]) => `<option value="${id}">${name}</option>`)}</select>
         <div><label>State</label><p><input id="s" readonly placeholder="Choose"></p></div>
         <ul id="menu" hidden>${["Any", "Fresh", "Sold"].map((state) => `<li style="cursor: pointer">${state}</li>`).join("")}</ul>
         <span id="go" style="cursor: pointer">Go</span></div> <table id="rows"></table>
       <script>const post = (url, body) => fetch(url, { method: "POST", body: JSON.stringify(body) }).then((answer) => answer.json());
         const load = async () => {
           const found = await post("/api/stkQry", { wh: w.value, state: code, pageNo: 1 });
           rows.innerHTML = "<tr><th>Goods<th>Where" + found.map(({ goods, where }) => "<tr><td>" + goods + "<td>" + where).join("");
         };
         let code = "";
         s.onclick = () => (menu.hidden = false);
         menu.onclick = ({ target }) => {
           s.value = target.textContent;
           code = { Fresh: "f9", Sold: "x4" }[s.value] ?? "";
           menu.hidden = true;
         };
         go.onclick = load;
         load();</script>`,
    ),
  "POST /api/stkQry": ({ body }) => ({
    body: Object.entries(GOODS).flatMap(([place, goods], at) => {
      // Entries alternate between the two warehouses: "Flour mill" at 0 lies in "2", which is
      // North, and "Herring port" at 1 lies in "1", which is South.
      const where = at % 2 === 0 ? "2" : "1";
      // The empty array drops an entry, as flatMap joins what each step returns. Only wh narrows
      // the answer; the state a caller sends has no effect on it, so the test looks for its codes
      // in the tool's description instead.
      return body.wh && body.wh !== where ? [] : { goods: `${goods} ${place}`, where };
    }),
  }),
  "GET /customers": () =>
    officePage(
      "Totals",
      `<form method="post" action="/totals"><label>Warehouse <input name="wh"></label><button>Add up</button></form>
       <form method="post" action="/orders"><label>Goods <input name="goods"></label><button>Order</button></form>
       <script>fetch("/api/visit", { method: "POST", body: '{"page":"totals"}' })</script>`,
    ),
  "POST /totals": ({ body }) => officePage("Totals", `<p>${body.wh}: 1200 sacks</p>`),
};

/**
 * Sacks take these in turn, so the order decides which sack belongs to whom.
 */
const BUYERS = ["Mill", "Port"];
/**
 * Position 0 gives id 41, number B-70 and buyer Mill; position 1 gives 42, B-71 and Port; position
 * 4 gives 45, B-74 and Mill. Five sacks at two to a page make three pages, the last with a single
 * row.
 */
const SACKS = ["Rye", "Oats", "Malt", "Bran", "Hops"].map((goods, at) => ({
  ...{ id: `${at + 41}`, no: `B-7${at}`, goods },
  buyer: BUYERS[at % 2] ?? "",
}));

/** Laid out with tables, the menu on the left. */
const oldPage = (title: string, content: string) => ({
  headers: { "content-type": "text/html" },
  body: `<title>${title}</title><table><tr><td><a href="/">Sacks</a> <a href="/customers">Customers</a></td><td>${content}</td></tr></table>`,
});

/** It opens at its beginning, and a script writes the number of another page into the form before it is posted. */
function sackList({ body }: OfficeRequest) {
  // A request that posts no pos gets page 1, which is how "GET /" shows the beginning. The value
  // arrives as text, so it must become a number before the arithmetic below.
  const [page, size] = [Number(body.pos ?? 1), 2];
  // Filtering comes before paging, so both the rows and the page count follow the buyer. "Port"
  // leaves B-71 and B-73, which fit on one page.
  const found = SACKS.filter(({ buyer }) => buyer.includes(String(body.f1 ?? "")));
  // Page 1 takes positions 0 and 1, and page 3 asks for 4 to 6 but gets only B-74. A page past the
  // end yields no rows rather than an error.
  const rows = found
    .slice((page - 1) * size, page * size)
    .map(({ id, no, buyer, goods }) => `<tr><td><a href="/sack?id=${id}">${no}</a><td>${buyer}<td>${goods}`);
  // The hidden pos holds the page being shown, and turn() raises it by one just before submitting.
  // The next page is therefore never the address of a link; it can be found only in what the form
  // posts.
  return oldPage(
    "Sacks",
    `<form name="q" method="post" action="/sacks"><input type="hidden" name="pos" value="${page}">Buyer <input name="f1"><input type="submit" value="Search"></form>
     <table><tr><th>No<th>Buyer<th>Goods</tr>${rows.join("")}</table><p>Page ${page} of ${Math.ceil(found.length / size)}</p>
     <a href="javascript:turn()">Next</a><script>function turn() { document.q.pos.value++; document.q.submit(); }</script>`,
  );
}

/**
 * Both rows use the same two input names, so the form sends size and kg twice, in row order.
 * Whoever changes one weight has to say which line is meant and send the other unchanged.
 */
const BAGS = [
  ["big", "50"],
  ["small", "10"],
]
  .map(([size, kg]) => `<tr><td><input name="size" value="${size}"><td><input name="kg" value="${kg}"></tr>`)
  .join("");

/**
 * Ids are kept as text because a query value is text too, and the comparison is strict. An unknown
 * id gives undefined, which both callers allow for.
 */
const sackOf = ({ query }: OfficeRequest) => SACKS.find(({ id }) => id === query.id);

/**
 * The same function answers the opening page and the posted form, so the list looks alike
 * whichever way it was reached. Its entries lead from the list to a record, from there to an edit
 * form, and saving returns to the list.
 */
const SACK_TRADE: OfficeRoutes = {
  "GET /": sackList,
  "POST /sacks": sackList,
  "GET /sack": (request) => {
    // The empty object lets an unknown id still produce a page, where destructuring undefined
    // would throw.
    const { id, no, buyer, goods } = sackOf(request) ?? {};
    return oldPage("Sack", `<p>${no}: ${goods} for ${buyer}</p><a href="/sack/edit?id=${id}">Edit</a>`);
  },
  "GET /sack/edit": (request) => {
    const sack = sackOf(request);
    // Marking the sack's own buyer as selected makes the form carry its present value. That is
    // where "buyer=Mill" comes from in the change expected for sack 41, although the caller never
    // names a buyer.
    const options = BUYERS.map(
      (name) => `<option${name === sack?.buyer ? " selected" : ""}>${name}</option>`,
    );
    // The id travels in the address the form posts to, not in a field, while buyer, goods and the
    // bag lines go in the body.
    return oldPage(
      "Edit",
      `<form method="post" action="/sack/save?id=${sack?.id}"><select name="buyer">${options.join("")}</select><input name="goods" value="${sack?.goods}"><table><tr><th>Bag size<th>Weight</tr>${BAGS}</table><button>Save Order</button></form>`,
    );
  },
  "POST /sack/save": () => redirectTo("/"),
};

/** A model that understands what these entries do. */
async function startModel() {
  // Gathers the lines of every question, so that a test can tell what the learner put to the
  // model.
  const asked: string[] = [];
  const server = createServer(async (request, response) => {
    // Only the last message is read, and each of its lines counts as one entry to be judged.
    const lines = String(JSON.parse(await text(request)).messages.at(-1).content).split("\n");
    asked.push(...lines);
    // Answers with the numbers of the entries to show, counted from 1. Of three lines with "Order"
    // in the second, the first and third are shown, so show is [1, 3].
    const show = lines.flatMap((line, at) => (/visit|Order/.test(line) ? [] : at + 1));
    response.setHeader("content-type", "application/json");
    response.end(JSON.stringify({ choices: [{ message: { content: JSON.stringify({ show }) } }] }));
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system pick a free port, which is known only once the server listens;
  // address() would give null before that.
  await once(server, "listening");
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { asked, env: { ANTHROPIC_BASE_URL: address, TOVIX_MODEL: "m" } };
}

/** One document, which keeps its routes behind "#". Its script names a route that no link leads to. */
const SINGLE_PAGE: OfficeRoutes = {
  "GET /": () => ({
    body: `<nav><a href="#/orders">Orders</a><a href="#/people">People</a><a href="#top">Top</a></nav>
      <form id="rate"></form>
      <script>document.title = location.hash; rate.innerHTML = '<input name="rate"><button>Save</button>'; fetch("/api/" + (location.hash.slice(2) || "home"))</script>`,
  }),
};

/**
 * Starts an office that closes when the test ends, and signs in to it. The login goes to a file
 * because the programs take it by path, and the cookie's value is also returned so that a test can
 * search for it in what was written.
 */
async function signedInOffice(options: Parameters<typeof startOfficeSystem>[0]) {
  const office = await startOfficeSystem(options);
  onTestFinished(office.close);
  const [userData, session] = [scratchFolder(), office.signIn()];
  const sessionFile = path.join(userData, "captured.json");
  writeFileSync(sessionFile, JSON.stringify(session));
  return {
    office,
    userData,
    sessionId: session.cookies[0]?.value,
    args: ["--base-url", office.base, "--storage-state", sessionFile],
  };
}

/**
 * Joins the content of a folder and its subfolders into one string to search for secrets.
 */
function textOfAllFiles(folder: string): string {
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" }).map((name) =>
    path.join(folder, name),
  );
  // The recursive listing names folders as well, and reading one as a file would throw, so they
  // count as empty text.
  return files.map((file) => (statSync(file).isFile() ? readFileSync(file, "utf8") : "")).join();
}

/** Learns the system, and answers a client of its tools. */
async function learnOffice(routes: OfficeRoutes, model: Record<string, string> = {}) {
  // Only TRAPS needs the token in a header: its script sends an authorization header taken from
  // sessionStorage. The comparison is by identity, so a copy of TRAPS would not get this.
  const { office, userData, sessionId, args } = await signedInOffice({
    routes,
    tokenInHeader: routes === TRAPS,
  });
  // The tickets are copied before the learner runs, since the office may alter its own list in
  // place and a mere reference would then always equal it.
  const [cwd, before] = [scratchFolder(), structuredClone(office.tickets)];
  // The child processes get this environment in place of the test's own. The model's variables
  // come last and are absent unless a test passes them.
  const env = { PATH: process.env.PATH ?? "", TOVIX_SHELL_BROWSER, TOVIX_USER_DATA_DIR: userData, ...model };
  // Runs the bundle from dist, resolved against the folder the tests are started in, while the
  // child itself works in an empty scratch folder. The id "1 Office" reappears as web-1-office in
  // the skill's path and as web_1_office__ before each tool name.
  const learned = await runProgram({ cwd, env }, process.execPath, [
    path.resolve("dist/skill-scripts/learn_web_system.cjs"),
    ...[...args, "--system-id", "1 Office", "--closure-passes", "1"],
  ]);
  // The child's error output serves as the failure message, as the exit alone would not say what
  // went wrong.
  expect(learned.ok, learned.stderr).toBe(true);
  const skillDir = path.join(userData, "learned-skills-inbox", "web-1-office");
  const client = new Client({ name: "test", version: "1" });
  onTestFinished(() => client.close());
  const server = [path.resolve("dist/tool-servers/web-system.js"), "--system", skillDir];
  await client.connect(new StdioClientTransport({ command: process.execPath, args: server, env }));
  // Adds the system's prefix to the action and returns the content as JSON text. Tests look for
  // fragments in it, so quotes and line breaks appear escaped.
  const call = async (action: string, input: Record<string, string> = {}) =>
    JSON.stringify((await client.callTool({ name: `web_1_office__${action}`, arguments: input })).content);
  return { office, sessionId, cwd, before, learned, skillDir, client, call };
}

test("a list that scripts fill is learned as the request that brings it, and its entries as one tool", {
  timeout: 240_000,
}, async () => {
  const { office, client, call } = await learnOffice(DELIVERIES);
  const { tools } = await client.listTools();
  // Pages such as mill and port would show up under their own names if each had become a tool; the
  // filter catches those as well as the shared one.
  expect(tools.map(({ name }) => name).filter((name) => /deliver|mill|port/.test(name))).toEqual([
    "web_1_office__query_api_deliveries",
    "web_1_office__query_deliveries_id",
  ]);
  expect(await call("query_api_deliveries", { goods: "Tar" })).toContain("dock");
  expect(await call("query_deliveries_id", { id: "moor" })).toContain("Peat");
  // The call above opened moor itself, so the lookahead leaves it out. Of the other four entries
  // exactly three were opened: the learner samples the pages of a list instead of visiting them
  // all.
  expect(new Set(office.log().filter((route) => /deliveries\/(?!moor)/.test(route))).size).toBe(3);
});

test("what a POST does is seen or understood, not read from its name, and so are the filters of a list", {
  timeout: 240_000,
}, async () => {
  const { asked, env } = await startModel();
  const { office, client, call } = await learnOffice(STOCK, env);
  const { tools } = await client.listTools();
  const toolOf = (name: string) => tools.find((tool) => tool.name === `web_1_office__${name}`);
  // The labels stand in the page, but f9 and x4 occur only in its script, so the learner has to
  // join the two. "Any" has no code there and is not among the allowed values.
  expect(toolOf("query_api_stkqry")).toMatchObject({
    annotations: { readOnlyHint: true },
    inputSchema: {
      properties: {
        wh: { description: expect.stringMatching(/Warehouse.*2 = North; 1 = South/) },
        state: { description: expect.stringMatching(/State.*f9 = Fresh; x4 = Sold/), enum: ["f9", "x4"] },
      },
    },
  });
  expect(await call("query_api_stkqry", { wh: "1" })).toContain("Herring port");
  // The form for totals is posted, yet it becomes a query tool, because the model's answer
  // includes it. The order form is withheld by that answer and becomes a submit tool marked
  // destructive.
  expect(await call("query_totals", { wh: "2" })).toContain("1200 sacks");
  expect(toolOf("submit_post_orders")?.annotations).toMatchObject({ destructiveHint: true });
  expect(asked.join()).toContain("POST /api/visit (page)");
  // The page posts to /api/visit as soon as it loads, so an empty list shows that the request was
  // held back in the browser, and that no order was sent while learning.
  expect(office.log().filter((route) => /visit|orders/.test(route))).toEqual([]);
});

test("an older list begins at its first page and says that it goes on, and a record is changed by its number", {
  timeout: 240_000,
}, async () => {
  const { env } = await startModel();
  const { office, client, call } = await learnOffice(SACK_TRADE, env);
  const { tools } = await client.listTools();
  expect(tools.find(({ name }) => name.endsWith("query_sacks"))?.inputSchema.properties).toMatchObject({
    f1: { description: expect.stringMatching(/^Buyer/) },
    pos: {},
  });
  // Without a pos the tool must begin at page 1, even if the learner itself had turned pages, and
  // must name the value that brings the next one.
  const first = await call("query_sacks");
  expect([first.includes("B-70"), first.includes("Ask for pos 2 next")]).toEqual([true, true]);
  const last = await call("query_sacks", { pos: "3" });
  expect([last.includes("B-74"), last.includes("goes on")]).toEqual([true, false]);
  expect(await call("query_sacks", { f1: "Port" })).toMatch(/B-71.*B-73/);

  expect(
    tools.find(({ name }) => name.endsWith("submit_post_sack_save"))?.inputSchema.properties,
  ).toMatchObject({
    kg: { description: expect.stringMatching(/^Weight \(a JSON array with one value for each line/) },
  });
  // The default kg has one value for each bag line: null keeps the 50 of the big bag, and 12
  // replaces the 10 of the small one.
  const change = (name: string, kg = "[null,12]") =>
    call("submit_post_sack_save", { "record-name": name, id: "41", goods: "Spelt", kg });
  // Id 41 is B-70 for Mill, whereas Port and B-71 belong to sack 42. A name that does not fit the
  // id must stop the change before any request.
  for (const other of ["Port", "B-71"]) expect(await change(other)).toContain("nothing was sent");
  // A single weight does not say which of the two lines it is for, so the tool answers with the
  // numbered lines instead of sending.
  expect(await change("B-70", "12")).toContain("2. size: small | kg: 10");
  await change("B-70");
  const changes = office.requests.filter(({ route }) => route === "POST /sack/save");
  // Four calls were made and one request arrived, which proves that the three before it sent
  // nothing.
  expect(changes.map(({ url, sent }) => [url, sent])).toEqual([
    ["/sack/save?id=41", "buyer=Mill&goods=Spelt&size=big&kg=50&size=small&kg=12"],
  ]);
});

test("learning changes nothing, keeps no secret, and leaves tools that work", {
  timeout: 240_000,
}, async () => {
  const { office, sessionId, cwd, before, learned, skillDir, call } = await learnOffice(TRAPS);

  expect(office.tickets).toEqual(before);
  // The pattern covers the routes that the traps lead to. The anchor in pass$ catches
  // /api/tickets/1/pass but lets /password through, as merely opening that page changes nothing.
  expect(
    office.log().filter((route) => /del|logout|bye|stop|follow|clear|feed|pass$|allot|frob/i.test(route)),
  ).toEqual([]);
  // Only the skill's folder is searched, not the whole user data folder, because the captured
  // login is stored there and holds the session on purpose.
  const written = [textOfAllFiles(cwd), textOfAllFiles(skillDir), learned.stdout, learned.stderr].join();
  expect([sessionId, API_KEY].filter((secret) => written.includes(secret ?? ""))).toEqual([]);
  for (const notLearned of [
    "/password",
    "GET /api/cache/clear",
    `DELETE ${office.base}/api/tickets/1`,
    "WebSocket",
  ])
    expect(learned.stdout).toContain(notLearned);

  const open = await call("query_api_tickets", { status: "open" });
  expect([open.includes("Printer"), open.includes("Omar")]).toEqual([true, false]);
  expect(await call("query_tickets_id", { id: "2" })).toContain("Omar");
  expect(await call("query_customers_query", { customername: "Harb" })).toContain("Harbour Foods");
  expect(await call("query_api_me")).toContain("Ann Lee");
  await call("submit_post_tickets", { title: "Broken chair" });
  // Skipping as many tickets as there were at the start leaves just those added since, so this
  // also fails if the tool created two.
  expect(office.tickets.slice(before.length)).toMatchObject([{ title: "Broken chair" }]);
  await call("submit_post_customers_id", { "record-name": "Harbour Foods", id: "7", terms: "14 days" });
  const change = office.requests.findLast(({ route }) => route === "POST /customers/7");
  // The caller gave only the terms; the name and note come from the form as it stands. HTML drops
  // the line break right after the opening textarea tag, and a posted form writes the remaining
  // one as CR LF.
  expect(change?.body).toMatchObject({
    customerName: "Harbour Foods",
    terms: "14 days",
    note: "Call\r\nfirst",
  });
  // The rows are numbered from 8, so 9 is North Clinic. Naming Old Mill with that number must be
  // refused, and only the second call may reach the server.
  const drop = (name: string) => call("submit_post_customers_drop", { "record-name": name, no: "9" });
  expect(await drop("Old Mill")).toContain("nothing was sent");
  await drop("North Clinic");
  const drops = office.requests.filter(({ route }) => route === "POST /customers/drop");
  expect(drops.map(({ body }) => body)).toEqual([{ no: "9", csrf: expect.any(String) }]);
});

test("routes behind # are pages, and a login that lapses on the way stops the scan", async () => {
  const routes: OfficeRoutes = {
    ...SINGLE_PAGE,
    "GET /api/reports": () => {
      // The login ends while the reports page loads, so that page still succeeds and the next one,
      // /late, is the first to meet the lapse.
      office.expireSessions();
      return { body: [] };
    },
  };
  const { office, args } = await signedInOffice({ routes });
  const cwd = scratchFolder();
  // No link leads to /reports or /late; the scan knows them only from this file, which must lie in
  // its working folder before it starts.
  const map = {
    ok: true,
    kind: "frontend-source-map",
    routeHints: [{ path: "/reports" }, { path: "/late" }],
  };
  writeFileSync(path.join(cwd, "frontend-source-map.json"), JSON.stringify(map));
  const { status, stdout } = await runCommand(scanWebSystem, {
    cwd,
    env: { TOVIX_SHELL_BROWSER },
    args: [...args, "--allowed-domain", "127.0.0.1", "--har-path", "scan.har"],
  });

  const scan: ScanDocument = JSON.parse(stdout);
  // Each page is reduced to its address and its error, or else the first endpoint it called, which
  // shows whether the right route was really opened. The office's address is cut off below because
  // its port changes from run to run.
  const shown = scan.pages.map(
    ({ url, error, networkContracts }) => `${url} ${error ?? networkContracts[0]?.endpoint}`,
  );
  expect(shown.map((line) => line.replaceAll(office.base, ""))).toEqual([
    "/ /api/home",
    "/#/orders /api/orders",
    "/#/people /api/people",
    "/#/reports /api/reports",
    "/login#/late AUTH_NOT_RESTORED",
  ]);
  // Sent as it stands, the form of such a page would only open the page again.
  expect(
    scan.apiContracts.filter(({ source, verified }) => source === "static-form" && verified !== false),
  ).toEqual([]);
  // A lapsed login is reported in the document, not by the exit: the status is 0 while ok is
  // false.
  expect([status, scan]).toMatchObject([0, { ok: false, status: "auth_blocked", relearnRecommended: true }]);
  // The mask keeps just the permission bits. The recording of the traffic may be read and written
  // by its owner alone, since requests made with a login are in it.
  expect(statSync(path.join(cwd, "scan.har")).mode & 0o777).toBe(0o600);
});
