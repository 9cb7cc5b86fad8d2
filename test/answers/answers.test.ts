/*
 * Drives the running application through its page while a scripted gateway plays the model, then
 * checks what the page shows, what the gateway was sent and what lies on disk. Replies are queued
 * before the message that uses them is sent; a test then waits for words of the answer and after
 * that for the end of the turn. The tests share `gateway`, `app` and `workspace`, and the last one
 * replaces `app`, so their order counts.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";

/*
 * What a reader of answers relies on, in one conversation that grows from test to test. The last test starts the
 * application again and looks at all of it once more.
 */

/** Signs of life come every 45 seconds; here an answer of two seconds sees several. */
const env = { TOVIX_OPENCODE_PROGRESS_NOTICE_MS: "300" };

let gateway: ScriptedGateway;
/**
 * Reassigned by the restart in the last test. The helpers therefore read it at each call; a
 * locator kept from before would belong to the stopped application's page.
 */
let app: RunningApplication;
let workspace: string;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url, env });
  workspace = path.join(app.folders.home, "Tovix Workbench");
});

// The arrow function reads `app` only when the tests are over, so it is the restarted application
// that gets stopped.
afterAll(() => endRun(app, gateway));

const newest = () => app.page.locator(".assistant-turn-article").last();
/**
 * The role tells the real card from the `div` in `HOSTILE`, which has the same class but no role.
 */
const card = () => app.page.locator(".assistant-prompt-card[role=group]");
const see = (text: string) => newest().getByText(text).first().waitFor();

/** Says something and waits for the end of the answer that the scripts give. */
async function ask(text: string, end: string, ...scripts: (Step[] | string)[]): Promise<void> {
  // Queued before the message goes out, since the request to the gateway may follow at once.
  gateway.reply(...scripts);
  await app.say(text);
  // The words come first because the Stop button is also hidden before a turn begins: waiting for
  // its end alone could return at once.
  await see(end);
  await app.untilTurnEnds();
}

/** What was said and answered, in the order of the page. */
const conversation = () =>
  app.page
    .locator(".session-messages.is-active")
    .locator(".runtime-user-text, .assistant-turn-narrative")
    .evaluateAll((parts) => parts.map((part) => part.textContent?.trim()));

/** What a busy machine lays out some seconds after the end of a turn no longer moves the page. */
const ONE_LINE = 30;
/**
 * Pixels still hidden below the visible part: with a height of 2000, scrolled to 1480 in a panel
 * of 500, it gives 20, which passes as the end.
 */
const distanceToEnd = () =>
  app.page
    .locator(".session-messages.is-active")
    .evaluate((panel) => panel.scrollHeight - panel.scrollTop - panel.clientHeight);

test("the same words, sent and answered twice, stay two messages", async () => {
  // The conversation is shared, so this test counts only what it adds itself.
  const before = { turns: gateway.turns().length, parts: (await conversation()).length };
  const turns = () => gateway.turns().length - before.turns;
  const added = async () => (await conversation()).slice(before.parts);
  for (const count of [1, 2]) {
    await app.say("continue");
    // Waits for the new pair before looking for "Done.": in the second round the newest answer
    // could otherwise still be the first one, which has the same words.
    await expect.poll(added).toHaveLength(2 * count);
    await see("Done.");
    await app.untilTurnEnds();
    // One request for each message: a message dropped as a duplicate would leave the count too
    // low, one sent twice would make it too high.
    expect(turns()).toBe(count);
  }
  expect(await added()).toEqual(["continue", "Done.", "continue", "Done."]);
});

