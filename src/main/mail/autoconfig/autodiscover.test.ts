/*
 * Checks which source settles the servers of an address: the built-in table, the database or a
 * guess from the domain. The fixture is given the database's answers and keeps the requests, so
 * the tests also see what was asked, or that nothing was.
 */
import { expect, test } from "vitest";
import { mailFixture } from "../mail-fixture.ts";

const server = (element: string, type: string, socket: string) =>
  `<${element} type="${type}"><hostname> ${type}.host.test </hostname><port>143</port><socketType>${socket}</socketType></${element}>`;
/**
 * POP3 stands first, so the IMAP entry has to be picked by its type. "ssl" in small letters must
 * still count as secure.
 */
const INCOMING = server("incomingServer", "pop3", "plain") + server("incomingServer", "imap", "ssl");
const GUESS = { source: "guess", imap: { host: "imap.firm.test", port: 993, secure: true } };

test("answers known providers and broken addresses without the network", async () => {
  const { mail, requests } = mailFixture();
  expect(await mail.autodiscover("Li@QQ.com ")).toMatchObject({
    source: "builtin",
    secretKind: "app-password",
  });
  expect(await mail.autodiscover("a@live.com")).toMatchObject({
    smtp: { port: 587, secure: false },
    guidance: null,
  });
  // A domain without a dot and a text without an @ get null, not even a guess.
  expect([await mail.autodiscover("a@host"), await mail.autodiscover("firm.test")]).toEqual([null, null]);
  expect(requests).toEqual([]);
});

test.each([
  [
    "both servers",
    new Response(INCOMING + server("outgoingServer", "smtp", "STARTTLS")),
    { source: "ispdb", imap: { host: "imap.host.test", secure: true }, smtp: { port: 143, secure: false } },
  ],
  ["one server", new Response(INCOMING), GUESS],
  ["an error", new Response("", { status: 404 }), GUESS],
  ["nothing", null, GUESS],
])("asks the database about the domain alone, which answers %s", async (_name, answer, expected) => {
  const { mail, answers, requests } = mailFixture();
  if (answer) answers.push(answer);
  expect(await mail.autodiscover("ann@firm.test")).toMatchObject(expected);
  expect(requests[0]?.url.pathname).toBe("/v1.1/firm.test");
});
