/*
 * Checks how the service client reaches a service: which address it asks, when it turns to
 * another, how it signs and when it gives up. Benches play the remote services, and their asked
 * lists prove what was sent and, as often, what was not. Installations keep the device, the policy
 * and the sign-in on disk, so a further start with other settings shows what belongs to which
 * service. Without a configured service a local one on the loopback address answers instead.
 */
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { expect, onTestFinished, test, vi } from "vitest";
import { success } from "../../src/local-service/index.ts";
import { Secrets } from "../../src/main/secrets/index.ts";
import { listenOnLoopback } from "../../src/shell/loopback/index.ts";
import { hangUp, refuse, SMS_CODE, tamper } from "../bench/service.ts";
import { benchService, installation } from "./installation.ts";

const BOOTSTRAP = "/api/client/bootstrap";

test("without a service the local one answers: on this machine, without the key store, at any port", async () => {
  const home = installation();
  const keyStore = { seal: vi.fn(), unseal: vi.fn() };
  // The spy records the calls and still lets them through, so the local service really answers.
  const sent = vi.spyOn(globalThis, "fetch");
  onTestFinished(() => sent.mockRestore());
  const off = { account: false, accountLogin: false, usage: true };

  // Both rounds share one home: the first finds no stored policy and uses the default, the second
  // reads what the first one's bootstrap left in the cache.
  for (const source of ["default", "cache"]) {
    const service = home.start({}, new Secrets(keyStore));
    expect(service.getClientPolicy()).toMatchObject({ source, features: off });
    expect(await service.refreshClientBootstrap()).toMatchObject({ ok: true, features: off });
    expect(await service.registerDevice()).toMatchObject({ ok: true });
    expect(await service.refreshRemoteConfig()).toMatchObject({ ok: true });
    expect(service.getRemoteCharacterWorldsPolicySync()?.enabled).toBe(true);
    expect(service.getRemoteModelCatalogStateSync().status).toBe("unavailable");
    expect((await service.proxyAwareFetch(`${service.getServiceSettings().apiBaseUrl}/health`)).ok).toBe(
      true,
    );
    const refused = [service.sendSmsCode("1"), service.reportUsage({}), service.latestRelease("linux", "1")];
    for (const answer of refused) expect(await answer).toMatchObject({ ok: false, error: "NO_SERVICE_URL" });
  }
  expect(keyStore.seal).not.toHaveBeenCalled();
  const addresses = sent.mock.calls.map(([url]) => new URL(String(url)));
  expect(new Set(addresses.map(({ hostname }) => hostname))).toEqual(new Set(["127.0.0.1"]));
  // The address alone is not enough: a bare request without what the client adds is refused.
  expect((await fetch(new URL("/health", addresses[0]))).status).toBe(403);
});

test("a sign-in code follows no redirection", async () => {
  const other = await benchService();
  const login = "/api/auth/sms/login";
  const front = await listenOnLoopback(
    createServer((_request, response) => response.writeHead(307, { location: other.url + login }).end()),
  );
  onTestFinished(front.close);
  const service = installation().start({
    ...other.env,
    TOVIX_SERVICE_API_BASE_URL: `http://127.0.0.1:${front.port}`,
  });
  const answer = await service.serviceFetch(login, {
    method: "POST",
    body: JSON.stringify({ code: SMS_CODE }),
  });
  expect([answer, other.asked(login)]).toEqual([
    { ok: false, error: "SERVICE_REQUEST_FAILED", status: 307 },
    [],
  ]);
});

