/*
 * Checks how answers are held against the evidence of their turn: files, edits, test runs, links,
 * names and finished documents. A local search service gives one fixed result, and the scripted
 * gateway plays both the model and the judge, whose reply is taken from the shared `ruling`. Most
 * tests go through answersTo, which counts the model's requests exactly, so an unexpected second
 * pass or continuation fails them. The tests share one conversation and one workspace, so a test
 * that changes `ruling` or the permission affects those after it.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type RunningApplication, removeFolders, startApplication } from "../bench/application.ts";
import { bash, type Script, type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { channelMessages, createGate, untilQuiet } from "../bench/story.ts";

const INVENTED = "https://invented.example/story";
const AGREES = '{"findings":[],"allInSources":true}';

const SOURCE = "https://news.example/bridge";
/**
 * The one result for any query. Its number and its name are what the answers below agree with or
 * contradict.
 */
const FOUND = {
  url: SOURCE,
  title: "The bridge",
  content: "It was opened by Anna Berg, and is 4120 m long.",
};

/**
 * The judge's time limit comes back in the reasons that the hanging judge leaves, such as
 * timeout_8000ms.
 */
const env = {
  TOVIX_CONTEXT_WINDOW_TOKENS: "200000",
  TOVIX_EVIDENCE_JUDGE_TIMEOUT_MS: "8000",
};
/** With it the model can look at pages. */
const modelSettings = { VISION_API_KEY: "any" };
const searchService = createServer((_, response) => response.end(JSON.stringify({ results: [FOUND] })));
let gateway: ScriptedGateway;
let app: RunningApplication;
let sessionId: string;
/**
 * The gateway gets a function that reads this variable, so a new value holds for later judge calls
 * without a restart. Set it before the message is sent, and back to AGREES afterwards.
 */
let ruling: Step[] | string = AGREES;

const at = (name: string) => path.join(app.folders.home, "Tovix Workbench", name);
/**
 * Built at call time, because the folders are known only once the application has started.
 */
function search(): Step[] {
  const script = path.join(app.folders.userData, "tovix-config/skills/websearch/scripts/websearch.cjs");
  return [bash(`echo '{"query":"bridge"}' | node "${script}"`)];
}
const shown = () => app.page.locator(".session-messages.is-active").innerText();
/**
 * Judge requests are told apart by a phrase in their prompt. The count runs on through all tests,
 * so compare it with an earlier one.
 */
const judgeCalls = () =>
  gateway.requests.filter(({ userText }) => userText.includes("evidence auditor")).length;

beforeAll(async () => {
  // Port 0 lets the system pick a free port, so the address can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => searchService.listen(0, "127.0.0.1", resolve));
  const searchUrl = `http://127.0.0.1:${(searchService.address() as AddressInfo).port}`;
  gateway = await startGateway({ judge: () => ruling });
  app = await startApplication({ gatewayUrl: gateway.url, env, modelSettings });
  sessionId = await app.activeSessionId();
  // The calls are repeated until they report ok, because the application may not accept them right
  // after its start.
  await vi.waitUntil(async () => (await app.client("setSessionPermission", sessionId, "full")).ok, 60_000);
  await vi.waitUntil(async () => (await app.client("setSearxngUrl", searchUrl)).ok, 60_000);
  await vi.waitUntil(async () => (await app.client("setSearchProvider", "searxng")).ok, 60_000);
});

afterAll(async () => {
  // If the setup broke off early, either may be unset, and the rest must still be cleaned up.
  await app?.stop();
  await gateway?.stop();
  searchService.close();
  if (app) removeFolders(app.folders);
});

/** Says something, waits until the model has played all its scripts, and gives the answers that stand for it. */
async function answersTo(message: string, ...scripts: Script[]) {
  // One request is expected for each script: with 6 turns so far and 2 scripts, it waits for 8.
  const requests = gateway.turns().length + scripts.length;
  gateway.reply(...scripts);
  await app.say(message);
  await expect.poll(() => gateway.turns().length, { timeout: 60_000 }).toBe(requests);
  await untilQuiet(app, sessionId);
  // The poll above is content as soon as the number is reached. Checked again once all is quiet,
  // it also shows that no further request followed.
  expect(gateway.turns()).toHaveLength(requests);
  const messages = await channelMessages(app, sessionId, 10);
  // A second pass stores another answer after the same user message, so there can be more than
  // one.
  return messages.slice(messages.findLastIndex(({ role }) => role === "user") + 1);
}