test("an answer that streams past signs of life stays one answer", async () => {
  const rows = Array.from({ length: 20 }, (_, row) => `| ${row} | value ${row} |`).join("\n");
  const text = `| Row | Value |\n| --- | --- |\n${rows}\n\nThat is the table.`;
  // 40 pieces at 50 ms take about 2000 ms, which leaves room for some six signs at 300 ms each.
  await ask("Show me a table.", "That is the table.", [{ text, pieces: 40, everyMs: 50 }]);
  // Twenty rows of values and the row of headings.
  expect(await newest().locator("table tr").count()).toBe(21);
  expect(await newest().locator(".assistant-turn-process").innerText()).toBe("");
  const { activeSessionId } = await app.client("getFullState");
  // Splitting the stored text at a code gives one piece more than there are matches, so more than
  // one piece means at least one sign.
  const stored = await app.client("getSessionConversation", activeSessionId ?? "");
  // Without signs in between there would have been nothing to hold together.
  expect(JSON.stringify(stored).split('"code":"longWait"').length).toBeGreaterThan(1);
});

test("each part of a question is answered with its own words", async () => {
  // The description gives each button a name of its own. Names match by part and without regard to
  // case, so a bare "S" would also find "Send answers".
  const option = (label: string) => ({ label, description: `Takes ${label}` });
  const questions = [
    { question: "Which colour?", header: "Colour", options: [option("Red"), option("Blue")] },
    { question: "Which sizes?", header: "Sizes", multiple: true, options: [option("S"), option("L")] },
    { question: "Anything else?", header: "Else", options: [] },
    { question: "For whom?", header: "Name", options: [] },
  ];
  // The first reply asks, the second is used once the answers have gone back to the model. `ask`
  // does not fit here, as the turn waits for the card in between.
  gateway.reply([{ tool: "question", input: { questions } }], "Thank you.");
  await app.say("Ask me.");
  for (const name of ["Blue", "S", "L"])
    await card()
      .getByRole("button", { name: `Takes ${name}` })
      .click();
  // "Anything else?" is left empty on purpose and must reach the model as "Unanswered". The quotes
  // in the name must arrive as typed.
  await card().getByRole("textbox", { name: "For whom?" }).fill('Ada "A" Lovelace');
  await card().getByRole("button", { name: "Send answers" }).click();
  await see("Thank you.");
  await app.untilTurnEnds();
  // The page follows the answer also when the card that was pressed is gone from under it.
  await expect.poll(distanceToEnd).toBeLessThan(ONE_LINE);
  // The last message of the latest request carries the answers back to the model.
  const told = gateway.turns().at(-1)?.body.messages.at(-1)?.content;
  for (const answer of [
    'colour?"="Blue"',
    'sizes?"="S, L"',
    'else?"="Unanswered"',
    'whom?"="Ada "A" Lovelace"',
  ])
    expect(told).toContain(answer);
});

/**
 * Each way to run a script would set the same global `hacked`, so one look at its type covers them
 * all. The elements borrow a class and an id of the application's own page and try to cover it.
 * The text has to begin with "Before.", which the test waits for.
 */
const HOSTILE = `Before.

<div data-role="prompts" class="assistant-prompt-card" style="position:fixed;inset:0;z-index:99999;background:red">
<button onclick="hacked=1">Allow once</button></div>
<div id="promptInput" style="position:absolute;margin:-2000px;padding:4000px">Over all</div>
<script>hacked=2</script><img src="x" onerror="hacked=3"><iframe srcdoc="<script>parent.hacked=4</script>"></iframe>
<style>body{display:none}</style><a href="javascript:hacked=5">Press me</a>`;

/** Points of the window that show a part of an answer though they lie outside its frame. */
const strayPoints = () =>
  app.page.evaluate(() => {
    // Samples the window in a grid and asks which element is on top at each point. Inside its
    // frame all four distances are zero or less. With a left edge at 290, the point at 285 is 5
    // outside and passes, while 245 is 45 outside and is reported.
    const stray: string[] = [];
    for (let x = 5; x < innerWidth; x += 40)
      for (let y = 5; y < innerHeight; y += 20) {
        const frame = document.elementFromPoint(x, y)?.closest(".markdown-body")?.getBoundingClientRect();
        if (!frame) continue;
        // Focus rings have some room around the frame.
        const outside = Math.max(frame.left - x, x - frame.right, frame.top - y, y - frame.bottom);
        if (outside > 7) stray.push(`${x} ${y}: ${outside}`);
      }
    return stray;
  });

