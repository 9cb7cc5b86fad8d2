import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { simpleParser } from "mailparser";
import { expect, test, vi } from "vitest";
import { mailFixture } from "../mail-fixture.ts";
import type { OAuthAccount } from "../types.ts";

const ACCOUNT = { id: "a", account: "ann@example.test", oauth: { clientId: "client" } };
const LETTER = {
  to: "li@example.test",
  cc: "cc@example.test",
  bcc: "bcc@example.test",
  subject: "报价",
  text: "Hi",
};

async function connected(provider: string, lifeMs = 3_600_000) {
  const fixture = mailFixture();
  await fixture.accounts.saveAccount({ ...ACCOUNT, provider });
  const token = { accessToken: "old", refreshToken: "renew", tokenType: "Bearer", scope: "" };
  await fixture.accounts.saveOAuthToken("a", { ...token, expiresAt: Date.now() + lifeMs });
  return fixture;
}

/** Starts an authorization, and gives the test the browser's part. */
async function authorizing() {
  const opened: URL[] = [];
  const fixture = mailFixture({ openExternal: async (url) => void opened.push(new URL(url)) });
  const account = await fixture.accounts.saveAccount({ ...ACCOUNT, provider: "outlook" });
  const outcome = fixture.mail.authorize(account as OAuthAccount).catch((error: Error) => error.message);
  const asked = Object.fromEntries((await vi.waitUntil(() => opened[0], 20_000)).searchParams);
  const visit = (query: string) => fetch(`${asked.redirect_uri}${query.replace("STATE", asked.state ?? "")}`);
  return { ...fixture, outcome, asked, visit };
}

test("authorizes with a verifier that fits the challenge, and stores the token sealed", async () => {
  const { answers, requests, outcome, asked, visit, file } = await authorizing();
  answers.push({ access_token: "first-token", refresh_token: "renew" });
  expect((await visit("/icon")).status).toBe(404);
  expect(await (await visit("?state=STATE&code=granted")).text()).toContain("Authorization complete.");
  expect(await outcome).toMatchObject({ status: "connected" });
  const { code, code_verifier: verifier = "" } = Object.fromEntries(new URLSearchParams(requests[0]?.body));
  expect([code, createHash("sha256").update(verifier).digest("base64url")]).toEqual([
    "granted",
    asked.code_challenge,
  ]);
  expect(requests[0]?.url.pathname).toBe("/common/oauth2/v2.0/token");
  expect(readFileSync(file, "utf8")).not.toContain("first-token");
  await expect(visit("")).rejects.toThrow();
});

test.each([
  ["?state=other&code=granted", 400, "Invalid OAuth state"],
  ["?state=STATE&error=denied&error_description=Not+today", 400, "Not today"],
  ["?state=STATE", 400, "Missing authorization code"],
  ["?state=STATE&code=granted", 500, "OAuth token exchange failed: the answer holds no token"],
])("the callback %s connects nothing", async (query, status, message) => {
  const { answers, outcome, visit, accounts } = await authorizing();
  answers.push(new Response("<p>Welcome to the hotel"));
  expect([(await visit(query)).status, await outcome]).toEqual([status, message]);
  expect(accounts.getAccount("a")?.status).toBe("configured");
});

test("calls that overlap share one refresh, which is kept although they fail", async () => {
  const { run, answers, requests, accounts } = await connected("gmail", 59_000);
  const refusal = () => Response.json({ error: { message: "Quota exceeded" } }, { status: 429 });
  answers.push({ access_token: "new" }, refusal(), refusal());
  const failure = { ok: false, error: "SEARCH_FAILED", message: "Quota exceeded" };
  expect(await Promise.all([run("search"), run("search")])).toEqual([failure, failure]);
  expect(requests.map(({ headers }) => headers.get("authorization"))).toEqual([
    null,
    "Bearer new",
    "Bearer new",
  ]);
  expect((await accounts.getAccountWithSecret("a"))?.token).toMatchObject({
    accessToken: "new",
    refreshToken: "renew",
  });
});

