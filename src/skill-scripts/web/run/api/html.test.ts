/*
 * Pins down two readings of raw markup: whether a form's page already holds the values that were
 * sent, and how table rows become lines of text that name their record.
 */
import { expect, it } from "vitest";
import { isWrittenOut, readableText } from "./html.ts";

const URL = "https://help.example.test/ticket/create";
it("knows a form whose values only a script fills in", () => {
  const html =
    '<form method=post action=""><input type=hidden name=token value=a><input name=subject value="VPN"></form>';
  // The hidden token may differ while the page's own is not empty, but a visible field must match:
  // "Loaded later" against "VPN" fails.
  const isWhole = (token: string, subject: string) =>
    isWrittenOut({ html, url: URL }, URL, "post", [
      { name: "token", value: token },
      { name: "subject", value: subject },
    ]);
  expect([isWhole("renewed", "VPN"), isWhole("a", "Loaded later")]).toEqual([true, false]);
});

it("says which record a row is about, where the row itself does not, and no more of an address", () => {
  const row = (...cells: string[]) => `<tr><td>${cells.join("</td><td>")}</td></tr>`;
  const linkTo = (address: string) => `<a class=x href="${address}">Open</a>`;
  const key = "9f86d081884c7d659a2feaa0c55ad015a3bf4f1b";
  const html = [
    row("Ann", linkTo("https://a.test/customers/12?tab=1"), linkTo("/customers/12/edit")),
    row("12", linkTo("/customers/12")),
    row("Bo", linkTo("/del.do?x=1&amp;orderId=3"), linkTo(`/feed?key=${key}`)),
  ].join("");
  // Both links of the first row give customers/12, which is told once; the second row's cell
  // already says 12.
  expect(readableText(html).split("\n")).toEqual([
    "Ann | Open | Open [customers/12]",
    "12 | Open",
    "Bo | Open | Open [orderId=3]",
  ]);
  // No cell or row is closed here, so the opening tags alone must part them.
  expect(readableText("<TABLE><TR CLASS='a'>\n<TH>Qty<TH>Price<TR><TD>6<TD ALIGN=right>75</TABLE>")).toBe(
    "Qty | Price\n6 | 75",
  );
});
