/*
 * Checks that an agent's changes to files can be told from the user's own and taken back: after a
 * crash or a quit, after a stop in mid-write, and by going back to a saved version. The tests
 * share one gateway and one `app`, which the first test replaces with a new application on the
 * same folders, so the later ones run in that. Where a command is to run, its scripted reply is
 * set first, then the message is sent and `nextTurn` awaited.
 */
import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, test } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { createGate, untilQuiet } from "../bench/story.ts";
import { beginConversation } from "../page/desk.ts";

let gateway: ScriptedGateway;
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url, env: { LANG: "en_US.UTF-8" } });
});

// `app` is read only when this runs, so it is the application that was started last.
afterAll(() => endRun(app, gateway));

/** A quit in which the system leaves no time to look at the files. */
const cutShort = async () => {
  await app.stop();
  rmSync(path.join(app.folders.userData, "open-changes"), { recursive: true, force: true });
};

// `app.kill` is wrapped in a function because this table is built before `beforeAll` has set
// `app`.
test.each([
  ["crash", () => app.kill()],
  ["quit", cutShort],
])(
  "what the user writes after a %s in the middle of a command is not taken for the command's work, which can be rejected and brought back",
  async (end, ending) => {
    await beginConversation(app.page, "Next");
    const sessionId = await app.activeSessionId();
    const { projects } = await app.client("getFullState");
    const at = (name: string) => path.join(projects[0]?.path ?? "", `${name} ${end}.txt`);
    for (const name of ["list", "letter", "plan"]) writeFileSync(at(name), "one\n");
    const [fresh, ...others] = ["new", "list", "plan", "letter"].map((name) => `"${name} ${end}.txt"`);
    // The loop ends with the letter, so once that holds "more" all the others are written too. The
    // sleep keeps the command running when the application ends.
    const command = `echo new > ${fresh}; for file in ${others.join(" ")}; do echo more >> "$file"; done; sleep 600`;
    gateway.reply([{ tool: "bash", input: { command, description: "Adds a line" } }]);
    await app.say("Add a line to both");
    await gateway.nextTurn(60_000);
    await expect.poll(() => readFileSync(at("letter"), "utf8"), { timeout: 60_000 }).toContain("more");
    await ending();
    await pause(1500);
    // The letter now holds "one", "more" and "mine". Rejecting it would lose the user's line, so
    // it must be missing from the changes offered after the restart.
    appendFileSync(at("letter"), "mine\n");
    const { folders } = app;
    app = await startApplication({ gatewayUrl: gateway.url, env: { LANG: "en_US.UTF-8" }, folders });
    const upForReview = async () => {
      const answer = await app.client("openChanges", sessionId);
      // A failed answer gives false, which equals no list, so the poll goes on.
      return answer.ok && answer.changes.map(({ fileName }) => fileName).toSorted();
    };
    const expected = ["list", "new", "plan"].map((name) => path.basename(at(name)));
    await expect.poll(upForReview, { timeout: 60_000 }).toEqual(expected);

    await app.page.getByRole("button", { name: "Reject all" }).click();
    await app.page.locator(".confirm-dialog-confirm").click();
    await app.page.getByRole("button", { name: "Undo", exact: true }).waitFor();
    const contents = () =>
      ["list", "new", "plan"].map((name) => existsSync(at(name)) && readFileSync(at(name), "utf8"));
    expect(contents()).toEqual(["one\n", false, "one\n"]);
    appendFileSync(at("plan"), "hers\n");
    await app.page.getByRole("button", { name: "Undo", exact: true }).click();
    await app.page.getByText("The version is restored.").waitFor();
    await app.page.getByText(`Edited since, and left as it is: plan ${end}.txt`).waitFor();
    // `plan` was edited after the rejection, so undoing that leaves it alone, while `list` gets
    // "more" back and `new` exists again.
    expect(contents()).toEqual(["one\nmore\n", "new\n", "one\nhers\n"]);
  },
);

