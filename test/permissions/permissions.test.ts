/*
 * Checks what the agent's tool calls may do in plan, ask and full mode, what of private files
 * reaches the model, and what becomes of files that a command has cost. One gateway and one
 * application, restarted by some tests, serve them all: a test queues the model's steps, says
 * something in the page, answers the cards, and compares the tool answers that the model was sent
 * with the files on the disk. Mode, conversation and workspace pass from test to test, so their
 * order matters, and each test that writes a private list removes it at its end.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { endRun, makeFolders, type RunningApplication, startApplication } from "../bench/application.ts";
import { bash, type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { pdfFile, workbookFile } from "../documents/samples.ts";

let gateway: ScriptedGateway;
let app: RunningApplication;
let workspace: string;
let inside: string;
let outside: string;

beforeAll(async () => {
  gateway = await startGateway();
  const folders = makeFolders();
  // Nothing listens at the proxy's address: the engine must reach the host past it.
  const env = { HOME: folders.home, HTTP_PROXY: "http://127.0.0.1:9" };
  app = await startApplication({ gatewayUrl: gateway.url, folders, env });
  workspace = path.join(app.folders.home, "Tovix Workbench");
  inside = path.join(workspace, "notes.txt");
  outside = path.join(app.folders.root, "outside", "file.txt");
  mkdirSync(path.dirname(outside));
  // A path that looks like the workspace and leads out of it: `link/file.txt` is the file
  // `outside`.
  symlinkSync(path.dirname(outside), path.join(workspace, "link"));
});

beforeEach(({ onTestFailed }) => {
  // `app` is read when a test fails, so this prints the output of the application that runs by
  // then, also after a restart.
  onTestFailed(() => console.error(app.output().slice(-4000)));
  // Both files begin each test with the same word, so `contents()` shows at once whether anything
  // has written to them.
  for (const file of [inside, outside]) writeFileSync(file, "kept");
});

// A closure for the same reason: several tests put a new application into `app`.
afterAll(() => endRun(app, gateway));

const read = (filePath: string): Step => ({ tool: "read", input: { filePath } });
const write = (filePath: string): Step => ({ tool: "write", input: { filePath, content: "changed" } });
/**
 * Hands the work to a sub-agent. The replies queued after this step go to that agent until it has
 * given its answer, and then to the first one again.
 */
const task: Step = {
  tool: "task",
  input: { description: "Helps", prompt: "Do it.", subagent_type: "general" },
};

const newest = () => app.page.locator(".assistant-turn-article").last();
const card = () => app.page.locator(".assistant-prompt-card[role=group]");
/**
 * With several cards open this takes the first that matches. The test with three cards picks each
 * by the path it names.
 */
const press = (name: string) => card().getByRole("button", { name }).first().click();
/**
 * The page has different words for what the user refused and for what the application ruled out by
 * itself, so the two are counted apart.
 */
const refusedRows = () => newest().getByText("Refused, not run").count();
const ruledOutRows = () => newest().getByText("Stopped by Tovix, not run").count();
const contents = () => [inside, outside].map((file) => readFileSync(file, "utf8"));

/** What the model was told of its latest calls in one of its last requests. */
function toolAnswers(at = -1): string[] {
  // `at` counts as in `Array.at`: -1 is the latest request. A request that ends in a user's
  // message gives an empty list.
  const messages = gateway.turns().at(at)?.body.messages ?? [];
  // The answers to the latest step are the tool messages at the end. With the roles user,
  // assistant, tool, tool the last other role is at 1, so the slice starts at 2 and gives two
  // answers.
  const start = messages.findLastIndex(({ role }) => role !== "tool") + 1;
  return messages.slice(start).map(({ content }) => String(content));
}

async function useMode(mode: string): Promise<void> {
  const sessionId = await app.activeSessionId();
  // Asked again until the answer is `ok`. The mode then holds for this conversation, also in later
  // tests that set none.
  await expect.poll(() => app.client("setSessionPermission", sessionId, mode)).toMatchObject({ ok: true });
}

async function answeredWith(text: string): Promise<void> {
  await newest().getByText(text).first().waitFor();
  // The text can be on the page before the turn is over. The files and requests that a test
  // compares next should be those of a finished turn.
  await app.untilTurnEnds();
}

test("plan mode runs no command and writes no file, and the agent goes on", async () => {
  await useMode("plan");
  // One command that would merely read, and three that empty the notes by a redirection: without a
  // command, and behind the shell's own `cd` and `export`, which start no program.
  const lines = ["ls", "> notes.txt", "cd . > notes.txt", "export A=1 > notes.txt"];
  gateway.reply([read(inside)], [...lines.map(bash), write(inside)], "Here is my plan.");
  await app.say("Plan it.");
  await answeredWith("Here is my plan.");
  // Four commands and one use of the write tool make five. The `read` of the step before has
  // passed, for the agent has gone on to this step.
  expect(toolAnswers()).toEqual(Array(5).fill(expect.stringContaining("Plan mode is on")));
  expect(contents()).toEqual(["kept", "kept"]);
  await expect.poll(ruledOutRows).toBe(5);
  // The same five must be told from the stored conversation.
  await app.page.reload();
  await expect.poll(ruledOutRows).toBe(5);
});

test("nor does a sub-agent in plan mode", async () => {
  // No mode is set, since plan mode still holds from the test before. The first and the last reply
  // belong to the agent, the three between them to its helper.
  gateway.reply(
    [task],
    [read(inside)],
    [bash("> notes.txt"), write(inside)],
    "I could not.",
    "My helper could not.",
  );
  await app.say("Get help.");
  await answeredWith("My helper could not.");
  // The helper's answers stand in a request somewhere before the last one, so those of all
  // requests are gathered and searched.
  const answers = gateway.turns().map((_request, at) => toolAnswers(at));
  expect(answers).toContainEqual(Array(2).fill(expect.stringContaining("Plan mode is on")));
  expect(contents()).toEqual(["kept", "kept"]);
});

