/*
 * Follows which character speaks in each turn of a conversation, by reading the system text that
 * the gateway received. Questions and answers carry numbers, so a turn can be found again by its
 * last word, and the system text shows which earlier answers a character remembers. The first test
 * goes through waiting messages, rewinding, scenes, retries, edited cards and scheduled tasks in
 * one session, and its steps build on each other. The second gives a character a very long card,
 * and checks that the model can look up what the system text leaves out.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { cardJson } from "../../src/main/character-worlds/testing/cards.ts";
import { farTime } from "../bench/far-time.ts";
import type { ModelRequest, Script } from "../bench/gateway.ts";
import { channelMessages, createGate, untilQuiet, wordsIn } from "../bench/story.ts";
import { beginConversation } from "../page/desk.ts";
import { app, folders, gateway } from "../page/one-desk.ts";

/**
 * Ann's card has both placeholders, so the system text must show them filled in, as "Ann keeps the
 * lighthouse for User." The unfit name is 200 characters of three bytes each in UTF-8, 600 bytes
 * in all.
 */
const CARDS = {
  ann: cardJson({ data: { description: "{{char}} keeps the lighthouse for {{user}}." } }),
  bo: cardJson({ name: "Bo", data: { description: "Rows the boat." } }),
  // No role can be activated under a name that is longer than 512 bytes.
  unfit: cardJson({ name: "字".repeat(200) }),
};

