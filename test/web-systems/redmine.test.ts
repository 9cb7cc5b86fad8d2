/*
 * Takes a real Redmine through its whole life with the application: it is learned from a chat
 * message, read, written to after a confirmation, and read again once the session is lost. The
 * model is scripted as a generator that yields tool calls and receives their results, and turn
 * drives one such generator through one message. The stages share one Redmine and one session
 * file, so each builds on the records and writes left by the one before. At the end the secrets
 * are searched for in the output, in the requests to the model and on disk.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { storageStateOf } from "../../src/shared/web-systems/index.ts";
import { findBrowser } from "../../src/shell/browser/find-browser.ts";
import { scratchFolder } from "../../src/skill-scripts/base/testing/index.ts";
import type { ModelRequest, Script, Step } from "../bench/gateway.ts";
import { lacksKeyStore, startKeyStore } from "../bench/key-store.ts";
import { REDMINE_LOGIN, startRedmine, whyNoRedmine } from "../bench/redmine.ts";
import { channelLines, untilQuiet } from "../bench/story.ts";
import { startScriptBench } from "../skills/script-bench.ts";

const SKILL = "tovix-web-system-learning";
const SUMMARY = ".tovix-work/web-system-learning/learning-summary.json";
const SUBJECTS = ["Printer is out of toner", "Renew the harbour contract"];
const WAIT = { timeout: 400_000, interval: 200 };

/** Yields each of its tool calls, and gets the result. */
type Model = Generator<Step, void, string>;

const shell = (command: string): Step => ({
  tool: "bash",
  input: { command, description: "Learns", timeout: 400_000 },
});
const job = (tool: string, input: object = {}): Step => ({
  tool: `tovix_process_jobs_job_${tool}`,
  input: { jobId: "learning", ...input },
});
/**
 * A model with a single call: the generator ends as soon as the result of that call comes back.
 */
function* calling(action: string, input: object = {}): Model {
  yield { tool: `web_learned_tracker_tracker__${action}`, input };
}
const lastResult = ({ body }: ModelRequest) =>
  String(body.messages.findLast(({ role }) => role === "tool")?.content);

/** The login window of this browser needs no screen, and the test can sit in front of it. */
function browserWithoutScreen(): string {
  const real = findBrowser({ platform: process.platform, env: process.env, exists: existsSync });
  const file = path.join(scratchFolder(), "browser");
  // Only a start whose arguments mention web-profiles gets the extra flags; other uses of the
  // browser pass through unchanged. Port 0 lets the browser pick a free port, which it writes to
  // DevToolsActivePort in its profile, where signInAsUser finds it.
  const forLogin = `case "$*" in *web-profiles*) set -- --headless --remote-debugging-port=0 "$@";; esac`;
  writeFileSync(file, `#!/bin/sh\n${forLogin}\nexec "${real}" "$@"\n`, { mode: 0o755 });
  return file;
}

async function signInAsUser(userData: string): Promise<void> {
  const portFile = path.join(userData, "web-profiles", "tracker", "DevToolsActivePort");
  // Three things may not be ready yet: the port file, the browser behind the port, and its first
  // page. Each of them fails the callback, and waitFor then tries again until the timeout.
  const page = await vi.waitFor(async () => {
    // The port stands alone on the first line of the file; what follows is not needed to connect.
    const [port] = readFileSync(portFile, "utf8").split("\n");
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const [first] = browser.contexts().flatMap((context) => context.pages());
    return first ?? Promise.reject(new Error("The login window has no page yet."));
  }, WAIT);
  await page.locator("#username").fill(REDMINE_LOGIN.username, WAIT);
  await page.locator("#password").fill(REDMINE_LOGIN.password);
  await page.locator("#login-submit").click({ noWaitAfter: true });
}

/**
 * Answers the paths of files that contain one of the secrets. The stores for sessions and browser
 * profiles are left out, since a login has to be kept there. Content is compared as bytes, so
 * binary files are searched too.
 */
function filesThatHold(secrets: readonly string[], folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name))
    .filter((file) => !/web-(?:sessions|profiles)|browser-profile/.test(file) && existsSync(file))
    .filter((file) => {
      const content = readFileSync(file);
      return secrets.some((secret) => content.includes(secret));
    });
}

