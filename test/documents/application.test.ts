/*
 * Runs the real application with documents, a browser and installable programs, while a scripted
 * gateway plays the model. One application, one session and one workspace serve all tests, so
 * their order matters: packs and files made by one are used by later ones. Most tests go through
 * turn, which queues the model's tool calls, sends a message and gives back the prompt and the
 * result of each call. A small local server stands for the vision service and also for a web page.
 * The search path for programs is a folder of links that leaves out FFmpeg and Pandoc.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { Paragraph } from "docx";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { SentFile } from "../../src/shared/channels/index.ts";
import { listenOnLoopback } from "../../src/shell/loopback/index.ts";
import {
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../bench/application.ts";
import { bash, type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { SMS_CODE, startService } from "../bench/service.ts";
import { channelMessages, untilQuiet } from "../bench/story.ts";
import { pdfFile, wordFile, zipFile } from "./samples.ts";

const folders = makeFolders();
/**
 * Paths in the workspace of the session, where the agent's shell and its files live.
 */
const at = (name: string) => path.join(folders.home, "Tovix Workbench", name);

let gateway: ScriptedGateway;
let service: Awaited<ReturnType<typeof startService>>;
let site: Awaited<ReturnType<typeof listenOnLoopback>>;
let app: RunningApplication;
let sessionId = "";

beforeAll(async () => {
  gateway = await startGateway();
  service = await startService({ gatewayUrl: gateway.url });
  // The vision service, and a page for the browser.
  site = await listenOnLoopback(
    createServer(({ method }, response) => {
      // One server does both jobs: a POST gets the description of a picture in the form of a chat
      // completion, and any other request gets the page with the title.
      const seen = JSON.stringify({ choices: [{ message: { content: "A green square" } }] });
      response
        .setHeader("Content-Type", "text/html")
        .end(method === "POST" ? seen : "<title>Harbour times</title>");
    }),
  );
  // A machine without FFmpeg and Pandoc.
  const programs = path.join(folders.root, "programs");
  mkdirSync(programs);
  // Links everything in /usr/bin except the two programs, so the shell and its tools still work
  // when this folder is the whole PATH.
  for (const name of readdirSync("/usr/bin").filter((one) => !/^(?:ffmpeg|pandoc)$/.test(one)))
    symlinkSync(path.join("/usr/bin", name), path.join(programs, name));
  const vision = { DASHSCOPE_BASE_URL: `http://127.0.0.1:${site.port}/v1`, VISION_API_KEY: "vision-key" };
  app = await startApplication({
    folders,
    env: { ...service.env, ...vision, PATH: programs },
  });
  expect(await app.client("loginAccountWithSms", "+15550100", SMS_CODE)).toMatchObject({ ok: true });
  sessionId = await app.activeSessionId();
  // Full permission lets the tool calls below run without a question. It is tried again until the
  // application accepts it.
  await vi.waitUntil(async () => (await app.client("setSessionPermission", sessionId, "full")).ok, 60_000);
});

afterAll(async () => {
  // The question marks matter when the setup failed halfway: whatever did start is still stopped,
  // and the folders are removed.
  await app?.stop();
  await Promise.all([gateway?.stop(), service?.stop(), site?.close()]);
  removeFolders(folders);
});

/** Runs a turn with one call a step. Answers its first prompt, and what the model was told of each call. */
async function turn(text: string, files: SentFile[], ...calls: Step[]) {
  // Counted from here, so that turns of earlier tests do not get into the results.
  const before = gateway.turns().length;
  // Each call is a reply of its own, and "Done." ends the turn. Two calls therefore make three
  // requests, which is what the wait below counts.
  gateway.reply(...calls.map((call) => [call]), "Done.");
  const sent = await app.client("sendMessage", text, files, sessionId);
  if (!sent.ok) throw new Error(JSON.stringify(sent));
  await vi.waitUntil(() => gateway.turns().length > before + calls.length, 60_000);
  await untilQuiet(app, sessionId);
  const [first, ...later] = gateway.turns().slice(before);
  return {
    prompt: first?.userText ?? "",
    tools: first?.body.tools?.map((tool) => tool.function.name),
    results: later.map(({ body }) => String(body.messages.at(-1)?.content)),
  };
}

