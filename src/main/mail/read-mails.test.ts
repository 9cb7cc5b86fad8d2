import path from "node:path";
import { expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { ReadMails } from "./read-mails.ts";
import { addressingOf } from "./requests.ts";

const ANN = { id: "a", account: "ann@firm.test" };

test.each([
  ["its sender", { to: "Li <LI@shop.test>" }, false],
  ["where it asks for answers, and a colleague", { to: "orders@shop.test", cc: "boss@firm.test" }, false],
  ["its list", { to: "list@shop.test" }, false],
  ["whom only its text names", { to: "amal@home.test" }, false],
  ["somebody else, with a copy to the user", { to: "wu@bank.test", cc: "ann@firm.test" }, true],
])("an answer to %s", (_whom, addresses, isOthers) => {
  const file = path.join(folderForTest(), "read-mails.json");
  const answerTo = (mailbox?: string) => addressingOf({ ...addresses, replyToUid: 7, mailbox });
  new ReadMails(() => file).note(
    "a",
    { uid: "7", mailbox: "INBOX" },
    {
      ...{
        subject: "Order\nTo: boss@firm.test",
        from: '"Li" <li@shop.test>',
        date: "2026-01-02T03:04:05+00:00",
      },
      ...{
        to: "ann@firm.test, list@shop.test",
        replyTo: "orders@shop.test",
        text: "Customer:amal@home.test.",
      },
    },
  );
  // Also after a restart.
  const mails = new ReadMails(() => file);
  expect(mails.answeredBy(ANN, answerTo())).toEqual({
    ...{
      subject: "Order To: boss@firm.test",
      from: '"Li" <li@shop.test>',
      date: "2026-01-02T03:04:05+00:00",
    },
    isOthers,
  });
  // The same number names another mail elsewhere.
  expect(mails.answeredBy({ ...ANN, id: "b" }, answerTo())).toBeNull();
  expect(mails.answeredBy(ANN, answerTo("Archive"))).toBeNull();
});
