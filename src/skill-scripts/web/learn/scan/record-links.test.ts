/*
 * Checks how linkJudge rates links, each written as a short string or tuple. The first test looks
 * at which links are opened, the second at whether a refusal is sure or left to somebody who
 * understands the words.
 */
import { expect, it } from "vitest";
import { BASE } from "../testing/index.ts";
import { linkJudge } from "./record-links.ts";

/** "text address", and "row" before it for a link that stands in a row of a list. */
function opened(...links: string[]): string[] {
  // The whole set is built first, because the judge compares links of one shape with each other.
  const ways = links.map((link) => {
    // The last word is the route, so the text before it may hold spaces.
    const [, row, text = "", route] = /^(row )?(.*) (\S+)$/.exec(link) ?? [];
    return { text, url: BASE + route, isOnRecord: Boolean(row) };
  });
  const guess = linkJudge(ways, BASE);
  return links.filter((_, at) => ways[at] && guess(ways[at]).opens);
}

it("opens records and their parts, and follows no order to a record, whatever its verb", () => {
  const shown = [
    "Frobnication /frobnicate",
    "row Printer is out of toner /ticket/1",
    "row Omar's contract /ticket/2",
    "row Neuer Drucker /ticket/3",
    "row Harbour Foods /customer.php?id=1",
    "row North Clinic /customer.php?id=2",
    "row Omar Trading 12 /customer.php?id=3",
    "row Alpha /projects/alpha",
    "View /job/7/x",
    "查看 /工单/7/x",
    "Any /issues/3/comments",
    "Any /display?id=3",
    "row 3 /results?query=new",
    "Any /user/4",
    "Users /user",
  ];
  // "Lock" and "Unlock" give their shape two names, and more than two are needed. "Frobnicate A1"
  // to "A3" all shrink to "Frobnicate" at different addresses, which makes their count 0.
  const orders = [
    "row Frobnicate /orders/1/frobnicate",
    "row Frobnicate /orders/2/frobnicate",
    "row Frobnicate A1 /frobnicate?no=A1",
    "row Frobnicate A2 /frobnicate?no=A2",
    "row Frobnicate A3 /frobnicate?no=A3",
    "Frobnicate /frob?order=3",
    "row Blip /blip",
    "row Lock /switch/1",
    "row Unlock /switch/2",
    "row Frob /order/frob/1",
    "row Nicate /order/nicate/2",
    "Open it /display?id=3&status=open",
    "Open it /display?id=3&closed=1",
    "Show /display?action=frobnicate;id=3",
    "转账 /accounts/3/zz",
  ];
  expect(opened(...shown, ...orders)).toEqual(shown);
});

it("leaves to the model each link that may show a record, and no order that text and address both give", () => {
  const links: [text: string, route: string, isSure: boolean][] = [
    ["omar", "/auth/user/3/change/", false],
    ["Change", "/auth/user/", false],
    ["Change", "/auth/user/3/change/", true],
    ["Approve", "/orders/3/approve", true],
    ["修改", "/xg.do?id=3", false],
    ["Repair pump", "/job.do?cmd=edit&no=3", false],
    ["Refund", "/orders/3?status=paid", true],
    ["Delete", "/orders/3", true],
    ["Order 3", "/orders/3/delete", true],
  ];
  // With every link on a record, a refusal can be sure only through saysOrderTwice; the other
  // path, showsItsRecord, is sure only of what it opens.
  const ways = links.map(([text, route]) => ({ text, url: BASE + route, isOnRecord: true }));
  const guess = linkJudge(ways, BASE);
  expect(ways.map((way) => guess(way))).toEqual(links.map(([, , isSure]) => ({ opens: false, isSure })));
});
