/*
 * Checks what a user without an online service is offered after a failed turn. The gateway refuses
 * one message, the button on that answer opens the diagnostics, and the feedback and contact calls
 * are then tried directly. The application and the gateway come from a shared desk.
 */
import { expect, test } from "vitest";
import { beginConversation } from "../page/desk.ts";
import { app, gateway } from "../page/one-desk.ts";

const WAIT = { timeout: 90_000 };

test("without a service, a failed turn leads to diagnostics that run, and nothing claims to be sent", async () => {
  await beginConversation(app.page, "Trouble");
  const at = (selector: string) => app.page.locator(selector);
  // Diagnostics send the model the text "ping", which tells their requests from the turns of the
  // conversation.
  const pings = () => gateway.requests.filter(({ userText }) => userText === "ping");

  gateway.reply([{ status: 400, message: "Not today" }]);
  await app.say("Hello");
  await at(".assistant-diagnose-btn").waitFor(WAIT);
  // The failure alone starts no diagnostics and raises no banner; the click below makes the one
  // ping.
  expect([pings().length, await at(".startup-health-banner").count()]).toEqual([0, 0]);

  await at(".assistant-diagnose-btn").click();
  await at("#supportDiagnosticsList").waitFor(WAIT);
  expect([pings().length, await at("#supportDiagnosticsList li").count()]).toEqual([1, 10]);
  // The applications of other tests may run beside this one.
  const found = at("#supportDiagnosticsList li:not(.is-ok)").filter({ hasNotText: "Other copies of Tovix" });
  // Comparing texts instead of a count makes a failure show which rows were not in order.
  expect(await found.allInnerTexts()).toEqual([]);
  expect(await at(".settings-body").innerText()).toContain("not connected to an online service");

  expect(await at("[data-settings-link]").allInnerTexts()).toEqual(["Diagnostics", "About"]);
  const image = { name: "a.png", mimeType: "image/png", sizeBytes: 1, data: new Uint8Array(1) };
  const answers = [
    await app.client("submitFeedback", { email: "a@b.c", message: "It broke", attachments: [image] }),
    await app.client("submitContact", { name: "Ann", email: "a@b.c", message: "Call me back" }),
  ];
  expect(answers).toMatchObject(Array(2).fill({ ok: false, error: "NO_SERVICE_URL" }));
}, 240_000);
