/*
 * Runs mail requests through a fixture in which `answers` queues the provider's replies and
 * `requests` records what was sent. Sign-in tests play the browser against the real loopback
 * server; the others mostly start from a saved account and token. Replies are taken from the front
 * of the queue, so the order of the pushes and the indexes read from `requests` mirror the exact
 * sequence of calls. One request more or less in the code under test shifts all that follow.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { simpleParser } from "mailparser";
import { expect, onTestFinished, test, vi } from "vitest";
import { fieldsOf } from "../../../shared/values/index.ts";
import { mailFixture } from "../mail-fixture.ts";
import { canBeSent } from "../requests.ts";
import type { OAuthAccount } from "../types.ts";

const ACCOUNT = { id: "a", account: "ann@example.test", oauth: { clientId: "client" } };
const LETTER = {
  to: "li@example.test",
  cc: "cc@example.test",
  bcc: "bcc@example.test",
  subject: "报价",
  text: "Hi",
};

/**
 * lifeMs is the time the stored token has left. The default hour needs no refresh, while the 59
 * seconds used further down are short enough to cause one.
 */
async function connected(provider: string, lifeMs = 3_600_000) {
  const fixture = mailFixture();
  await fixture.accounts.saveAccount({ ...ACCOUNT, provider });
  const token = { accessToken: "old", refreshToken: "renew", tokenType: "Bearer", scope: "" };
  await fixture.accounts.saveOAuthToken("a", { ...token, expiresAt: Date.now() + lifeMs });
  return fixture;
}

/** Starts an authorization, and gives the test the browser's part. */
async function authorizing(change: object = {}) {
  const opened: URL[] = [];
  const fixture = mailFixture({ openExternal: async (url) => void opened.push(new URL(url)) });
  const account = await fixture.accounts.saveAccount({ ...ACCOUNT, provider: "outlook", ...change });
  // Not awaited, because it settles only after the browser's visit. The catch is attached at once,
  // so a refusal arrives as its message and never as an unhandled rejection.
  const outcome = fixture.mail.authorize(account as OAuthAccount).catch((error: Error) => error.message);
  // Waits until the consent address has been opened; its parameters hold the redirect address and
  // the state that `visit` needs.
  const asked = Object.fromEntries((await vi.waitUntil(() => opened[0], 20_000)).searchParams);
  // The word STATE in a query stands for the real state. A test that wants a wrong one writes its
  // own value.
  const visit = (query: string) => fetch(`${asked.redirect_uri}${query.replace("STATE", asked.state ?? "")}`);
  return { ...fixture, outcome, asked, visit };
}

test("authorizes with a verifier that fits the challenge, and stores the token sealed", async () => {
  const { answers, requests, outcome, asked, visit, file } = await authorizing();
  // Queued before the visit, since the exchange runs while the browser is still waiting for its
  // page.
  answers.push({ access_token: "first-token", refresh_token: "renew" });
  // The text is appended to the redirect address, so this asks for /oauth/callback/icon. It must
  // get 404 without using up the one callback that counts, as the next visit shows.
  expect((await visit("/icon")).status).toBe(404);
  expect(await (await visit("?state=STATE&code=granted")).text()).toContain("Authorization complete.");
  expect(await outcome).toMatchObject({ status: "connected" });
  // Hashes the verifier from the token request anew and compares it with the challenge from the
  // consent address, as the provider would.
  const { code, code_verifier: verifier = "" } = Object.fromEntries(new URLSearchParams(requests[0]?.body));
  expect([code, createHash("sha256").update(verifier).digest("base64url")]).toEqual([
    "granted",
    asked.code_challenge,
  ]);
  expect(requests[0]?.url.pathname).toBe("/common/oauth2/v2.0/token");
  // Outlook accounts get the name localhost; the port is whichever one was free.
  expect(asked.redirect_uri).toMatch(/^http:\/\/localhost:\d+\/oauth\/callback$/);
  expect(readFileSync(file, "utf8")).not.toContain("first-token");
  // The server is gone after the first callback, so the connection itself fails.
  await expect(visit("")).rejects.toThrow();
});