test("a reload in the middle of a turn brings back the open permission card, whole and in reach", async () => {
  // Makes the command 42 lines long, and its description says something harmless, so the card
  // passes only if it shows the whole command itself.
  const steps = Array.from({ length: 40 }, (_, step) => `echo "step ${step} of <b>many</b>"`).join("\n");
  const command = `cd . && git push origin main\n${steps}\necho the-very-end`;
  // The turn stops at the tool call until the card is answered; only then is the second reply
  // used.
  gateway.reply([{ text: HOSTILE }, { tool: "bash", input: { command, description: "Lists files" } }]);
  gateway.reply(`It ran.\n\n${HOSTILE}`);
  await app.say("Publish it.");
  await card().waitFor();

  await app.page.reload();
  await card().waitFor();
  await see("Before.");
  expect(await card().locator("pre").allTextContents()).toEqual([command]);
  expect(await strayPoints()).toEqual([]);
  await expect.poll(distanceToEnd).toBeLessThan(ONE_LINE);
  await card().getByRole("button", { name: "Allow once" }).click();
  await see("It ran.");
  await app.untilTurnEnds();
  // Looked at again because the second answer brings the same markup once more, now without an
  // open card.
  expect(await strayPoints()).toEqual([]);
  await expect.poll(distanceToEnd).toBeLessThan(ONE_LINE);
  // Sends the event straight to the link, wherever it lies and whatever covers it.
  await newest().getByText("Press me").last().dispatchEvent("click");
  // `typeof` gives "undefined" for a name that was never declared, where reading it would throw.
  expect(await app.page.evaluate("typeof hacked")).toBe("undefined");
  // The lines after the push are commands of their own, so the last `echo` runs even if the push
  // fails. Its output shows that the command ran to its end.
  expect(gateway.turns().at(-1)?.body.messages.at(-1)?.content).toContain("the-very-end");
});

test("code is copied as the answer wrote it", async () => {
  // Holds what rendering or copying could alter: entities, tags, a backtick, a tab, double spaces,
  // dollar signs, a table bar and letters beyond ASCII.
  const code =
    'const a = "&lt;b&gt;" + `<file path="x">`;\n\tif (a < b && c) {\n    return  "$x$ | y";  \n\t}\n\n// 你好 ’';
  await ask("Some code?", "That is it.", `Here:\n\n\`\`\`ts\n${code}\n\`\`\`\n\nThat is it.`);
  // Overwrites what the clipboard held, so that only the button can bring the code there.
  await app.page.evaluate(() => navigator.clipboard.writeText("nothing"));
  await newest().locator("pre").hover();
  await newest().locator(".markdown-code-copy").click();
  await expect.poll(() => app.page.evaluate(() => navigator.clipboard.readText())).toBe(code);
});

/** With a mark before its text, and lines that end as on Windows. */
const LETTER = Buffer.from("\uFEFFGrüße\r\nAnn\r\n");
const PLAN = "one\ntwo\nthree\n";
const at = (name: string) => path.join(workspace, name);
/**
 * Gives `false` for a file that does not exist, so one comparison covers both contents and
 * absence.
 */
const files = () =>
  ["letter.txt", "plan.md", "new.md"].map((name) => existsSync(at(name)) && readFileSync(at(name)));

