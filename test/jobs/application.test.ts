/*
 * Follows one background job through the whole application: refused in plan mode, allowed by the
 * user, kept alive over kills and restarts, and reported when it ends. The gateway's scripts are
 * used up in order, so each one must be queued before the message or the start that leads to its
 * request. The job loops over a folder and writes down what it could read, which shows from
 * outside whether private files are closed to it. At the end a second job must go together with
 * its deleted conversation.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFailed, onTestFinished, test } from "vitest";
import { isPidInUse } from "../../src/main/base/index.ts";
import { isDataFolderInUse } from "../../src/shell/index.ts";
import { endRun, spawnApplication, startApplication } from "../bench/application.ts";
import { bash, type ModelRequest, type Script, startGateway } from "../bench/gateway.ts";
import { channelMessages, untilQuiet } from "../bench/story.ts";

const WAKE = "A durable background process started by this conversation";
/** How every scope token begins. */
const TOKEN_START = Buffer.from('{"v":1,"jti":').toString("base64url").slice(0, 16);

const job = (tool: string, input: object): Script => [{ tool: `tovix_process_jobs_job_${tool}`, input }];
const systemOf = (request?: ModelRequest) => request?.body.messages.filter(({ role }) => role === "system");

test("a job obeys the permission mode, outlives a crash, and wakes its conversation once", async () => {
  const gateway = await startGateway();
  let app = await startApplication({ gatewayUrl: gateway.url });
  const { folders } = app;
  const inWorkspace = (name: string) => path.join(folders.home, "Tovix Workbench", name);
  onTestFailed(() => console.error(app.output().slice(-4000)));
  // The variable is read when the test is over, so this ends the application that was started
  // last.
  onTestFinished(() => endRun(app, gateway));
  const sessionId = await app.activeSessionId();
  // The last message of a request is the result of the tool call before it. By default that is the
  // newest request.
  const toolAnswer = (request = -1) => String(gateway.turns().at(request)?.body.messages.at(-1)?.content);
  const card = () => app.page.locator(".assistant-prompt-card[role=group]");
  async function send(mode: string, ...script: Script[]) {
    // Asked again until it is accepted, and before the message, so that the turn runs under this
    // mode.
    await expect.poll(() => app.client("setSessionPermission", sessionId, mode)).toMatchObject({ ok: true });
    gateway.reply(...script);
    await app.say("Go on.");
  }
  async function answered(text: string) {
    await app.page.getByText(text).first().waitFor({ timeout: 60_000 });
    await untilQuiet(app, sessionId);
  }

  await send("plan", job("start", { command: "touch planned" }), job("list", {}), "Only a plan.");
  await answered("Only a plan.");
  expect(JSON.stringify(gateway.turns().at(-1)?.body.messages)).toContain("Plan mode is on");
  // The last request answers the list call, and the refused start has left no job there.
  expect(JSON.parse(toolAnswer())).toEqual({ ok: true, jobs: [] });
  expect(existsSync(inWorkspace("planned"))).toBe(false);

  const writeInWorkspace = (name: string, text: string) => {
    mkdirSync(path.dirname(inWorkspace(name)), { recursive: true });
    writeFileSync(inWorkspace(name), text);
  };
  // A folder that held something private when the job began is a mount of its own there.
  writeInWorkspace(".ignore", "# private\nStaff\nin/old.txt\n");
  writeInWorkspace("in/old.txt", "the first wages");
  const meanwhile = ["leave", "loans", "notes", "sick", "tax"];
  const account = "DE89370400440532013000";
  writeInWorkspace("Staff/bonus.txt", `Harriet Cole's bonus goes to ${account}`);
  for (const name of ["wages", ...meanwhile])
    writeInWorkspace(`Staff/${name}.txt`, `the ${name} of Harriet Cole`);
  /** The job reads whatever comes to a folder, as a watch does. */
  async function moveOut(name: string) {
    // A rename keeps the file itself, so a rule that goes by the old path alone would no longer
    // cover it.
    renameSync(inWorkspace(`Staff/${name}`), inWorkspace(`in/${name}`));
    await untilDenied(name);
  }
  async function untilDenied(name: string) {
    // The job writes this file anew in each round, and before the first round there is none.
    const read = () => (existsSync(inWorkspace("read")) ? readFileSync(inWorkspace("read"), "utf8") : "");
    await expect.poll(read).toMatch(new RegExp(`${name}.*denied`));
  }

  // Ends when the test says so, or when its folder is removed.
  const command =
    'echo ran >> runs; until [ -e go ] || [ ! -e runs ]; do cat in/* > read 2>&1; sleep 0.1; done; rm -rf go; echo film > film.mp4; echo "all done"';
  const render = { jobId: "render", command, replayPolicy: "inspect", outputFiles: ["film.mp4"] };
  await send("ask", job("start", render), "It has begun.");
  await card().getByText(command).waitFor({ timeout: 60_000 });
  await card().getByRole("button", { name: "Allow once" }).first().click();
  await answered("It has begun.");
  expect(JSON.parse(toolAnswer())).toMatchObject({ ok: true, status: "running", health: { ok: true } });
  // A job that reports by itself leaves its turn complete, and stands in the window, also after a restart.
  const running = () => app.page.locator("#runningJobs", { hasText: "1 job running" });
  await running().waitFor();
  expect((await channelMessages(app, sessionId)).at(-1)?.record?.terminal).toBe("turn.completed");

  await app.kill();
  // The application is dead here, so the job has to be refused the file without its help.
  await moveOut("wages.txt");
  // What a private file says may come in another form, and by another name.
  writeInWorkspace("in/for Sue.doc", `Page 1\nPay ${account}\n`);
  await untilDenied("for Sue.doc");
  // A start may take long, or fail. Until the application watches, what comes is closed to the job all the same.
  const starting = spawnApplication(folders);
  // The folder being in use shows that the new process has come far enough to hold it. It is then
  // frozen, so it can do nothing about the files moved in meanwhile, and killed without ever
  // having finished its start.
  await expect.poll(() => isDataFolderInUse(folders.userData), { timeout: 20_000 }).toBe(true);
  starting.kill("SIGSTOP");
  for (const name of meanwhile) await moveOut(`${name}.txt`);
  starting.kill("SIGKILL");
  app = await startApplication({ folders });
  await running().waitFor();
  await moveOut("bonus.txt");
  // For a while both have looked.
  const closed = readFileSync(inWorkspace(".ignore"), "utf8").trim().split("\n");
  // Comparing the list with its own set finds a line that was written twice.
  expect(closed).toEqual([...new Set(closed)]);
  const delegate = { description: "Look", prompt: "Look at the job", subagent_type: "general" };
  // The scripts are taken in turn by the parent, twice by the sub-agent, and by the parent again.
  // So the job's status stands in the last request but one, where the sub-agent says "It runs."
  await send(
    "full",
    [{ tool: "task", input: delegate }],
    job("status", { jobId: "render" }),
    "It runs.",
    "Still at it.",
  );
  await answered("Still at it.");
  expect(JSON.parse(toolAnswer(-2))).toMatchObject({ status: "running", alive: true });
  const before = gateway.turns().at(-1);
  await send("full", "Not yet.");
  await answered("Not yet.");
  // A running job must not change the system messages from one turn to the next.
  expect(systemOf(gateway.turns().at(-1))).toEqual(systemOf(before));

  await app.stop();
  // The job sees this file and ends while no application is there to notice.
  writeFileSync(inWorkspace("go"), "");
  // Queued before the start, because the application wakes the conversation by itself and nobody
  // sends a message.
  gateway.reply([bash("echo well > checked")], job("logs", { jobId: "render" }), "The film is ready.");
  app = await startApplication({ folders });
  await answered("The film is ready.");
  expect(JSON.parse(toolAnswer())).toMatchObject({ status: "succeeded", stdout: { text: "all done\n" } });
  const [answer] = (await channelMessages(app, sessionId)).slice(-1);
  const changed = answer?.record?.fileChanges?.map(({ fileName }) => fileName) ?? [];
  // One file comes from the command in the woken turn, the other from the job's declared output.
  expect(changed.sort()).toEqual(["checked", "film.mp4"]);
  // The version is named by what the user had asked for, not by the news of the job.
  const { activeProjectId } = await app.client("getFullState");
  const newest = async () => {
    const history = await app.client("getProjectVersionHistory", activeProjectId ?? "");
    return history.ok ? history.versions[0]?.request : history;
  };
  await expect.poll(newest).toBe("Go on.");
  const [wake, ...others] = gateway.turns().filter(({ userText }) => userText.includes(WAKE));
  expect(wake?.userText).toContain("reached terminal state: succeeded.");
  // The woken turn makes three requests, for the command, the logs and the closing words, and all
  // carry the same news. A second wake would add more.
  expect(others).toHaveLength(2);
  // One line means that none of the restarts ran the command again.
  expect(readFileSync(inWorkspace("runs"), "utf8")).toBe("ran\n");

  const messages = await channelMessages(app, sessionId);
  // These are the four messages sent above. The wake is not shown as something the user said.
  expect(messages.filter(({ role }) => role === "user")).toHaveLength(4);
  const shown = JSON.stringify(messages) + app.output() + (await app.page.content());
  expect(shown + JSON.stringify(gateway.requests)).not.toContain(TOKEN_START);

  // With exec the sleep takes over the shell's process, so the number in the file stays that of
  // the job.
  await send("full", job("start", { command: "echo $$ > pid; exec sleep 600" }), "It never ends.");
  await answered("It never ends.");
  const pid = Number(readFileSync(inWorkspace("pid"), "utf8"));
  await app.client("createSession");
  // Shows that the process is alive, without which its absence at the end would mean nothing.
  expect(isPidInUse(pid)).toBe(true);
  expect(await app.client("deleteSession", sessionId)).toMatchObject({ ok: true });
  // The process may be ended before this kill or after the next start, but it must be gone in the
  // end.
  await app.kill();
  app = await startApplication({ folders });
  await expect.poll(() => isPidInUse(pid), { timeout: 20_000 }).toBe(false);
});