test("a client that has a secret sends it at each request, sealed in between, and never with another client", async () => {
  const oauth = { clientId: "client", clientSecret: "desk-secret" };
  const google = await authorizing({ provider: "gmail", oauth });
  // The exchange is the first recorded request, hence requests[0] below.
  google.answers.push({ access_token: "first", refresh_token: "renew", expires_in: 1 });
  await google.visit("?state=STATE&code=granted");
  await google.outcome;
  // Saves the same client id without a secret. The stored secret must survive this, or the renewal
  // below would go out without it.
  await google.accounts.saveAccount({ ...ACCOUNT, provider: "gmail" });
  // Stores a token that expired long ago, so the search has to refresh first. That makes two
  // requests, the refresh and the list, and at(-2) picks the refresh.
  const renew = async () => {
    const token = { accessToken: "old", refreshToken: "renew", tokenType: "", scope: "", expiresAt: 0 };
    await google.accounts.saveOAuthToken("a", token);
    google.answers.push({ access_token: "second" }, { messages: [] });
    expect(await google.run("search")).toMatchObject({ ok: true });
    return google.requests.at(-2);
  };
  for (const request of [google.requests[0], await renew()])
    expect(new URLSearchParams(request?.body).get("client_secret")).toBe("desk-secret");
  // Looks in both places where the secret could show: the file on disk and the public list of
  // accounts.
  expect(
    readFileSync(google.file, "utf8") + JSON.stringify(google.accounts.listAccountsPublic()),
  ).not.toContain("desk-secret");
  // Another client id makes the stored secret void, so the next renewal must not carry it.
  await google.accounts.saveAccount({ ...ACCOUNT, provider: "gmail", oauth: { clientId: "other" } });
  expect(new URLSearchParams((await renew())?.body).has("client_secret")).toBe(false);
});

// In the second row "+" decodes to a space, and the provider's description is what the caller
// gets. The last row has a valid state and code, but the exchange is answered with a web page.
test.each([
  ["?state=other&code=granted", 400, "Invalid OAuth state"],
  ["?state=STATE&error=denied&error_description=Not+today", 400, "Not today"],
  ["?state=STATE", 400, "Missing authorization code"],
  ["?state=STATE&code=granted", 500, "OAuth token exchange failed: the answer holds no token"],
])("the callback %s connects nothing", async (query, status, message) => {
  const { answers, outcome, visit, accounts } = await authorizing();
  // Only the last row gets as far as the exchange and uses this answer; the others are refused
  // before any request to the provider.
  answers.push(new Response("<p>Welcome to the hotel"));
  expect([(await visit(query)).status, await outcome]).toEqual([status, message]);
  // An account that was never connected keeps the status it had when saved.
  expect(accounts.getAccount("a")?.status).toBe("configured");
});

test("calls that overlap share one refresh, which is kept although they fail", async () => {
  const { run, answers, requests, accounts } = await connected("gmail", 59_000);
  const refusal = () => Response.json({ error: { message: "Quota exceeded" } }, { status: 429 });
  // One token and two refusals for three requests. If each search refreshed for itself, the second
  // refresh would meet a refusal and the list of headers below would differ.
  answers.push({ access_token: "new" }, refusal(), refusal());
  const failure = { ok: false, error: "SEARCH_FAILED", message: "Quota exceeded" };
  expect(await Promise.all([run("search"), run("search")])).toEqual([failure, failure]);
  // The refresh goes first and without a bearer token; null stands for the missing header. Both
  // searches then use the new token.
  expect(requests.map(({ headers }) => headers.get("authorization"))).toEqual([
    null,
    "Bearer new",
    "Bearer new",
  ]);
  // The refresh answer held no refresh token, so the old one has to be kept beside the new access
  // token. Otherwise the next refresh would have nothing to send.
  expect((await accounts.getAccountWithSecret("a"))?.token).toMatchObject({
    accessToken: "new",
    refreshToken: "renew",
  });
});