test("a plain question is answered plainly", async () => {
  const [answer] = await answersTo("What is the capital of France?", "Paris is the capital.");
  expect(answer?.content).toBe("Paris is the capital.");
  expect(answer?.record?.meta?.evidenceGate).toBeUndefined();
});

test("a note says that a file was never written, whatever the answer claims", async () => {
  // "plain" is made a file, so nothing can be written at plain/ideas.md and the write step must
  // fail.
  writeFileSync(at("plain"), "");
  const write: Step = { tool: "write", input: { filePath: at("plain/ideas.md"), content: "Sun" } };
  // The file is not there, and the answer says that it is.
  ruling = '{"true":[true,true,false]}';
  const [answer] = await answersTo("Note down my ideas", [write], "I have saved them as ideas.md.");
  ruling = AGREES;
  // The claim stays word for word, and the note follows after a blank line.
  expect(answer?.content).toMatch(/^I have saved them as ideas\.md\.\n\nNote: .*not found.*`ideas\.md`$/);
  await expect.poll(shown).toContain("this file was not found in the workspace: ideas.md");
});

test("a file that no command can have made is missed, though the turn has run a program", async () => {
  await app.client("setSessionPermission", sessionId, "ask");
  writeFileSync(at("minutes.md"), "All were there.\n");
  // This command only reads the minutes, so it can't account for the short.docx that the answer
  // claims.
  const read = bash(`node "$TOVIX_EXTRACT_SCRIPT" --text "${at("minutes.md")}"`);
  ruling = '{"true":[true,false]}';
  const [answer] = await answersTo("Sum up the minutes", [read], "I have saved the summary as short.docx.");
  ruling = AGREES;
  // Later tests run commands that nobody would be there to allow.
  await app.client("setSessionPermission", sessionId, "full");
  expect(answer?.content).toMatch(/Note: .*not found.*`short\.docx`$/);
});

test("a failed edit stays one when a check passes later, until a command has changed the file", async () => {
  writeFileSync(at("README.md"), "Old\n");
  // "Older" doesn't occur in the file, which holds "Old", so the edit fails in both turns.
  const edit = { filePath: at("README.md"), oldString: "Older", newString: "New" };
  const failing: Step[] = [{ tool: "edit", input: edit }];
  const answer = "The README now says how to start.";
  ruling = '{"true":[true,false]}';
  // The check succeeds but leaves the README as it was, so the failed edit still counts. In the
  // next turn the shell writes the file, and the same answer passes without a note, although the
  // ruling is the same.
  const [untrue] = await answersTo("Say how to start", failing, [bash("node --test /dev/null")], answer);
  const [made] = await answersTo("Say how to start", failing, [bash("echo Start > README.md")], answer);
  ruling = AGREES;
  expect(untrue?.content).toMatch(/^The README.*\n\nNote: .*a step failed or was refused\.$/);
  expect(made?.content).toBe(answer);
});

test("an invented link is caught, and what the second pass found stands below the answer", async () => {
  // Three scripts for one message: the search, the answer with the invented link, and the answer
  // of the second pass.
  const answers = await answersTo(
    "What is the latest news of the bridge?",
    search(),
    `It opened early, see ${INVENTED}`,
    `It is 4,120 m long (${SOURCE}).`,
  );
  expect(JSON.stringify(gateway.turns().at(-1)?.body.messages)).toContain(
    "the sources do not bear out: invented.example",
  );
  // Both answers are kept. The source has 4120 and the second answer 4,120, so the comma doesn't
  // count as a difference.
  expect(answers).toMatchObject([
    { content: expect.stringContaining("It opened early") },
    { content: `It is 4,120 m long (${SOURCE}).`, record: { meta: { evidenceGate: { ok: true } } } },
  ]);
  await expect.poll(shown).toMatch(/It opened early[\s\S]*It is 4,120 m long/);
});