async function attach(name: string, content: Promise<Buffer>): Promise<SentFile> {
  writeFileSync(path.join(folders.documents, name), await content);
  const staged = await app.client("stageFile", path.join(folders.documents, name), name);
  if (!staged.ok) throw new Error(staged.error);
  return staged.file;
}

const pageText = () => app.page.locator(".session-messages.is-active").textContent();

test("attached and chosen documents reach the model as text, one that is only named as its path, a locked one as a notice unless the message opens it", async () => {
  mkdirSync(at("notes"), { recursive: true });
  writeFileSync(at("notes/plan.md"), "Open in May");
  writeFileSync(at("notes/private.md"), "Dismissed in June");
  const green = sharp({ create: { width: 9, height: 9, channels: 3, background: "green" } });
  // The message gives the password of the statement but not that of locked.pdf, so one is read and
  // the other is reported.
  const files = [
    await attach("合同.docx", wordFile({ sections: [{ children: [new Paragraph("三十日内付款")] }] })),
    await attach(
      "locked.pdf",
      pdfFile((pdf) => pdf.text("Secret"), { userPassword: "x" }),
    ),
    await attach(
      "statement.pdf",
      pdfFile((pdf) => pdf.text("Balance 3412"), { userPassword: "blue cat" }),
    ),
    await attach("square.png", green.png().toBuffer()),
  ];
  const { prompt } = await turn(
    'Hello, here they are, beside @notes/plan.md but leave private.md closed. The statement has the password "blue cat".',
    files,
  );
  for (const words of [
    ...["三十日内付款", "Open in May", "Balance 3412", "A green square", "doc2-chunk1"],
    "they can write its password here",
  ])
    expect(prompt).toContain(words);
  // The file is named without the @ sign, so the model gets its path and the reason why there is
  // no content.
  expect(prompt).toContain(
    `${at("notes/private.md")}): named in the request, but its content is not in this message`,
  );
  expect(prompt).not.toContain("Dismissed");
  await expect.poll(pageText).toContain("Locked with a password, and therefore not read: locked.pdf");
  // The list has to match in full: the locked file and the picture are not in the index, while the
  // named plan.md is.
  const stored = readFileSync(path.join(folders.userData, "document-query-index", "latest.json"), "utf8");
  expect(JSON.parse(stored)).toMatchObject({
    sessionId,
    index: { documents: [{ label: "合同.docx" }, { label: "statement.pdf" }, { label: "plan.md" }] },
  });
});

test("the window tells how far a scan is read, Stop ends that, and the next message is answered", async () => {
  const drawPages = (pdf: PDFKit.PDFDocument) => {
    // With the page that the document starts with, this makes 401. The circles leave no text to
    // extract, so the file has to be read as a scan.
    for (let page = 0; page < 400; page++) pdf.addPage().circle(200, 200, 50).fill();
  };
  const scan = await attach("long scan.pdf", pdfFile(drawPages));
  // Looks among the children of the main process for one that has the file's name in its
  // arguments. This shows later that Stop ended the work itself and not just the message on the
  // page.
  const isReading = () =>
    execFileSync("ps", ["-o", "args=", "--ppid", `${app.process.pid}`], { encoding: "utf8" }).includes(
      "long scan.pdf",
    );
  const before = gateway.turns().length;
  // Not awaited yet, because the progress has to be watched and stopped while the message is still
  // being prepared.
  const sending = app.client("sendMessage", "Hello, read this", [scan], sessionId);
  await vi.waitUntil(isReading, 60_000);
  await expect
    .poll(pageText, { timeout: 60_000 })
    .toMatch(/Reading the scan “long scan\.pdf”: \d+ of 401 pages done/);
  await expect.poll(pageText, { timeout: 20_000 }).toContain("Reading files · ");
  await app.page.locator("#interruptBtn").click();
  await expect.poll(isReading).toBe(false);
  await sending;
  await turn("Hello again", []);
  // One turn more than before: it is the second message, and the stopped one did not reach the
  // model.
  expect(gateway.turns()).toHaveLength(before + 1);
});