test("a day begins at this machine's midnight", async () => {
  // Shanghai is eight hours ahead of UTC, so a bare day must not begin at midnight UTC there.
  vi.stubEnv("TZ", "Asia/Shanghai");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { run, answers, requests } = await connected("gmail");
  answers.push({}, {});
  // As a bare day, 2026-01-01 begins at 1767196800, eight hours before 1767225600, which is
  // midnight UTC. As until it includes the whole day and ends 86400 seconds later, at 1767283200.
  // A value with a time is taken as it stands, so both bounds are 1767225600.
  for (const day of ["2026-01-01", "2026-01-01T00:00:00Z"])
    await run("search", { query: { since: day, until: day } });
  const asked = requests.map(({ url }) => url.searchParams.get("q"));
  expect(asked).toEqual(["after:1767196800 before:1767283200", "after:1767225600 before:1767225600"]);
});

test("Gmail: searches by date, reads a body that is only HTML, and sends the whole message", async () => {
  const { run, answers, requests, write } = await connected("gmail");
  const data = Buffer.from('<p>你好 <a href="https://x.test">Ann</a></p>').toString("base64url");
  // The capitals in SUBJECT show that header names match in any case. The unsubscribe header is
  // folded over two lines and names a mail address first, yet the web address is the one expected.
  const payload = {
    headers: [
      { name: "SUBJECT", value: "Offer" },
      { name: "List-Unsubscribe", value: "<mailto:leave@x.test?body=a>,\r\n <https://x.test/leave>" },
    ],
    parts: [
      { mimeType: "text/html", body: { data } },
      { mimeType: "application/pdf", filename: "offer.pdf", body: { attachmentId: "x", size: 3 } },
    ],
  };
  // In order: a list with a further page, the message, a second list that asks which messages have
  // attachments, the message again for the read, and the answer to the send. Later answers are put
  // in front with unshift, so the last one waits until the mail goes out.
  answers.push(
    { messages: [{ id: "m1" }], nextPageToken: "2" },
    { id: "m1", payload },
    { messages: [{ id: "m1" }] },
    { id: "m1", payload },
    { id: "sent" },
  );
  // The brackets in the sender are dropped, because Gmail's own brackets group the words: from:(li
  // wei). The expected 1767225600 is midnight UTC, so this holds where the local zone is UTC.
  const query = { unread: true, from: "li (wei)", since: "2026-01-01" };
  expect(await run("search", { query })).toMatchObject({
    messages: [{ id: "m1", subject: "Offer", hasAttachments: true }],
    more: expect.stringContaining("only the newest"),
  });
  expect(requests[0]?.url.searchParams.get("q")).toBe("is:unread from:(li wei) after:1767225600");
  expect(requests[2]?.url.searchParams.get("q")).toMatch(/after:1767225600 has:attachment$/);
  expect(await run("read", { query: { uid: "m1" } })).toMatchObject({
    message: { text: "你好 Ann", unsubscribe: "https://x.test/leave" },
  });
  // Refused before any request is made; the index 5 used below would not fit otherwise.
  expect(await run("read", { query: { id: ".." } })).toMatchObject({ message: "message id is required" });

  // An attachment takes two requests: the message, to find the id behind the filename, and then
  // the bytes.
  answers.unshift({ id: "m1", payload }, { data: Buffer.from("340").toString("base64url") });
  const attachment = fieldsOf(await run("attachment", { query: { uid: "m1", filename: "offer.pdf" } }));
  expect([String(attachment.content), requests[5]?.url.pathname]).toEqual([
    "340",
    "/gmail/v1/users/me/messages/m1/attachments/x",
  ]);

  // Gives the reply what it needs: the thread to join and the id to answer. It is answered to the
  // request before the send, which is therefore requests[7].
  const headers = [{ name: "Message-Id", value: "<m1@example.test>" }];
  answers.unshift({ id: "m1", threadId: "t1", payload: { headers } });
  // The first event has a local time without a zone and is reported as 11:00 AM unchanged. The
  // second has only a date and is cancelled, so its line shows no time and begins with CANCELED.
  const moved = [
    "BEGIN:VCALENDAR\nMETHOD:REQUEST\nBEGIN:VEVENT\nSUMMARY:Interview",
    "DTSTART:20270113T110000\nEND:VEVENT\nBEGIN:VEVENT\nSUMMARY:Lunch",
    "DTSTART:20270114\nSTATUS:CANCELLED\nEND:VEVENT\nEND:VCALENDAR\n",
  ].join("\n");
  const files = [write("a.txt", "price"), write("Interview.ics", moved)];
  const message = { ...LETTER, html: "<b>Hi</b>", attachments: files, replyToUid: "m1" };
  expect(await run("send", { message })).toEqual({
    ...{ ok: true, provider: "gmail", id: "sent" },
    // A model that has missed its change of the file reads the old time here.
    calendarEntries: [
      "Interview.ics: Interview · Wed, January 13, 2027 at 11:00 AM",
      "Interview.ics: CANCELED · Lunch · Thu, January 14, 2027",
    ],
  });
  const { raw, threadId } = JSON.parse(requests[7]?.body ?? "");
  expect(threadId).toBe("t1");
  expect(await simpleParser(Buffer.from(raw, "base64url"))).toMatchObject({
    inReplyTo: "<m1@example.test>",
    ...{ subject: "报价", cc: { text: LETTER.cc }, bcc: { text: LETTER.bcc }, html: "<b>Hi</b>" },
    attachments: [{ filename: "a.txt", size: 5 }, { filename: "Interview.ics" }],
  });
  // The method in the content type comes from the METHOD line inside the file.
  expect(Buffer.from(raw, "base64url").toString()).toMatch(
    /Content-Type: text\/calendar; charset=utf-8; method=REQUEST/,
  );
});

