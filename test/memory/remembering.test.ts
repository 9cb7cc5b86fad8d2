/*
 * Checks what the application carries from one conversation to the next, by using its pages and
 * reading what the model is told. The first test is one chain: a rule is agreed to, reaches a new
 * conversation, is removed and must then be gone, with a damaged file and a saved skill on the
 * way. Each stage builds on what the one before left on disk, so their order matters. The second
 * test restarts the application with a local embeddings service that hangs.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { beginConversation } from "../page/desk.ts";
import { Scene } from "../trouble/scene.ts";

const scene = new Scene();
const RULE = "prices are always in euros";

/** An embeddings service that takes requests and never answers. */
async function startHangingService() {
  const requests: unknown[] = [];
  // The handler never touches the response, so each request stays open; only its path is noted.
  const server = createServer((request) => void requests.push(request.url));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // The hanging connections are cut first, as close() alone would wait for them. onTestFinished
  // works only inside a running test, so this helper must be called from one.
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return { requests, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

async function openMemoryPage(): Promise<void> {
  await scene.app.page.locator("#settingsBtn").click();
  await scene.app.page.locator("nav [data-settings-page=memory]").click();
}

test("what is remembered reaches the workspace's next conversation, until the Memory page removes it", async () => {
  const { page, folders } = scene.app;
  // A locator searches anew at each use, so it can be made before the Memory page is open.
  const learned = page.locator("#memoryLearnedList .memory-entry");
  const agree = () => page.getByRole("button", { name: "Remember", exact: true }).click();
  await scene.ask(`remember: ${RULE}`, "Done.");
  await agree();
  await page.getByText(/^Remembered for /).waitFor();
  await beginConversation(page, "Next");
  await scene.ask("Hello", "Done.");
  // This conversation never mentioned the rule, so it can only have come from memory.
  expect(scene.known()).toContain(RULE);

  // The file of the proposals is damaged when a turn makes the next one.
  const { activeProjectId } = await scene.app.client("getFullState");
  const proposals = path.join(folders.userData, "memory-proposals");
  // JSON that breaks off in the middle, in the file named after the active project.
  writeFileSync(path.join(proposals, `${activeProjectId}.json`), '{"proposals": [{"text": "half');
  await scene.app.say("Please remember that our year begins in April");
  await agree();
  await page.getByText(/is damaged, and what it held is not in use/).waitFor();
  // Two files are expected: a fresh one with the new proposal, and the damaged text kept unchanged
  // under another name. Sorting gives the comparison a fixed order.
  expect(
    readdirSync(proposals)
      .sort()
      .map((name) => readFileSync(path.join(proposals, name), "utf8")),
  ).toEqual([expect.stringContaining("our year begins in April"), '{"proposals": [{"text": "half']);

  await openMemoryPage();
  await expect
    .poll(() => learned.locator(".memory-text").allInnerTexts())
    .toEqual([RULE, "our year begins in April"]);
  await learned.first().getByRole("button", { name: "Remove" }).click();
  // The entries have a Remove button too, so the search is limited to the dialog.
  await page.getByRole("alertdialog").getByRole("button", { name: "Remove" }).click();
  // Waits until the removal has taken effect before a new conversation reads the memory.
  await expect.poll(() => learned.count()).toBe(1);
  await page.locator("#settingsCloseBtn").click();
  await beginConversation(page, "Last");

  // The agent saves a skill as its guide tells it to.
  const draft = path.join(folders.userData, "learned-skills-inbox", "weekly-log");
  mkdirSync(draft, { recursive: true });
  writeFileSync(
    path.join(draft, "SKILL.md"),
    "---\nname: Weekly log\ndescription: Writes the log\n---\nWrite it.",
  );
  writeFileSync(
    path.join(draft, "skill.manifest.json"),
    '{"id":"weekly-log","name":"Weekly log","description":"Log"}',
  );
  await scene.ask("Hello again", "Done.");
  expect(scene.known()).toContain("our year begins in April");
  // Only a new conversation can show this, since the history of the first still holds the rule.
  expect(scene.known()).not.toContain(RULE);
  await scene.text(/“Weekly log” was saved for this workspace/).waitFor();
  // The skill is taken up around the turn before, so it is looked for in the next one, where its
  // id weekly-log has the prefix "learned-".
  await scene.ask("Once more", "Done.");
  expect(scene.known()).toContain("learned-weekly-log");
});

test("an embeddings service that hangs is waited for once", async () => {
  const service = await startHangingService();
  const env = {
    TOVIX_MEMORY_EMBEDDING: "1",
    TOVIX_EMBEDDING_API_KEY: "key",
    TOVIX_EMBEDDING_BASE_URL: service.url,
  };
  await scene.restart(undefined, { env });
  const { activeSessionId } = await scene.app.client("getFullState");
  // Stores the rule directly, without a proposal or the Remember button.
  await scene.app.client("rememberConvention", activeSessionId ?? "", RULE);
  for (const request of ["Fix the bug in total.js", "Fix the bug in prices.js"]) {
    // The wait is set up before the message is sent, so the request can't slip by. Its long limit
    // leaves room for the time lost on the hanging service.
    const arrived = scene.gateway.nextTurn(60_000);
    await beginConversation(scene.app.page, request);
    await scene.app.say(request);
    // The conventions reach the model even though no embedding ever arrives.
    expect((await arrived).userText).toContain("## learned_conventions");
    await scene.app.untilTurnEnds();
  }
  // Two conversations but one request: after the first goes unanswered, the second turn doesn't
  // ask again.
  expect(service.requests).toEqual(["/embeddings"]);
});