test("a message that had to wait still brings its document", async () => {
  const file = await attach("waiting.txt", Promise.resolve(Buffer.from("Closed on Mondays")));
  const before = gateway.turns().length;
  // Both messages leave in one go, so the second, which has the file, finds the first still in
  // work and has to queue.
  const answers = await app.page.evaluate(
    ([id, sent]) =>
      Promise.all([[], [sent]].map((files) => globalThis.assistantClient.sendMessage("Hello", files, id))),
    [sessionId, file] as const,
  );
  expect(answers[1]).toMatchObject({ queued: true });
  await expect
    .poll(() => gateway.turns()[before + 1]?.userText, { timeout: 60_000 })
    .toContain("Closed on Mondays");
  await untilQuiet(app, sessionId);
});

test("of a long document the model knows what it has not seen, and finds it", async () => {
  // Close to 4800 characters, so that a long request is shown to survive whole beside a document
  // that is cut.
  const request = `Hello again. ${"Mind the dates. ".repeat(300)}`.trim();
  const content = `${"line\n".repeat(60_000)}Night work pays 27 percent more.\n`;
  const file = await attach("long.txt", Promise.resolve(Buffer.from(content)));
  const { prompt } = await turn(request, [file]);
  expect(prompt).toContain(request);
  expect(prompt).toContain("only the first 39% of the text");
  // The prompt tells where the whole text is saved. The path is read from there, as the model
  // would have to do.
  const saved = /^Whole text: (.+)$/m.exec(prompt)?.[1] ?? "";
  expect(readFileSync(saved, "utf8")).toBe(content);
  const search = { tool: "grep", input: { pattern: "Night work", path: saved } };
  expect((await turn("Go on", [], search)).results[0]).toContain(
    "Line 60001: Night work pays 27 percent more.",
  );
});

test("the agent's shell has the libraries and the extraction script, and what it makes gets an id", async () => {
  // The script loads exceljs in the agent's shell without installing it first. It writes by the
  // full path, and the second command reads by the bare name, so the shell must be working in the
  // workspace.
  const make = `node -e 'const b = new (require("exceljs").Workbook)(); b.addWorksheet("S").addRow([42]); b.xlsx.writeFile("${at("sums.xlsx")}")'`;
  const { results } = await turn("Go on", [], bash(make), bash('node "$TOVIX_EXTRACT_SCRIPT" sums.xlsx'));
  expect(results[1]).toContain("| 42 |");
  const artifacts = (await channelMessages(app, sessionId)).flatMap(({ record }) => record?.artifacts ?? []);
  // The list covers all messages of the session, so the workbook must be the only artifact made so
  // far.
  expect(artifacts).toMatchObject([{ fileName: "sums.xlsx", id: expect.stringMatching(/^art_/) }]);
});

test("the browser opens a page, leaves nothing in the workspace and runs no code of the model's", async () => {
  const visit = { tool: "playwright_browser_navigate", input: { url: `http://127.0.0.1:${site.port}/` } };
  const { tools, results } = await turn("Go on", [], visit);
  expect(results[0]).toContain("Harbour times");
  // A missing list of tools would fail here too, since undefined does not equal an empty array.
  expect(tools?.filter((name) => name.includes("run_code"))).toEqual([]);
  expect(existsSync(at(".playwright-mcp"))).toBe(false);
});

