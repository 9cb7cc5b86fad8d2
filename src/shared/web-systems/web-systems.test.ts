import { expect, test } from "vitest";
import {
  cookieHeaderFor,
  followRedirects,
  isReadLikeRequest,
  isUrlAllowed,
  looksLikeLoginUrl,
  mayOpenWhileLearning,
  normalizeAllowList,
  onlyReads,
  pageOnlyReads,
  storageStateOf,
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

test.each([
  ["POST /orders/query", true],
  ["PUT /orders/list", true],
  ["POST /report/monthly", true],
  ["POST /report/delete", false],
  ["POST /list/saveBatch", false],
  ["PUT /reports/42", false],
  ["PATCH /orders/query", false],
  ["POST /orders/queryAll", false],
])("%s is a read: %s", (request, isRead) => {
  const [method = "", url = ""] = request.split(" ");
  expect(isReadLikeRequest(method, url)).toBe(isRead);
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
  expect(sent.slice(1)).toEqual([
    { url: "https://crm.example/a", method: "GET", headers: { "x-csrf-token": "t", cookie: "sid=a=b" } },
    { url: "https://b.crm.example/", method: "GET", headers: { cookie: "sid=a=b" } },
  ]);
  expect(cookies).toEqual([{ name: "sid", value: "a=b", domain: "crm.example", path: "/", secure: true }]);
});

test.each([
  [302, "https://evil.example/", 1],
  [302, "http://crm.example/", 1],
  [307, "https://b.crm.example/", 1],
  [302, "https://crm.example/again", 6],
])("a %i to %s is refused after %i requests", async (status, location, requests) => {
  const { sent, refusedUrl } = await follow(...Array(9).fill([status, location]));
  expect([sent.length, refusedUrl]).toEqual([requests, location]);
});

test.each([
  ["GET /orders?q=delete&action=list", "", "read"],
  ["GET /orders/create", "", "read"],
  ["POST /orders/query", '{"status":"cancel"}', "read"],
  ["POST /orders/getOpen", "", "a page's read"],
  ["POST /graphql", '{"query":"query Open { orders { id } }"}', "a page's read"],
  ["POST /auth/refresh", "", "a page's read"],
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