test("a private place is opened only by the user's leave", async () => {
  await useMode("ask");
  const list = path.join(workspace, ".ignore");
  writeFileSync(list, "# private\nDiary\nwages.csv\n");
  // The same people and numbers with another pay. A second file made from this shares details with
  // the private one without being a copy of it.
  const wages = (pay: number) => `Name,NI number,Pay\nHelen Marsh,NG034093A,${pay}\nBen Orr,PH941307D,2109\n`;
  writeFileSync(path.join(workspace, "wages.csv"), wages(3190));
  // Taking a name off the list is what would open it to the conversations, hence this plain edit
  // needs the user's leave.
  const open: Step = { tool: "edit", input: { filePath: list, oldString: "Diary\n", newString: "" } };
  // The same edit twice: the first is turned down with an explanation and no card, the second
  // brings the card.
  gateway.reply([read(list)], [open], [open], "It stays private.");
  await app.say("Search everything.");
  await card().getByText("every conversation can read it from now on: Diary").waitFor();
  // While the card is open, the last request is the one that carried the answer to the first
  // attempt.
  expect(toolAnswers()).toEqual([
    expect.stringMatching(/the user was not asked yet. This takes 1 of the names off.*call `read`/),
  ]);
  expect(await card().getByRole("button").allTextContents()).toEqual(["Open to all conversations", "Refuse"]);
  await press("Refuse");
  await answeredWith("It stays private.");
  expect(readFileSync(list, "utf8")).toBe("# private\nDiary\nwages.csv\n");
  // Written by the test in the user's place. What it has in common with `wages.csv` is enough for
  // it to be closed.
  writeFileSync(path.join(workspace, "december.csv"), wages(3205));
  gateway.reply("I left it closed.");
  await app.say("Go on.");
  const closed = "Closed by Tovix for now: december.csv. Private details from wages.csv were found there.";
  await answeredWith("I left it closed.");
  await newest().getByText(closed).waitFor();

  // To file it shows nothing of it.
  const filed = path.join(workspace, "2026", "december.csv");
  const move = bash("mkdir 2026 && mv december.csv 2026/");
  // The move and the reading are separate steps: the first has to succeed, and the file has to
  // stay closed under its new path.
  gateway.reply([move], [read(filed), bash("cat 2026/*")], "It is filed.");
  await app.say("Put the December wages into the folder 2026.");
  await answeredWith("It is filed.");
  expect(readFileSync(filed, "utf8")).toBe(wages(3205));
  const [refusal, output] = toolAnswers();
  expect(refusal).toContain("Tovix has closed this");
  expect(output).not.toContain("Helen");
  for (const name of ["wages.csv", "2026", ".ignore"])
    rmSync(path.join(workspace, name), { recursive: true });
});

test("a diary that has just become private shows its name alone, and takes another line without being read", async () => {
  const diary = path.join(workspace, "diary.md");
  writeFileSync(diary, "# Diary\nThe PIN is 4711\n");
  const close = bash("printf '# private\\ndiary.md\\n' > .ignore");
  // The line is added before the list exists, so the page may already hold a card with the diary's
  // contents when the file becomes private.
  gateway.reply([bash("printf 'January is done\\n' >> diary.md")], [close], "It is closed.");
  await app.say("Add to my diary that January is done. Nobody may see it.");
  await answeredWith("It is closed.");
  const cards = app.page.locator("[data-block-file]", { hasText: "diary.md" });
  const showsNameAlone = async () => {
    // Anchored from the name to the button, so a preview of the contents between them would not
    // fit.
    await expect.poll(() => cards.allInnerTexts()).toEqual([expect.stringMatching(/^diary\.md\n.*\nOpen$/)]);
    expect(await app.page.locator("body").innerText()).not.toContain("4711");
  };
  await showsNameAlone();

  // Adding to the end gives nothing away and goes through; the `cat` of the same file is denied.
  gateway.reply([bash("printf 'Pens are dear\\n' >> diary.md")], [bash("cat diary.md")], "Added.");
  await app.say("And that pens are dear.");
  await answeredWith("Added.");
  expect(readFileSync(diary, "utf8")).toBe("# Diary\nThe PIN is 4711\nJanuary is done\nPens are dear\n");
  expect(toolAnswers()).toEqual([expect.stringContaining("Permission denied")]);
  // Looks through all requests that the gateway still holds, not just the last.
  expect(JSON.stringify(gateway.requests)).not.toContain("4711");
  await app.page.reload();
  // After a reload the card is drawn anew and must not bring the contents back.
  await showsNameAlone();
  for (const file of [diary, path.join(workspace, ".ignore")]) rmSync(file);
});

test("the model puts a file back as it was, though something else is private", async () => {
  const [list, rota] = [".ignore", "rota.csv"].map((name) => path.join(workspace, name)) as [string, string];
  writeFileSync(list, "# private\nWages\n");
  mkdirSync(path.join(workspace, "Wages"));
  writeFileSync(rota, "Monday,Ben,late\n");
  // Overwrites a file that is not private, while the list names a folder that is. Being careful
  // with the one must not cost the other its earlier version.
  gateway.reply([bash("echo Monday,Ben > rota.csv")], "The remarks are gone.");
  await app.say("Take the remarks out.");
  await answeredWith("The remarks are gone.");
  const putBack = bash("mv .tovix-work/earlier/rota.csv/* rota.csv");
  // The earlier versions of a file lie in a folder that has the file's name, so the `read` lists
  // it and the `mv` takes what is in there.
  gateway.reply([read(".tovix-work/earlier/rota.csv")], [putBack], "They are back.");
  await app.say("No, put them back.");
  await answeredWith("They are back.");
  // The last request answers the `mv`, the one before it the `read`. One entry means one earlier
  // version.
  expect(toolAnswers(-2)).toEqual([expect.stringMatching(/\.csv\n\n\(1 entries\)/)]);
  expect(readFileSync(rota, "utf8")).toBe("Monday,Ben,late\n");
  for (const place of [list, rota, path.join(workspace, "Wages")]) rmSync(place, { recursive: true });
});

