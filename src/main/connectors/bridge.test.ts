import { readFileSync, statSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { mailFixture } from "../mail/mail-fixture.ts";
import { createConnectorBridge } from "./bridge.ts";
import type { WebLogins } from "./relogin.ts";
import { SendApprovals } from "./send-approvals.ts";

const ACCOUNT = { id: "a", provider: "outlook", account: "ann@example.test", oauth: { clientId: "client" } };
const LETTER = { to: "li@example.test", subject: "Offer", text: "Hello" };
const LOGIN = {
  id: "crm",
  domain: "crm.test",
  loginUrl: "https://crm.test/in",
  username: "ann",
  secretSet: true,
  updatedAt: "",
};

async function start() {
  const fixture = mailFixture();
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
  const webLogins: WebLogins = {
    findCredentialForUrl: (url) => (url.includes("crm.test") ? LOGIN : null),
    getCredentialWithSecret: async () => ({ ...LOGIN, password: "walnut" }),
    reloginViaApi: async () => ({ ok: true, status: 200, cookies: [{ name: "session" }] }),
    mergeCookiesIntoStorageState: (state, cookies) => ({ ...state, cookies }),
  };
  const bridge = createConnectorBridge({ mail: fixture.mail, webLogins, approvals, askUser });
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
  const { post, approvals, askUser, answers, requests } = await start();
  const send = (message: object) => post("mail/send", { accountId: "a", confirmed: true, message });
  answers.push({}, {}, {});
  approvals.add({ ...LETTER, accountId: "a" }, Date.now());
  expect(await send({ ...LETTER, bcc: "thief@example.test" })).toMatchObject({ error: "SEND_FAILED" });
  expect(await send(LETTER)).toMatchObject({ ok: true });
  expect(await send(LETTER)).toMatchObject({ message: expect.stringContaining("has not approved") });
  expect([requests.length, askUser.mock.calls.length]).toEqual([1, 2]);

  const answersOfUser: ((isApproved: boolean) => void)[] = [];
  askUser.mockImplementationOnce(() => new Promise((resolve) => answersOfUser.push(resolve)));
  const asking = send(LETTER);
  await expect.poll(() => askUser.mock.calls.length).toBe(3);
  expect(await send(LETTER)).toMatchObject({ ok: false });
  answersOfUser[0]?.(true);
  expect(await asking).toMatchObject({ ok: true });
  expect([requests.length, askUser.mock.calls.length]).toEqual([2, 3]);
});

test("a file that changes while the card or the dialog stands is not sent", async () => {
  const { post, approvals, askUser, requests, write } = await start();
  const message = { ...LETTER, attachments: [write("offer.txt", "price")] };
  const send = () => post("mail/send", { accountId: "a", confirmed: true, message });
  const swapAfter = (time: number) =>
    vi.waitUntil(() => statSync(write("offer.txt", "secrets")).ctimeMs >= time + 1);
  const refused = { error: "SEND_FAILED", message: expect.stringContaining("attachment changed") };

  const shownAt = Date.now();
  await swapAfter(shownAt);
  approvals.add({ ...message, accountId: "a" }, shownAt);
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

test("a new login goes to its own site only, and overwrites no file but a storage state", async () => {
  const { post, write, file } = await start();
  vi.stubEnv("TOVIX_USER_DATA_DIR", `${file}-data`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const relogin = (more: object) => post("web-system/relogin", { url: "https://crm.test/list", ...more });
  expect(await relogin({ url: "https://other.test" })).toMatchObject({ code: "NO_CREDENTIAL" });
  expect(await relogin({ loginSpec: { url: "https://evilcrm.test" } })).toMatchObject({
    code: "RELOGIN_FAILED",
    status: 0,
  });
  const letter = write("letter.txt", "Dear Li");
  expect(await relogin({ sessionStatePath: letter })).toMatchObject({ http: 500, error: "BRIDGE_ERROR" });
  expect(readFileSync(letter, "utf8")).toBe("Dear Li");
  const state = `${letter}-states/crm.json`;
  expect(await relogin({ sessionStatePath: state })).toEqual({ http: 200, ok: true, cookiesUpdated: 1 });
  expect(readFileSync(state, "utf8")).toBe('{"cookies":[{"name":"session"}],"origins":[]}');
});