test("what one service handed out is not taken for another's, nor sent to it", async () => {
  const [first, second] = [await benchService(), await benchService()];
  const home = installation();
  const signedIn = home.start(first.env);
  await signedIn.refreshClientBootstrap();
  await signedIn.registerDevice();
  await signedIn.loginWithSms({ phone: "1", code: SMS_CODE });
  await signedIn.refreshRemoteConfig();
  await expect.poll(() => home.stored("remote-config-cache.json")).not.toBe("");

  // Tries the same files with the local service and with a second remote one; neither may take
  // over the sign-in, the policy or the models of the first.
  for (const env of [{}, second.env]) {
    const other = home.start(env);
    expect(await other.accessTokenForService()).toMatchObject({ error: "ACCOUNT_LOGIN_REQUIRED" });
    await other.testConnection();
    expect(other.getClientPolicy().source).toBe("default");
    expect(other.getRemoteModelCatalogStateSync().status).toBe("unavailable");
  }
  // Going back finds everything again, so the detour has put the first service's state aside
  // without erasing it.
  const back = home.start(first.env);
  expect(back.accountStatus().loggedIn).toBe(true);
  await expect.poll(back.hasRemoteModelCatalogSync).toBe(true);
});

test("a service at a plain http address is sent nothing", async () => {
  const service = installation().start({ TOVIX_SERVICE_API_BASE_URL: "http://service.invalid" });
  expect(await service.sendSmsCode("1")).toEqual({ ok: false, error: "INSECURE_SERVICE_URL" });
  expect(service.getServiceSettings().apiBaseUrl).toBe("");
});

test("an edge that is silent is made up for by the primary base, for what may be sent twice", async () => {
  const [edge, primary] = [await benchService(), await benchService()];
  const home = installation();
  // For this edition the client asks the uae base first and holds the china base in reserve.
  const edition = { id: "overseas", serviceRegions: { china: primary.url, uae: edge.url } };
  writeFileSync(home.fileOf("edition.json"), JSON.stringify(edition));
  const service = home.start({ TOVIX_APP_EDITION_FILE: home.fileOf("edition.json") });

  // The first registration gets no answer and moves on to the primary. The second gets a 503,
  // which is an answer, so it is returned as it is and the primary is still asked just once.
  edge.next("/api/devices/register", hangUp, refuse("BUSY", 503));
  expect(await service.registerDevice()).toMatchObject({ ok: true });
  expect(await service.registerDevice()).toEqual({ ok: false, error: "BUSY", status: 503 });
  expect(primary.asked("/api/devices/register")).toHaveLength(1);
  // A report whose connection broke may have been counted already; sending it to the primary could
  // count it twice.
  edge.next("/api/usage/report", hangUp);
  const unanswered = {
    ok: false,
    error: "SERVICE_REQUEST_FAILED",
    detail: expect.stringContaining("closed"),
  };
  expect(await service.reportUsage({})).toEqual(unanswered);
  expect(primary.asked("/api/usage/report")).toEqual([]);

  edge.next(BOOTSTRAP, hangUp);
  // The primary's answer names the edge as the base, yet the result must give the base that really
  // answered.
  primary.next(BOOTSTRAP, tamper({ apiBaseUrl: edge.url }));
  expect(await service.refreshClientBootstrap()).toMatchObject({
    apiBaseUrl: primary.url,
    edgeFallbackFrom: edge.url,
  });
  expect(await service.testConnection()).toMatchObject({ ok: true });
  expect(await service.refreshClientBootstrap()).not.toHaveProperty("edgeFallbackFrom");
  expect(service.getServiceSettings().apiBaseUrl).toBe(edge.url);

  // A failed refresh is reported to its caller, but the policy from the earlier bootstrap stays in
  // force.
  edge.next(BOOTSTRAP, refuse("BUSY", 503));
  const failed = await service.refreshClientBootstrap({ force: true });
  expect(failed).toMatchObject({ ok: false, error: "BUSY", apiBaseUrl: edge.url });
  expect(service.getClientPolicy().ok).toBe(true);
});