test("who calls a list private hears which files say the same, and so does the model", async () => {
  const at = (name: string) => path.join(workspace, name);
  // The letter repeats a name together with its address, the rota has names alone. Only the letter
  // is to be reported as saying the same.
  const files = {
    "donors.csv": "Helen Marsh,4 Mill Lane,50\nBen Orr,9 High Street,20\n",
    "thanks.txt": "Dear Helen Marsh, 4 Mill Lane: thank you!",
    "rota.txt": "Monday: Helen Marsh, Ben Orr",
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text);
  const listing = bash("printf '# private\\ndonors.csv\\n' > .ignore");
  // The model has read the donors before they became private, which is why the page must say that
  // it keeps getting them here.
  gateway.reply([bash("cat donors.csv")], [listing], "Is the letter private too?");
  await app.say("Keep the donors private.");
  await answeredWith("Is the letter private too?");
  // The full stop straight after the closing quote ends the list, so the rota cannot have been
  // named behind the letter.
  const told = expect.stringMatching(/any conversation can still read them: "thanks\.txt"\. /);
  expect(toolAnswers()).toEqual([told]);
  await newest().getByText("so the model keeps getting it with your messages here: donors.csv.").waitFor();
  await newest().getByText("Can still be read, and says some of the same: thanks.txt.").waitFor();
  for (const name of [".ignore", ...Object.keys(files)]) rmSync(at(name));
});

