/*
 * Checks which requests of a page requestJudge lets out: by method, address and body alone, then
 * with what the entry page sent before, then after a click. Requests are written as "METHOD
 * address", and nothing goes over a network.
 */
import { expect, it } from "vitest";
import type { OutgoingRequest } from "../../browser/index.ts";
import { BASE } from "../testing/index.ts";
import { requestJudge } from "./request-guard.ts";

const SCOPE = { baseUrl: `${BASE}/pay/`, allowedDomains: ["example.test"] };

/**
 * The address is resolved against BASE, so a full address to another host stays as it is. Whatever
 * is passed in "more" replaces the plain defaults.
 */
function outgoing(request: string, more: Partial<OutgoingRequest> = {}): OutgoingRequest {
  const [method = "", address = ""] = request.split(" ");
  const plain = { isDocument: false, isPagePart: false, headers: {}, body: "" };
  return { ...plain, method, url: new URL(address, BASE).href, ...more };
}

// The same paging body passes at "/orders" but not at "/list/frobnicate": a page number counts
// only where the address itself shows records.
it.each<[request: string, isSent: boolean, more?: Partial<OutgoingRequest>]>([
  ["POST /pay/api/orders/getList", true],
  ["POST /pay/api/orders/orderDetail/3", true],
  ["POST /pay/api/orders", true, { body: '{"pageNo":1}' }],
  ["POST /pay/gateway", true, { body: "method=order.list" }],
  ["GET /pay/static/delete-dialog.js", true],
  ["GET /pay/orders/create", true, { isDocument: true }],
  ["POST /pay/graphql", true, { body: '{"query":"{ orders { mutationCount } }"}' }],
  ["GET https://libraries.test/chart", true, { isPagePart: true }],
  ["POST /pay/rpc", true, { body: '{"method":"order.list","params":[]}' }],
  ["POST /pay/rpc/list", false, { body: '{"method":"order.frobnicate","params":[]}' }],
  ["POST /pay/api/list/frobnicate", false, { body: '{"pageNo":1}' }],
  ["POST /pay/api/cards", false, { body: '{"limit":500}' }],
  ["POST /pay/orders/create", false, { isDocument: true }],
  ["POST /pay/graphql", false, { body: '[{"query":"mutation Seen { markSeen }"}]' }],
  ["POST /pay/orders/3", false, { body: "_method=delete" }],
  ["POST /pay/api/orders", false, { body: '{"title":"Draft"}' }],
  ["POST /pay/api/orders/list", false, { body: '{"action":"delete"}' }],
  ["POST /pay/api/notices/readAll", false],
  ["GET /pay/api/notices/markRead?id=3", false],
  ["PUT /pay/api/prefs", false],
  ["GET /pay/order?action=del", false],
  ["GET /pay/حذف/3", false, { isDocument: true }],
  ["GET https://elsewhere.test/", false, { isDocument: true }],
  ["POST https://elsewhere.test/api/list", false],
])("a page of a system at /pay/ may send %s: %s", (request, isSent, more) => {
  // Each row gets a new judge that is never at the entry page, so a POST passes only by its own
  // signs of reading.
  expect(requestJudge(SCOPE, () => false)(outgoing(request, more))).toBe(isSent);
});

// One judge serves the whole test, since it keeps the calls sent at the entry page and asks
// isAtEntry anew for each request.
it("lets the entry page start, and later pages repeat only what it has sent", () => {
  let isAtEntry = true;
  const maySend = requestJudge(SCOPE, () => isAtEntry);
  // "save" fails even at the entry page, because refusal comes before anything is remembered.
  const atEntry = ["POST /pay/api/boot", "POST /pay/api/save"].map((one) => maySend(outgoing(one)));
  isAtEntry = false;
  // The remembered key includes the parameter names, so the same address with "theme" added is a
  // different call.
  const later = [{}, { body: "theme=dark" }].map((more) => maySend(outgoing("POST /pay/api/boot", more)));
  expect([atEntry, later]).toEqual([
    [true, false],
    [true, false],
  ]);

  isAtEntry = true;
  const call = (method: string) =>
    maySend(outgoing("POST /pay/rpc", { body: JSON.stringify({ method, params: [] }) }));
  expect([call("session.begin"), call("menu.set")]).toEqual([true, false]);
  // A mutation is refused at the entry page too, though "begin" passed as an RPC method.
  expect(maySend(outgoing("POST /pay/graphql", { body: '{"query":"mutation { begin }"}' }))).toBe(false);
  isAtEntry = false;
  // The key keeps the full method name: "menu.begin" does not pass for "session.begin", although
  // both end in the same word.
  expect([call("session.begin"), call("menu.begin")]).toEqual([true, false]);
});

it("sends nothing after a click that may do something to a record", () => {
  const requests = ["GET /pay/api/orders/3/frobnicate", "GET /pay/api/orders/3/lines", "GET /pay/api/orders"];
  // The third argument stands for the click. With it, a GET that acts on a record is held back,
  // while the record's lines and the list still load.
  const sentWhen = (isClicked: boolean) =>
    requests.map((one) =>
      requestJudge(
        SCOPE,
        () => false,
        () => isClicked,
      )(outgoing(one)),
    );
  expect([sentWhen(false), sentWhen(true)]).toEqual([
    [true, true, true],
    [false, true, true],
  ]);
});