/**
 * In latin1 the pound sign is the single byte a3, which is not valid UTF-8 at this place. If the
 * mail went through a UTF-8 string on its way, the byte would be replaced and the comparison would
 * fail.
 */
const MAIL = Buffer.from("Subject: Re: Rent 5/2027\r\nContent-Type: text/plain\r\n\r\n\xa3950", "latin1");
test.each([
  ["gmail", { raw: MAIL.toString("base64url") }, "/m1?format=raw"],
  ["outlook", new Response(MAIL), "/m1/$value"],
] as const)("%s gives a whole mail as a file, byte for byte", async (provider, answer, address) => {
  const { run, answers, requests } = await connected(provider);
  answers.push(answer);
  // Without a filename the query means the mail itself. Its subject "Re: Rent 5/2027" becomes the
  // file name, without the colon and with a space for the slash.
  const saved = await run("attachment", { query: { uid: "m1" } });
  expect(saved).toMatchObject({ ok: true, filename: "Re Rent 5 2027.eml", content: MAIL });
  expect(requests.map(({ url }) => url.href)).toEqual([expect.stringContaining(address)]);
  expect(requests[0]?.headers.get("authorization")).toMatch(/^Bearer ./);
});

// The last column tells whether others had the mail besides the user and the sender. A list
// address alone does not count, since it is not known to be another person.
test.each([
  ["several people", "Ann <ann@example.test>, Marged <marged@a.test>", "Toby <toby@a.test>", true],
  ["the user alone", "ann@example.test", "", false],
  ["a mailing list", "choir@a.test", "", false],
])(
  "the model learns who had a mail to %s, and who of them gets no answer",
  async (_whom, to, cc, isForAll) => {
    const { run, answers } = await connected("gmail");
    // Ann is the account's own address and is left out; Ruth, the sender, gets the answer anyway.
    // Marged and Toby remain.
    const others = isForAll ? ["Marged <marged@a.test>", "Toby <toby@a.test>"] : [];
    const headers = Object.entries({ From: "Ruth <ruth@a.test>", To: to, Cc: cc, Subject: "Big pots" }).map(
      ([name, value]) => ({ name, value }),
    );
    const found = { id: "m1", threadId: "t1", payload: { headers } };
    answers.push(found);
    const { ccForAll } = fieldsOf(fieldsOf(await run("read", { query: { uid: "m1" } })).message);
    expect(ccForAll).toBe(others.join(", ") || undefined);
    // Each answer costs two requests: the lookup of the message being answered, then the send.
    const answer = async (copyTo?: unknown) => {
      answers.push(found, { id: "sent" });
      const message = { to: "ruth@a.test", cc: copyTo, subject: "Re: Big pots", text: "We have two." };
      return run("send", { message: { ...message, replyToUid: "m1" } });
    };
    const sent = { ok: true, provider: "gmail", id: "sent" };
    // Without a copy, the two who are left out are reported. With the value of ccForAll taken over
    // as cc, nobody is missing and the notice disappears.
    expect(await answer()).toEqual({ ...sent, ...(isForAll && { hadMailButNotThisAnswer: others }) });
    expect(await answer(ccForAll)).toEqual(sent);
  },
);

