/*
 * Tests that the page tells what really happened: damaged settings, states that could not be read,
 * refused and failed calls, pictures made anew, plans, counts and drafts. They run on the one
 * application of `one-desk.ts`, whose `beforeEach` resets the script and the gateway, while
 * conversations, files and the language stay. A test therefore begins a conversation of its own or
 * goes on in the one before, and puts back what it has changed for all. Many look twice, at the
 * live page and after a reload, since the two are drawn from different sources.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeAll, expect, test } from "vitest";
import { beginConversation, dropFiles, reload, rowOf, script, speak } from "./desk.ts";
import { app, folders, gateway } from "./one-desk.ts";

const settings = path.join(folders.userData, "tovix-config", "settings.json");
const notes = path.join(folders.home, "notes.txt");
const CHINESE = /\p{Script=Han}/u;
const WAIT = { timeout: 60_000 };

beforeAll(() => {
  writeFileSync(notes, "Water them.");
});

/**
 * The last match in the conversation that is open, which is the newest turn when there are
 * several.
 */
const shown = (selector: string) => app.page.locator(`.session-messages.is-active ${selector}`).last();
/** Folded or not. */
const textOf = (selector: string) => expect.poll(() => shown(selector).textContent(), WAIT);
/**
 * The stop button goes when the turn has ended. A reload or a new message before that would meet a
 * running turn.
 */
const ended = () => app.page.locator("#interruptBtn").waitFor({ state: "hidden", ...WAIT });
const input = () => app.page.locator("#promptInput");
/**
 * A to-do call with one entry, whose status is what the tests vary.
 */
const plan = (status: string) => ({
  tool: "todowrite",
  input: { todos: [{ content: "Find the date", status, priority: "high" }] },
});

test("a damaged or empty settings file is named in the empty conversation, until it is mended", async () => {
  const sound = readFileSync(settings, "utf8");
  // Taking the quotes off leaves `test-key` bare, which is no JSON value. Parsing fails there,
  // while the rest of the file is as it was.
  writeFileSync(settings, sound.replace('"test-key"', "test-key"));
  await reload(app.page);
  await textOf(".setup-notice").toContain(`${settings} cannot be read`);
  // The anchor at the end matters: the message of the JavaScript engine goes on with an excerpt of
  // the text, and that would put part of the key on the page.
  await textOf(".setup-notice .said-by-system").toMatch(/^Unexpected token '.'$/);
  expect(await app.page.locator(".session-item").count()).toBe(1);
  await app.say("Hello");
  await app.page.locator(".toast-msg").filter({ hasText: settings }).waitFor();
  // The message was not sent, so the words must still be in the field for the user to send later.
  expect(await input().inputValue()).toBe("Hello");

  // The second case: this file parses but names no model, so the notice has to speak of setting
  // one up instead of naming the file.
  writeFileSync(settings, "{}");
  await shown(".setup-notice button").click();
  await textOf(".setup-notice").toContain("an account with an AI service");
  writeFileSync(settings, sound);
  // The file was mended without the page's knowledge. Coming back to the window is what makes it
  // look again, and no reload is needed.
  await app.page.evaluate(() => dispatchEvent(new Event("focus")));
  await shown(".workbench-empty-example").waitFor();
  // The application is shared, and the unsent "Hello" would stand before the words of the next
  // test.
  await input().fill("");
});

test("a state that could not be read is not drawn as an empty one", async () => {
  // Refuses the one channel that brings the whole state, so the page starts without knowing what
  // there is.
  script(folders, { channels: { "state:full": { refuse: "No." } } });
  await reload(app.page);
  expect(await app.page.locator("#projectTree").innerText()).toBe("The workspaces could not be read.");
  // Lifts the refusal. "Try again" must then be enough, without another reload.
  script(folders);
  await app.page.getByRole("button", { name: "Try again" }).click();
  await app.page.locator(".session-item").waitFor();
  expect(await app.page.locator(".nothing-open").count()).toBe(0);
});