test("Gmail: searches by date, reads a body that is only HTML, and sends the whole message", async () => {
  const { run, answers, requests, write } = await connected("gmail");
  const data = Buffer.from('<p>你好 <a href="https://x.test">Ann</a></p>').toString("base64url");
  const payload = {
    headers: [{ name: "SUBJECT", value: "Offer" }],
    parts: [{ mimeType: "text/html", body: { data } }],
  };
  answers.push({ messages: [{ id: "m1" }] }, { id: "m1", payload }, { id: "m1", payload }, { id: "sent" });
  const query = { unread: true, from: "li (wei)", since: "2026-01-01" };
  expect(await run("search", { query })).toMatchObject({ messages: [{ id: "m1", subject: "Offer" }] });
  expect(requests[0]?.url.searchParams.get("q")).toBe("is:unread from:(li wei) after:1767225600");
  expect(await run("read", { query: { uid: "m1" } })).toMatchObject({ message: { text: "你好 Ann" } });
  expect(await run("read", { query: { id: ".." } })).toMatchObject({ message: "message id is required" });

  const message = { ...LETTER, html: "<b>Hi</b>", attachments: [write("a.txt", "price")] };
  expect(await run("send", { message })).toEqual({ ok: true, provider: "gmail", id: "sent" });
  expect(await simpleParser(Buffer.from(JSON.parse(requests[3]?.body ?? "").raw, "base64url"))).toMatchObject(
    {
      ...{ subject: "报价", cc: { text: LETTER.cc }, bcc: { text: LETTER.bcc }, html: "<b>Hi</b>" },
      attachments: [{ filename: "a.txt", size: 5 }],
    },
  );
});

test.each([
  ["GBK", "b1a8bcdbb5a5", "报价单"],
  ['"windows-1256"', "e3d1cdc8c7", "مرحبا"],
  ["ISO-2022-JP", "1b2442467c4b5c1b2842", "日本"],
  ["gb2312", Buffer.from("报价单").toString("hex"), "报价单"],
  ["x-unknown", "4869", "Hi"],
])("Gmail: reads a body whose charset is %s", async (charset, hex, text) => {
  const { run, answers } = await connected("gmail");
  const headers = [{ name: "Content-Type", value: `text/plain; charset=${charset}` }];
  const body = { data: Buffer.from(hex, "hex").toString("base64url") };
  answers.push({ id: "m1", payload: { parts: [{ mimeType: "text/plain", headers, body }] } });
  expect(await run("read", { query: { id: "m1" } })).toMatchObject({ message: { text } });
});

test("Graph: honours every filter, sends the whole message, and names files that are too large", async () => {
  const { run, answers, requests, write } = await connected("outlook");
  const from = (name: string) => ({ id: name, from: { emailAddress: { name, address: "x@example.test" } } });
  answers.push({ value: [from("Amal"), from("Li Wei")] }, new Response(null, { status: 202 }));
  const query = { unread: true, from: "li w", subject: "Ann's", since: "2026-01-01" };
  expect(await run("search", { query })).toMatchObject({ messages: [{ id: "Li Wei" }] });
  expect(requests[0]?.url.searchParams.get("$filter")).toBe(
    "receivedDateTime ge 2026-01-01T00:00:00.000Z and isRead eq false and contains(subject,'Ann''s')",
  );

  const message = { ...LETTER, html: "<b>Hi</b>", attachments: [write("a.txt", "price")] };
  expect(await run("send", { message })).toMatchObject({ ok: true });
  expect(JSON.parse(requests[1]?.body ?? "").message).toMatchObject({
    body: { contentType: "HTML" },
    bccRecipients: [{ emailAddress: { address: LETTER.bcc } }],
    attachments: [{ name: "a.txt", contentBytes: "cHJpY2U=" }],
  });
  const attachments = [write("film.mov", Buffer.alloc(3 * 1024 * 1024 + 1))];
  expect(await run("send", { message: { ...LETTER, attachments } })).toMatchObject({
    error: "SEND_FAILED",
    message: expect.stringContaining("film.mov"),
  });
  expect(requests).toHaveLength(2);
});
