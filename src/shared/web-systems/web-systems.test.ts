import { expect, test } from "vitest";
import {
  cookieHeaderFor,
  followRedirects,
  isUrlAllowed,
  looksLikeLoginPage,
  looksLikeLoginUrl,
  mayOpenWhileLearning,
  normalizeAllowList,
  onlyReads,
  pageOnlyReads,
  readJudge,
  routeOf,
  shownCallOf,
  storageStateOf,
  tellsOfFailure,
  type WebRequest,
} from "./index.ts";

test("an allow-list admits a host with its subdomains, on any port", () => {
  const allowed = normalizeAllowList(["https://ann:pw@CRM.example:8443/app", " oa.example:80 ", ""]);
  expect(allowed).toEqual(["crm.example", "oa.example"]);
  const urls = [
    "http://a.crm.example:1/",
    "https://mycrm.example",
    "https://crm.example.evil",
    "ftp://crm.example",
    "/x",
  ];
  expect(urls.map((url) => isUrlAllowed(url, allowed))).toEqual([true, false, false, false, false]);
});

test.each([
  ["https://a.crm.example/app/x", "all=1; app=2; safe=3"],
  ["http://crm.example/", "all=1"],
  ["https://mycrm.example/", ""],
  ["http://localhost/", "local=4"],
])("the cookies for %s are %j", (url, header) => {
  const cookies = [
    { name: "all", value: "1", domain: ".CRM.example" },
    { name: "app", value: "2", domain: "crm.example", path: "/app" },
    { name: "safe", value: "3", domain: "crm.example", secure: true },
    { name: "local", value: "4", domain: "localhost", secure: true },
  ];
  expect(cookieHeaderFor(url, storageStateOf({ cookies }))).toBe(header);
});

test("learning opens nothing that may change the system or end the session", () => {
  const asLink = (url: string) => mayOpenWhileLearning({ url, isLink: true });
  const refused = [
    "/order/del?id=3",
    "/logout.do",
    "/users/sign_out",
    "/userLogout",
    "/api/cache/clear",
    "/a/deleteall",
  ];
  refused.push("/a.do?method=removeById", "/a?delete=3", "/#/order/approve", "/%E5%88%A0%E9%99%A4/3");
  expect(refused.filter(asLink)).toEqual([]);
  const open = [
    "/tickets/create",
    "/delivery",
    "/payroll",
    "/deleted",
    "/a?sort=updated_on&orderBy=updateTime",
    "/catalog-offers",
  ];
  expect(open.filter(asLink)).toEqual(open);
  expect(mayOpenWhileLearning({ url: "/tickets/create" })).toBe(false);
  const texts = ["Log out", "Archive", "停用", "Pay now", "Payments", "Closed issues"];
  expect(texts.filter((text) => mayOpenWhileLearning({ text }))).toEqual(["Payments", "Closed issues"]);
});

test("sign-in addresses", () => {
  const signIn = [
    "/user/login.do",
    "/auth/callback",
    "/users/sign_in",
    "/#/login?next=a",
    "/oauth/authorize",
  ];
  const all = [...signIn, "/authorize", "/oauth/callback", "/authors", "/home?from=/login"];
  expect(all.filter((path) => looksLikeLoginUrl(`https://login.example${path}`))).toEqual(signIn);
});

async function follow(...hops: [status: number, location: string, cookie?: string][]) {
  const sent: WebRequest[] = [];
  const send = async (request: WebRequest) => {
    const [status, location, cookie] = hops[sent.push(request) - 1] ?? [200, ""];
    return { status, headers: new Headers({ location, ...(cookie && { "set-cookie": cookie }) }) };
  };
  const headers = { "x-csrf-token": "t", "content-type": "text/plain" };
  const first = { url: "https://crm.example/login", method: "POST", headers, body: "password" };
  const mayVisit = (url: string) => isUrlAllowed(url, ["crm.example"]);
  return { sent, ...(await followRedirects(first, { send, mayVisit, jar: { cookies: [] } })) };
}

test("redirects collect cookies, and take headers no further than their origin", async () => {
  const { sent, cookies } = await follow(
    [302, "/a", "sid=a=b; PATH=/; Secure"],
    [302, "https://b.crm.example/", "planted=1; Domain=bank.example"],
  );
  const [own, other] = ["https://crm.example/a", "https://b.crm.example/"];
  expect(sent.slice(1)).toEqual([
    { url: own, method: "GET", headers: { referer: own, "x-csrf-token": "t", cookie: "sid=a=b" } },
    { url: other, method: "GET", headers: { referer: other, cookie: "sid=a=b" } },
  ]);
  expect(cookies).toEqual([{ name: "sid", value: "a=b", domain: "crm.example", path: "/", secure: true }]);
});

test("a write that is sent on to https stays a write", async () => {
  const sent: WebRequest[] = [];
  const send = async (request: WebRequest) => {
    const isFirst = sent.push(request) === 1;
    return {
      status: isFirst ? 301 : 200,
      headers: new Headers(isFirst ? { location: "https://crm.example/orders" } : {}),
    };
  };
  const first = { url: "http://crm.example/orders", method: "POST", headers: { "x-csrf": "t" }, body: "{}" };
  await followRedirects(first, { send, mayVisit: () => true, jar: { cookies: [] } });
  const url = "https://crm.example/orders";
  // Systems turn away a write that does not come from one of their own pages.
  const headers = { ...first.headers, referer: url, origin: "https://crm.example" };
  expect(sent[1]).toEqual({ ...first, url, headers });
});

