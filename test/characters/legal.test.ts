/*
 * Drives the whole application through one conversation, with a scripted gateway as the model and
 * a local service that hands out the law texts. First an ordinary turn shows that the legal search
 * is not offered. Then the official character is activated and the service refuses the texts once,
 * so the question must stay out of the gateway. Sending the same question again gets the texts,
 * and the search result must quote the law and its pack version.
 */
import { expect, onTestFinished, test } from "vitest";
import { success } from "../../src/local-service/index.ts";
import { legalPack } from "../../src/main/legal-kb/testing/pack.ts";
import { endRun, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";
import { refuse, startService } from "../bench/service.ts";
import { untilQuiet } from "../bench/story.ts";

const ARTIFACT = "/api/legal-kb/artifact";

test("the legal counsel does not answer without its law texts, and cites them once it has them", async () => {
  const { bytes, artifact } = await legalPack("2026.1");
  const gateway = await startGateway();
  const service = await startService({
    routes: {
      [`POST ${ARTIFACT}`]: ({ baseUrl }) =>
        success({ artifact: { ...artifact, url: `${baseUrl}/downloads/law` } }),
      "GET /downloads/law": () => ({ bytes, mediaType: "application/zip" }),
    },
  });
  const app = await startApplication({ gatewayUrl: gateway.url, env: service.env });
  onTestFinished(() => endRun(app, gateway, service));
  const { page } = app;
  const sessionId = await app.activeSessionId();
  // Looks at the latest recorded turn, so a turn with a list of tools must have reached the
  // gateway before this is called.
  const offersSearch = () =>
    JSON.stringify(gateway.turns().at(-1)?.body.tools).includes("tovix_legal_search");

  // Without law texts a search would only fail.
  gateway.reply("Here it is.");
  await app.say("Write a contract with the hotel");
  await expect.poll(() => gateway.turns().length).toBe(1);
  await untilQuiet(app, sessionId);
  expect(offersSearch()).toBe(false);

  // The service switches characters on just after the window has opened.
  await expect
    .poll(() => page.evaluate(() => globalThis.assistantClient.characterWorlds.listOfficialCharacters()))
    .toMatchObject({ ok: true });
  await page.locator("#sessionRoleBanner").click();
  await page.locator("#characterManageBtn").click();
  await page.locator('[data-entity-id="official:tovix-cn-legal-counsel"]').click();
  await page.locator("[data-library-activate]").click();
  await expect.poll(() => page.locator("#sessionRoleBanner").innerText()).toMatch(/legal/i);

  // What the local service answers, where no service is set.
  service.next(ARTIFACT, refuse("NO_SERVICE_URL", 404));
  await app.say("How long may a probation last?");
  await expect.poll(() => page.locator("body").innerText()).toContain("it needs law texts");
  await untilQuiet(app, sessionId);
  // Still the one turn from the hotel question: the refused question did not get to the model.
  expect(gateway.turns()).toHaveLength(1);
  // The words are back in the prompt, which is why pressing Enter below is enough to send them
  // again.
  await expect.poll(() => page.locator("#promptInput").inputValue()).toBe("How long may a probation last?");

  // Two replies for one question: the model first calls the search, then answers. That takes the
  // count of turns from 1 to 3.
  gateway.reply(
    [{ tool: "tovix_tool_broker_tovix_legal_search", input: { query: "试用期不得超过" } }],
    "Six months.",
  );
  await page.locator("#promptInput").press("Enter");
  await expect.poll(() => gateway.turns().length, { timeout: 60_000 }).toBe(3);
  expect(offersSearch()).toBe(true);
  // The third request ends with what the search returned, so this checks the tool's own text and
  // not the scripted answer.
  const cited = String(gateway.turns()[2]?.body.messages.at(-1)?.content);
  expect(cited).toContain("第十九条");
  expect(cited).toContain("2026.1");
});
