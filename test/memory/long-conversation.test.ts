/*
 * Holds conversations with a scripted model and checks what the model is still told after a
 * compaction, a failed summary or a crash. Each test queues the replies first, then speaks as the
 * user and reads the requests that came in. The promptTokens in a reply let a short talk count as
 * a nearly full window. Requests for summaries run beside the turns: replyAside answers them and
 * summaries() finds them, while activeSummary() reads the application's own record.
 */
import { existsSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { createGate } from "../bench/story.ts";
import { pdfFile } from "../documents/samples.ts";
import { beginConversation } from "../page/desk.ts";
import { Scene } from "../trouble/scene.ts";

/**
 * The token counts in the replies are meant against this size, so changing it moves the points at
 * which the tests expect a compaction.
 */
const WINDOW = 100_000;
const GUIDE_HEADING = "## Large Input Protocol";
const scene = new Scene({
  modelSettings: { TOVIX_CONTEXT_WINDOW_TOKENS: String(WINDOW), TOVIX_MAX_OUTPUT_TOKENS: "4000" },
});

const dataPath = (...names: string[]) => path.join(scene.app.folders.userData, ...names);
const lastRequest = () => scene.gateway.turns().at(-1)?.userText;
/** The requests in which the engine had the model summarize, with our facts among what must be kept. */
const summaries = () =>
  scene.gateway.requests.filter(({ isTurn, userText }) => !isTurn && userText.includes("最近用户意图："));

/**
 * Gives null when the export fails, so a matcher on the result fails instead of the helper
 * throwing.
 */
async function activeSummary() {
  const { activeSessionId } = await scene.app.client("listSessions");
  const exported = await scene.app.client("exportMemory", activeSessionId ?? "");
  return exported.ok ? exported.memory.sessionSummary : null;
}

test("a conversation that outgrows its window is compacted, within a job and between turns, and goes on", async () => {
  const { gateway } = scene;
  await scene.ask("Our ship is the Heron", "Done.");

  // One request from the user takes three steps. The first reports a full window, so the
  // compaction has to happen while the job is still running.
  const look = { tool: "glob", input: { pattern: "*.md" } };
  gateway.reply(
    [look, { promptTokens: WINDOW }],
    [look, { promptTokens: 40_000 }],
    [{ text: "Three crates." }, { promptTokens: 41_000 }],
  );
  await scene.ask("How many crates are aboard?", "Three crates.");
  expect(summaries().map(({ userText }) => userText)).toEqual([
    expect.stringContaining("最近用户意图：Our ship"),
  ]);
  // The compaction leaves the guide in its place, and the engine stores it with no message.
  const guides = gateway.turns().map(({ body }) => body.messages[0]?.content);
  // Turn 0 is about the ship and turns 1 to 3 are the three steps. The compaction falls after turn
  // 1, so turns 2 and 3 must open with the same message as turn 1.
  expect(guides.slice(2)).toEqual([guides[1], guides[1]]);
  expect(guides[1]).toContain(GUIDE_HEADING);
  // The second text is the control: finding it shows that the search works, so the missing heading
  // means something.
  expect(scene.keptByEngine(GUIDE_HEADING, "crates are aboard")).toEqual(["crates are aboard"]);
  // The size of the last step, not the sum of all.
  expect(await activeSummary()).toMatchObject({ compactionCount: 1, retainedContextTokens: 41_004 });

  // A new conversation starts its own count, which is why compactionCount is 1 again below.
  await beginConversation(scene.app.page, "Second");
  // The gate holds the summary back until it is opened. The callback below reads this variable
  // when a request comes, so the new gate set for the third conversation is used without another
  // replyAside.
  let summarized = createGate();
  gateway.replyAside((request) =>
    summaries().includes(request) ? [summarized, { text: "Notes" }] : "A title",
  );
  gateway.reply([{ text: "Nearly full." }, { promptTokens: WINDOW * 0.8 }], "Still here.");
  await scene.ask("Our harbour is Kiel", "Nearly full.");
  // The summary must be under way before the user speaks again, or the message would not fall in
  // the middle of it.
  await expect.poll(() => summaries().at(-1)?.userText).toContain("最近用户意图：Our harbour is Kiel");
  await scene.app.say("And then?");
  summarized.open();
  await scene.text("Still here.").waitFor();
  // The message sent meanwhile did not cancel the summary, and its turn already knows of the
  // compaction.
  expect(summaries().at(-1)?.aborted).toBe(false);
  expect(lastRequest()).toContain("compaction count: 1.");
  expect(await activeSummary()).toMatchObject({ compactionCount: 1, compactionFailureCount: 0 });

  await beginConversation(scene.app.page, "Third");
  summarized = createGate();
  const filePath = path.join(scene.app.folders.home, "Tovix Workbench", "cargo.txt");
  const write = { tool: "write", input: { filePath, content: "tea" } };
  // 68,000 of 100,000 tokens are reported as used, and then a message of some 6,600 characters
  // comes on top.
  gateway.reply([write], [{ text: "Two thirds." }, { promptTokens: 68_000 }], "Room again.");
  await scene.ask("Our cargo is tea", "Two thirds.");
  // Changes the file behind the model's back, so the next turn has news to tell that must outlive
  // the summary.
  writeFileSync(filePath, "coffee");
  await scene.app.say(`Here is the list: ${"green tea, ".repeat(600)}`);
  // The gate stays shut until this notice is seen, as it belongs to the time in which the summary
  // is being made.
  await scene.text("Summarising earlier parts of the conversation").waitFor();
  summarized.open();
  await scene.text("Room again.").waitFor();
  await scene.text("were summarised to make room").waitFor();
  // The summary has taken the place of all that was told in the request for it.
  expect(JSON.stringify(gateway.turns().at(-1)?.body)).toMatch(/since you last looked.*changed.*cargo\.txt/);

  const { activeSessionId } = await scene.app.client("listSessions");
  await scene.app.client("deleteSession", activeSessionId ?? "");
  expect(existsSync(dataPath("session-summaries", `${activeSessionId}.json`))).toBe(false);
  // Three conversations were compacted and one of them is deleted, so two entries stay.
  expect(readdirSync(dataPath("opencode-compaction-memory"))).toHaveLength(2);
});

test("a locked file still opens with its password once the message in which that stands is summarised", async () => {
  const { gateway } = scene;
  const papers = path.join(scene.app.folders.home, "Tovix Workbench", "papers.pdf");
  writeFileSync(papers, await pdfFile((pdf) => pdf.text("Built in Kiel"), { userPassword: "blue cat" }));
  // The summary is just "Notes", so the password can't reach the model through it.
  gateway.replyAside((request) => (summaries().includes(request) ? "Notes" : "A title"));
  await scene.ask("The papers of our ship open with “blue cat”", "Done.");
  gateway.reply([{ text: "Nearly full." }, { promptTokens: WINDOW * 0.8 }]);
  await scene.ask("Our harbour is Kiel", "Nearly full.");
  // Until the compaction is recorded, the message with the password could still be part of the
  // next request.
  await expect.poll(async () => (await activeSummary())?.compactionCount).toBe(1);
  // The command names no password, so the file can open only if the application supplies it.
  const read = { tool: "bash", input: { command: 'node "$TOVIX_EXTRACT_SCRIPT" --text papers.pdf' } };
  gateway.reply([read], "So it is.");
  await scene.ask("Where was she built?", "So it is.");
  expect(scene.known()).not.toContain("blue cat");
  expect(scene.known()).toContain("Built in Kiel");
});

test("a summary that fails takes nothing of the conversation from the model", async () => {
  const { gateway } = scene;
  const crew = `The cook is Ingrid. ${"ahoy ".repeat(8000)}`;
  // The summary is answered with a tool call besides its text, which makes it fail; titles are
  // answered as usual.
  gateway.replyAside((request) =>
    summaries().includes(request)
      ? [{ text: "Look first." }, { tool: "bash", input: { command: "ls" } }]
      : "A title",
  );
  await scene.ask(`Our ship is the Heron. ${crew}`, "Done.");
  gateway.reply([{ text: "Shall I paint her blue?" }, { promptTokens: 68_000 }], "Painted.", "Dry.");
  await scene.ask("And her paint?", "Shall I paint her blue?");
  // "Yes please" means something only beside the question before it, so that question must still
  // be there.
  await scene.ask(`Yes please. ${"blue, ".repeat(1200)}`, "Painted.", 20_000);
  expect(scene.known()).toContain("The cook is Ingrid");
  expect(scene.known()).toContain("Shall I paint her blue?");
  // One more turn shows that the loss is not merely put off.
  await scene.ask("Is it dry?", "Dry.");
  expect(scene.known()).toContain("The cook is Ingrid");
});

test("“continue” after a crash takes up the request that was not answered", async () => {
  const { gateway } = scene;
  await scene.ask("Our ship is the Heron", "Done.");
  // Nothing keeps hold of this gate, so the answer stays unfinished until the application is
  // killed. The second reply waits in the gateway for the next run.
  gateway.reply([{ text: "First," }, createGate()], "The rest of the log.");
  await scene.app.say("Tell me the story of the voyage");
  await scene.text("First,").waitFor();
  await scene.app.kill();
  // The same folders give the new run the data of the killed one.
  await scene.start({ folders: scene.app.folders });

  await scene.ask("continue", "The rest of the log.");
  expect(lastRequest()).toContain("the previous turn did NOT finish");
  expect(lastRequest()).toContain("- User: Tell me the story of the voyage");
  expect(lastRequest()).not.toContain("Session Resume Notice");
});