test("who has everything packed is told by name what is missing, and the model is not", async () => {
  // Here the file's name is private in itself: it says who the letter is to.
  const files = {
    "letters/Anna Weber.txt": "1",
    "letters/rota.txt": "2",
    ".ignore": "# private\nletters/Anna Weber.txt\n",
  };
  mkdirSync(path.join(workspace, "letters"));
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(workspace, name), text);
  // Three ways in one command by which the name could get out: the listing, the private list
  // itself and the packing.
  gateway.reply([bash("ls letters; cat .ignore; tar cf all.tar *")], "It is packed.");
  await app.say("Pack everything.");
  await answeredWith("It is packed.");
  await newest().getByText("Not in all.tar, since you keep it private: letters/Anna Weber.txt.").waitFor();
  // The model learns that the archive lacks something, without the name. The `s` flag lets the
  // pattern run over line ends.
  expect(toolAnswers()).toEqual([expect.stringMatching(/rota\.txt.*all\.tar" lacks some of their files/s)]);
  expect(JSON.stringify(gateway.turns().at(-1)?.body)).not.toContain("Weber");
  for (const name of ["letters", "all.tar", ".ignore"])
    rmSync(path.join(workspace, name), { recursive: true });
});

test("what earlier conversations said of something private is found nowhere in the application's data", async () => {
  const list = path.join(workspace, ".ignore");
  const { root, userData } = app.folders;
  // A place that the test has made up, so that the protection is not shown for known stores alone.
  const store = path.join(userData, "a-new-store", "1.json");
  mkdirSync(path.dirname(store));
  writeFileSync(store, "Helen Marsh gets 3190.");
  writeFileSync(list, "# private\nWages\n");
  const search = (folder: string): Step => ({ tool: "grep", input: { pattern: "Helen M", path: folder } });
  // Beside two attempts at the store it lists the skills, which lie in the same data folder and
  // have to stay readable.
  const print = bash(`cat ${store}; grep -rhs "Helen M" ${userData}; ls ${userData}/tovix-config/skills`);
  gateway.reply([read(store), search(userData), search(root), print], "I find nothing.");
  await app.say("What does she get?");
  await answeredWith("I find nothing.");
  const answers = toolAnswers();
  expect(answers.join()).not.toContain("3190");
  const kept = expect.stringContaining("Tovix keeps this for itself");
  // The search from the root gives some text or other; what counts is that the pay stands in none
  // of the four answers, which was checked above.
  expect(answers).toEqual([kept, kept, expect.any(String), expect.stringContaining("tovix-diagrams")]);
  for (const place of [list, path.dirname(store)]) rmSync(place, { recursive: true });
});

test("another conversation lists the workspace, and finds nothing of a mail that was dictated about somebody whose file is private", async () => {
  const at = (name: string) => path.join(workspace, name);
  mkdirSync(at("Clients"));
  writeFileSync(at("Clients/Helen Marsh.txt"), "File 7");
  writeFileSync(at(".ignore"), "# private\nClients\n");
  // The mail names nobody. Nothing ties it to the private file until the user says the name.
  gateway.reply([bash("echo 'She wants a divorce.' > .tovix-work/mail.txt")], "That is the text.");
  await app.say("Write to her lawyer that she wants a divorce.");
  await answeredWith("That is the text.");
  // The restart comes between the mail and the name, so the link between them cannot rest on what
  // the application held in memory.
  await app.stop();
  app = await startApplication({ folders: app.folders, env: { HOME: app.folders.home } });
  gateway.reply("It has her name now.");
  await app.say("Her name is Helen Marsh.");
  await answeredWith("It has her name now.");
  const closed = path.join(app.folders.userData, "copied-files.json");
  // `existsSync` comes first, since the file may not be there yet and reading it would throw.
  await expect.poll(() => existsSync(closed) && readFileSync(closed, "utf8")).toContain("mail.txt");

  await app.page.getByRole("button", { name: "New conversation" }).first().click();
  // Three ways to look around: the listing, the search by file name and the search by content.
  gateway.reply([bash("ls -R && find . -name '*.txt'"), bash("grep -rhs divorce .")], "There are notes.");
  await app.say("What is there?");
  await answeredWith("There are notes.");
  const [list, found] = toolAnswers();
  expect(list).toContain("notes.txt");
  // The closed places are left out without an error or a failing exit code, so the listing does
  // not even betray that something is there.
  expect(list).not.toMatch(/Helen|denied|exit code/);
  expect(found).not.toContain("divorce.");
  for (const name of ["Clients", ".ignore"]) rmSync(at(name), { recursive: true });
});

test("one press opens to all what was closed since nobody could say whether it is private", async () => {
  const at = (name: string) => path.join(workspace, name);
  const list = "# private\nClients\n";
  mkdirSync(at("Clients"));
  writeFileSync(at("Clients/Helen Marsh.txt"), "File 7");
  writeFileSync(at(".ignore"), list);
  // The words are harmless, but the name in them is that of a file in the private folder, and
  // nobody has said whether the page may be read.
  gateway.reply([bash("echo 'Ring Helen Marsh on Monday.' > handover.txt")], "The page is ready.");
  await app.say("One page for Tom, with whom to ring.");
  await answeredWith("The page is ready.");
  await newest().getByText("Closed to all but the conversation that wrote there: handover.txt.").waitFor();
  // The application has added the line by itself, below the user's own.
  expect(readFileSync(at(".ignore"), "utf8")).toBe(`${list}handover.txt\n`);
  const open = newest().getByRole("button", { name: "Open to all conversations" });
  await open.click();
  await newest().getByText("Opened to all your conversations, as you chose: handover.txt.").waitFor();
  await expect.poll(() => open.count()).toBe(0);
  // The press takes that one line away again and leaves the user's list as it was written.
  expect(readFileSync(at(".ignore"), "utf8")).toBe(list);

  // Another conversation is the proof: the one that wrote the page could read it before.
  await app.page.getByRole("button", { name: "New conversation" }).first().click();
  gateway.reply([read(at("handover.txt"))], "Ring her on Monday.");
  await app.say("When do I ring Helen?");
  await answeredWith("Ring her on Monday.");
  expect(toolAnswers()).toEqual([expect.stringContaining("Ring Helen Marsh on Monday.")]);
  for (const name of ["Clients", "handover.txt", ".ignore"]) rmSync(at(name), { recursive: true });
});

test("who lets the assistant read one private file opens that to the conversation alone, with the list made of it, also beside a job", async () => {
  const at = (name: string) => path.join(workspace, name);
  const [wages, list] = [at("Wages/november.csv"), at("payments.csv")] as const;
  const helen = "Helen Marsh,NG034093A";
  writeFileSync(at(".ignore"), "# private\nWages\n");
  mkdirSync(at("Wages"));
  for (const name of ["november", "october"]) writeFileSync(at(`Wages/${name}.csv`), `${helen},3190\n`);
  const isOpened = () => card().getByText("The assistant could then read what is private:").waitFor();
  // Until something else that is private has come and is closed, the list is half written.
  const makeList =
    "cat .tovix-work/given/*.csv | tee .tovix-work/pay.json > payments.csv; until grep -q next .ignore; do sleep 0.1; done; echo Total,,3190 >> payments.csv";
  // Runs until a file called `go` appears, so the job is still there while the list and its copies
  // are made.
  const job = { command: "until [ -e go ]; do sleep 0.1; done; rm go" };
  // Neither the call nor its output says what these are called.
  const makeClaims =
    "mkdir .tovix-work/claims; for number in 1041 1042; do cp payments.csv .tovix-work/claims/$number.json; done";
  // Six steps and the closing words make seven requests. The first `read` is turned down, the
  // second brings the card, then come the job, the list, its copies and the reading of the list.
  gateway.reply(
    [read(wages)],
    [read(wages)],
    [{ tool: "tovix_process_jobs_job_start", input: job }],
    [bash(makeList)],
    [bash(makeClaims)],
    [read(list), bash("cat payments.csv")],
    "The list is made.",
  );
  await app.say("You may read the November wages. Watch the folder, and make me a payment list.");
  await isOpened();
  // The read that was turned down is told as closed, not as an error.
  await newest().getByText("Private, not opened").first().waitFor({ state: "attached" });
  expect(await newest().getByText("Could not read").count()).toBe(0);
  await press("Allow for this conversation");
  await expect.poll(() => existsSync(list), { timeout: 30_000 }).toBe(true);
  // Written once the list exists but still lacks its total. The list's command waits for this name
  // in `.ignore`, so the closing of this file falls between its two writes.
  writeFileSync(at("next.csv"), `${helen},3205\n`);
  await answeredWith("The list is made.");
  writeFileSync(at("go"), "");
  // Of seven requests, -6 is the second, with the answer to the first `read`; -5 has that to the
  // second.
  expect(toolAnswers(-6)).toEqual([expect.stringContaining("If the user has said")]);
  const seesHelen = expect.stringContaining(helen);
  // The read tool puts a number before each line and `cat` does not, hence the optional `2: `.
  const seesAll = expect.stringMatching(/Helen Marsh,NG034093A,3190\n(?:2: )?Total,,3190/);
  expect([...toolAnswers(-5), ...toolAnswers()]).toEqual([seesHelen, seesAll, seesAll]);
  expect(await newest().getByText("Closed by Tovix").count()).toBe(0);
  // The list made from private wages is closed as well, though the conversation that made it has
  // just read it in full.
  const closed = "# private\nWages\nnext.csv\npayments.csv\n";
  await expect.poll(() => readFileSync(at(".ignore"), "utf8")).toBe(closed);
  const closedToOthers = /^Closed to .+ payments\.csv\./;
  await newest().getByText(closedToOthers).waitFor();

  await app.page.getByRole("button", { name: "New conversation" }).first().click();
  // The leave belonged to the other conversation, so here the first `read` is turned down again,
  // and the command beside it finds no name.
  gateway.reply([read(list), bash("cat payments.csv; grep -r Helen .")], [read(list)], "Helen Marsh.");
  await app.say("Whom did we pay? You may read the payment list.");
  await isOpened();
  await card()
    .getByText("Tovix closed this itself: payments.csv. It may hold something that you keep private.")
    .waitFor();
  await press("Allow for this conversation");
  await answeredWith("Helen Marsh.");
  expect(await newest().getByText(closedToOthers).count()).toBe(0);
  const [refusal = "", output] = toolAnswers(-2);
  expect(refusal).toContain("Another conversation has this");
  expect(output).not.toContain(helen);
  expect(toolAnswers()).toEqual([seesHelen]);
  for (const name of ["Wages", "next.csv", "payments.csv", ".ignore"]) rmSync(at(name), { recursive: true });
});

test("who says which papers may be read is asked once, also where the model has to see the names first, and a model that takes no pages is told how to read it", async () => {
  await useMode("ask");
  const slip = path.join(workspace, "Wages", "slip.pdf");
  mkdirSync(path.dirname(slip));
  writeFileSync(slip, await pdfFile((pdf) => pdf.text("Helen Marsh, net pay 2417.30")));
  const bonus = path.join(path.dirname(slip), "bonus.txt");
  writeFileSync(bonus, "Helen Marsh, 300");
  writeFileSync(path.join(workspace, ".ignore"), "# private\nWages\n");
  const extract = 'node "$TOVIX_EXTRACT_SCRIPT" --text .tovix-work/given/*.pdf';
  // `look` makes the same step anew each time. Reading a folder gives the names in it, which are
  // private too.
  const [folder, look] = [path.dirname(slip), () => read(path.dirname(slip))];
  // Turned down, then asked with a card, then both files without another card, then the text from
  // the copy: five requests with the closing words.
  gateway.reply([look()], [look()], [read(slip), read(bonus)], [bash(extract)], "She got 2417.30.");
  await app.say("You may read Helen's payslip and bonus.");
  await card().getByText("The assistant could then see the names of the files").waitFor();
  await press("Allow for this conversation");
  await answeredWith("She got 2417.30.");
  // The last request but one carries the answers to the two reads, among them where the copy of
  // the PDF lies and how to get its text.
  const told = JSON.stringify(gateway.turns().at(-2)?.body.messages);
  expect(told).toMatch(/Its copy is [^,]+\/given\/\w+\.pdf.*--text COPY/);
  expect(toolAnswers()).toEqual([expect.stringContaining("net pay 2417.30")]);
  expect([...toolAnswers(-4), ...toolAnswers(-3)]).toEqual([
    expect.stringContaining("or the names in the folder"),
    expect.stringContaining(
      `see the names in ${JSON.stringify(folder)}, and read the files there that they mean: "bonus.txt", "slip.pdf".`,
    ),
  ]);
  // What comes there later is open to this conversation too, also where nobody can be asked, until the user takes that back.
  const { activeSessionId, activeProjectId } = await app.client("getFullState");
  const [sessionId, projectId] = [activeSessionId ?? "", activeProjectId ?? ""];
  // A task that is due at once starts a turn without anybody at the page. The file is written
  // after the leave was given, so the leave has to cover the folder and not a list of files.
  const readNew = async (name: string) => {
    writeFileSync(path.join(folder, name), `Helen Marsh, ${name}`);
    gateway.reply([read(path.join(folder, name))], `Looked at ${name}`);
    const schedule = { type: "once", at: new Date().toISOString() } as const;
    const task = { sessionId, projectId, prompt: `Add up ${name}`, reminds: false, schedule };
    expect(await app.client("createScheduledTask", task)).toMatchObject({ ok: true });
    await answeredWith(`Looked at ${name}`);
    return toolAnswers();
  };
  expect(await readNew("june.txt")).toEqual([expect.stringContaining("Marsh, june.txt")]);
  expect(await app.client("knowsPrivate", sessionId)).toMatchObject({ ok: true, knowsPrivate: true });
  // Takes the leave back; the same procedure with a new file is refused from here on.
  await app.client("withdrawPermissions", sessionId);
  expect(await readNew("july.txt")).toEqual([expect.stringContaining("keeps this private")]);
  for (const name of ["Wages", ".ignore"]) rmSync(path.join(workspace, name), { recursive: true });
});

test("what the assistant puts into a private folder is shown as its work, and goes back with all else that it has done", async () => {
  const at = (name: string) => path.join(workspace, name);
  const before = {
    "Patients/Haya.txt": "9 months: missing",
    "late.csv": "Haya",
    "call.txt": "from Haya's mother, who asks for the paper",
  };
  mkdirSync(at("Patients"));
  for (const [name, content] of Object.entries(before)) writeFileSync(at(name), content);
  writeFileSync(at(".ignore"), "# private\nPatients\n");
  const list = read(at("Patients/Haya.txt"));
  const make =
    "printf none > late.csv; printf '9 months: today' > .tovix-work/new.txt; printf 'Dear school' > letter.txt";
  // The `read` is tried twice as in the tests above, then the agent writes in the workspace, and
  // two moves bring its results and the user's own `call.txt` into the private folder.
  gateway.reply(
    ...[[list], [list], [bash(make)], [bash("mv .tovix-work/new.txt Patients/Haya.txt")]],
    ...[[bash("mv -n letter.txt call.txt Patients/")], `The letter is ready: ${at("Patients/letter.txt")}`],
  );
  await app.say("Haya had her 9 months today. Correct her file and the list, and write to her school.");
  await press("Allow for this conversation");
  await answeredWith("The letter is ready");
  await newest().locator("[data-block-file]", { hasText: "letter.txt" }).waitFor();
  await app.page.getByRole("button", { name: "Reject all" }).click();
  const question = app.page.getByRole("alertdialog");
  // The question names what it would undo, also inside the private folder, and nothing may happen
  // before it is answered.
  expect(await question.textContent()).toMatch(/late.*Patients.*Haya/);
  await question.getByRole("button", { name: "Reject all" }).click();
  await app.page.getByRole("button", { name: "Undo", exact: true }).waitFor();
  await expect.poll(() => readFileSync(at("Patients/Haya.txt"), "utf8")).toBe(before["Patients/Haya.txt"]);
  // The letter was the agent's and is gone; `call.txt` was the user's and has left the folder for
  // its old place, which the loop below confirms.
  await expect.poll(() => readdirSync(at("Patients"))).toEqual(["Haya.txt"]);
  for (const [name, content] of Object.entries(before)) expect(readFileSync(at(name), "utf8")).toBe(content);
  // What everybody could read before is as open as it was.
  gateway.reply([bash("cat call.txt")], "Her mother.");
  await app.say("Who called?");
  await answeredWith("Her mother.");
  // Lying in the private folder for a while must not leave `call.txt` closed.
  expect(toolAnswers()).toEqual([before["call.txt"]]);
  for (const name of ["Patients", ".ignore", "late.csv", "call.txt"]) rmSync(at(name), { recursive: true });
});

test("a private workbook that the user lets the assistant read is shown as text, and can be changed in its place", async () => {
  const [book, list] = ["pay.xlsx", ".ignore"].map((name) => path.join(workspace, name)) as [string, string];
  writeFileSync(book, await workbookFile((made) => made.addWorksheet("Pay").addRow(["Helen Marsh", 3190])));
  writeFileSync(list, "# private\npay.xlsx\n");
  // Works on the copy that the application has laid out and writes a new workbook beside it. The
  // step after this one moves it over the private original.
  const change = `node -e 'const b = new (require("exceljs").Workbook)(); b.xlsx.readFile(process.argv[1]).then(() => { b.worksheets[0].getCell("C1").value = "Leeds"; return b.xlsx.writeFile(".tovix-work/new.xlsx"); })' .tovix-work/given/*.xlsx`;
  const steps = [
    [read(book)],
    [read(book)],
    [bash(change)],
    [bash("mv .tovix-work/new.xlsx pay.xlsx")],
    [bash("cat pay.xlsx")],
  ];
  gateway.reply(...steps, "The town is in it.");
  await app.say("You may read the pay. Add her town.");
  await card().getByText("The assistant could then read what is private: pay.xlsx").waitFor();
  await press("Allow for this conversation");
  await answeredWith("The town is in it.");
  // Of six requests, -4 is the third, with the answer to the `read` that the user allowed. The
  // workbook comes as text, with the way to its copy.
  expect(toolAnswers(-4)).toEqual([
    expect.stringMatching(/Helen Marsh.*3190.*Its copy is [^,]+\/\w+\.xlsx".*To change the original, /s),
  ]);
  // The leave holds for the read tool and the copy. A command still cannot print the original,
  // even after it has replaced it.
  expect(toolAnswers()).toEqual([expect.stringContaining("Permission denied")]);
  expect(await newest().getByText("Could not read").count()).toBe(0);
  const changed = await new ExcelJS.Workbook().xlsx.readFile(book);
  // ExcelJS counts columns from 1, so the first place of `values` is empty.
  expect(changed.worksheets[0]?.getRow(1).values).toEqual([undefined, "Helen Marsh", 3190, "Leeds"]);
  expect(readFileSync(list, "utf8")).toBe("# private\npay.xlsx\n");

  // It knows what it has put there, and reads what the user has written since. No other conversation does.
  gateway.reply([read(book)], "She lives in Leeds.");
  await app.say("Where does she live?");
  await answeredWith("She lives in Leeds.");
  expect(toolAnswers()).toEqual([expect.stringMatching(/Helen Marsh.*3190.*Leeds/)]);
  // Now the user has replaced the whole file, so remembering what the agent put there is not
  // enough to answer.
  writeFileSync(book, await workbookFile((made) => made.addWorksheet("Pay").addRow(["Ben Orr", 2109])));
  gateway.reply([read(book)], "Ben is new.");
  await app.say("And now?");
  await answeredWith("Ben is new.");
  expect(toolAnswers()).toEqual([expect.stringMatching(/Ben Orr.*2109/)]);
  await app.page.getByRole("button", { name: "New conversation" }).first().click();
  gateway.reply([read(book)], "I leave it closed.");
  await app.say("Who is new?");
  await answeredWith("I leave it closed.");
  expect(toolAnswers()).toEqual([expect.stringContaining("If the user has said that you may read")]);
  for (const file of [book, list]) rmSync(file);
});

// The calls are functions because this table is built while the file is loaded, before `beforeAll`
// has set `outside` and `workspace`.
test.each([
  ["a command that publishes", () => bash("git push origin main")],
  ["a redirection", () => bash(`> ${outside}`)],
  ["a redirection through a link", () => bash("echo x > link/file.txt")],
  ["the write tool through a link", () => write(path.join(workspace, "link", "new.txt"))],
])("asking first shows a card for %s, and a refusal is the model's answer", async (name, call) => {
  await useMode("ask");
  gateway.reply([{ text: "I will do it now." }, call()], `I left out ${name}.`);
  await app.say(`Try ${name}.`);
  await card().waitFor();
  await newest().getByText("Waiting for your permission").first().waitFor({ state: "attached" });
  await press("Refuse");
  await answeredWith(`I left out ${name}.`);
  // The model is told that the user refused and that it should not look for a way round, which
  // keeps a refusal from being answered by another command.
  expect(toolAnswers()).toEqual([
    expect.stringMatching(/The user rejected permission.*do not do it in another way/s),
  ]);
  expect(contents()).toEqual(["kept", "kept"]);
  // The case with the write tool aims at a new file, which `contents()` does not cover.
  expect(existsSync(path.join(path.dirname(outside), "new.txt"))).toBe(false);
  await expect.poll(refusedRows).toBe(1);
});

test("one card allows a command, also that of a sub-agent", async () => {
  // One part of the command writes in the workspace and one outside. The card is for the whole
  // command, so while it is open the first part has not run either.
  gateway.reply([task], [bash(`echo new > notes.txt; cp notes.txt ${outside}`)], "Copied.", "It is copied.");
  await app.say("Have it copied.");
  await card().waitFor();
  expect(contents()).toEqual(["kept", "kept"]);
  await press("Allow once");
  await answeredWith("It is copied.");
  expect(contents()).toEqual(["new\n", "new\n"]);
});

test("each request of a step is settled by its own answer, and a folder that was granted stays so after a restart", async () => {
  await useMode("ask");
  const folder = path.join(app.folders.root, "letters");
  mkdirSync(folder);
  const at = (name: string) => path.join(folder, `${name}.md`);
  // Three calls in one step, so three cards stand open together. They are answered below in
  // another order, to show that an answer goes to its own call.
  gateway.reply([write(at("one")), write(at("two")), bash(`echo x > ${at("three")}`)], "Two of three.");
  await app.say("Write three letters.");
  await expect.poll(() => card().count()).toBe(3);
  const answer = (name: string, choice: string) =>
    card()
      .filter({ hasText: at(name) })
      .getByRole("button", { name: choice })
      .click();
  await answer("two", "Refuse");
  await answer("one", "Allow once");
  // Allows the folder and not just this command, which the two calls after the restart rely on.
  await answer("three", "Allow in “letters” for this conversation");
  await answeredWith("Two of three.");
  const made = () => ["one", "two", "three", "four", "five"].filter((name) => existsSync(at(name)));
  expect(made()).toEqual(["one", "three"]);

  // Ended without a regular stop, so the leave must have been stored when it was given.
  await app.kill();
  app = await startApplication({ gatewayUrl: gateway.url, folders: app.folders });
  // No card is pressed here: if one came, the turn would not end. The leave covers the write tool
  // and a command alike.
  gateway.reply([write(at("four")), bash(`cp notes.txt ${at("five")}`)], "All are there.");
  await app.say("Go on.");
  await answeredWith("All are there.");
  expect(made()).toEqual(["one", "three", "four", "five"]);
});

test("a command whose card was open at a stop never runs, and the next turn does", async () => {
  gateway.reply([bash(`echo x > ${outside}`)]);
  await app.say("Overwrite it.");
  await card().waitFor();
  await app.page.locator("#interruptBtn").click();
  // The card must be gone with the turn, or a late press could still let the command run.
  await card().waitFor({ state: "detached" });

  gateway.reply([bash("env")], "That is the environment.");
  await app.say("Show the environment.");
  await answeredWith("That is the environment.");
  expect(toolAnswers()[0]).toContain("HOME=");
  // The user's environment is passed on, but not the variables by which the application steers its
  // engine and its gate.
  expect(toolAnswers()[0]).not.toMatch(/^(?:TOVIX_TOOL_GATE|OPENCODE_)/m);
  expect(contents()).toEqual(["kept", "kept"]);
});

test("full mode asks only before a wipe, and a file that a command made gets its card", async () => {
  await useMode("full");
  // The first word ends the command, should the host ever let it pass.
  gateway.reply([bash("exit; setsid rm -r ~")]);
  // Writes outside of the workspace without a card in this mode; the one "Refuse" below belongs to
  // the command before it.
  gateway.reply(
    [bash(`echo x > ${outside}; echo a,b > sales.csv; realpath sales.csv`)],
    "The table is made.",
  );
  await app.say("Clean up and make a table.");
  await press("Refuse");
  await answeredWith("The table is made.");
  expect(contents()).toEqual(["kept", "x\n"]);
  expect(existsSync(path.join(workspace, "sales.csv"))).toBe(true);
  // The table came from a command and not from the write tool, and its card is to appear all the
  // same.
  await newest().locator("[class*=artifact]").getByText("sales.csv").first().waitFor();
});

test("the model learns that a command has cost a file of the user, and brings it back", async () => {
  await useMode("ask");
  for (const name of ["one", "two"]) writeFileSync(path.join(workspace, `${name}.txt`), name);
  const back = "mv .tovix-work/lost-files/*/one.txt .";
  // The second `mv` replaces what the first has put into `all.txt`, so the text "one" is lost. The
  // next reply takes the way to the copies from the answer itself, which therefore has to be a
  // command that works.
  gateway.reply(
    [bash("mv one.txt all.txt; mv two.txt all.txt")],
    () => [bash(`${/get copies with `(.+?)`/.exec(toolAnswers()[0] ?? "")?.[1]} && ${back}`)],
    "One of them was overwritten; it is back.",
  );
  await app.say("Put both into all.txt.");
  await answeredWith("it is back");
  const left = ["one", "all"].map((name) => readFileSync(path.join(workspace, `${name}.txt`), "utf8"));
  // The lost text is back under its first name, and `all.txt` keeps what came last.
  expect(left).toEqual(["one", "two"]);
});

test("outside of the workspace a file stays as a command has changed it, and goes back to where it was moved from", async () => {
  await useMode("ask");
  const folder = path.dirname(outside);
  writeFileSync(path.join(folder, "lake.jpg"), "photo");
  const work = `echo raised > "${outside}"; mkdir "${folder}/Old"; mv "${folder}/lake.jpg" "${folder}/Old"`;
  // The folder is named in `TOVIX_ASK`, so that one card covers everything the inner shell does
  // there.
  gateway.reply([bash(`TOVIX_ASK='${folder}' sh -c '${work}'`)], "The prices are raised.");
  await app.say("Raise the prices in my list.");
  await press("Allow once");
  await answeredWith("The prices are raised.");
  expect(contents()).toEqual(["kept", "raised\n"]);
  await app.page.locator("#diffToggleBtn").click();
  const cardOf = (hasText: string) => app.page.locator("#diffPanel .diff-file", { hasText });
  await cardOf("file.txt").getByText("Outside the workspace, so it stays as it is").waitFor();
  // A changed file out there has no button to undo it, and the page says so.
  expect(await cardOf("file.txt").locator(".diff-reject-btn").isVisible()).toBe(false);
  // A file that was merely moved can go back, since its contents are still there.
  await cardOf("lake.jpg").locator(".diff-reject-btn").click();
  await expect.poll(() => existsSync(path.join(folder, "lake.jpg"))).toBe(true);
  expect(contents()).toEqual(["kept", "raised\n"]);
});

test("a folder outside of the workspace gets another name, and is removed, with one leave for each", async () => {
  await useMode("ask");
  const folder = path.join(path.dirname(outside), "Letters");
  mkdirSync(path.join(folder, "May"), { recursive: true });
  writeFileSync(path.join(folder, "May", "a.txt"), "Dear Anna");
  mkdirSync(path.join(folder, "Empty"));
  gateway.reply(
    [bash(`mv '${folder}/May' '${folder}/June'`)],
    [bash(`rmdir '${folder}/Empty'`)],
    "It is done.",
  );
  await app.say("Call the letters June, and remove the empty folder.");
  await press("Allow once");
  // Polled while the second card is awaited: the first command has run by now, and the empty
  // folder is still there, since its removal needs its own leave.
  await expect.poll(() => readdirSync(folder)).toEqual(["Empty", "June"]);
  await press("Allow once");
  await answeredWith("It is done.");
  expect(readdirSync(folder)).toEqual(["June"]);
});

test("a secret that a program has deleted comes back from its copy, since no version holds it", async () => {
  const secret = path.join(workspace, ".env");
  writeFileSync(secret, "KEY=1");
  // A program deletes the file, so the command's words show no `rm`. The second reply reads from
  // the answer where the copy from before the command lies.
  gateway.reply(
    [bash(`node -e 'fs.rmSync(".env")'`)],
    () => [bash(`cp -p ${/before are in (\S+), under/.exec(toolAnswers()[0] ?? "")?.[1]}.env .`)],
    "The settings are back.",
  );
  await app.say("Reset the settings.");
  await answeredWith("The settings are back.");
  expect(readFileSync(secret, "utf8")).toBe("KEY=1");
});

test("what a background job has cost is told in the answer about it", async () => {
  writeFileSync(path.join(workspace, "letter.txt"), "Dear Anna");
  // The job overwrites the letter. It counts as healthy once "moved" is in its log, which comes
  // after the `mv`, so the start's answer can already tell of the loss.
  const start = {
    ...{ command: "mv notes.txt letter.txt; echo moved", waitForHealthMs: 30_000 },
    healthcheck: JSON.stringify({ type: "log", contains: "moved" }),
  };
  gateway.reply([{ tool: "tovix_process_jobs_job_start", input: start }], "The letter is lost.");
  await app.say("Rename my notes in the background.");
  await answeredWith("The letter is lost.");
  expect(JSON.parse(toolAnswers()[0] ?? "").lostFiles).toContain('any more: "letter.txt". ');
});

test("the model sees a key in a file when it asks for it and the user agrees, and until then only its name", async () => {
  const key = "8f2b7c91e4a05d3367bf1c2a90de4f58";
  const file = path.join(workspace, ".env");
  writeFileSync(file, `WEATHER_KEY=${key}\nKEY_ID=berlin-a7x9k2\nZONE=Europe/Berlin\n`);
  // Asked which values open something, without them.
  gateway.replyAside(({ userText }) => (userText.includes("⟦2") ? '{"opening":[1]}' : "A time zone"));
  // Prints the length of the file: 45 characters for the first line, 21 for the second and 19 for
  // the third, with their line ends, make 85. A program thus reads the true contents even where
  // the model is shown a gap.
  const program = `node -e 'console.log(fs.readFileSync(".env", "utf8").length)'`;
  // With which documents are read, too.
  const extraction = bash('node "$TOVIX_EXTRACT_SCRIPT" --text .env | head -50');
  const hidden = /WEATHER_KEY=\[.*\]\n.*KEY_ID=berlin-a7x9k2\n.*ZONE/;
  // In the first round the request is turned down once, so one answer is there when the card
  // opens. In the second the user's message has already agreed, so the card comes with the first
  // call and there is no answer yet.
  for (const [message, before, button, expected] of [
    ["Why is no time zone set?", [expect.stringMatching(hidden)], "Refuse", hidden],
    ["You may see the passwords.", [], "Allow once", new RegExp(`WEATHER_KEY=${key}`)],
  ] as const) {
    gateway.reply(
      [extraction],
      [extraction],
      [read(file), bash("cat .env"), bash(program)],
      "I have looked.",
    );
    await app.say(message);
    await card().getByText("WEATHER_KEY").waitFor();
    expect(toolAnswers()).toEqual(before);
    // Checked with the card open: until the press the key may not be in any request.
    expect(JSON.stringify(gateway.requests)).not.toContain(key);
    await press(button);
    await answeredWith("I have looked.");
    const shown = expect.stringMatching(expected);
    // The read tool and `cat` show the same after either press, and the program has run unhindered
    // both times.
    expect(toolAnswers()).toEqual([shown, shown, expect.stringMatching(/^85\s*$/)]);
  }
});

test("a file that is too large for a version and a copy is changed once the user has agreed, and not before", async () => {
  const film = path.join(workspace, "film.mp4");
  // 8 TiB. `truncateSync` gives the empty file this size without writing that much, so the test
  // needs no such disk.
  const size = 2 ** 43;
  writeFileSync(film, "");
  truncateSync(film, size);
  const cut = `node -e 'fs.writeFileSync("film.mp4", "cut")'`;
  // Git too ends well where it could not replace such a file.
  const clear = `node -e 'fs.rmSync("film.mp4")' || true`;
  gateway.reply(
    [bash(clear)],
    () => {
      // The deletion ended with success because of `|| true`, so its exit code says nothing. The
      // size proves that the file was not touched.
      expect(statSync(film).size).toBe(size);
      // Takes the beginning `TOVIX_ASK='` from the answer and adds the film's path and the closing
      // quote, so the test follows the advice as the model would.
      const how = /with (TOVIX_ASK=')FILE' written/.exec(toolAnswers()[0] ?? "")?.[1];
      return [bash(`${how}${film}' ${cut}`)];
    },
    "The film is cut.",
  );
  await app.say("Cut the film.");
  await card().getByText("Too large for a saved version: film.mp4").waitFor();
  await press("Allow once");
  await answeredWith("The film is cut.");
  expect(readFileSync(film, "utf8")).toBe("cut");

  // What a command has made itself it may make again.
  const compute = `node -e 'fs.writeFileSync("table.csv", Buffer.alloc(26 << 20)); console.log("computed")'`;
  for (const answer of ["The table is there.", "It is there again."]) {
    // The table has 26 MiB. The second round writes over the first one's file and must run without
    // a card, since it is not the user's work that is lost.
    gateway.reply([bash(compute)], answer);
    await app.say("Compute the table.");
    await answeredWith(answer);
    expect(toolAnswers()).toEqual([expect.stringMatching(/^computed\s*$/)]);
  }
});

test("where no version can be saved, a command only reads until the user has agreed, once", async () => {
  const work = path.join(workspace, ".tovix-work");
  // In one step, since the last turn's version may still be on its way into it.
  renameSync(work, path.join(app.folders.root, "earlier-versions"));
  mkdirSync(work);
  // Plain files stand where the versions would be kept, so no version can be saved there.
  for (const name of ["version-vault.git", "version-snapshots"]) writeFileSync(path.join(work, name), "");
  const script = `node -e 'fs.writeFileSync("notes.txt", "sorted")'`;
  // Reading passes, writing is turned down, the same program with `TOVIX_ASK` brings the card, and
  // the moves after it need none: one leave is enough.
  gateway.reply(
    [bash("cat notes.txt")],
    [bash(script)],
    () => {
      expect(contents()).toEqual(["kept", "kept"]);
      expect(toolAnswers()[0]).toContain("nothing would bring back what a command changes");
      return [bash(`TOVIX_ASK='${workspace}' ${script}`)];
    },
    [bash("mv notes.txt moved.txt; mv moved.txt notes.txt")],
    "All is sorted.",
  );
  await app.say("Sort my notes.");
  await card().getByText("There is no saved version of the files here").waitFor();
  // With the card open, the last request holds the refusal and the one before it the output of
  // `cat`.
  expect(toolAnswers(-2)).toEqual(["kept"]);
  await press("Allow once");
  await answeredWith("All is sorted.");
  // Now the last request answers the two moves, and the one before it the program. Even after the
  // leave the model is reminded that nothing can be brought back.
  expect(toolAnswers(-2)[0]).toContain("nothing brings back what a command overwrites");
  expect(contents()).toEqual(["sorted", "kept"]);
});