test.each([
  [
    "a login",
    '<form><input name="user"><input type="password"><input name="captcha"><input type="checkbox"></form>',
    true,
  ],
  [
    "the form of a user",
    '<form><input name="login"><input name="mail"><input type="password"></form>',
    false,
  ],
  ["a change of the password", '<form><input type="password"><input type="password"></form>', false],
  ["a page with a way out", '<a href="/logout">Leave</a><form><input type="password"></form>', false],
])("%s is a sign-in page: %s", (_, html, isLogin) => expect(looksLikeLoginPage(html)).toBe(isLogin));

test.each([
  [{ id: 1, error: ["UserError", "No name"] }, true],
  [{ data: { createOrder: null }, errors: [{ message: "Denied" }] }, true],
  [{ error: "invalid_order" }, true],
  [{ id: 1, result: [4] }, false],
  [{ ok: true, error: null, errors: [] }, false],
  [{ id: 5, name: "Printer", state: "open", owner: "Ann", since: 3, error: "Jam" }, false],
])("%j tells of a failure: %s", (body, failed) => expect(tellsOfFailure(body)).toBe(failed));

test.each([
  [302, "https://evil.example/", 1],
  [302, "http://crm.example/", 1],
  [307, "https://b.crm.example/", 1],
  [302, "https://crm.example/again", 6],
])("a %i to %s is refused after %i requests", async (status, location, requests) => {
  const { sent, refusedUrl } = await follow(...Array(9).fill([status, location]));
  expect([sent.length, refusedUrl]).toEqual([requests, location]);
});

const rpc = (method: string, params: unknown = []) => JSON.stringify({ id: 1, method, params });

test.each([
  ["GET /orders?q=delete&action=list", "", "read"],
  ["GET /orders/create", "", "read"],
  ["GET /orders/3/lines", "", "read"],
  ["POST /orders/query", '{"status":"cancel"}', "read"],
  ["PUT /orders/list", "", "read"],
  ["POST /orders/getOpen/3", "", "read"],
  ["POST /order/orderList.do", "", "read"],
  ["POST /a/findByNameAndStatus", "", "read"],
  ["POST /订单/查询", "", "read"],
  ["POST /index.php?action=getOrders", "", "read"],
  ["POST /graphql", '{"query":"query Open { orders { id } }"}', "read"],
  ["POST /erp/", rpc("model.ir.ui.view_tree_state.get"), "read"],
  ["POST /erp/", rpc("model.party.party.read", [[1], ["name"]]), "read"],
  ["POST /web/call_kw", rpc("call", { method: "web_search_read" }), "read"],
  ["POST /auth/refresh", "", "a page's read"],
  ["POST /price/list/edit", "", "write"],
  ["POST /page/modify", "", "write"],
  ["POST /list/42/frobnicate", "", "write"],
  ["POST /reports", "", "write"],
  ["POST /orders/getOrCreate", "", "write"],
  ["PATCH /orders/query", "", "write"],
  ["GET /orders/3/frobnicate", "", "write"],
  ["POST /list", rpc("model.ir.ui.view_tree_state.set"), "write"],
  ["POST /search", rpc("messages.read", [5]), "write"],
  ["POST /web/search_read", rpc("call", { method: "toggle_active" }), "write"],
  ["POST /list", `[${rpc("orders.list")},${rpc("orders.frobnicate")}]`, "write"],
  ["POST /graphql", '{"query":"mutation { pay }"}', "write"],
  ["POST /auth/logout", "", "write"],
  ["POST /orders", "", "write"],
  ["DELETE /orders/list", "", "write"],
  ["GET /order/delete/3", "", "write"],
  ["GET /index.php?action=delOrder&id=3", "", "write"],
  ["POST /orders/list", "_method=DELETE", "write"],
  ["POST /orders/list", '{"op":"remove"}', "write"],
])("%s %s is a %s", (line, body, kind) => {
  const [method = "", url = ""] = line.split(" ");
  const request = { method, url: `https://crm.test${url}`, body };
  expect([onlyReads(request), pageOnlyReads(request)]).toEqual([kind === "read", kind !== "write"]);
});

test.each([
  ["/orders/3/history?page=1", "/orders/A4/history?page=2", true],
  ["/wiki?id=start&do=recent", "/wiki?id=travel&do=recent", true],
  ["/orders/3/history", "/orders/3/refund", false],
  ["/ticket?id=3&action=1", "/ticket?id=3&action=2", false],
])("what was learned of %s holds for %s: %s", (one, other, holds) => {
  expect(routeOf(`https://crm.test${one}`) === routeOf(`https://crm.test${other}`)).toBe(holds);
});

test.each([
  ["POST /po/data", '{"st":"20"}', true],
  ["POST /po/data", '{"st":"20","title":"Rope"}', false],
  ["POST /po/data", '{"st":"20","do":"drop"}', false],
  ["POST /po/data?_method=put", '{"st":"20"}', false],
  ["PUT /po/data", '{"st":"20"}', false],
  ["POST /po/drop", '{"st":"20"}', false],
  ["POST /rpc", rpc("po.qry", {}), true],
  ["POST /rpc", rpc("po.drop", {}), false],
])("%s %s reads, once a page has shown its list by such requests: %s", (line, body, reads) => {
  const request = (method: string, url: string, body: string) => ({
    ...{ method, body },
    url: `https://crm.test${url}`,
  });
  const shownCalls = [
    shownCallOf(request("POST", "/po/data", '{"st":"","pageNo":1}')),
    shownCallOf(request("POST", "/rpc", rpc("po.qry", {}))),
  ];
  const [method = "", url = ""] = line.split(" ");
  expect(readJudge({ shownRoutes: [], shownCalls })(request(method, url, body))).toBe(reads);
});