test("a call waits, is refused or fails in so many words, also in the stored conversation", async () => {
  const { page } = app;
  // A real folder, so that the last line of the test can prove that the refused `rm -rf` has not
  // run.
  const kept = path.join(folders.home, "kept");
  mkdirSync(kept);
  // Empty on purpose: `grep milk` finds nothing in it and ends with code 1, and `tail -f` waits on
  // it until its 500 ms are over.
  writeFileSync(path.join(folders.home, "Tovix Workbench", "log.txt"), "");
  await beginConversation(page, "Tidy");
  gateway.reply(
    [{ tool: "bash", input: { command: `rm -rf ${kept}`, description: "Remove" } }],
    [{ tool: "bash", input: { command: "ls no-such-file", description: "List" } }],
    [{ tool: "bash", input: { command: "ls; grep milk log.txt", description: "Finds nothing" } }],
    [{ tool: "bash", input: { command: "tail -f log.txt", timeout: 500, description: "Never ends" } }],
    "I left it.",
  );
  await app.say("Tidy up.");
  await textOf(".assistant-tool-row .assistant-tool-status").toBe("Waiting for your permission");
  await rowOf(page, "Tidy").locator(".session-status.asking").waitFor();
  await shown(".assistant-prompt-card").getByRole("button", { name: "Refuse" }).click();
  await textOf(".assistant-turn-narrative").toContain("I left it.");
  await ended();
  // The first pass looks at the page as the turn has left it, the second at what the reload has
  // drawn from the stored conversation.
  for (const _time of ["live", "stored"]) {
    await textOf('[data-status="refused"] > summary').toMatch(/Remove.*Refused, not run$/);
    // The last row with this status is taken. The `grep` came later than the `ls`, so it must not
    // carry the status, or its row would be found here.
    await textOf('[data-status="ended"] > summary').toMatch(/List.*Ended with code 2/);
    const failed = page.locator('.session-messages.is-active [data-status="failed"] > summary');
    // A list of exactly one: the command that ran out of time counts as failed, and neither the
    // refused one nor the two that ended by themselves do.
    await expect.poll(() => failed.allTextContents(), WAIT).toEqual([expect.stringMatching(/Never ends/)]);
    await reload(page);
  }
  expect(existsSync(kept)).toBe(true);
});

test("a call whose turn is stopped while its card asks has not run", async () => {
  gateway.reply([{ tool: "bash", input: { command: "rm -rf drafts", description: "Remove" } }]);
  await app.say("Now the drafts.");
  await shown(".assistant-prompt-card").waitFor(WAIT);
  await textOf(".assistant-turn-status").toMatch(/^Waiting/);
  await app.page.locator("#interruptBtn").click();
  // The label and the status are neighbouring elements, and `textContent` joins them without a
  // space.
  await textOf(".assistant-tool-summary").toContain("RemoveNot answered, not run");
});

test("a failure is told in the page's language, and stored as it always was", async () => {
  await beginConversation(app.page, "Key");
  gateway.reply([{ status: 401, message: "Incorrect API key provided" }]);
  await app.say("Hello there.");
  await textOf(".assistant-turn-narrative").toMatch(/^The model service did not accept the API key/);
  await ended();
  await speak(app, "zh-CN");
  // The application's own sentence changes with the language; what the service said stays at the
  // end in its own words.
  await textOf(".assistant-turn-narrative").toMatch(
    /^模型服务未接受该 API 密钥.*Incorrect API key provided$/,
  );
  // The tests after this one look for English text on the same page.
  await speak(app, "en");
  const sessionId = await rowOf(app.page, "Key").getAttribute("data-session-id");
  // The stored message keeps its old wording, whatever language the page has shown it in.
  const stored = await app.client("getSessionConversation", sessionId ?? "", { preferLocal: true });
  expect(stored.ok && stored.conversation.at(-1)?.content).toContain("Authentication failed.");
});

test("a picture that was made anew is shown as it is now", async () => {
  const pictures = [
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAAAAADRSSBWAAAAC0lEQVR4nGNoaAAAAYMBARg1IhUAAAAASUVORK5CYII=",
  ];
  await beginConversation(app.page, "Chart");
  // Below the answer, in it, and below it again.
  for (const [width, answer] of [
    [1, "Done."],
    [2, "Done: ![Chart](chart.png)"],
    [1, "Done."],
  ] as const) {
    // A picture's place in the list is its width less one, so width 2 takes `pictures[1]`. The
    // file's name stays the same, hence a picture remembered by name would show the old width.
    const command = `echo ${pictures[width - 1]} | base64 -d > chart.png`;
    gateway.reply([{ tool: "bash", input: { command, description: "Draw" } }], answer);
    await app.say("Draw it.");
    const widths = () =>
      shown("article").evaluate((turn) =>
        [...turn.querySelectorAll("img")].map(({ naturalWidth }) => naturalWidth),
      );
    // One width in the list also means one picture in the turn, even where the answer itself names
    // the file that the command has made.
    await expect.poll(widths, WAIT).toEqual([width]);
    await ended();
  }
});