test("a mail may go to people who don't see each other alone, and is known again by them", async () => {
  const { run, answers, requests, sentMails } = await connected("gmail");
  answers.push({ id: "sent" });
  // There is neither to nor cc, so the bcc list alone has to make the mail valid.
  const message = { bcc: "li@example.test, wu@example.test", subject: "Offer", text: "Hi" };
  expect(canBeSent(message, { provider: "gmail" })).toBe(true);
  expect(await run("send", { message })).toMatchObject({ ok: true });
  const source = Buffer.from(JSON.parse(requests[0]?.body ?? "").raw, "base64url").toString();
  // The header holds an empty group and none of the addresses.
  expect(source).toMatch(/^To: "undisclosed-recipients":;\r$/m);
  // The hidden recipients count as the mail's recipients when it is looked up again, and a
  // different bcc list finds nothing.
  expect(sentMails.before(message)).toMatchObject([{ to: ["li@example.test", "wu@example.test"] }]);
  expect(sentMails.before({ ...message, bcc: "eva@example.test" })).toEqual([]);
});

test("nobody is asked about a mail that its tool can't read", () => {
  const file = { path: import.meta.filename };
  const list = { accountId: "a", bccList: { path: "/people.txt" } };
  // Each entry is spread over LETTER, so the undefined subject replaces a valid one. A list given
  // by path and a file with its own name pass; an attachment given as a bare string, a missing
  // subject and the field inReplyTo do not.
  const calls = [
    list,
    { attachments: [{ ...file, ownName: "a.ts" }] },
    { attachments: [file.path] },
    { subject: undefined },
    { inReplyTo: "<1@example.test>" },
  ];
  const areSendable = calls.map((call) => canBeSent({ ...LETTER, ...call }, { provider: "gmail" }));
  expect(areSendable).toEqual([true, true, false, false, false]);
});

