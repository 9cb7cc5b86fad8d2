import { expect, it } from "vitest";
import type { ScanPageRecord } from "../../model/index.ts";
import { BASE } from "../testing/index.ts";
import { isFurtherRecord, recordNumbering } from "./record-kinds.ts";

/** A page with a table, whose rows lead to `rows`. */
function page(address: string, headers: string[], rows: string[] = [], requests: string[] = []) {
  const lists = { headings: [{ level: "h1", text: address }], inputs: [], buttons: [] };
  return {
    ...lists,
    url: BASE + address,
    tables: [{ caption: "", headers, rowCount: 1 }],
    links: rows.map((row) => ({ text: row, url: BASE + row, inRow: true })),
    networkContracts: requests.map((request) => ({ endpoint: BASE + request })),
  } as object as ScanPageRecord;
}

it("knows records by their pages, which have one build, and not by their ids", () => {
  const staff = ["mueller", "o-brien", "li", "haddad", "adeyemi"].map((name) => `/staff/${name}`);
  const pages = [
    page("/staff", ["Name"], staff),
    ...staff.slice(0, 3).map((one) => page(one, ["Phone", "Room"], [], [`/api/people${one.slice(6)}`])),
    page("/settings", ["Area"], ["/settings/rights", "/settings/mail"]),
    page("/settings/rights", ["Role", "May"]),
    page("/settings/mail", ["Server", "Port"]),
    page("/staff/new", ["Phone", "Room"]),
  ];
  const numbered = recordNumbering(pages);
  const seen = [
    "/staff/li?tab=2",
    "/staff/adeyemi/leave",
    "/api/people/haddad",
    "/staff/new",
    "/settings/mail",
    "/li",
  ];
  expect(seen.map((address) => numbered(BASE + address).slice(BASE.length))).toEqual([
    "/staff/0?tab=2",
    "/staff/0/leave",
    "/api/people/0",
    "/staff/new",
    "/settings/mail",
    "/li",
  ]);
  const isFurther = (address: string, enough = 3) => isFurtherRecord(BASE + address, pages, enough);
  expect([isFurther("/staff/haddad"), isFurther("/staff/haddad", 4), isFurther("/staff/new")]).toEqual([
    true,
    false,
    false,
  ]);
});
