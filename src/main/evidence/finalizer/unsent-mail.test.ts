/*
 * Checks, through the whole `checked` run and not `unsentMails` alone, which answers get a note
 * about a mail that did not go. Each case hands over tool records in the order they ran and a
 * stubbed judge that gives one answer to all statements put to it. The first test compares the
 * answer that comes out, the second looks at what the judge was asked.
 */
import { expect, it, vi } from "vitest";
import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { bash, call, checked } from "../evidence-fixture.ts";
import type { YesOrNoQuestion } from "../judge/yes-or-no.ts";

/**
 * The text is the same for each mail made here, so two of them to one address differ in status
 * alone. The case with "Lunch?" builds its own call because it needs another text.
 */
const mail = (to: string, status = "done") => call("mail_send_mail", { to, text: "Hello" }, "", status);
const REFUSED = mail("li@example.test", "error");
/**
 * Goes in as the result text of a single call to both addresses. The expected note then names the
 * rejected one only.
 */
const PARTLY = { accepted: ["ann@example.test"], rejected: ["li@example.test"] };
const NOTE = "\n\nNote: the last mail to li@example.test was not sent.";

// The columns are the case, the records, the judge's answer and what is to be added to the reply.
// The order of records matters: a later one can make up for a refusal before it.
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
  [
    "the same mail had gone before, and the user let it go only once",
    [mail("li@example.test"), { ...REFUSED, metadata: { refused: true } }],
    true,
    "",
  ],
  [
    "another mail had gone before",
    [call("mail_send_mail", { to: "li@example.test", text: "Lunch?" }), REFUSED],
    true,
    NOTE,
  ],
  [
    "each got their own at the second try",
    [mail("ann@example.test, li@example.test", "error"), mail("li@example.test"), mail("Ann@example.test")],
    true,
    "",
  ],
  [
    "only some of them got it at the second try",
    [mail("ann@example.test, li@example.test", "error"), mail("ann@example.test")],
    true,
    NOTE,
  ],
  ["it may have gone another way", [REFUSED, bash("node send.cjs li@example.test")], true, ""],
  [
    "what ran later had no network",
    [REFUSED, { ...bash("python3 list.py"), metadata: { exit: 0, [RAN_OFFLINE]: true } }],
    true,
    NOTE,
  ],
])("notes a mail that an answer calls sent, where %s", async (_case, tools, isToldAsSent, note) => {
  // Names no address, so the one in the note has to come from the records.
  const assistant = "The newsletter has gone to everybody.";
  const result = await checked(
    { userText: "Send it to all", assistant, taskContract: null, tools },
    { askYesOrNo: async ({ statements }) => statements.map(() => isToldAsSent) },
  );
  // An empty note demands that the answer comes back unchanged.
  expect(result.assistant).toBe(assistant + note);
  // The next turn must doubt the answer, and not the note.
  if (note) expect(`${result.assessment?.unsupportedClaims}`).toMatch(/^a mail to li@example.test was sent/);
});

it("lets the model see to whom a mail went when the user took somebody out", async () => {
  // Gives customer0 to customer11. The second mail leaves out the first of them and goes to the
  // other eleven.
  const all = Array.from({ length: 12 }, (_, index) => `customer${index}@example.test`);
  const toAll = { ...mail(all.join(", "), "failed"), metadata: { refused: true, userAnswer: "words" } };
  const tools = [toAll, mail(all.slice(1).join(", "))];
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => false));
  const turn = { userText: "Tell all\n\nNot customer0", assistant: "The mail is sent.", taskContract: null };
  const { assistant, assessment } = await checked({ ...turn, tools }, { askYesOrNo });
  // The next turn hears of no doubt either.
  expect([assistant, assessment]).toEqual([turn.assistant, null]);
  // The fallback only lets the line run when the judge was never called; the checks below fail
  // then.
  const [{ texts, statements }] = askYesOrNo.mock.calls[0] ?? [{ texts: {}, statements: [] }];
  // Without the `s` flag a dot stops at a line break, so the two mails must stand in separate
  // lines. The "@" keeps customer1 from matching customer10.
  expect(texts.mails).toMatch(/did not go to .*in words.*\n"" went to customer1@.*customer11@example\.test$/);
  // One statement and no more: the eleven others were reached by the second mail.
  expect(statements).toEqual([expect.stringContaining("a mail to customer0@example.test was sent")]);
});