test("an Arabic mail keeps its numbers in order wherever it is read, and is known again by its own words", async () => {
  const { run, answers, requests, sentMails } = await connected("gmail");
  answers.push({ id: "sent" });
  // A quoted mail may bring its own html and body tags. It has to come through untouched, and its
  // inner body must not be taken for the outer one.
  const quoted = "<blockquote><html><body>شكرًا</body></html></blockquote>";
  const html = `<html><body title="رقم 800-4488"><p>هاتف <b dir="ltr">050&nbsp;123</b> 4567<br>يُحفظ &lt; 25 °C</p>${quoted}</body></html>`;
  const message = { ...LETTER, subject: "المطالبة 2026/4471-09", text: "هاتف 050 123 4567", html };
  await run("send", { message });
  const { raw } = JSON.parse(requests[0]?.body ?? "");
  // U+200E, the left-to-right mark, stands before a group of numbers and keeps its parts in order
  // within Arabic text. The phone number gets one mark although a tag splits it. The title
  // attribute is left alone, and the space after the "less than" sign becomes a narrow no-break
  // space so that sign and number stay together.
  expect(await simpleParser(Buffer.from(raw, "base64url"))).toMatchObject({
    subject: "المطالبة \u200e2026/4471-09",
    text: "هاتف \u200e050 123 4567",
    html: `<html><body title="رقم 800-4488"><div dir="rtl"><p>هاتف <b dir="ltr">\u200e050&nbsp;123</b> 4567<br>يُحفظ \u200e&lt;\u202f25 °C</p>${quoted}</div></body></html>`,
  });
  // Looking up the mail with the caller's unmarked words must still find it as the same one, and
  // the subject is kept without the mark.
  expect(sentMails.before(message)).toMatchObject([{ subject: message.subject, isSame: true }]);
});

test("a plain Arabic mail is read from the right, and its invitation and contact keep their numbers in order", async () => {
  // UID and LOCATION hold the same words on purpose: the identifier must not change, the text
  // shown to people may. In the folded line, the first space belongs to the fold and the second to
  // the text.
  const invitation = [
    "BEGIN:VCALENDAR\r\nMETHOD:REQUEST\r\nBEGIN:VEVENT\r\nDTSTART:20270111T090000Z\r\nUID:غرفة 1-4",
    "LOCATION:غرفة 1-4\r\nDESCRIPTION:هاتف السكرتارية 011-4567890\\, تحويلة 204\\nوالجوال\r\n  +966 55 123 4567",
    "END:VEVENT\r\nEND:VCALENDAR",
  ].join("\r\n");
  // The phone field and the quoted-printable note must stay as they are; only the plain note gets
  // a mark.
  const contact =
    "BEGIN:VCARD\r\nTEL:011-4567890\r\nNOTE:مبنى 2-3\r\nNOTE;ENCODING=QUOTED-PRINTABLE:=D9 2-3\r\nEND:VCARD";
  // Mixes the cases that need their own treatment: Arabic with a Latin word, an empty line, a
  // link, a bare phone number, leading and repeated spaces, and an English sentence.
  const text =
    "لا يوجد خصم على دفع الـ fees كاملة، وللابن الثاني 5%.\n\nhttps://a.example/?b=1&c=2\n050 123 4567\n  شاي   5\nWe speak English, too.";
  const sentBy = async (provider: string) => {
    const { run, answers, requests, write } = await connected(provider);
    answers.push({ id: "sent" });
    const attachments = [write("a.ics", invitation), write("b.vcf", contact)];
    await run("send", { message: { ...LETTER, text, attachments } });
    return JSON.parse(requests[0]?.body ?? "");
  };
  // Gmail gets the whole mail as one encoded text, Graph gets a JSON message. Both are made from
  // the same input so that they can be compared.
  const [google, microsoft] = [await sentBy("gmail"), (await sentBy("outlook")).message];
  const sent = await simpleParser(Buffer.from(google.raw, "base64url"));
  // The whole is set from right to left, while the link and the English line are turned back one
  // by one. No-break spaces hold the phone number together and keep the spaces that HTML would
  // collapse.
  expect(sent.html).toBe(
    [
      '<div dir="rtl" style="font-family: Arial, sans-serif">\n<div>لا يوجد خصم على دفع الـ fees كاملة، وللابن الثاني 5%.</div>\n<div><br></div>',
      '<div dir="ltr"><a href="https://a.example/?b=1&amp;c=2">https://a.example/?b=1&amp;c=2</a></div>',
      '<div>050\u00a0123\u00a04567</div>\n<div>\u00a0 شاي\u00a0\u00a0 5</div>\n<div dir="ltr">We speak English, too.</div>\n</div>',
    ].join("\n"),
  );
  expect(microsoft.body).toEqual({ contentType: "HTML", content: sent.html });
  const files = sent.attachments.map(({ content }) => String(content));
  expect(files).toEqual(
    microsoft.attachments.map((file: { contentBytes: string }) =>
      String(Buffer.from(file.contentBytes, "base64")),
    ),
  );
  // Both sides are unfolded first, because a mark can move the place where a line is folded. The
  // numbers with separators and the one with a plus get marks; the lone 204 gets none.
  expect(files[0]?.replaceAll("\r\n ", "")).toBe(
    invitation
      .replaceAll("\r\n ", "")
      .replace("LOCATION:غرفة 1", "LOCATION:غرفة \u200e1")
      .replace(" 011", " \u200e011")
      .replace("+966", "\u200e+966"),
  );
  // Counted in bytes, because the limit of 75 for calendar lines is in octets and an Arabic letter
  // takes two in UTF-8.
  const lengths = files[0]?.split("\r\n").map((line) => Buffer.byteLength(line)) ?? [];
  expect(Math.max(...lengths)).toBeLessThanOrEqual(75);
  expect(files[1]).toBe(contact.replace("مبنى 2", "مبنى \u200e2"));
});

