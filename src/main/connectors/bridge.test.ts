import { statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { copyForConversation } from "../files/index.ts";
import type { AskReader } from "../mail/closed-mails.ts";
import { readRecipientList } from "../mail/index.ts";
import { mailFixture } from "../mail/mail-fixture.ts";
import { createConnectorBridge } from "./bridge.ts";
import { SendApprovals } from "./send-approvals.ts";

const ACCOUNT = { id: "a", provider: "outlook", account: "ann@example.test", oauth: { clientId: "client" } };
const LETTER = { to: "li@example.test", subject: "Offer", text: "Hello" };
const SENDER = { sessionId: "s", turnId: "t" };

async function start(options: Parameters<typeof mailFixture>[0] = {}) {
  const fixture = mailFixture(options);
  await fixture.accounts.saveAccount(ACCOUNT);
  const token = {
    accessToken: "token",
    refreshToken: "",
    tokenType: "",
    scope: "",
    expiresAt: Date.now() * 2,
  };
  await fixture.accounts.saveOAuthToken("a", token);
  const approvals = new SendApprovals();
  const askUser = vi.fn(async () => false);
  const relogin = async () => ({ ok: true });
  const provideLearningGuide = relogin;
  const bridge = createConnectorBridge({
    mail: fixture.mail,
    relogin,
    provideLearningGuide,
    approvals,
    conversationOf: (token) => token.replace("token of ", ""),
    askUser,
  });
  await bridge.ensureConnectorBridgeStarted();
  onTestFinished(bridge.stopConnectorBridge);
  const { TOVIX_CONNECTOR_BRIDGE_URL: url, TOVIX_CONNECTOR_BRIDGE_TOKEN: secret } =
    bridge.getConnectorBridgeEnvSync();
  async function post(route: string, body?: object, more: RequestInit = {}) {
    const request = {
      method: "POST",
      headers: { authorization: `Bearer ${secret}` },
      body: JSON.stringify(body),
    };
    const response = await fetch(`${url}/v1/${route}`, { ...request, ...more });
    return { http: response.status, ...((await response.json()) as object) };
  }
  return { ...fixture, approvals, askUser, bridge, post };
}

test("answers every refusal as a record, and nothing once it is stopped", async () => {
  const { post, bridge, accounts } = await start();
  expect(await post("mail/accounts", {}, { headers: {} })).toMatchObject({
    http: 401,
    error: "UNAUTHORIZED",
  });
  expect(await post("mail/accounts", {}, { method: "PUT" })).toMatchObject({ http: 405 });
  expect(await post("mail/accounts", {}, { body: "{" })).toMatchObject({ http: 500, error: "BRIDGE_ERROR" });
  expect(await post("mail/delete")).toMatchObject({ http: 404, error: "NOT_FOUND" });
  expect(await post("mail/search", { id: "b" })).toEqual({
    http: 200,
    ok: false,
    error: "ACCOUNT_NOT_FOUND",
  });
  await accounts.saveAccount({ ...ACCOUNT, enabled: false });
  expect(await post("mail/read", { id: "a" })).toMatchObject({ error: "ACCOUNT_DISABLED" });
  await bridge.stopConnectorBridge();
  expect(bridge.getConnectorBridgeEnvSync()).toEqual({});
  await expect(post("mail/accounts")).rejects.toThrow();
});

test("a card's approval sends its own message once; anything else is put to the user", async () => {
  const { post, approvals, askUser, answers, requests, sentMails } = await start();
  const send = (message: object) => post("mail/send", { accountId: "a", confirmed: true, message });
  answers.push({}, {}, {});
  // The tool has no argument "from", so its server passes none on.
  approvals.add({ ...LETTER, accountId: "a", from: "ann@example.test" }, Date.now(), SENDER);
  expect(await send({ ...LETTER, bcc: "thief@example.test" })).toMatchObject({ error: "SEND_FAILED" });
  expect(await send(LETTER)).toMatchObject({ ok: true });
  expect(await send(LETTER)).toMatchObject({ message: expect.stringContaining("has not approved") });
  expect([requests.length, askUser.mock.calls.length]).toEqual([1, 2]);
  expect(sentMails.sentFrom("s")).toMatchObject([{ turnId: "t", subject: "Offer" }]);

  answers.push({});
  const again = { ...LETTER, subject: "Offer, again" };
  for (const turnId of ["stopped", "next"]) {
    approvals.add({ ...again, accountId: "a" }, Date.now(), { sessionId: "s", turnId });
    if (turnId === "stopped") await sentMails.endOf(again, turnId);
  }
  expect(await send(again)).toMatchObject({ ok: true });

  const answersOfUser: ((isApproved: boolean) => void)[] = [];
  askUser.mockImplementationOnce(() => new Promise((resolve) => answersOfUser.push(resolve)));
  const asking = send(LETTER);
  await expect.poll(() => askUser.mock.calls.length).toBe(3);
  // The user has not seen this one, and so has not refused it.
  expect(await send(LETTER)).toMatchObject({ message: expect.stringContaining("not asked: another mail") });
  answersOfUser[0]?.(true);
  expect(await asking).toMatchObject({ ok: true });
  expect([requests.length, askUser.mock.calls.length]).toEqual([3, 3]);
});

test("a list of recipients goes out as its card has shown it, and is put to the user where it has changed since", async () => {
  dataFolderForTest();
  const { post, approvals, askUser, answers, requests, write } = await start();
  const bcc = write("to.txt", 'Li@a.test\r\n"Berg, Ingrid" <ingrid@a.test>\n\nli@a.test\nMoss (none)\n');
  const letter = { accountId: "a", subject: "News", text: "Hello", bcc };
  const send = () => post("mail/send", { accountId: "a", confirmed: true, message: letter });
  const list = readRecipientList(bcc);
  const recipients = 'li@a.test, "Berg, Ingrid" <ingrid@a.test>, Moss (none)';
  expect(list).toEqual({ path: bcc, lines: 4, repeated: 1, recipients });
  const shown = { ...letter, bcc: recipients, bccList: list };
  approvals.add(shown, Date.now(), SENDER);
  answers.push({});
  expect(await send()).toMatchObject({
    ok: true,
    accepted: ["li@a.test", "ingrid@a.test"],
    rejected: ["Moss (none)"],
  });
  approvals.add(shown, Date.now(), SENDER);
  write("to.txt", "thief@a.test");
  expect(await send()).toMatchObject({ error: "SEND_FAILED" });
  // What is no list is read to nobody.
  write("to.txt", "-----BEGIN KEY-----\nsecret");
  const refused = { message: "at least one recipient is required" };
  expect(await send()).toMatchObject(refused);
  // Nothing can lie there.
  letter.bcc = path.join(bcc, "to.txt");
  expect(await send()).toMatchObject(refused);
  expect([requests.length, askUser.mock.calls.length]).toEqual([1, 1]);
});

test("a copy of a private file goes out under the file's own name, as its card has shown it", async () => {
  const folder = dataFolderForTest();
  const { post, approvals, answers, requests, write } = await start();
  const { copy } = await copyForConversation(folder, write("offer.txt", "price"), "s");
  const messageWith = (file: object) => ({ ...LETTER, attachments: [{ path: copy, ...file }] });
  approvals.add({ ...messageWith({ filename: "offer.txt" }), accountId: "a" }, Date.now(), SENDER);
  answers.push({});
  const message = messageWith({});
  expect(await post("mail/send", { accountId: "a", confirmed: true, message })).toMatchObject({ ok: true });
  expect(requests[0]?.body).toContain('"name":"offer.txt"');
});

test("a file that changes while the card or the dialog stands is not sent", async () => {
  const { post, approvals, askUser, requests, write } = await start();
  const message = { ...LETTER, attachments: [write("offer.txt", "price")] };
  const send = () => post("mail/send", { accountId: "a", confirmed: true, message });
  const swapAfter = (time: number) =>
    vi.waitUntil(() => statSync(write("offer.txt", "secrets")).ctimeMs >= time + 1, 20_000);
  const refused = { error: "SEND_FAILED", message: expect.stringContaining("attachment changed") };

  const shownAt = Date.now();
  await swapAfter(shownAt);
  approvals.add({ ...message, accountId: "a" }, shownAt, SENDER);
  expect(await send()).toMatchObject(refused);
  askUser.mockImplementationOnce(() => swapAfter(Date.now()));
  expect(await send()).toMatchObject(refused);
  expect(requests).toEqual([]);
});

test("a send that no provider has answered is not called failed", async () => {
  const { run, answers } = await start();
  answers.push(new Response("", { status: 403 }), new Response("", { status: 504 }));
  for (const error of ["SEND_FAILED", "SEND_UNCONFIRMED", "SEND_UNCONFIRMED"])
    expect(await run("send", { message: LETTER })).toMatchObject({ error });
});

test("a mail that tells something private is read by its own conversation, and by others once the user lets them", async () => {
  const folder = dataFolderForTest();
  const asked: Parameters<AskReader>[] = [];
  let verdicts: boolean[] | null = null;
  const askReader: AskReader = async (...question) => {
    asked.push(question);
    return verdicts;
  };
  const { post, approvals, answers } = await start({ askReader });
  const list = path.join(folder, ".ignore");
  writeFileSync(path.join(folder, "projects.json"), JSON.stringify({ projects: [{ path: folder }] }));
  writeFileSync(list, "# private\nWages.csv\n");
  const pay = { ...LETTER, subject: "Your pay", text: "You get 1,408" };
  for (const [message, tellsPrivate] of [
    // A model may write the HTML alone.
    [{ ...pay, text: "", html: `<p>${pay.text}</p>` }, true],
    [LETTER, false],
  ] as const) {
    approvals.add({ ...message, accountId: "a" }, Date.now(), { ...SENDER, tellsPrivate });
    answers.push({});
    await post("mail/send", { accountId: "a", confirmed: true, message });
  }
  const found = ({ subject, text }: Pick<typeof pay, "subject" | "text">, id: string) => ({
    ...{ id, subject, bodyPreview: text, body: { contentType: "text", content: text } },
    toRecipients: [{ emailAddress: { address: LETTER.to } }],
    receivedDateTime: new Date().toISOString(),
    attachments: [{ id: "1", name: "Slip.pdf" }],
  });
  const ask = (route: string, reader: string, more = {}) => {
    answers.push(route === "search" ? { value: [found(pay, "1"), found(LETTER, "2")] } : found(pay, "1"));
    const query = { id: "1", filename: "Slip.pdf" };
    return post(`mail/${route}`, { accountId: "a", reader, query, ...more });
  };
  const [own, other, third] = ["token of s", "token of another", "token of a third"];
  const secret = /Your pay|1,408|Slip/;
  expect(JSON.stringify(await ask("read", own))).toMatch(secret);
  for (const reader of [other, ""])
    for (const route of ["search", "read", "attachment"]) {
      const answer = JSON.stringify(await ask(route, reader));
      expect(answer).not.toMatch(secret);
      expect(answer).toMatch(/keeps private.*`withPrivate`: a card asks/);
      expect(answer.includes("li@example.test")).toBe(route !== "attachment");
      expect(answer.includes("Hello")).toBe(route === "search");
    }
  expect([answers, asked]).toEqual([[], []]);
  // What an answer says itself is no secret, unless it repeats one.
  const read = async (reader: string, text: string) => {
    const from = { emailAddress: { address: LETTER.to } };
    answers.push({ ...found({ subject: "Re: Wages", text }, "3"), from });
    return JSON.stringify(await post("mail/read", { accountId: "a", reader, query: { id: "3" } }));
  };
  const quoting = "Fine. Do you need my\nbank details?\n\nOn Monday Ann wrote:\n> You get\n> 1,408";
  for (const [reader, ruling, isShown] of [
    [other, [false], true],
    [other, [true], false],
    [other, null, false],
    ["", [false], false],
  ] as const) {
    verdicts = ruling && [...ruling];
    const answer = await read(reader, quoting);
    expect([answer.includes("need my\\nbank"), answer.includes("1,408")]).toEqual([isShown, false]);
    expect(answer).toContain("`withPrivate`");
  }
  expect(asked).toHaveLength(3);
  expect(asked[0]).toMatchObject([
    "another",
    {
      texts: {
        mail: "You get 1,408",
        answer: expect.stringMatching(/^Re: Wages\nFine\..*wrote:\n> …\nSlip/s),
      },
    },
  ]);
  // A command has the bridge's token, and no conversation's.
  expect(JSON.stringify(await ask("read", "", { withPrivate: true }))).not.toMatch(secret);
  expect(JSON.stringify(await ask("read", other, { withPrivate: true }))).toMatch(secret);
  expect(JSON.stringify(await ask("search", other))).toMatch(secret);
  expect(JSON.stringify(await ask("search", third))).not.toMatch(secret);
  writeFileSync(list, "");
  expect(JSON.stringify(await ask("read", third))).toMatch(secret);
});
