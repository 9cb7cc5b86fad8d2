/*
 * Starts the application with its starter skills and follows what the model is told about them.
 * The model first reads one skill's guide, then one skill is switched off for the conversation and
 * another uninstalled, and the next request must reflect both. Everything is judged by the
 * messages of the last turn that the gateway recorded.
 */
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { endRun, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";

test("a first start has the office skills, the model is told of them, and reads one without a card", async () => {
  const gateway = await startGateway();
  const app = await startApplication({ gatewayUrl: gateway.url, hasStarterSkills: true });
  onTestFinished(() => endRun(app, gateway));
  const { page } = app;
  const lastRequest = () => JSON.stringify(gateway.turns().at(-1)?.body.messages);
  const converse = async (answer: string) => {
    gateway.reply(answer);
    await app.say("Go on.");
    await app.see(answer);
    // The answer can be visible before the turn has ended, so the next message waits for the
    // button to go.
    await page.locator("#interruptBtn").waitFor({ state: "hidden" });
  };

  const sessionId = await app.activeSessionId();
  await app.client("setSessionPermission", sessionId, "plan");
  const filePath = path.join(app.folders.userData, "tovix-config", "skills", "tovix-xlsx", "SKILL.md");
  // Queued before the final answer that converse adds: one user message thus leads to two
  // requests, the read and then the answer. The last request therefore carries the guide's text.
  gateway.reply([{ tool: "read", input: { filePath } }]);
  await converse("I have read it.");
  for (const words of ["## Workbench Rules", "**tovix-docx", filePath, "Write what is derived as a formula"])
    expect(lastRequest()).toContain(words);

  await page.locator("#sessionSkillsBtn").click();
  await page.locator("#sessionSkillsPopover").getByLabel("Word Documents").click();
  await page.locator("#sessionSkillsResetBtn").waitFor();
  await page.keyboard.press("Escape");
  await page.locator("#settingsBtn").click();
  await page.locator("nav [data-settings-page=skills]").click();
  await page.locator("#skillsSearchInput").fill("tovix-pptx");
  await page.getByRole("button", { name: "Uninstall" }).click();
  await page.locator("#skillsAvailableList [data-skill-id=tovix-pptx]").waitFor();
  await page.locator("#settingsCloseBtn").click();
  await converse("With fewer skills now.");
  expect(lastRequest()).toContain("I have read it.");
  expect(lastRequest()).toContain("**tovix-xlsx");
  // The asterisks matter. Bare names may also stand in the history, as tovix-xlsx does in the path
  // read earlier, while the marked form shows what is on offer now.
  expect(lastRequest()).not.toMatch(/\*\*tovix-(docx|pptx)/);
  expect(await app.client("getSkillPresetGuide")).toMatchObject({ guide: { shouldShow: false } });
});