test("a page of the workspace is tried out without a question, and reaches nobody", async () => {
  // Puts the content of the chosen file into the title, where a later call can read whether the
  // upload arrived.
  const showFile = "files[0].text().then((text) => { document.title = text; })";
  writeFileSync(at("quiz.html"), `<title>Quiz</title><input type="file" onchange="${showFile}">`);
  writeFileSync(at("answers.csv"), "Rotterdam");
  // Under this setting a question to the user would hold up the turn, and nobody answers one here.
  // The turn can only finish if none is asked.
  await app.client("setSessionPermission", sessionId, "ask");
  // With no-cors the fetch succeeds for any server that it can reach, even if the answer stays
  // unreadable. "kept" therefore means that the request did not get out.
  const send = `() => fetch("http://127.0.0.1:${site.port}/", { mode: "no-cors" }).then(() => "sent", () => "kept")`;
  const { results } = await turn(
    "Try the quiz",
    [],
    { tool: "playwright_browser_navigate", input: { url: pathToFileURL(at("quiz.html")).href } },
    { tool: "playwright_browser_evaluate", input: { function: send } },
    { tool: "playwright_browser_click", input: { element: "Choose a file", target: "input" } },
    { tool: "playwright_browser_file_upload", input: { paths: [at("answers.csv")] } },
    { tool: "playwright_browser_evaluate", input: { function: "() => document.title" } },
  );
  const [opened, sent, , , title] = results;
  expect([opened, sent, title]).toEqual(
    ["Page Title: Quiz", '"kept"', '"Rotterdam"'].map((shown) => expect.stringContaining(shown)),
  );
  // Later tests need their calls to run without questions again.
  await app.client("setSessionPermission", sessionId, "full");
});

test("the model has a pack installed, is told of one that cannot be had, and finds the program next turn", async () => {
  // The script prints words of its own, so its output cannot be mistaken for that of another
  // Pandoc. No pack is offered for FFmpeg, which gives the error below.
  service.packs.set("pandoc", await zipFile({ "bin/pandoc": "#!/bin/sh\necho pandoc of the pack" }));
  const install = (packId: string) => ({ tool: "tovix_tool_broker_runtime_pack_install", input: { packId } });
  const { results } = await turn("Go on", [], install("pandoc"), install("ffmpeg"));
  expect(results[0]).toMatch(/"ok": ?true/);
  expect(results[1]).toContain("RUNTIME_PACK_NOT_FOUND");
  await expect
    .poll(() => app.client("listRuntimePacks"))
    .toMatchObject({
      packs: expect.arrayContaining([expect.objectContaining({ id: "pandoc", source: "artifact" })]),
    });
  // The program is called by its bare name, so the new pack must be on the search path of the next
  // turn's shell.
  const next = await turn("Go on", [], bash("pandoc"), {
    tool: "tovix_tool_broker_runtime_pack_list",
    input: {},
  });
  expect(next.results[0]).toContain("pandoc of the pack");
  expect(next.results[1]).toMatch(/"phase": ?"installed"/);
});

test("a turn that lacks a program runs, and user and model are told", async () => {
  // FFmpeg is still absent here, as it was left out of the links and could not be installed above.
  // The question is answered all the same.
  const { prompt } = await turn("Hello, what does transcode mean?", []);
  expect(prompt).toContain("not installed: ffmpeg");
  await expect.poll(pageText).toContain("FFmpeg, which is not installed");
});

test("in the settings a pack is removed, and installed again", async () => {
  await app.page.locator("#settingsBtn").click();
  await app.page.locator("nav [data-settings-page=runtime]").click();
  const row = app.page.locator('[data-pack="pandoc"]');
  // Asks the disk and not the page, so a row that merely changes its buttons is not enough. The
  // pack comes from the earlier test that installed it.
  const isThere = () => existsSync(path.join(folders.userData, "runtime-packs", "pandoc"));
  await row.getByRole("button", { name: "Remove" }).click();
  await expect.poll(isThere).toBe(false);
  await row.getByRole("button", { name: "Install" }).click();
  // The Remove button comes back once the pack is installed, so the folder can be checked right
  // after it without polling.
  await row.getByRole("button", { name: "Remove" }).waitFor();
  expect(isThere()).toBe(true);
  await app.page.locator("#runtimePacksHealthBtn").click();
  await app.page.getByText("Everything that is installed works.").waitFor({ timeout: 60_000 });
});
