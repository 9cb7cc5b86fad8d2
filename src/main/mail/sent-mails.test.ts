import { expect, test, vi } from "vitest";
import { mailFixture } from "./mail-fixture.ts";

const ACCOUNT = { id: "a", provider: "outlook", account: "ann@example.test", oauth: { clientId: "client" } };
const LETTER = { to: "Li <li@example.test>", subject: "Offer", text: "Hello" };
const REWORDED = { ...LETTER, to: "LI@example.test", text: "Hello again" };

test.each([
  ["that was refused", 403, [undefined, undefined]],
  ["that nobody confirmed, also when it is worded anew", 504, [false, false]],
  ["that went out", 202, [true, undefined]],
  ["that went out after its task was stopped", 202, [false, false], AbortSignal.abort()],
])("tells of a mail %s", async (_case, status, isConfirmed, hangUp?: AbortSignal) => {
  const { accounts, answers, mail, sentMails } = mailFixture();
  await accounts.saveAccount(ACCOUNT);
  const token = {
    accessToken: "token",
    refreshToken: "",
    tokenType: "",
    scope: "",
    expiresAt: Date.now() * 2,
  };
  await accounts.saveOAuthToken("a", token);
  answers.push(new Response("", { status }));
  const request = { id: "a", confirmed: true, message: LETTER };
  await mail.runMailAction("send", request, async () => true, hangUp);
  const earlier = [LETTER, REWORDED].map((message) => sentMails.earlier(message));
  expect(earlier.map((found) => found?.isConfirmed)).toEqual(isConfirmed);
  expect(sentMails.earlier({ ...LETTER, to: "wu@example.test" })).toBeUndefined();
});

test("one in doubt is named before any other mail to the same person, until the user has sent that", () => {
  const { sentMails } = mailFixture();
  sentMails.begin({ ...LETTER, to: "wu@example.test, li@example.test" });
  const invoice = { ...LETTER, subject: "Invoice" };
  expect(sentMails.earlier(invoice)).toMatchObject({ subject: "Offer", isConfirmed: false });
  sentMails.begin(invoice)("sent");
  expect(sentMails.earlier({ ...LETTER, subject: "Thanks" })).toBeUndefined();
  // The same one again is still the second.
  const again = { ...LETTER, to: ["li@example.test", "wu@example.test"] };
  expect(sentMails.earlier(again)).toMatchObject({ subject: "Offer", isConfirmed: false });
});

test("a mail whose sending a crash cut off is in doubt until it is sent again, or for some days", () => {
  const { sentMails } = mailFixture();
  sentMails.begin(LETTER);
  expect(sentMails.earlier(REWORDED)).toMatchObject({ isConfirmed: false });
  // A failed second attempt says nothing of the first.
  sentMails.begin(REWORDED)("failed");
  expect(sentMails.earlier(REWORDED)).toMatchObject({ isConfirmed: false });
  sentMails.begin(REWORDED)("sent");
  expect(sentMails.earlier(LETTER)).toBeUndefined();
  expect(sentMails.earlier(REWORDED)).toMatchObject({ isConfirmed: true });
  vi.useFakeTimers({ now: Date.now() + 7 * 24 * 60 * 60_000 });
  expect(sentMails.earlier(REWORDED)).toBeUndefined();
  vi.useRealTimers();
});
