import { expect, it } from "vitest";
import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { bash, call, checked } from "../evidence-fixture.ts";

const mail = (to: string, status = "done") => call("mail_send_mail", { to, text: "Hello" }, "", status);
const REFUSED = mail("li@example.test", "error");
const PARTLY = { accepted: ["ann@example.test"], rejected: ["li@example.test"] };
const NOTE = "\n\nNote: the last mail to li@example.test was not sent.";

it.each<[string, ToolRecord[], boolean, string]>([
  ["one of several was refused", [mail("ann@example.test"), REFUSED], true, NOTE],
  [
    "the server refused one address",
    [call("mail_send_mail", { to: "ann@example.test, li@example.test" }, JSON.stringify(PARTLY))],
    true,
    NOTE,
  ],
  [
    "nobody knows whether it went",
    [REFUSED, call("mail_send_mail", { to: "li@example.test" }, '{"ok":false,"error":"SEND_UNCONFIRMED"}')],
    true,
    "\n\nNote: nobody has confirmed that the last mail to li@example.test was sent. Find out whether it arrived before it is sent again.",
  ],
  ["the answer says so itself", [REFUSED], false, ""],
  ["it went at the second try", [REFUSED, mail("li@example.test")], true, ""],
  [
    "the second try left out the name",
    [mail("Li, Wei <li@example.test>", "error"), mail("li@example.test")],
    true,
    "",
  ],
  [
    "the user wished them among the hidden copies",
    [
      mail("ann@example.test, li@example.test", "error"),
      call("mail_send_mail", { to: "", cc: "ann@example.test", bcc: ["li@example.test"] }),
    ],
    true,
    "",
  ],
  ["it may have gone another way", [REFUSED, bash("node send.cjs li@example.test")], true, ""],
  [
    "what ran later had no network",
    [REFUSED, { ...bash("python3 list.py"), metadata: { exit: 0, [RAN_OFFLINE]: true } }],
    true,
    NOTE,
  ],
])("notes a mail that an answer calls sent, where %s", async (_case, tools, isToldAsSent, note) => {
  const assistant = "The newsletter has gone to everybody.";
  const result = await checked(
    { userText: "Send it to all", assistant, taskContract: null, tools },
    { askYesOrNo: async ({ statements }) => statements.map(() => isToldAsSent) },
  );
  expect(result.assistant).toBe(assistant + note);
  // The next turn must doubt the answer, and not the note.
  if (note) expect(`${result.assessment?.unsupportedClaims}`).toMatch(/^a mail to li@example.test was sent/);
});