// The first four rows are labelled rightly or nearly so. In the fourth and fifth the label says
// gb2312 but the bytes are UTF-8, and in the sixth us-ascii covers Chinese bytes, so the bytes
// have to overrule the label. An unknown charset must still give readable text.
test.each([
  ["GBK", "b1a8bcdbb5a5", "报价单"],
  ['"windows-1256"', "e3d1cdc8c7", "مرحبا"],
  ["ISO-2022-JP", "1b2442467c4b5c1b2842", "日本"],
  ["gb2312", Buffer.from("报价单").toString("hex"), "报价单"],
  ["gb2312", Buffer.from("10×20 cm").toString("hex"), "10×20 cm"],
  ["us-ascii", "b1a8bcdbb5a5", "报价单"],
  ["x-unknown", "4869", "Hi"],
])("Gmail: reads a body whose charset is %s", async (charset, hex, text) => {
  const { run, answers } = await connected("gmail");
  const headers = [{ name: "Content-Type", value: `text/plain; charset=${charset}` }];
  // Gmail hands over a body as base64url of the undecoded bytes, so the charset is left for the
  // reader to apply.
  const body = { data: Buffer.from(hex, "hex").toString("base64url") };
  answers.push({ id: "m1", payload: { parts: [{ mimeType: "text/plain", headers, body }] } });
  expect(await run("read", { query: { id: "m1" } })).toMatchObject({ message: { text } });
});

test("Graph: says when it has not looked through all messages, and gives the newest of a subject", async () => {
  const { run, answers, requests } = await connected("outlook");
  // The first answer has a message without a sender, which can't fit "li", and a link to more.
  // Nothing is found and older messages remain, so the notice is due. The second answer has no
  // link and gets none.
  answers.push({ value: [{ id: "m1" }], "@odata.nextLink": "https://graph.test/next" }, { value: [] });
  expect(await run("search", { query: { from: "li" } })).toMatchObject({
    messages: [],
    notSearched: expect.stringContaining("before the newest 200"),
  });
  expect(await run("search", { query: { subject: "Lamps" } })).not.toHaveProperty("notSearched");
  expect(requests[1]?.url.searchParams.get("$orderby")).toBe("receivedDateTime desc");
});