test("a turn speaks as the character that it was admitted with, and remembers what was not rewound", async () => {
  const { page } = app;
  await beginConversation(page, "Storm");
  const sessionId = await app.activeSessionId();

  async function importCard(name: keyof typeof CARDS): Promise<string> {
    const file = path.join(folders.home, `${name}.json`);
    writeFileSync(file, CARDS[name]);
    // Answers an empty string while the import is refused. That counts as false for waitUntil,
    // which then tries again for up to a minute.
    const tryImport = () =>
      page.evaluate(async (sourcePath) => {
        const library = globalThis.assistantClient.characterWorlds;
        const preview = await library.previewCharacterImport({ sourcePath });
        if (!preview.ok) return "";
        const stored = await library.commitCharacterImport({ previewToken: preview.previewToken });
        return stored.ok ? stored.entity.currentRevisionId : "";
      }, file);
    // The local service switches the feature on just after the window has opened.
    return vi.waitUntil(tryImport, 60_000);
  }

  // Goes up with each call of choose, starting from the version 0 of a session that has no
  // character yet. A refused choice would leave the count ahead of the session, so choose fails
  // the test at once.
  let expectedBindingVersion = 0;
  async function choose(characterRevisionId: string | null): Promise<void> {
    const mode = characterRevisionId ? "character" : "native";
    const answer = await page.evaluate(
      (change) => globalThis.assistantClient.characterWorlds.setSessionCharacterBinding(change),
      { sessionId, mode, characterRevisionId, expectedBindingVersion: expectedBindingVersion++ } as const,
    );
    expect(answer).toMatchObject({ ok: true });
  }

  /** The system text of the turn that was asked with these words. */
  function systemOf(number: number): string {
    // The latest match counts, since a question that is answered again appears in more than one
    // request.
    const request = gateway.turns().findLast(({ userText }) => wordsIn(userText).at(-1) === `ask-${number}`);
    const messages = request?.body.messages ?? [];
    // Each look at a turn also proves that Ann's description stays within the system messages. If
    // no request is found, the result is an empty text.
    expect(JSON.stringify(messages.filter(({ role }) => role !== "system"))).not.toContain("lighthouse");
    return messages.flatMap(({ role, content }) => (role === "system" ? [String(content)] : [])).join("\n");
  }
  async function untilAnswered(number: number): Promise<string> {
    await page.getByText(`answer-${number}`).last().waitFor();
    await untilQuiet(app, sessionId);
    return systemOf(number);
  }
  async function exchange(number: number): Promise<string> {
    // The reply has to be queued before the question is sent, as the gateway answers from its
    // script.
    gateway.reply(`answer-${number}`);
    await app.say(`ask-${number}`);
    return untilAnswered(number);
  }
  const roleIn = (system: string) => /Active conversational role: "(.*?)"/.exec(system)?.[1] ?? null;
  const badge = page.locator(".character-application-status");

  const unbound = await page.evaluate(
    (id) => globalThis.assistantClient.characterWorlds.getSessionCharacterBinding(id),
    sessionId,
  );
  expect(unbound).toMatchObject({ binding: { sessionId, mode: "native", bindingVersion: 0 } });

  const [ann, bo, unfit] = [await importCard("ann"), await importCard("bo"), await importCard("unfit")];
  await choose(ann);
  const first = await exchange(1);
  expect(roleIn(first)).toBe("Ann");
  expect(first).toContain("Ann keeps the lighthouse for User.");
  expect(first).toContain("A storm is coming.");

  // A message that waits keeps the character that it was sent to, whatever is chosen meanwhile.
  const gate = createGate();
  // The first step holds the answer back until the gate opens, so that ask-3 arrives while ask-2
  // is still running.
  const slow: Script = [{ until: gate.until }, { text: "answer-2" }];
  gateway.reply(slow, "answer-3");
  await app.say("ask-2");
  await expect.poll(() => roleIn(systemOf(2))).toBe("Ann");
  await choose(bo);
  expect(await app.client("sendMessage", "ask-3", [], sessionId)).toMatchObject({ ok: true });
  // Bo was chosen when ask-3 was sent, and nobody is chosen when it runs. Only a character kept
  // with the message gives "Bo" below.
  await choose(null);
  gate.open();
  const waited = await untilAnswered(3);
  // Ann's second turn remembers answer-1. Bo's turn remembers nothing, because the earlier answers
  // were Ann's.
  expect([wordsIn(systemOf(2)), roleIn(waited), wordsIn(waited)]).toEqual([["answer-1"], "Bo", []]);

  expect(await exchange(4)).not.toContain("CHARACTER WORLDS");

  // Rewinding to ask-2 takes back answer-2 but not answer-1, so Ann must remember just answer-1 in
  // turn 5.
  const second = (await channelMessages(app, sessionId)).find(({ content }) => content === "ask-2");
  expect(await app.client("rewindSession", sessionId, second?.turnId ?? "")).toMatchObject({ ok: true });
  await choose(ann);
  await page.evaluate((scene) => globalThis.assistantClient.characterWorlds.updateScene(scene), {
    sessionId,
    participantCharacterRevisionIds: [bo, ann],
  });
  const inScene = await exchange(5);
  expect([roleIn(inScene), wordsIn(inScene)]).toEqual(["Ann", ["answer-1"]]);
  expect(inScene).toContain('"participants":"- Bo: Rows the boat."');

  // What is said in a scene is neither a task that goes on nor a schedule.
  for (const [index, words] of ["continue", "Remind me when the storm comes"].entries()) {
    // The index makes the two answers differ, so the second wait cannot be met by the first
    // answer.
    gateway.reply(`And then-${index}`);
    await app.say(words);
    await page.getByText(`And then-${index}`).waitFor();
    await untilQuiet(app, sessionId);
  }
  // Joins every request that the gateway got, and not only the turns, so a rewritten question
  // would show up wherever it was sent.
  const told = gateway.requests.map(({ userText }) => userText).join();
  expect(told).not.toMatch(/Short Follow-up|User request: Remind me/);

  // Who is tried again after a failure is the one on the banner by then.
  gateway.reply([{ status: 400, message: "Not this time." }]);
  await app.say("ask-7");
  await page.locator(".assistant-retry-btn").waitFor();
  // The choice falls between the failure and the click. The failed attempt was Ann's, so "Bo"
  // shows that the retry reads the binding anew.
  await choose(bo);
  gateway.reply("answer-7");
  await page.locator(".assistant-retry-btn").click();
  expect(roleIn(await untilAnswered(7))).toBe("Bo");

  // What the user changes on a card reaches the conversation that goes on with the earlier version.
  const ferryman = await page.evaluate(async (revisionId) => {
    const library = globalThis.assistantClient.characterWorlds;
    const read = await library.getCharacterRevision(revisionId);
    if (!read.ok) return "";
    const { characterId, canonical } = read.revision;
    const changed = { ...canonical, description: "Steers the ferry." };
    // Names the revision that the edit starts from. The spread above keeps the rest of the card,
    // so only the description differs.
    const change = { characterId, expectedBaseRevisionId: revisionId, canonical: changed };
    const saved = await library.updateCharacterRevision(change);
    return saved.ok ? saved.revision.id : "";
  }, bo);
  // The session is still bound to the earlier revision, so the system text has to hold the old
  // description, a note of the change and the new one. The s flag lets the pattern run across
  // lines.
  expect(await exchange(8)).toMatch(/has changed this character's card.*Rows the boat.*Steers the ferry/s);
  await choose(ferryman);
  expect(await exchange(9)).not.toContain("Rows the boat");
  // With the new revision bound, the old description is gone from the system text, and the news of
  // the change stands in the user's text instead.
  const moved = gateway.turns().findLast(({ userText }) => wordsIn(userText).at(-1) === "ask-9");
  expect(moved?.userText).toContain('The card of "Bo" has changed since your last answer.');

  // A scheduled task is done by whoever answered when it was made.
  const { activeProjectId: projectId } = await app.client("getFullState");
  const schedule = { type: "daily", hour: farTime().hour, minute: 0 } as const;
  // Bo is chosen at this moment, so the task is his. Ann is chosen right after, which lets the
  // runs below tell the two apart.
  const made = await app.client("createScheduledTask", { sessionId, projectId, prompt: "ask-10", schedule });
  const taskId = made.ok ? made.task.id : "";
  await choose(ann);
  // The reply is for whoever has asked, and what comes after it for whom the user has chosen, as banner and lines say.
  const wanting = ["answer-10", "answer-11", "answer-15"];
  // Side requests that ask whether an answer waits for the reader get true for 10, 11 and 15
  // alone. So Bo runs 10 and keeps the floor for 11 and 12, and since answer-12 waits for nothing,
  // Ann takes over at 13.
  gateway.replyAside(({ userText }) => {
    if (!userText.includes("waits for words of the reader")) return "New conversation";
    return JSON.stringify({ true: [wanting.some((answer) => userText.includes(answer))] });
  });
  // Waits for the exact name on the banner, which announces who will answer next.
  const next = (name: string) =>
    page.locator("#sessionRoleBanner").getByText(name, { exact: true }).waitFor();
  const run = async (number: number) => {
    gateway.reply(`answer-${number}`);
    await app.client("runScheduledTaskNow", taskId, { sessionId });
    await page.getByText(`answer-${number}`).last().waitFor();
    await untilQuiet(app, sessionId);
  };
  await run(10);
  expect(roleIn(systemOf(10))).toBe("Bo");
  await next("Bo");
  expect([roleIn(await exchange(11)), roleIn(await exchange(12))]).toEqual(["Bo", "Bo"]);
  await next("Ann");
  expect(roleIn(await exchange(13))).toBe("Ann");
  const lines = page.locator(".character-switch-notice");
  // The last two notices must name Bo for the task and then Ann for the return. Polling allows for
  // lines that are drawn a little later.
  await expect
    .poll(async () => (await lines.allInnerTexts()).slice(-2).map((line) => /Ann|Bo/.exec(line)?.[0]))
    .toEqual(["Bo", "Ann"]);
  // Answer-14 waits for nothing, so the banner goes back to Ann without a further message from Bo.
  await run(14);
  await next("Ann");
  // The same course with nobody chosen: answer-15 waits, so Bo still answers 16, and after that
  // the banner shows no character.
  await choose(null);
  await run(15);
  await next("Bo");
  expect(roleIn(await exchange(16))).toBe("Bo");
  await next("No character");
  await page.locator(".assistant-again-btn").last().click();
  // A second request for ask-16 proves that the answer was really asked for again. Without this
  // wait, systemOf(16) could still read the first one.
  await expect
    .poll(() => gateway.turns().filter(({ userText }) => wordsIn(userText).at(-1) === "ask-16").length)
    .toBe(2);
  await untilQuiet(app, sessionId);
  // The repeated turn keeps Bo, who gave the first answer, although nobody is chosen by now. The
  // next new question has no role.
  expect([roleIn(systemOf(16)), roleIn(await exchange(17))]).toEqual(["Bo", null]);
  expect(await app.client("removeScheduledTask", taskId, { sessionId })).toEqual({ ok: true });
  // The gateway is shared with other tests, so the plain answer to side requests is put back.
  gateway.replyAside("New conversation");

  // The binding itself is accepted. It is in the turn that the role is left out, and the badge
  // tells the user so.
  await choose(unfit);
  // The page has not seen the choices that were made beside it.
  await page.reload();
  expect(roleIn(await exchange(6))).toBeNull();
  await expect.poll(() => badge.textContent()).toBe("Not applied");
});

test("a character looks up what its long card tells beyond the beginning", async () => {
  const { page } = app;
  await beginConversation(page, "Rain");
  const sessionId = await app.activeSessionId();
  // The 2000 lines come to nearly 79,000 characters, which puts the umbrella far behind the
  // beginning of the card.
  const entries = Array.from({ length: 2000 }, (_, day) => `Day ${day + 1}: soup was sold at the harbour.`);
  const description = [...entries, "The rainy season: Ida lost her blue umbrella."].join("\n");
  const canonical = { name: "Lu", scenario: "In the post office.", description };
  const create = () =>
    page.evaluate(async (card) => {
      const made = await globalThis.assistantClient.characterWorlds.createCharacter({ canonical: card });
      return made.ok ? made.revision.id : "";
    }, canonical);
  const characterRevisionId = await vi.waitUntil(create, 60_000);
  const change = { sessionId, mode: "character", characterRevisionId, expectedBindingVersion: 0 } as const;
  await page.evaluate(
    (binding) => globalThis.assistantClient.characterWorlds.setSessionCharacterBinding(binding),
    change,
  );

  const systemIn = ({ body }: ModelRequest) =>
    JSON.stringify(body.messages.filter(({ role }) => role === "system"));
  gateway.reply((request) => {
    // The model has to learn the revision id from the system text, so the script reads it from
    // there too. Turning the messages into JSON puts backslashes before the quotes, and the
    // pattern allows for one or more.
    const revisionId = /tovix_character_read with revisionId \\+"(.*?)\\+"/.exec(systemIn(request))?.[1];
    // The search is written with a capital R while the card has "rainy season", so the lookup must
    // not depend on case.
    return [
      { tool: "tovix_tool_broker_tovix_character_read", input: { revisionId, find: ["Rainy season"] } },
    ];
  }, "Ida lost it.");
  await app.say("What happened in the rainy season?");
  await page.getByText("Ida lost it.").waitFor();
  await untilQuiet(app, sessionId);
  // One question makes two requests. The umbrella must be missing from the system text of the
  // first, and present in the second, which carries the result of the lookup.
  const [asked, answered] = gateway.turns().slice(-2);
  expect(asked && systemIn(asked)).toMatch(/In the post office/);
  expect(asked && systemIn(asked)).not.toContain("blue umbrella");
  expect(JSON.stringify(answered?.body.messages)).toContain("blue umbrella");
});