test("a request that gets no answer ends after 15 seconds", async () => {
  const bench = await benchService();
  const service = installation(bench.env).start();
  // Done while the timers are real, so that the faked clock touches only the request under test.
  await service.registerDevice();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  bench.next("/health", () => {
    // Runs when the request has arrived, with its time limit already started. Moving the clock by
    // 15 seconds fires that limit without a real wait, and the promise returned next never
    // answers.
    vi.advanceTimersByTime(15_000);
    return new Promise(() => undefined);
  });
  expect(await service.testConnection()).toMatchObject({ ok: false, detail: "No answer in 15 s." });
});

test("the device signs with one key: across restarts, beside a locked key store, and until it is rotated", async () => {
  const echo = ({ params }: { params: object }) => success({ params });
  const bench = await benchService({
    routes: { "POST /api/apps/:id/download": echo, "GET /api/releases/latest": echo },
  });
  const home = installation(bench.env);
  const first = home.start();
  // Two first requests at once must agree on one key; if each made its own, one of them would sign
  // with a key the service does not know.
  await Promise.all([first.registerDevice(), first.testConnection()]);
  const stored = home.stored("device-state.json");
  expect(stored).not.toContain("PRIVATE KEY");

  const service = home.start();
  // The id holds a space and a slash. It comes back whole only if it travels encoded as a single
  // path segment.
  expect(await service.workspaceAppDownload("a b/c")).toMatchObject({ json: { params: { id: "a b/c" } } });
  expect(await service.latestRelease("linux-x64", "1")).toMatchObject({ ok: true });
  await service.reportUsage({ deviceId: "another" });
  // The device id given by the caller is overruled by the stored one.
  expect(bench.asked("/api/usage/report")[0]?.body).toMatchObject({ deviceId: JSON.parse(stored).deviceId });

  // A start that cannot open the stored key gets its signature refused, but must leave the file
  // alone: the comparison with stored below still has to hold.
  home.keyStore.locked = true;
  expect(await home.start().testConnection()).toMatchObject({ error: "DEVICE_SIGNATURE_INVALID" });
  home.keyStore.locked = false;
  bench.next("/api/devices/rotate-key", refuse("BUSY", 503));
  expect(await service.rotateDeviceKeypair()).toMatchObject({ ok: false });
  // The new key may replace the old one only after the service has accepted it, or a refused
  // rotation would leave the device with a key nobody knows.
  expect(home.stored("device-state.json")).toBe(stored);

  expect(await service.rotateDeviceKeypair()).toMatchObject({ ok: true });
  expect(home.stored("device-state.json")).not.toBe(stored);
  // The running service has to switch to the new key as well as a fresh start that reads it from
  // disk.
  for (const run of [service, home.start()]) expect(await run.testConnection()).toMatchObject({ ok: true });
});

test("an attachment goes unsigned to where its grant says", async () => {
  const bench = await benchService();
  const service = installation(bench.env).start();
  const grant = {
    token: "t0ken",
    key: "k",
    uploadUrl: `${bench.url}/store`,
    publicUrl: "https://files.test/k",
  };
  const file = { name: "a.png", mimeType: "image/png", sizeBytes: 3, data: new TextEncoder().encode("abc") };
  // Two answers in order: the first upload succeeds, the second is refused as too large.
  bench.next(
    "/store",
    () => success(),
    () => ({ json: { error: "TOO_LARGE" }, status: 413 }),
  );

  const uploaded = await service.uploadFeedbackAttachment(grant, file);
  expect(uploaded).toMatchObject({ ok: true, attachment: { url: grant.publicUrl, width: null } });
  const [request] = bench.asked("/store");
  // The s flag lets the dots run across the line breaks of the multipart body. The pattern also
  // fixes the order: token, key, then the file.
  expect(request?.body).toMatch(/t0ken.*name="key".*filename="a\.png".*image\/png.*abc/s);
  // The upload address comes from the grant and need not be the service, so the device signature
  // stays out.
  expect(request?.headers).not.toHaveProperty("x-tovix-signature");
  expect(await service.uploadFeedbackAttachment(grant, file)).toEqual({
    ok: false,
    error: "TOO_LARGE",
    status: 413,
  });
});