test("Graph: honours every filter, and sends the whole message", async () => {
  const { run, answers, requests, write } = await connected("outlook");
  const from = (name: string) => ({ id: name, from: { emailAddress: { name, address: "x@example.test" } } });
  // Graph answers a sent mail with 202 and no body, which must not be parsed as JSON.
  answers.push({ value: [from("Amal"), from("Lí Wei")] }, new Response(null, { status: 202 }));
  // "li w" has to find "Lí Wei" although the accent differs, and must leave out Amal. The last day
  // counts in full, so until 2026-03-31 becomes "before 2026-04-01".
  const query = { unread: true, from: "li w", subject: "Ann's", since: "2026-01-01", until: "2026-03-31" };
  expect(await run("search", { query })).toMatchObject({ messages: [{ id: "Lí Wei" }] });
  expect(requests[0]?.url.searchParams.get("$filter")).toBe(
    "receivedDateTime ge 2026-01-01T00:00:00.000Z and receivedDateTime lt 2026-04-01T00:00:00.000Z and isRead eq false and contains(subject,'Ann''s')",
  );

  // The picture is named by its file name in URL form, a%20b.png for "a b.png". The address in the
  // HTML and the contentId of the file must change to the same new id, or the picture would not
  // show.
  const html = '<img src="cid:a%20b.png">';
  // The comma belongs to the name and must not split it into two recipients.
  const cc = "Berg, Ingrid <ingrid@example.test>";
  const message = { ...LETTER, cc, html, attachments: [write("a b.png", "price")] };
  expect(await run("send", { message })).toMatchObject({ ok: true });
  expect(JSON.parse(requests[1]?.body ?? "").message).toMatchObject({
    body: { contentType: "HTML", content: '<img src="cid:picture-1@mail">' },
    ccRecipients: [{ emailAddress: { name: "Berg, Ingrid", address: "ingrid@example.test" } }],
    bccRecipients: [{ emailAddress: { address: LETTER.bcc } }],
    attachments: [{ name: "a b.png", contentId: "picture-1@mail", isInline: true, contentBytes: "cHJpY2U=" }],
  });
  // Answers for the attachment list, its bytes, the read, the thread lookup and the send. None is
  // queued for the closing PATCH, whose failure would only be logged.
  answers.push(
    { attachments: [{ id: "x", name: "offer.pdf", contentType: "application/pdf", size: 3 }] },
    { contentBytes: Buffer.from("340").toString("base64") },
    { id: "m1" },
    {
      internetMessageId: "<two@example.test>",
      internetMessageHeaders: [{ name: "References", value: "<one@example.test>" }],
    },
    new Response(null, { status: 202 }),
  );
  const attachment = fieldsOf(await run("attachment", { query: { uid: "m1", filename: "offer.pdf" } }));
  expect(String(attachment.content)).toBe("340");
  await run("read", { query: { uid: "m1" } });
  await run("send", { message: { ...LETTER, replyToUid: "m1" } });
  // The undefined entry is the send itself, whose path has no /messages/ in it. The thread is
  // looked up before it and the mark is set after it.
  expect(requests.slice(2).map(({ url }) => url.pathname.split("/messages/")[1])).toEqual([
    "m1",
    "m1/attachments/x",
    "m1",
    "m1",
    undefined,
    "m1",
  ]);
  const answer = JSON.parse(requests[6]?.body ?? "").message;
  // An address without a name is sent without a name field, not with an empty one.
  expect(answer.toRecipients).toEqual([{ emailAddress: { address: LETTER.to } }]);
  expect(answer.singleValueExtendedProperties).toEqual([
    { id: "String 0x1042", value: "<two@example.test>" },
    { id: "String 0x1039", value: "<one@example.test> <two@example.test>" },
  ]);
  expect([requests[7]?.method, requests[7]?.url.pathname, requests[7]?.body]).toEqual([
    "PATCH",
    "/v1.0/me/messages/m1",
    expect.stringMatching(/"isRead":true.*{"id":"Integer 0x1081","value":"102"}/),
  ]);
});
