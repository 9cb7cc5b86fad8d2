/*
 * Chooses roles as a user does, with the banner and by dropping a file, and checks who the model
 * is told to be. An official character is picked first, then a dropped PNG card replaces it. After
 * each choice a question is asked, and the messages at the gateway, the title of the banner and
 * the notices in the conversation have to agree.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { cardJson, cardPng } from "../../src/main/character-worlds/testing/cards.ts";
import { beginConversation, dropFiles } from "../page/desk.ts";
import { app, folders, gateway } from "../page/one-desk.ts";

test("the role on the banner answers: an official character, then a dropped card", async () => {
  const { page } = app;
  await beginConversation(page, "Roles");
  const banner = page.locator("#sessionRoleBanner");
  const role = () => banner.getAttribute("title");
  /** Answers all that the model was told, once the turn has ended. */
  const ask = async (question: string, answer: string) => {
    gateway.reply(answer);
    await app.say(question);
    // Takes the request that belongs to this question, so a character named in an earlier turn's
    // request cannot satisfy the check.
    const { body } = await gateway.nextTurn();
    await page.locator(".assistant-turn-article", { hasText: answer }).waitFor();
    await page.locator("#interruptBtn").waitFor({ state: "hidden" });
    return JSON.stringify(body.messages);
  };

  // The local service switches the feature on just after the window has opened.
  const isOn = () =>
    page.evaluate(async () => (await assistantClient.characterWorlds.listOfficialCharacters()).ok);
  await expect.poll(isOn).toBe(true);
  await banner.click();
  await page.locator("[data-character-official-id=tovix-product-manager]").click();
  // The prompt gets the focus once the choice is done, and only then is it sensible to type.
  await page.locator("#promptInput:focus").waitFor();
  expect(await ask("Hello, who are you?", "I plan products.")).toContain("Product Manager");
  await expect.poll(role).toMatch(/^Tovix · Product Manager · Active/);

  const card = path.join(folders.home, "ann.png");
  writeFileSync(
    card,
    cardPng({ card: cardJson({ data: { description: "She keeps the lighthouse of Skerry." } }) }),
  );
  await dropFiles(page, card);
  await page.locator("#characterImportPreview", { hasText: "Ann" }).waitFor();
  // Enter accepts the import from the preview, without a click on any button.
  await page.keyboard.press("Enter");
  await page.locator("#promptInput:focus").waitFor();
  // The dropped card was taken as a character, so it must not be attached to the message as a file
  // as well.
  expect(await page.locator(".file-chip-name").count()).toBe(0);
  expect(await ask("And who are you?", "I keep a light.")).toContain("lighthouse of Skerry");
  await expect.poll(role).toMatch(/^Ann · Active/);
  // The whole list is compared: one notice for each change of role, in the order of the choices.
  expect(await page.locator(".character-switch-notice").allInnerTexts()).toEqual([
    expect.stringContaining("Product Manager"),
    expect.stringContaining("Ann"),
  ]);
});
