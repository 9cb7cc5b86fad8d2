import { expect, it } from "vitest";
import { filledForm } from "./html.ts";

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