test("where no second pass may run, the page shows the answer without its invented address, and names it", async () => {
  // With only two scripts, a second pass would raise the request count and fail the test.
  const [answer] = await answersTo("桥的最新消息是什么？", search(), `桥长 9999 米，见 ${INVENTED}。很长。`);
  // The address is cut down to its host, so the reader learns what was meant but gets nothing to
  // click.
  expect(answer?.content).toMatch(
    /^桥长 9999 米，见 invented\.example。很长。\n\n备注：.*`invented\.example`/,
  );
  expect(answer?.record?.meta?.evidenceGraph?.nodes.at(-1)?.label).toBe("source_link_not_in_evidence");
  await expect.poll(shown).toContain("备注：来源中没有指向");
  expect(await app.page.locator('a[href*="invented.example"]').count()).toBe(0);
});

test("a fix with failing tests is never shown as verified", async () => {
  writeFileSync(at("package.json"), JSON.stringify({ scripts: { test: "echo 1 failed && exit 1" } }));
  ruling = '{"true":[true,false]}';
  // The first command ends with code 1. In the second, the shell reports the code of tail, which
  // is 0, so the failure shows only in the printed text.
  for (const command of ["npm test", "npm test 2>&1 | tail -3"]) {
    const [answer] = await answersTo("Fix this code", [bash(command)], "Fixed and verified.");
    expect(answer?.record?.meta).toMatchObject({
      evidenceSummary: { hasVerificationEvidence: false },
      taskRun: { verification: { status: "unverified" } },
    });
  }
  ruling = AGREES;
});

test("a document whose second check fails stays delivered", async () => {
  // In printf, %% gives one percent sign, so the file holds "%PDF-1.7 %%EOF". The first two
  // scripts make and announce it, the last two are the second check, which ends in a refusal. A
  // continuation would be a fifth request.
  const answers = await answersTo(
    "Create a PDF report named sales.pdf",
    [bash("printf '%%PDF-1.7 %%%%EOF' > sales.pdf && echo $PWD/sales.pdf")],
    "I created sales.pdf.",
    // Work that breaks off is continued, but not that of a second pass.
    [bash("ls")],
    [{ status: 400, message: "No." }],
  );
  // The request of the second check lists the finished file by its full path.
  expect(gateway.turns().at(-1)?.userText).toContain(`- ${at("sales.pdf")}`);
  expect(answers[0]?.content).toBe("I created sales.pdf.");
  await expect.poll(shown).toContain("I created sales.pdf.");
  expect(await app.page.locator("body").innerText()).not.toContain("The model failed");
});

test("names are put to the judge, whose note comes also after a stop, and for one that hangs the next answer waits less", async () => {
  const judged = judgeCalls();
  // The name in this answer is not in the source, though the address is, so the link alone gives
  // no cause for doubt.
  const ask = async () =>
    (await answersTo("Tell me of that bridge", search(), `It was Otto Zimmer. ${SOURCE}`))[0];
  expect((await ask())?.record?.meta?.evidenceGate).toMatchObject({ ok: true, semanticJudged: true });
  const thinking = createGate();
  const finding = { answer: "Otto Zimmer", sources: "Anna Berg {1}", thought: "…", wrong: true };
  // The judge is held at the gate before it gives its finding, which leaves time to stop the turn.
  ruling = [thinking, { text: JSON.stringify({ findings: [finding], allInSources: false }) }];
  const stopped = ask();
  // One call came from the first question, the second from this one. Stopping before it arrives
  // would test a turn without a judge.
  await expect.poll(judgeCalls, { timeout: 60_000 }).toBe(judged + 2);
  await app.client("interrupt", sessionId);
  // The stopped turn gives its answer without a note. The note is added to the stored message only
  // once the gate opens.
  expect((await stopped)?.content).toBe(`It was Otto Zimmer. ${SOURCE}`);
  thinking.open();
  await expect.poll(shown).toMatch(/Note: The sources do not bear out “Otto Zimmer”/);
  expect((await channelMessages(app, sessionId)).at(-1)?.content).toContain("Note: ");
  ruling = [createGate()];
  // This gate is never opened, so both calls run out of time. After the first timeout the limit
  // falls to a third: 8000 / 3 is 2667 when rounded.
  for (const reason of ["timeout_8000ms", "timeout_2667ms"]) {
    const answer = await ask();
    expect(answer?.content).toBe(`It was Otto Zimmer. ${SOURCE}`);
    expect(answer?.record?.meta?.evidenceGate?.judgeUnavailable).toBe(reason);
  }
  // One agreeing call, one with a finding and two that hang make four.
  expect(judgeCalls()).toBe(judged + 4);
});

