import { expect, it } from "vitest";
import { filledForm, isWrittenOut, readableText } from "./html.ts";

const URL = "https://help.example.test/ticket/create";
const BUTTON_OF_MENU = '<form method=post action="/ticket/create"><input type=submit value=New></form>';
const FORM = `<form method="post" action="/ticket/create?new=1">
  <input type=hidden name=token value="a&amp;b"><input type="hidden" name="notify" value="0">
  <input type=checkbox name=notify value=1 checked><input type=checkbox name=urgent value=1>
  <input name=subject value=""><input name=locked value=1 disabled>
  <select name=queue><option value=3>General<option value="4" selected>Sales</select>
  <select name=priority><option>Low</option><option>High</option></select>
  <select name=tags multiple><option>a</select><textarea name=text>
Dear &lt;all&gt;</textarea>
  <input type=submit name=cancel value=Cancel>
</form>`;

it("gives a search the fields that its form hides", () => {
  const html = '<form action="/wiki"><input type=hidden name=do value=search><input name=q></form>';
  const known = { method: "get", names: ["q"], hidden: ["do"] };
  const filled = filledForm({ html, url: URL }, "https://help.example.test/wiki?q=vpn", known, {
    q: ["vpn"],
  });
  expect({ ...filled }).toEqual({ do: "search", q: ["vpn"] });
});

it("sends the form as its page shows it, with what the caller changes", () => {
  const page = { html: BUTTON_OF_MENU + FORM, url: URL };
  const known = { method: "post", names: ["subject", "queue"], hidden: ["token"] };
  const filled = (given: object) => ({ ...filledForm(page, URL, known, { ...given }) });
  const shown = {
    token: "a&b",
    notify: ["0", "1"],
    subject: "",
    queue: "4",
    priority: "Low",
    text: "Dear <all>",
  };
  expect(filled({})).toEqual(shown);
  expect(filled({ subject: "VPN", notify: null, urgent: null, queue: "3" })).toEqual({
    ...shown,
    subject: "VPN",
    notify: "0",
    queue: "3",
  });
  const elsewhere = { html: FORM.replaceAll("/ticket/create", "/other"), url: URL };
  expect({ ...filledForm(elsewhere, URL, known, { subject: "VPN" }) }).toEqual({
    token: "a&b",
    subject: "VPN",
  });
});

it("changes a record only by a form that has its fields", () => {
  const record = { chosenBy: [], buttons: ["Cancel"] };
  const known = { method: "post", names: ["id", "subject"], hidden: ["id"], record };
  const deletion =
    '<form method=post action="/ticket/create"><input type=hidden name=id value=7><button name=commit>';
  const filled = (html: string, given: object) => filledForm({ html, url: URL }, URL, known, { ...given });
  expect(filled(deletion + FORM, { subject: "VPN" })).toMatchObject({ subject: "VPN", queue: "4" });
  expect(() => filled(FORM, { subject: "VPN", due: "1" })).toThrow("no form with due, so nothing was sent");
  expect(() => filled(deletion, { commit: "Save" })).toThrow("no such form for this record");
});

it("presses the button of the record that is meant, and only when the user has read its true name", () => {
  const row = (id: number, name: string) =>
    ["Approve", "Delete"].map(
      (button) =>
        `<tr><td>${name}<td><form method=post action="/orders"><input type=hidden name=id value=${id}><input type=hidden name=do value=${button}><button>${button}</button></form>`,
    );
  const html = `<table>${[...row(1, "Ann"), ...row(2, "Bo &amp; Co")].join("")}</table>`;
  const url = "https://help.example.test/orders";
  const known = { method: "post", names: ["record-name", "id", "do"], hidden: ["do"] };
  const pressed = (id: string, name: string, button = "delete") => {
    const record = { chosenBy: ["id"], buttons: [button] };
    return { ...filledForm({ html, url }, url, { ...known, record }, { id, "record-name": name }) };
  };
  expect(pressed("2", "Bo & Co")).toEqual({ id: "2", do: "Delete" });
  expect(() => pressed("2", "Ann")).toThrow('does not call this record "Ann", so nothing was sent');
  expect(() => pressed("3", "Ann")).toThrow("no such form for this record");
  expect(() => pressed("1", "Ann", "Pay")).toThrow("no such form for this record");
});

it("knows a form whose values only a script fills in", () => {
  const html =
    '<form method=post action=""><input type=hidden name=token value=a><input name=subject value="VPN"></form>';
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
  expect(readableText(html).split("\n")).toEqual([
    "Ann | Open | Open [customers/12]",
    "12 | Open",
    "Bo | Open | Open [orderId=3]",
  ]);
  expect(readableText("<TABLE><TR CLASS='a'>\n<TH>Qty<TH>Price<TR><TD>6<TD ALIGN=right>75</TABLE>")).toBe(
    "Qty | Price\n6 | 75",
  );
});