test("an unfinished plan takes nothing from what the agent said", async () => {
  await beginConversation(app.page, "Plan");
  gateway.reply([plan("pending")], "Later.", "Not now.", "Still not.", "I give up.");
  await app.say("Find the date.");
  await textOf("article").toContain("I give up.");
  await ended();
  await reload(app.page);
  for (const words of ["Later.", "I give up."]) await textOf("article").toContain(words);
  await textOf("article").not.toMatch(CHINESE);
});

test("what only to-do calls follow is part of the answer", async () => {
  await beginConversation(app.page, "Tax");
  // The first text is followed by a search and so belongs to the work. The second is followed by
  // nothing but a to-do call, so it opens the answer.
  gateway.reply(
    [{ text: "Let me look." }, plan("in_progress"), { tool: "glob", input: { pattern: "*.pdf" } }],
    [{ text: "The tax return is due on 31 July." }, plan("completed")],
    "Anything else?",
  );
  await app.say("When is it due?");
  await textOf(".assistant-turn-narrative").toContain("Anything else?");
  await ended();
  for (const _time of ["live", "stored"]) {
    // Anchored at both ends: "Let me look." in front, or anything of the plan behind, would fail
    // here.
    await textOf(".assistant-turn-narrative").toMatch(
      /^The tax return is due on 31 July\.\s*Anything else\?\s*$/,
    );
    await textOf('[data-role="process"]').not.toContain("31 July");
    await reload(app.page);
  }
});

test("the tree counts what is said while another conversation is open, and Archive asks first", async () => {
  const { page } = app;
  await beginConversation(page, "Count");
  let release = (): void => undefined;
  // The promise runs its function at once, so `release` is the real one before the gateway is
  // given `until`. The answer then halts between its two halves until the test lets it go on.
  const until = new Promise<void>((resolve) => {
    release = resolve;
  });
  gateway.reply([{ text: "One, " }, { until }, { text: "two." }]);
  await app.say("Count to two.");
  await textOf(".assistant-turn-narrative").toContain("One,");
  await rowOf(page, "Tax").click();
  await textOf(".assistant-turn-narrative").toContain("31 July");
  release();
  // The question and the finished answer make 2, counted while the conversation about tax is the
  // one in sight.
  await expect.poll(() => rowOf(page, "Count").locator(".session-meta").innerText(), WAIT).toBe("2");

  await rowOf(page, "Count").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Archive" }).click();
  await page.getByRole("button", { name: "Cancel" }).click();
  // Shows that "Cancel" has kept the conversation in the store too, not just in the tree.
  await reload(page);
  expect(await rowOf(page, "Count").count()).toBe(1);
});

test("words typed after picking a file land in the draft, which outlasts a reload until it is sent", async () => {
  const { page } = app;
  // Text first, then the names of the files, so that one comparison covers the whole draft. A
  // draft that was sent gives `[""]`.
  const draft = async () => [
    await input().inputValue(),
    ...(await page.locator(".file-chip-name").allInnerTexts()),
  ];
  await beginConversation(page, "Draft");
  await dropFiles(page, notes);
  await page.locator("#attachBtn").click();
  await page.locator(".shell-dialog dialog").waitFor();
  await page.keyboard.press("Escape");
  // Typed at the keyboard and not into a named field: the words arrive only if closing the dialog
  // has given the focus back to the input.
  await page.keyboard.type("Two words");
  await reload(page);
  await expect.poll(draft).toEqual(["Two words", "notes.txt"]);
  await input().press("Enter");
  await textOf(".assistant-turn-narrative").toContain("Done.");
  await reload(page);
  expect(await draft()).toEqual([""]);
});

test("keys that would close the window are kept from the browser, also in a dialog and on an Arabic keyboard", async () => {
  const isKept = (selector: string, key: string) =>
    app.page.locator(selector).evaluate((target, key) => {
      // `code` names the place of the key and `key` the letter it gives. On an Arabic keyboard the
      // W key gives "ص", so the letter alone would not be recognised. `composed` lets the event
      // leave a shadow tree.
      const init = { key, code: "KeyW", ctrlKey: true, bubbles: true, composed: true, cancelable: true };
      // `dispatchEvent` returns false if a listener has prevented the default, which needs
      // `cancelable`. The negation turns that into "kept from the browser".
      return !target.dispatchEvent(new KeyboardEvent("keydown", init));
    }, key);
  expect([await isKept("#promptInput", "w"), await isKept("#promptInput", "ص")]).toEqual([true, true]);
  // While a dialog of the browser is open, no key reaches the page.
  expect([await isKept("#promptInput", "p"), await isKept("#promptInput", "F7")]).toEqual([true, true]);
  await app.page.locator("#attachBtn").click();
  expect(await isKept(".shell-dialog dialog", "w")).toBe(true);
  await app.page.keyboard.press("Escape");
});