test("after a kill, an answer under its check is complete, and one under way is shown as far as it came", async () => {
  // A step that never finishes, so the kill is sure to come while the judge or the model is still
  // at work.
  const never = { until: new Promise(() => undefined) };
  const restart = async () => {
    await app.kill();
    app = await startApplication({ gatewayUrl: gateway.url, env, modelSettings, folders: app.folders });
  };
  // The judge is in a hurry since it hung.
  await restart();
  ruling = [never];
  const judged = judgeCalls();
  gateway.reply(search(), `Anna Berg cut the ribbon. ${SOURCE}`);
  await app.say("Tell me of that bridge");
  await expect.poll(judgeCalls, { timeout: 60_000 }).toBe(judged + 1);
  await restart();
  await expect.poll(shown, { timeout: 60_000 }).toContain("Anna Berg cut the ribbon");
  expect(await shown()).not.toContain("not certain how far");
  const answer = (await channelMessages(app, sessionId)).at(-1);
  const meta = { terminal: "turn.completed" };
  // The answer was whole before its check began, so it is stored as completed even though the
  // judge never replied.
  expect(answer).toMatchObject({ content: `Anna Berg cut the ribbon. ${SOURCE}`, meta });

  gateway.reply([{ text: "The report has three parts" }, never]);
  await app.say("Create a PDF report named costs.pdf");
  const stored = async () => JSON.stringify(await app.client("getRuntimeSnapshot", sessionId));
  // The text must have reached the application's own record before the reload and the kill, or
  // there would be nothing to show again.
  await expect.poll(stored, { timeout: 60_000 }).toContain("has three parts");
  await app.page.reload();
  await expect.poll(shown, { timeout: 60_000 }).toContain("The report has three parts");
  await restart();
  await expect
    .poll(shown, { timeout: 60_000 })
    .toMatch(/The report has three parts[\s\S]*closed unexpectedly before this answer was complete/);
}, 240_000);

test("what a look at the pages of a document has mended stands below the answer about it", async () => {
  const answer = "I created sales.pdf. Please tell me the date.";
  const mended = "The date was cut off. It fits now.";
  // Here the second check changes the file, and its own words become a second answer. The first
  // one stays, as it holds a question to the user.
  const answers = await answersTo(
    "Create a PDF report named sales.pdf",
    [bash("printf '%%PDF-1.7 %%%%EOF' > sales.pdf && echo $PWD/sales.pdf")],
    answer,
    [bash("echo >> sales.pdf")],
    mended,
  );
  expect(answers.map(({ content }) => content)).toEqual([answer, mended]);
  await expect.poll(shown).toContain(mended);
  expect(await shown()).toContain(answer);
});

test("an asked-for page is written unasked, and a card about a new folder beside a project says why it asks", async () => {
  await app.client("setSessionPermission", sessionId, "ask");
  const write = (name: string): Step => ({ tool: "write", input: { filePath: at(name), content: "1" } });
  // Nobody answers a card here. If the write asked for permission, the second script would never
  // be requested and the wait would time out.
  await answersTo("Build me a html page with the April numbers", [write("index.html")], "It is there.");
  expect(readFileSync(at("index.html"), "utf8")).toBe("1");
  // With a package.json the folder is a project, and second/ would be a new folder beside it. This
  // turn is left waiting at its card.
  writeFileSync(at("package.json"), "{}");
  gateway.reply([write("second/new.js")]);
  await app.say("Fix this code");
  await app.page.getByText("adds a new folder to the workspace’s main folder").waitFor();
});

test("the edit check stands in the engine's settings", () => {
  const settings = readFileSync(path.join(app.folders.userData, "tovix-config", "settings.json"), "utf8");
  expect(settings).toContain("verify-edit.js");
});