test("a large table that a command is writing anew when the user stops it is named, and goes back whole", async () => {
  await beginConversation(app.page, "Next");
  const sessionId = await app.activeSessionId();
  const { projects } = await app.client("getFullState");
  const table = path.join(projects[0]?.path ?? "", "shipments.csv");
  // The 14-byte line is repeated to fill exactly 26 MiB, which cuts the last one short; the table
  // must come back to that very byte.
  const whole = Buffer.alloc(26 * 2 ** 20, "31.03.2026;12\n");
  writeFileSync(table, whole);
  const command = ": > shipments.csv; while :; do echo '2026-03-31;12' >> shipments.csv; done";
  gateway.reply([{ tool: "bash", input: { command, description: "Writes the dates anew" } }]);
  await app.say("Write the dates like 2026-03-31");
  await gateway.nextTurn(60_000);
  // The file starts with "31.0" at first and is empty for a moment; "2026" shows that the old
  // contents are gone and the rewriting has begun.
  await expect.poll(() => readFileSync(table, "utf8").slice(0, 4), { timeout: 60_000 }).toBe("2026");
  await app.page.keyboard.press("Escape");
  await app.page.getByText("1 file was changed before the stop").waitFor();
  await untilQuiet(app, sessionId);
  expect(await app.client("rejectChange", sessionId, table)).toEqual({ ok: true });
  expect(readFileSync(table).equals(whole)).toBe(true);
});

test("a turn's files become a version; the user goes back, and a message sent meanwhile runs once", async () => {
  const { page } = app;
  const { activeSessionId, activeProjectId, projects } = await app.client("getFullState");
  const [sessionId, projectId, folder] = [
    activeSessionId ?? "",
    activeProjectId ?? "",
    projects[0]?.path ?? "",
  ];
  const files = () => readdirSync(folder).filter((name) => name.endsWith(".md"));
  const history = async () => {
    const answer = await app.client("getProjectVersionHistory", projectId);
    return answer.ok ? answer.versions : [];
  };
  await app.client("setActivePermission", "full");
  // The line ends in CRLF to show that a restore gives back the same bytes.
  writeFileSync(path.join(folder, "notes.md"), "mine\r\n");
  await page.locator(".workspace-version-entry").click();
  await page.locator(".workspace-version-save").click();
  await page.getByText("Saved by you").waitFor();
  await page.keyboard.press("Escape");

  // The gate holds the reply back, so the turn is still running when the save is asked for and has
  // to be refused as busy.
  const gate = createGate();
  gateway.reply(
    [
      { until: gate.until },
      { tool: "bash", input: { command: "echo '# Plan' > plan.md", description: "Plan" } },
    ],
    "Here it is.",
  );
  await app.say("Put down a plan");
  await gateway.nextTurn(60_000);
  expect(await app.client("saveProjectVersion", projectId)).toMatchObject({ error: "WORKSPACE_BUSY" });
  gate.open();
  await expect
    .poll(async () => (await history())[0]?.subject, { timeout: 60_000 })
    .toBe("Task completed snapshot");
  await untilQuiet(app, sessionId);
  const [afterTurn] = await history();
  expect(afterTurn?.request).toBe("Put down a plan");
  await page.getByText("1 file changed").last().waitFor();

  // This edit is not saved. Against the version "Saved by you", `plan.md` is extra and `notes.md`
  // differs, which gives the two counts of 1 in the question.
  writeFileSync(path.join(folder, "notes.md"), "spoilt");
  await page.locator(".workspace-version-entry").click();
  await page
    .locator(".workspace-version-row", { hasText: "Saved by you" })
    .locator(".workspace-version-restore")
    .click();
  const question = page.getByRole("alertdialog");
  await question.getByText("Removed, since they were not there then: 1").waitFor();
  expect(await question.innerText()).toMatch(/plan\.md[\s\S]*Changed: 1\s+.notes\.md/);
  await page.locator(".confirm-dialog-confirm").click();
  await page.locator(".workspace-version-row").first().getByText("After a restore").waitFor();
  expect([files(), readFileSync(path.join(folder, "notes.md"), "utf8")]).toEqual([["notes.md"], "mine\r\n"]);
  await page.keyboard.press("Escape");

  const seen: string[][] = [];
  // The function runs when the gateway is asked, so `seen` gets one list of files for each
  // request.
  gateway.reply(() => {
    seen.push(files());
    return "You are welcome.";
  });
  // Both calls start without waiting for each other. Just before, only `notes.md` exists: a reply
  // made too early would see it alone, and a message run twice would add a second list.
  const answers = await page.evaluate(
    ([project = "", version = "", session = ""]) =>
      Promise.all([
        assistantClient.restoreProjectVersion(project, version),
        assistantClient.sendMessage("Thank you", [], session),
      ]),
    [projectId, afterTurn?.id, sessionId],
  );
  expect(answers).toMatchObject([{ ok: true }, { ok: true }]);
  await page.getByText("You are welcome.").first().waitFor();
  expect(seen).toEqual([["notes.md", "plan.md"]]);
});
