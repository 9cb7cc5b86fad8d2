import { readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { useDataFolder } from "../config/data-folder-fixture.ts";
import { userDataPath } from "../config/index.ts";
import { Secrets } from "../secrets/index.ts";
import { WebCredentialStore } from "./credential-store.ts";
import type { PageLogin } from "./page-login.ts";
import { createRelogin } from "./relogin.ts";

useDataFolder();

const ANN = { domain: "crm.test", loginUrl: "https://crm.test/login", username: "ann", password: "walnut" };
let isLocked = false;
const reversed = (bytes: Uint8Array) => Buffer.from(bytes).reverse();
const secrets = new Secrets({
  seal: async (text) => (isLocked ? Promise.reject(new Error("locked")) : reversed(Buffer.from(text))),
  unseal: async (bytes) => reversed(bytes).toString(),
});
const store = new WebCredentialStore(secrets);
const credentialsFile = () => userDataPath("web-system-credentials.json");

beforeEach(() => {
  isLocked = false;
});

describe("stored logins", () => {
  test("a site has one, whose password is sealed and outlives a save without one", async () => {
    await store.saveCredential({ ...ANN, domain: "HTTPS://CRM.test:8443/home" });
    await store.saveCredential({ domain: "crm.test", username: "li", password: "" });
    expect(store.listCredentialsPublic()).toMatchObject([
      { id: "webcred-crm-test", loginUrl: ANN.loginUrl, username: "li", secretSet: true },
    ]);
    expect(await store.getCredentialWithSecret("crm.test")).toMatchObject({ password: "walnut" });
    expect(readFileSync(credentialsFile(), "utf8")).not.toMatch(/walnut|d2FsbnV0/);
    isLocked = true;
    expect(await store.saveCredential(ANN)).toMatchObject({ secretSet: false });
    await expect(store.saveCredential({ domain: " " })).rejects.toThrow("domain is required");
  });

  test("a damaged file costs none, and a subdomain never gets its parent's", async () => {
    await store.saveCredential(ANN);
    writeFileSync(credentialsFile(), '{"credentials": [');
    await store.saveCredential({ ...ANN, domain: "hr.crm.test" });
    const urls = ["https://a.hr.crm.test/", "https://www.crm.test/", "https://evilcrm.test/", "crm.test"];
    const found = urls.map((url) => store.findCredentialForUrl(url)?.domain);
    expect(found).toEqual(["hr.crm.test", "crm.test", undefined, undefined]);
  });

  test("two systems on one host have one each, also beside a login that an earlier version has saved", async () => {
    const at = (port: number, username: string) =>
      store.saveCredential({
        ...ANN,
        domain: `10.0.0.8:${port}`,
        loginUrl: `http://10.0.0.8:${port}/login`,
        username,
      });
    await at(8080, "ann");
    await at(8090, "li");
    await at(8080, "bo");
    await store.saveCredential({ domain: "10.0.0.8:8090", password: "chestnut" });
    const found = [8080, 8090, 8081].map(
      (port) => store.findCredentialForUrl(`http://10.0.0.8:${port}/`)?.username,
    );
    expect(found).toEqual(["bo", "li", "bo"]);
    expect(store.listCredentialsPublic().map(({ domain }) => domain)).toEqual(["10.0.0.8", "10.0.0.8:8090"]);
    expect(await store.getCredentialWithSecret("10.0.0.8:8090")).toMatchObject({ password: "chestnut" });
  });

  test.each([
    ["crm.test", "https://crm.test/login", "crm.test", "ann"],
    ["crm.test:8090", "https://crm.test:8443/login", "crm.test:8443", "li"],
  ])(
    "another address for that of %s keeps its name and password",
    async (domain, loginUrl, found, username) => {
      await store.saveCredential({ ...ANN, loginUrl: "http://crm.test/login" });
      await store.saveCredential({ ...ANN, loginUrl: "http://crm.test:8090/login", username: "li" });
      await store.saveCredential({ domain, loginUrl, password: "" });
      expect(store.listCredentialsPublic()).toHaveLength(2);
      expect(store.findCredentialForUrl(loginUrl)).toMatchObject({ domain: found, loginUrl, username });
      expect(await store.getCredentialWithSecret(found)).toMatchObject({ password: "walnut" });
    },
  );
});

describe("signing in again", () => {
  const sessionFile = () => userDataPath("web-sessions", "crm.json");
  const answer = (status: number, headers: Record<string, string>, body = "") =>
    new Response(body, { status, headers: { "set-cookie": "sid=anonymous", ...headers } });

  const onPage = vi.fn<PageLogin>(async () => "refused");

  /** An address for programs shows no page. */
  const fetchOf = (answers: Response[], page?: Response) =>
    vi.fn(async (url: unknown, request?: RequestInit) => {
      const isPage = request?.method === "GET" && url === ANN.loginUrl;
      return (isPage ? (page ?? answer(405, {})) : answers.shift()) ?? answer(404, {});
    });

  async function relogin(answers: Response[], more = {}, page?: Response) {
    await store.saveCredential(ANN);
    const fetch = fetchOf(answers, page);
    const request = { url: "https://crm.test/list", sessionStatePath: sessionFile(), ...more };
    const reply = await createRelogin(store, fetch, onPage)(request);
    return {
      reply,
      sent: fetch.mock.calls.filter(([url, options]) => url !== ANN.loginUrl || options?.body),
    };
  }

  test("keeps the cookie that a form login sets on its redirect, for the owner only", async () => {
    const { reply, sent } = await relogin(
      [answer(302, { location: "/home", "set-cookie": "sid=a=b; Path=/" }), new Response("<h1>Home</h1>")],
      { loginSpec: { contentType: "FORM", extraFields: { note: "a &b" } } },
    );
    expect(reply).toEqual({ ok: true, updated: 1 });
    expect(sent).toMatchObject([
      [ANN.loginUrl, { method: "POST", body: "username=ann&password=walnut&note=a+%26b" }],
      ["https://crm.test/home", { method: "GET", headers: { cookie: "sid=a=b" } }],
    ]);
    expect(JSON.parse(readFileSync(sessionFile(), "utf8")).cookies).toMatchObject([{ value: "a=b" }]);
    if (process.platform !== "win32") expect(statSync(sessionFile()).mode & 0o077).toBe(0);
  });

  test("fills in the form of a sign-in page, with its token, and sends it nowhere else", async () => {
    const page = (action: string) =>
      answer(
        200,
        { "set-cookie": "sid=before" },
        `<form method=post action="/search"><input name=q></form>
        <form method="post" action="${action}"><input type=hidden name="csrf" value="a&amp;b">
        <input type="email" name="user[mail]"><input type="password" name="user[pw]"><input type=checkbox name=stay></form>`,
      );
    const answers = [answer(302, { location: "/home", "set-cookie": "sid=after" }), new Response("<h1>Home")];
    const { reply, sent } = await relogin(answers, {}, page("/sessions"));
    expect(reply).toEqual({ ok: true, updated: 1 });
    expect(sent[0]).toMatchObject([
      "https://crm.test/sessions",
      { method: "POST", headers: { cookie: "sid=before", referer: ANN.loginUrl } },
    ]);
    const filled = [
      ["csrf", "a&b"],
      ["user[mail]", "ann"],
      ["user[pw]", "walnut"],
    ];
    expect([...new URLSearchParams(String(sent[0]?.[1]?.body))]).toEqual(filled);
    expect((await relogin([], {}, page("https://other.test/in"))).sent).toEqual([]);
    const withoutCookie = await relogin(
      [new Response('{"token":"t"}')],
      {},
      answer(200, {}, "<p>An API</p>"),
    );
    expect(withoutCookie.reply).toEqual({ ok: true, updated: 0 });
  });

  test.each([
    ["a refusal", answer(401, {}), 401],
    ["the form again", answer(200, {}, '<form><input name="p" type="password">'), 200],
    ["the shell of a single page", answer(200, {}, '<!doctype html><div id="app">'), 200],
    ["a refusal in JSON", answer(200, {}, '{"code":401,"msg":"wrong"}'), 200],
    ["a redirect to a stranger", answer(307, { location: "https://other.test/in" }), 307],
    ["a redirect to plain http", answer(307, { location: "http://crm.test/in" }), 307],
  ])("%s is no login", async (_name, given, status) => {
    const { reply, sent } = await relogin([given]);
    expect(reply).toEqual({ ok: false, code: "RELOGIN_FAILED", status });
    expect(sent).toHaveLength(1);
    expect(() => statSync(sessionFile())).toThrow();
  });

  test("a page that scripts make is left to a browser, whose whole session is kept", async () => {
    const page = () => answer(200, {}, '<div id="app"></div><script src="app.js"></script>');
    const origin = "https://crm.test";
    const storage = (value: string) => [{ origin, localStorage: [{ name: "token", value }] }];
    for (const token of ["old", "new"]) {
      onPage.mockResolvedValueOnce({ cookies: [], origins: storage(token) });
      expect(await relogin([], {}, page())).toEqual({ reply: { ok: true, updated: 1 }, sent: [] });
    }
    expect(JSON.parse(readFileSync(sessionFile(), "utf8")).origins).toEqual(storage("new"));
    onPage.mockResolvedValueOnce("wants more");
    expect((await relogin([], {}, page())).reply).toMatchObject({ ok: false, code: "RELOGIN_WANTS_MORE" });
  });

  test("calls at one time share a login, and a refused password is not tried again until it is saved anew", async () => {
    vi.useFakeTimers({ toFake: ["Date"] });
    onTestFinished(() => void vi.useRealTimers());
    await store.saveCredential(ANN);
    const statuses = [503, 401, 200, 200];
    const fetch = vi.fn(async (_url: unknown, request?: RequestInit) =>
      answer(request?.method === "GET" ? 405 : (statuses.shift() ?? 0), {}),
    );
    const signIn = createRelogin(store, fetch, onPage);
    const again = async () => (await signIn({ url: "https://crm.test/list" })).ok;
    expect([await again(), await again(), await again()]).toEqual([false, false, false]);
    expect(fetch).toHaveBeenCalledTimes(4);
    vi.advanceTimersByTime(1000);
    await store.saveCredential(ANN);
    expect([...(await Promise.all([again(), again()])), await again()]).toEqual([true, true, true]);
    expect(fetch).toHaveBeenCalledTimes(8);
  });

  test("the caller chooses neither a stranger for the password nor a file outside the sessions", async () => {
    for (const url of ["https://evilcrm.test/login", "http://crm.test/login"])
      expect(await relogin([], { loginSpec: { url } })).toMatchObject({ reply: { status: 0 }, sent: [] });
    for (const file of ["../state.json", "deep/state.json", "state.txt"]) {
      const sessionStatePath = path.join(userDataPath("web-sessions"), file);
      await expect(relogin([], { sessionStatePath })).rejects.toThrow("directly in web-sessions");
    }
    expect((await relogin([], { url: "https://other.test" })).reply).toMatchObject({ code: "NO_CREDENTIAL" });
  });
});
