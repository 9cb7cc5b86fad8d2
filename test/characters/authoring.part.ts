/*
 * Drives one conversation with a scripted model from an everyday request through a draft, a
 * preview, a failed and repeated adjustment, and activation to a later revision. The steps need
 * their order: the receipt id sent with the failed adjustment and the revision in use are read
 * from the running application and put into later scripts. Much of the proof lies in what the
 * model was sent, as user text, system messages or tool results.
 */
import { expect, test } from "vitest";
import type { Script, Step } from "../bench/gateway.ts";
import { channelMessages, untilQuiet } from "../bench/story.ts";
import { beginConversation } from "../page/desk.ts";
import { app, gateway } from "../page/one-desk.ts";

const WORKFLOW = "[TOVIX CHARACTER AUTHORING WORKFLOW]";
const DRAFT_TOOL = "tovix_tool_broker_tovix_character_draft";
/**
 * Scripts one tool call. The model is then asked again with the tool's result, so a draft is
 * followed by a script for the closing words and makes two requests.
 */
const draft = (input: object): Step[] => [{ tool: DRAFT_TOOL, input: { kind: "character", ...input } }];

test("a character is drafted, tried, adjusted and used, and an everyday request stays one", async () => {
  const { page } = app;
  await beginConversation(page, "Lighthouse");
  const sessionId = await app.activeSessionId();

  /** Answers the first request that the model got for it. */
  async function converse(begin: () => Promise<unknown>, ...scripts: Script[]) {
    // With 4 turns so far and 2 scripts, the poll waits for exactly 6 and the turn at index 4 is
    // returned. Scripts are queued before begin, because that may ask the model at once.
    const before = gateway.turns().length;
    gateway.reply(...scripts);
    await begin();
    await expect.poll(() => gateway.turns().length, { timeout: 60_000 }).toBe(before + scripts.length);
    await untilQuiet(app, sessionId);
    return gateway.turns()[before];
  }
  const say = (text: string, ...scripts: Script[]) => converse(() => app.say(text), ...scripts);
  // Spends a turn of the conversation, since system messages can be read only from a request that
  // was sent.
  const systemText = async (text: string) =>
    JSON.stringify((await say(text, "Aye."))?.body.messages.filter(({ role }) => role === "system"));
  const conversation = page.getByRole("region", { name: "Conversation" });
  const cards = page.locator(".character-result-card");
  const banner = page.locator("#characterPreviewBanner");
  const failures = conversation.getByText("The character was not saved to the library.");

  const everyday = await say("Create a personal budget spreadsheet", "Which months should it cover?");
  expect(everyday?.userText).not.toContain(WORKFLOW);

  const canonical = { name: "Eve", description: "Keeps the lighthouse of Skarn." };
  const design = () => app.say("Design a character named Eve");
  const create = draft({ action: "create", canonical });
  // The words alone demand nothing: the answer stands whether a character was saved or not.
  await converse(design, "Who is she?");
  // A draft changes nothing until the user takes it up, so nobody is asked.
  const asked = await converse(design, create, "Meet Eve.");
  expect(asked?.userText).not.toContain(WORKFLOW);
  expect(await failures.count()).toBe(0);
  await expect.poll(() => cards.allInnerTexts()).toEqual([expect.stringMatching(/Eve.*v1/s)]);
  expect(await systemText("Who are you?")).not.toContain("lighthouse");

  await cards.locator('[data-action="preview"]').click();
  await banner.waitFor();
  expect(await systemText("Good evening")).toContain("lighthouse of Skarn");

  // The model only claims to have saved it, also after both corrections.
  await cards.locator('[data-action="adjust"]').click();
  await page.locator("#characterAdjustmentHint").waitFor();
  // One script for the first answer and one for each of two corrections. The request returned is
  // the first, whose user text carries the receipt id that the revision must name.
  const refused = await say("Warmer, please", "Saved!", "Saved!", "Saved!");
  const [, targetReceiptId] = /targetReceiptId=([\w-]+)/.exec(refused?.userText ?? "") ?? [];
  expect((await channelMessages(app, sessionId)).at(-1)?.record?.terminal).toBe("turn.failed");
  await failures.waitFor();
  expect(await conversation.innerText()).not.toContain("角色");
  // Still the first card alone, as words without a tool call add none.
  expect(await cards.count()).toBe(1);

  const revise = draft({ action: "revise", targetReceiptId, canonical: { personality: "Warm as toast." } });
  const retry = () => conversation.getByRole("button", { name: "Try again" }).last().click();
  const retried = await converse(retry, revise, "Eve is warmer now.");
  expect(retried?.userText).toContain(`targetReceiptId=${targetReceiptId}`);

  await cards.filter({ hasText: "v2" }).locator('[data-action="preview"]').click();
  // Gives false while there is no preview to read, so the poll goes on until version 2 is shown.
  const previewVersion = () =>
    page.evaluate(async (id) => {
      const answer = await globalThis.assistantClient.characterWorlds.getPreview(id);
      return answer.ok && answer.preview.previewVersion;
    }, sessionId);
  await expect.poll(previewVersion).toBe(2);
  await banner.locator('[data-action="activate"]').click();
  await banner.waitFor({ state: "hidden" });
  // The revision named only a personality, so finding the description as well shows that members
  // left out are kept from the first version.
  expect(await systemText("Hello again")).toMatch(/lighthouse of Skarn.*Warm as toast/s);
  expect(gateway.turns().at(-1)?.userText).not.toContain(WORKFLOW);

  // A change binds nothing: the model is told who goes on as before, and the user moves on with one click.
  const expectedBaseRevisionId = await page.evaluate(async (id) => {
    const answer = await globalThis.assistantClient.characterWorlds.getSessionCharacterBinding(id);
    return answer.ok && answer.binding.characterRevisionId;
  }, sessionId);
  // Names the revision that the conversation is using, where the adjustment named a receipt.
  const close = { action: "revise", expectedBaseRevisionId, canonical: { scenario: "Closed in February." } };
  await say("From now on we are closed in February", draft(close), "Saved.");
  // The last request was made after the tool ran, so its messages hold the tool's result.
  const results = JSON.stringify(gateway.turns().at(-1)?.body.messages);
  expect(results).toMatch(/onEarlierVersion.{1,40}this one/);
  expect(await systemText("Who are you?")).toMatch(/changed this character's card.*Closed in February/s);
  await page.getByRole("button", { name: "Use newer version" }).click();
  await expect.poll(() => page.getByRole("button", { name: "Use newer version" }).count()).toBe(0);
  expect(await systemText("And now?")).toContain("Closed in February");
});