test("Redmine is learned from a message, unchanged, and is then worked in by its tools", {
  timeout: 600_000,
}, async ({ skip }) => {
  skip(whyNoRedmine() !== "", whyNoRedmine());
  skip(lacksKeyStore(), "Needs the package gnome-keyring");
  const keyStore = await startKeyStore();
  const [redmine, { app, gateway, sessionId, workspace, guideOf }] = await Promise.all([
    startRedmine(SUBJECTS),
    startScriptBench({ TOVIX_SHELL_BROWSER: browserWithoutScreen(), ...keyStore.env }),
  ]);
  onTestFinished(redmine.stop);
  onTestFinished(keyStore.stop);
  // Taken before the application has touched Redmine, and compared again after the learning and
  // while the write still waits for its answer.
  const before = redmine.records();
  // From here a short scan meets both a form and the list.
  const address = `${redmine.base}/issues/new`;

  /** Answers the result of the model's last call. */
  async function turn(text: string, model: Model, meanwhile?: () => Promise<unknown>, id = sessionId) {
    let last: string | undefined;
    // Each request of the model brings the result of the call before, which resumes the generator
    // at its yield. The first value passed in is dropped, as a generator has no yield waiting at
    // its start. While there is another call, goOn queues itself again; once the generator is
    // done, it keeps the last result and closes the turn with plain text.
    const goOn: Script = (request) => {
      const next = model.next(lastResult(request));
      if (next.done) last = lastResult(request);
      else gateway.reply(goOn);
      return next.done ? "That is done." : [next.value];
    };
    gateway.reply(goOn);
    expect(await app.client("sendMessage", text, [], id)).toMatchObject({ ok: true });
    await meanwhile?.();
    // Waits for a truthy value, so the last call of a model has to return some text.
    const result = await vi.waitUntil(() => last, WAIT);
    await untilQuiet(app, id);
    expect((await channelLines(app, id)).at(-1)).toBe("completed");
    return result;
  }

  let sessionPath = "";
  /** As the guide has it, with its blanks filled in. */
  function commandOf(program: string): string {
    // Built anew on each call, because sessionPath is still empty when the first command is made
    // and is needed by the second. JSON.stringify puts the quotes around the path.
    const values: Record<string, string> = {
      ...{ URL: address, HOST: "127.0.0.1", ID: "tracker", NAME: "Tracker" },
      SESSION: JSON.stringify(sessionPath),
    };
    // Finds the line of the guide that calls the program with options, without its indentation. If
    // the guide has no such line, the command is empty and the step after it fails.
    const line = new RegExp(`^ *(".*${program}\\.cjs" --.*)$`, "m").exec(guideOf(SKILL))?.[1] ?? "";
    // A blank is a word of two or more capitals right after a space, or after a space and a quote:
    // --name "NAME" turns into --name "Tracker". Capitals without an entry in values stay as they
    // are.
    return line.replace(/(?<= "?)[A-Z]{2,}\b/g, (blank) => values[blank] ?? blank);
  }
  function* followingTheGuide(): Model {
    expect(yield { tool: "tovix_tool_broker_tovix_learn_web_system", input: {} }).toContain(
      `${SKILL}/SKILL.md`,
    );
    sessionPath = JSON.parse(yield shell(commandOf("capture_session"))).sessionPath;
    // Eleven pages are meant to run out, and the summary must admit it: the check of notLearned
    // below looks for the page limit.
    const command = `${commandOf("learn_web_system")} --max-pages 11 --closure-passes 1`;
    const { pid } = JSON.parse(yield job("start", { command, cwd: workspace }));
    // In place of the guide's long sleep. The end of a job is noted within two seconds, and quicker looks count as a loop.
    do yield shell(`while kill -0 ${pid} 2>/dev/null; do sleep 0.2; done; sleep 2`);
    while (JSON.parse(yield job("status")).recoverable);
    // The last call of the generator, so its output is what turn answers.
    yield shell(`cat ${SUMMARY}`);
  }
  // The sign-in runs beside the turn. Awaited before it, it would look for a login window that no
  // call has opened yet.
  const summary = await turn(`Learn our web system at ${address}`, followingTheGuide(), () =>
    signInAsUser(app.folders.userData),
  );
  expect(JSON.parse(summary)).toMatchObject({
    warnings: [],
    learned: expect.arrayContaining([expect.stringMatching(/^Query issues/i)]),
    notLearned: expect.arrayContaining([
      expect.objectContaining({ what: expect.stringContaining("page limit") }),
    ]),
  });
  // Learning may look but not change: the records are as before, and the only write Redmine saw is
  // the login itself.
  expect(redmine.records()).toEqual(before);
  expect(redmine.writes()).toEqual(["POST /login"]);

  const listed = await turn("List the issues.", calling("query_issues"));
  for (const subject of SUBJECTS) expect(listed).toContain(subject);

  const created = await app.client("createSession");
  const newIssue = {
    "issue-subject": "Order new chairs",
    "issue-project-id": "1",
    "pressed-button": "Create",
  };
  // Runs in a second conversation. While the card is open the records must still be the old ones,
  // so the issue can come only from the click on "Allow once".
  await turn(
    "Note that we need chairs.",
    calling("submit_post_issues", newIssue),
    async () => {
      const card = app.page.locator(".assistant-prompt-card").filter({ hasText: "Order new chairs" });
      await card.waitFor(WAIT);
      expect(redmine.records()).toEqual(before);
      await card.getByRole("button", { name: "Allow once" }).click();
    },
    created.ok ? created.session.id : "",
  );
  expect(redmine.records().issues.map(({ subject }) => subject)).toEqual([...SUBJECTS, "Order new chairs"]);
  expect(redmine.writes()).toEqual(["POST /login", "POST /issues"]);

  const login = { domain: "127.0.0.1", loginUrl: `${redmine.base}/login`, ...REDMINE_LOGIN };
  expect(await app.client("saveWebCredential", login)).toMatchObject({ credential: { secretSet: true } });
  // Throws the session away, so the next query can succeed only by signing in with the stored
  // login. The slice skips the two writes already checked, which leaves exactly one new login.
  writeFileSync(sessionPath, "{}");
  expect(await turn("List them again.", calling("query_issues"))).toContain("Order new chairs");
  expect(redmine.writes().slice(2)).toEqual(["POST /login"]);

  // The file was emptied above, so the cookies found in it now come from the renewed session.
  const { cookies } = storageStateOf(JSON.parse(readFileSync(sessionPath, "utf8")));
  const secrets = [REDMINE_LOGIN.password, ...redmine.tokens(), ...cookies.map(({ value }) => value)];
  const seen = app.output() + JSON.stringify(gateway.requests);
  expect(secrets.filter((secret) => seen.includes(secret))).toEqual([]);
  expect(filesThatHold(secrets, app.folders.root)).toEqual([]);
});
