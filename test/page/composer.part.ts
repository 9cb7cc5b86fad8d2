/*
 * Tests the composer on a desk shared with other parts: drafts that belong to a conversation, what
 * a paste turns into, and text typed while a question waits. Most checks compare the whole draft,
 * text and file names together, so a stray file fails them as surely as a wrong word. Because the
 * desk is shared, the tests empty the composer and lift the scripted disturbance when done with
 * them.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { beforeAll, expect, test } from "vitest";
import { beginConversation, dropFiles, rowOf, script } from "./desk.ts";
import { app, folders, gateway } from "./one-desk.ts";

const plan = path.join(folders.root, "garden plan.txt");
const notes = path.join(folders.root, "notes.txt");

beforeAll(() => {
  writeFileSync(plan, "Roses in the south.");
  writeFileSync(notes, "Water them.");
});

const input = () => app.page.locator("#promptInput");
/** What the composer holds: the text, then the names of its files. */
const draft = async () => [
  await input().inputValue(),
  ...(await app.page.locator(".file-chip:not(.is-arriving) .file-chip-name").allInnerTexts()),
];
const see = (text: string) =>
  app.page.locator(".session-messages.is-active").getByText(text).last().waitFor();
const toast = (text: string) => app.page.locator(".toast-msg").filter({ hasText: text }).last().waitFor();

test("text and files stay with their conversation, also when a message is refused while another one is open", async () => {
  const { page } = app;
  await beginConversation(page, "Flowers");
  await page.keyboard.type("What grows where?");
  await dropFiles(page, plan);
  await expect.poll(draft).toEqual(["What grows where?", "garden plan.txt"]);

  await rowOf(page, "New conversation").click();
  await expect.poll(draft).toEqual([""]);
  await page.keyboard.type("Other words");
  await rowOf(page, "Flowers").click();
  await expect.poll(draft).toEqual(["What grows where?", "garden plan.txt"]);

  // Long enough to open another conversation meanwhile, also on a busy machine.
  script(folders, { channels: { "assistant:input": { delayMs: 3000, refuse: "The line is cut." } } });
  await input().press("Enter");
  // The composer empties at once, long before the refusal arrives after three seconds.
  await expect.poll(draft).toEqual([""]);
  // The conversation without a title is now listed by its draft, hence the other name for its row.
  await rowOf(page, "Draft: Other words").click();
  await toast("could not be sent");
  // Read once, without polling: the refused message must not show up in the conversation that is
  // open now, not even briefly.
  expect(await draft()).toEqual(["Other words"]);
  await rowOf(page, "Flowers").click();
  await expect.poll(draft).toEqual(["What grows where?", "garden plan.txt"]);

  // Without a script the channel works again, and the text and file that came back can be sent as
  // they are.
  script(folders);
  gateway.reply("Roses grow in the south.");
  await input().press("Enter");
  await see("Roses grow in the south.");
  expect(await draft()).toEqual([""]);
  // Exactly one turn: the refused attempt never reached the model. The content of the file comes
  // before the typed text.
  expect(gateway.turns().map(({ userText }) => userText)).toEqual([
    expect.stringMatching(/Roses in the south\.[\s\S]*What grows where\?/),
  ]);
  await rowOf(page, "Draft: Other words").click();
  await expect.poll(draft).toEqual(["Other words"]);
  await input().fill("");
});

test("a paste of terminal output stays text, copied files attach", async () => {
  const { page } = app;
  await beginConversation(page, "Pastes");
  const paste = async (text: string) => {
    await page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
    await page.keyboard.press("Control+V");
  };
  // Two of these lines name things that exist, the folder and a file in it, yet the paste as a
  // whole must remain text.
  const output = `$ pwd\n${folders.root}\n$ ls\nnotes.txt`;
  await paste(output);
  await expect.poll(draft).toEqual([output]);
  await page.keyboard.press("Control+Z");
  await expect.poll(draft).toEqual([""]);

  // A path on its own attaches the file and adds no text. The blank in its name must not break it.
  await paste(plan);
  await expect.poll(draft).toEqual(["", "garden plan.txt"]);
  await pasteFile(notes);
  await expect.poll(draft).toEqual(["", "garden plan.txt", "notes.txt"]);
});

/** Only a display has a clipboard with files in it, so the event is made here; the file in it is a real one. */
async function pasteFile(file: string): Promise<void> {
  const { page } = app;
  const browser = await page.context().newCDPSession(page);
  // A page cannot build a real file from a path, but the browser's debugging protocol can put one
  // into a file input. This input never joins the document.
  const { result } = await browser.send("Runtime.evaluate", {
    expression: "Object.assign(document.createElement('input'), { type: 'file' })",
  });
  const { objectId = "" } = result;
  await browser.send("DOM.setFileInputFiles", { files: [file], objectId });
  // The objectId makes the input "this" inside the function. The event goes to the focused
  // element, so the composer must have the focus.
  await browser.send("Runtime.callFunctionOn", {
    objectId,
    functionDeclaration: `function () {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(this.files[0]);
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement.dispatchEvent(event);
    }`,
  });
  await browser.detach();
}

test("a text answers the question that waits; once its turn was stopped, text begins a new turn", async () => {
  const { page } = app;
  await beginConversation(page, "Paint");
  // Without labels the question has no options, and only a text can answer it.
  const ask = (question: string, ...labels: string[]) => {
    const options = labels.map((label) => ({ label, description: "" }));
    return [{ tool: "question", input: { questions: [{ question, header: "Paint", options }] } }];
  };
  const card = page.locator(".assistant-prompt-card");
  const before = gateway.turns().length;
  gateway.reply(ask("Which colour?", "Red"), "Green it is.");
  await app.say("Paint the house.");
  await card.filter({ hasText: "Which colour?" }).waitFor();
  await app.say("Green, as the door.");
  await see("Green it is.");
  // The text has to reach the model as the result of the question's tool call, not as a new
  // message of the user.
  expect(JSON.stringify(gateway.turns().at(-1)?.body.messages.at(-1))).toMatch(
    /"tool".*Green, as the door\./,
  );
  await app.untilTurnEnds();

  // The second reply is not used up by this turn, which is stopped at the question; it answers the
  // message after that.
  gateway.reply(ask("How many coats?"), "The shed is next.");
  await app.say("Go on.");
  await card.filter({ hasText: "How many coats?" }).waitFor();
  await card.getByRole("textbox").fill("Two, and one for the door");
  await page.locator("#interruptBtn").click();
  // What was typed into the card is not lost with the turn but moves to the composer.
  await expect.poll(draft).toEqual(["Two, and one for the door"]);
  await app.untilTurnEnds();
  await input().fill("");
  await app.say("What comes after the house?");
  await see("The shed is next.");
  expect(gateway.turns().at(-1)?.userText).toContain("What comes after the house?");
  // Two requests for the first question, one before and one after its answer, one for the stopped
  // turn and one for the last message.
  expect(gateway.turns().length - before).toBe(4);
});