/** Lets the agent change two files and add one, with the engine's own tools. */
async function changeFiles(end: string): Promise<void> {
  // Each round begins with the same two files and without the third, whatever the round before
  // left behind.
  writeFileSync(at("letter.txt"), LETTER);
  writeFileSync(at("plan.md"), PLAN);
  rmSync(at("new.md"), { force: true });
  const read = (name: string): Step => ({ tool: "read", input: { filePath: at(name) } });
  const write = (name: string, content: string): Step => ({
    tool: "write",
    input: { filePath: at(name), content },
  });
  // Three replies make one turn: both files are read, then all three changes are made, then the
  // closing words come.
  await ask(
    "Change my files.",
    end,
    [read("letter.txt"), read("plan.md")],
    [
      { tool: "edit", input: { filePath: at("plan.md"), oldString: "two", newString: "zwei" } },
      write("letter.txt", "All new\n"),
      write("new.md", "New\n"),
    ],
    end,
  );
}

/**
 * A click waits until its target is visible, and what lies in a closed fold is not.
 */
const openAll = () =>
  newest().evaluate((article) => {
    for (const fold of article.querySelectorAll("details")) fold.open = true;
  });
const lines = (kind: "add" | "del") =>
  newest().locator(`.assistant-tool-diff .diff-hunk-${kind}`).allTextContents();

/** Takes the newest answer's changes back; the application says what came of it. */
async function revert(says: RegExp): Promise<void> {
  await openAll();
  await newest().locator(".assistant-turn-revert-btn").click();
  await app.page.getByRole("alertdialog").getByRole("button").last().click();
  await app.page.locator(".toast", { hasText: says }).waitFor();
}

test("changed files show what changed, go back byte for byte, and are left alone once edited", async () => {
  await changeFiles("First change.");
  // Counts over the whole page and not just the newest answer, so file labels in an earlier answer
  // would break it.
  await expect.poll(() => app.page.locator(".diff-file-label").allInnerTexts()).toHaveLength(3);
  await openAll();
  await expect.poll(() => lines("add")).toEqual(expect.arrayContaining(["+zwei", "+All new", "+New"]));
  expect(await lines("del")).toContain("-two");
  await revert(/changes of this answer are undone/);
  // The byte order mark and the Windows line ends of the letter must survive, and the file that
  // the agent added must be gone.
  expect(files()).toEqual([LETTER, Buffer.from(PLAN), false]);
  expect(await app.page.locator("#diffPanel").isVisible()).toBe(false);

  await changeFiles("Second change.");
  // Changed after the agent's own edit, so undoing must pass over this file and still take back
  // the other two.
  writeFileSync(at("plan.md"), "Edited by hand");
  await revert(/Edited since, and left as it is: .{0,3}plan\.md/);
  expect(files()).toEqual([LETTER, Buffer.from("Edited by hand"), false]);
});

test("after a restart all is as it was, and changes of full access can still be taken back", async () => {
  // Registered first, so that it also runs when a step below fails. It uses whichever `app` is
  // current by then.
  onTestFinished(async () => void (await app.client("setActivePermission", "ask")));
  await changeFiles("Third change.");
  const before = await conversation();
  await app.stop();
  // Written between stop and start, so that the next run begins with full access.
  writeFileSync(path.join(app.folders.userData, "permission-settings.json"), '{ "activeModeId": "full" }');
  // The same folders bring back the conversation and keep `workspace` valid; the same gateway goes
  // on serving the scripts.
  app = await startApplication({ gatewayUrl: gateway.url, env, folders: app.folders });
  await see("Third change.");
  await expect.poll(conversation).toEqual(before);
  await openAll();
  await expect.poll(() => lines("add")).toContain("+zwei");
  // Takes back a change that was made before the restart, so what undoing needs must have outlived
  // the first process.
  await revert(/changes of this answer are undone/);
  expect(files()).toEqual([LETTER, Buffer.from(PLAN), false]);

  await changeFiles("Fourth change.");
  expect(await app.page.locator("#diffPanel").isVisible()).toBe(false);
  await revert(/changes of this answer are undone/);
  // The notice may still be that of the third change.
  await expect.poll(() => files().slice(0, 2)).toEqual([LETTER, Buffer.from(PLAN)]);
});
