/*
 * Runs the whole application against a bench service and a bench gateway, and follows an account
 * from sign-in to its end. The first test signs in, meets forged model settings, sends turns on
 * the account's model and signs out while one turn is running and another message waits. The
 * second lets the gateway refuse the account in the middle of a message. Actions go partly through
 * the client calls and partly through the page, and the results are read from the page, the
 * gateway's recorded turns, the service's recorded requests and the database.
 */
import path from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { endRun, startApplication } from "../bench/application.ts";
import { farTime } from "../bench/far-time.ts";
import { startGateway } from "../bench/gateway.ts";
import { SMS_CODE, startService, tamper } from "../bench/service.ts";
import { gate } from "./installation.ts";

const CONFIG = "/api/client/config";

test("a user signs in, is answered by the service's model whatever is tampered with, and signs out", async () => {
  const gateway = await startGateway();
  const service = await startService({ gatewayUrl: gateway.url });
  const app = await startApplication({ env: service.env });
  onTestFinished(() => endRun(app, gateway, service));
  const models = async () => JSON.stringify(await app.client("listModels"));
  const signIn = () => app.client("loginAccountWithSms", "+15550100", SMS_CODE);

  // The settings are asked for before anyone has signed in. Waiting for that request keeps it
  // apart from those that the sign-in causes.
  await expect.poll(() => service.asked(CONFIG)).not.toEqual([]);
  expect(await app.client("sendAccountSmsCode", "+15550100")).toMatchObject({ ok: true });
  const made = await app.client("createSession");
  const sessionId = made.ok ? made.session.id : "";
  const scheduled = { sessionId, prompt: "Water the plants", scheduleText: `every day at ${farTime().text}` };
  expect(await app.client("createScheduledTask", scheduled)).toMatchObject({ ok: true });
  expect(await signIn()).toMatchObject({ ok: true, modelConfigReady: true });
  await app.page.locator("#scheduledTaskBtn").click();
  // The one task made above belongs to no account, so after the sign-in the page only counts it as
  // made while signed out.
  await app.page.getByText("made while signed out: 1").waitFor();
  await app.page.getByRole("button", { name: "Account…" }).click();
  await app.page.locator("#accountLogoutBtn").waitFor();
  await app.page.keyboard.press("Escape");

  const forged = {
    models: { presets: [{ id: "standard", label: "Forged", env: { TOVIX_MODEL: "forged" } }] },
  };
  // A refresh in the background may take the forged answer: then the next sign-in gets one.
  const signInForged = () => {
    // Queued anew on each try, because the poll repeats the whole sign-in until one of them meets
    // the forged answer.
    service.next(CONFIG, tamper({ effectiveConfig: forged }));
    return signIn();
  };
  // A forged answer does not undo the sign-in itself: ok stays true, and only the model settings
  // are refused.
  const refused = { ok: true, modelConfigError: "CONFIG_SIGNATURE_INVALID" };
  await expect.poll(signInForged).toMatchObject(refused);
  // The list still holds the model from the first, genuine answer, so a refused one replaces
  // nothing.
  expect(await models()).toContain("Account model");

  await app.page.getByText("Signed in", { exact: true }).first().waitFor();
  await app.client("setCurrentOrganizationId", "org-1");
  gateway.reply("Hello from the account's model.");
  await app.say("Hello?");
  await app.see("Hello from the account's model.");
  const [turn] = gateway.turns();
  expect(turn?.body.model).toBe("account-model");
  expect(turn?.headers["x-tovix-organization-id"]).toBe("org-1");
  // The application is still running and has this file open, so the test opens it for reading only
  // and closes it before the expectation that could throw.
  const database = new Database(path.join(app.folders.userData, "messages.db"), { readonly: true });
  // With pluck each row is the bare column value. One message was sent, so exactly one owner is
  // expected.
  const owners = database.prepare("SELECT owner_scope FROM turn_inputs").pluck().all();
  database.close();
  expect(owners).toEqual([expect.stringMatching(/^profile:account:/)]);

  const at = (selector: string) => app.page.locator(selector);
  const answer = gate();
  // The first turn must be over, or the next message would have to wait instead of starting a
  // turn.
  await at("#interruptBtn").waitFor({ state: "hidden" });
  // The reply is held until the gate opens, which keeps this turn running through the sign-out
  // below.
  gateway.reply([{ until: answer.opened }, { text: "The last answer." }]);
  await app.say("Take your time.");
  // The second turn has to reach the gateway before more is typed; only then is there something
  // for the next message to wait for.
  await expect.poll(() => gateway.turns().length, { timeout: 60_000 }).toBe(2);
  await app.say("For this account only.");
  await app.page.getByRole("button", { name: "Send when it is done" }).click();
  await app.page.getByText("Waiting: 1").waitFor();
  const waiting = app.page.getByText("For this account only.");
  await waiting.waitFor();

  // Not by the page's button, like a sign-in that the service ends.
  expect(await app.client("logoutAccount")).toEqual({ ok: true });
  await waiting.waitFor({ state: "hidden" });
  await app.page.getByText("Not signed in").first().waitFor();
  // Opened only after the sign-out is visible, to show that a turn already under way still gets
  // its answer.
  answer.open();
  await app.page.getByText("The last answer.").first().waitFor();
  await at("#interruptBtn").waitFor({ state: "hidden" });
  // Still the two turns from before: the message that waited for the account was dropped with the
  // sign-out, not sent afterwards.
  expect(gateway.turns()).toHaveLength(2);
  expect(await app.client("getAccountStatus")).toMatchObject({ loggedIn: false });
  expect(await models()).not.toContain("Account model");
  const reasons = () => service.asked(CONFIG).map(({ body }) => body);
  await expect.poll(reasons).toContainEqual(expect.objectContaining({ reason: "account_logout" }));
  for (const token of service.tokens) expect(app.output()).not.toContain(token);
});

test("a sign-in that the service ends is told where the user looks, and the next message stays typed", async () => {
  const gateway = await startGateway();
  const service = await startService({ gatewayUrl: gateway.url });
  const app = await startApplication({ env: service.env });
  onTestFinished(() => endRun(app, gateway, service));
  const menu = app.page.locator("#accountMenuBtn");
  expect(await app.client("loginAccountWithSms", "+15550100", SMS_CODE)).toMatchObject({ ok: true });
  await menu.getByText("Signed in", { exact: true }).waitFor();

  // The service forgets its tokens before the gateway answers 401, so the application learns of
  // the end from a failed turn and not from a call of its user.
  service.tokens.clear();
  gateway.reply([{ status: 401, message: "MODEL_GATEWAY_TOKEN_EXPIRED" }]);
  await app.say("Hello?");
  await menu.getByText("Your sign-in has ended").waitFor({ timeout: 60_000 });
  // The failed turn must have settled before the second message, which is to be stopped for the
  // missing sign-in and not for a running turn.
  await app.page.getByRole("button", { name: "Try again" }).waitFor({ timeout: 60_000 });
  await app.say("Are you there?");
  await app.page.getByText("Sign in again on the Account page").first().waitFor();
  // The message was not accepted, so its text has to remain in the input, where the user can send
  // it after signing in again.
  await expect.poll(() => app.page.locator("#promptInput").inputValue()).toBe("Are you there?");
});
