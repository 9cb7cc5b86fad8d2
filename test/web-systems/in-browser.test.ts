/*
 * Runs the web scripts against a local office system and judges them from two sides: the answer a
 * script gives and the requests the office has logged. Fixed plans go through the `execute` of
 * `startOfficeRun`; autonomous runs go through `autorun`, which puts a scripted model and a
 * relogin bridge around the office. Each call of `startOfficeRun` gives a test its own office, so
 * expectations such as "the next ticket is number 4" do not depend on the order of tests. Several
 * autonomous tests run twice on the same page: first to read the element numbers out of the
 * model's question, then to act with those numbers.
 */
import { EventEmitter, once } from "node:events";
import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { chromium } from "playwright-core";
import { expect, test } from "vitest";
import { fieldsOf, recordsOf, textOf } from "../../src/shared/values/index.ts";
import { findBrowser } from "../../src/shell/browser/find-browser.ts";
import { runProgram } from "../../src/skill-scripts/base/index.ts";
import { runCommand, startService } from "../../src/skill-scripts/base/testing/index.ts";
import { autorunWebTask } from "../../src/skill-scripts/web/auto/autorun.ts";
import { BROWSER_ARGUMENTS, launchChromium } from "../../src/skill-scripts/web/browser/index.ts";
import { captureSession } from "../../src/skill-scripts/web/login/capture.ts";
import { signInOnPage } from "../../src/skill-scripts/web/login/sign-in-on-page.ts";
import { compilePlaybook } from "../../src/skill-scripts/web/run/compile/compile.ts";
import {
  OFFICE_LOGIN,
  type OfficeRequest,
  type OfficeRoutes,
  officePage,
  redirectTo,
} from "../bench/office-system.ts";
import { startOfficeRun } from "./office-run.ts";

/**
 * Looked up once when the module loads; the tests that need a browser hand this path on through
 * `env`.
 */
const browser = findBrowser({ platform: process.platform, env: process.env, exists: existsSync }) ?? "";
const env = { TOVIX_SHELL_BROWSER: browser };

/**
 * The third argument of `open` is false, so the request is over before the script goes on. The
 * text has single quotes only, because it is also placed inside `onclick="..."`.
 */
const DELETE_TICKET = "const r = new XMLHttpRequest(); r.open('DELETE', '/api/tickets/1', false); r.send()";

/**
 * The steps after the first depend on the page but not on the address, so the compiled flow can
 * reuse them with `slice(1)` behind a `goto` of its own.
 */
const NEW_TICKET = [
  { type: "goto", path: "/tickets/new" },
  { type: "fill", label: "Title", value: "Broken chair" },
  { type: "click", role: "button", name: "Save" },
];

test("the window's browser is tried first, and its failure is the one that is told", async () => {
  const tried: unknown[] = [];
  const launch = async ({ executablePath, channel }: { executablePath?: string; channel?: string } = {}) => {
    // `push` returns the new length, so the message numbers the attempts across both calls below.
    // The first call uses up 1 to 3 and must still throw "attempt 1"; the second makes a single
    // attempt, number 4.
    throw new Error(`attempt ${tried.push(executablePath ?? channel)}`);
  };
  await expect(launchChromium({ launch }, {}, { TOVIX_SHELL_BROWSER: "/window" })).rejects.toThrow(
    "attempt 1",
  );
  await expect(launchChromium({ launch }, { channel: "msedge" }, {})).rejects.toThrow("attempt 4");
  // `undefined` stands for an attempt with neither a path nor a channel. A channel that the caller
  // names is tried alone, with no walk through the others.
  expect(tried).toEqual(["/window", undefined, "chrome", "msedge"]);
});

test("our lists of features hold all of Playwright's, whose place they take", async () => {
  // What is no browser fails, and the message shows all that it was given: first Playwright's lists, then ours.
  const options = { executablePath: process.execPath, args: [...BROWSER_ARGUMENTS] };
  // The failed launch is the expected outcome; `catch` turns the error into a value so that its
  // text can be searched.
  const message = String(await chromium.launch(options).catch((error: unknown) => error));
  for (const kind of ["enable", "disable"]) {
    const lists = [...message.matchAll(new RegExp(`--${kind}-features=(\\S+)`, "g"))];
    // The order of the matches matters: the first list found is Playwright's and the second is
    // ours. A third list would be ignored here.
    const [own, ours] = lists.map(([, names]) => names?.split(","));
    // Without this check an empty list of Playwright's would let the next expectation pass without
    // proving anything.
    expect(own?.length).toBeGreaterThan(1);
    expect(ours).toEqual(expect.arrayContaining(own ?? []));
  }
});

test("a failed request falls back to the page, whose write is rolled back and never repeated", async () => {
  const { office, session, read, execute } = await startOfficeRun({}, env);
  // The plan fails twice on purpose: `/gone` answers 404, which starts the fallback, and the last
  // click waits 100 ms for a button that does not exist, which starts the rollback. The office
  // begins with three tickets, so the one made by the fallback is number 4, the one the rollback
  // deletes.
  const plan = {
    operations: [{ type: "apiRequest", path: "/gone" }],
    fallbackOperations: [
      ...NEW_TICKET,
      { type: "waitForResponse", url: "/tickets", method: "post", status: 302 },
      { type: "waitForText", selector: "td", text: "Broken chair" },
      { type: "extract", selector: "table" },
      { type: "click", text: "No such button", timeoutMs: 100 },
    ],
    rollbackOperations: [{ type: "apiRequest", method: "DELETE", path: "/api/tickets/4" }],
  };
  const answer = await execute("web.write", plan, "--confirmed", "--allow-browser-fallback");
  // The final code is that of the fallback's failure, while the first failure stays visible in
  // `recoveredFrom`. What was extracted before the failure is kept as well.
  expect(answer).toMatchObject({
    ok: false,
    code: "LOCATOR_NOT_FOUND",
    stale: false,
    fellBack: true,
    recoveredFrom: { code: "API_404", transport: "http" },
    rolledBack: true,
    extracted: [{ text: expect.stringContaining("Broken chair") }, { text: "" }],
  });
  // The names of the form's fields may be told, but their values may not, not even the title that
  // the plan itself holds.
  expect(answer.network).toContainEqual(
    expect.objectContaining({
      postDataShape: { type: "form", fields: { csrf: "<redacted>", title: "<redacted>" } },
    }),
  );
  // The exact list proves both halves of the title: one POST means that the write was not
  // repeated, and the DELETE after it is the rollback.
  expect(office.log().filter((route) => !route.startsWith("GET"))).toEqual([
    "POST /tickets",
    "DELETE /api/tickets/4",
  ]);
  expect(read("audit.jsonl")).not.toContain(session.cookies[0]?.value);
});

test("a form is filled by every kind of operation", async () => {
  // Each control starts in a state that its operation must change: Quiet is already checked, and
  // Owls has the value `b`, which differs from its label. There is no submit button, so Enter in
  // Title sends the form; browsers allow that because Title is the form's one text field.
  const form = `<form method="post" enctype="multipart/form-data"><label>Team <select name="team"><option>A<option value="b">Owls</select></label>
    <label><input type="checkbox" name="urgent"> Urgent</label><label><input type="checkbox" name="quiet" checked> Quiet</label>
    <input type="file" name="file" hidden><input name="title" placeholder="Title"></form>`;
  const routes = { "GET /form": () => officePage("Form", form), "POST /form": () => redirectTo("/tickets") };
  const { office, save, read, execute } = await startOfficeRun({ routes }, env);
  // The file is saved as JSON, so its content is the word with its quotation marks, as the
  // expectation on the upload shows.
  save("note.json", "attached");
  const operations = [
    { type: "goto", path: "/form" },
    { type: "select", label: "Team", optionLabel: "Owls" },
    { type: "check", label: "Urgent" },
    { type: "uncheck", label: "Quiet" },
    { type: "upload", selector: "[type=file]", files: ["note.json"] },
    { type: "fill", placeholder: "Title", value: "Lamp" },
    { type: "press", key: "Enter" },
    { type: "waitForUrl", path: "/tickets" },
    { type: "screenshot", path: "shots/done.png" },
  ];
  expect(await execute("web.write", operations, "--confirmed", "--allow-browser")).toMatchObject({
    ok: true,
  });
  const sent = office.requests.find(({ route }) => route === "POST /form")?.sent ?? "";
  // In a multipart body a blank line ends the headers of each part, so the pattern picks the first
  // line of each part's content. Quiet is missing from the list because browsers do not send a
  // checkbox that is not checked.
  expect(sent.match(/(?<=\r\n\r\n).*/g)).toEqual(["b", "on", '"attached"', "Lamp"]);
  // The signature at the start of a PNG file holds these three letters, which tells a real picture
  // from an empty or failed file.
  expect(read("shots/done.png")).toContain("PNG");
});

test("a sign-in page is no result, the fallback list finds the token in session storage, and a read's page cannot write", async () => {
  // `/old` leads to the sign-in page, as a system does when it does not accept a login. `/app`
  // writes the length of its token before it tries the DELETE, so the text is on the page whatever
  // becomes of that request.
  const routes = {
    "GET /old": () => redirectTo("/login"),
    "GET /app": () =>
      officePage(
        "App",
        `<script>document.write('token ' + sessionStorage.token.length); ${DELETE_TICKET}</script>`,
      ),
  };
  const { execute } = await startOfficeRun({ routes, tokenInHeader: true }, env);
  const open = (page: string) => [
    { type: "goto", path: page },
    { type: "extract", selector: "main" },
  ];
  const answer = await execute(
    "web.read",
    { operations: open("/old"), fallbackOperations: open("/app") },
    "--allow-browser",
  );
  // The first list is answered by a page, yet it counts as a 401 at `goto`: arriving at the
  // sign-in page is treated like a refused request and starts the fallback.
  expect(answer).toMatchObject({ ok: true, recoveredFrom: { code: "API_401", op: "goto" } });
  // A single entry, so nothing of the sign-in page was taken as a result. The length shows that
  // the token was in session storage before the page's own script ran.
  expect(answer.extracted).toEqual([{ label: "main", text: expect.stringContaining("token 36") }]);
  expect(answer.blockedWrites).toEqual([expect.stringMatching(/^DELETE /)]);
});

test("a compiled flow replays a plan, runs none of its texts, and stops at what it cannot do", async () => {
  const { office, cwd, save } = await startOfficeRun();
  // Text that could leave its place in generated code: a newline and U+2028 end a line, the call
  // would exit with code 7, and `$&` is expanded by `String.replace` when it stands in a
  // replacement. It is used as a ticket's title, as part of an operation's type and as the name of
  // the action.
  const breakOut = "\n\u2028process.exit(7); $& /* SETTINGS */";
  save("plan.json", {
    operations: [
      {
        type: "apiRequest",
        method: "POST",
        url: `${office.base}/api/tickets`,
        headers: { "X-Api-Key": "k3y" },
        body: { title: breakOut },
      },
      { type: "goto", url: `${office.base}/tickets/new` },
      ...NEW_TICKET.slice(1),
      { type: "assertText", text: "Broken chair" },
      { type: `upload${breakOut}` },
      { type: "goto", url: `${office.base}/logout.do` },
    ],
  });
  const args = [
    "--playbook",
    "playbook.json",
    "--plan",
    "plan.json",
    "--action",
    breakOut,
    "--out",
    "flow.cjs",
  ];
  // Seven counts the unsupported operation too: the request, two `goto`, the two reused steps, the
  // assertion and the upload. Compiling does not refuse it; the flow stops there when it runs.
  expect(JSON.parse((await runCommand(compilePlaybook, { args, cwd })).stdout)).toMatchObject({
    operations: 7,
  });
  // The value of the plan's key header must not end up in the generated file.
  expect(readFileSync(path.join(cwd, "flow.cjs"), "utf8")).not.toContain("k3y");

  // The flow lies in the run's own directory, so `NODE_PATH` is what lets it find the packages
  // installed for the tests.
  const flowEnv = {
    ...process.env,
    ...env,
    NODE_PATH: path.resolve("node_modules"),
    STORAGE_STATE: "session.json",
  };
  const replay = (...flags: string[]) =>
    runProgram({ cwd, env: flowEnv }, process.execPath, ["flow.cjs", ...flags]);
  // Without the flag the flow must stop before its first request, hence the empty log.
  expect([(await replay()).stdout, office.log()]).toEqual([
    expect.stringContaining("confirmation-required"),
    [],
  ]);
  const { ok, stdout } = await replay("--confirmed");
  // The result is the last line that the flow prints. The action comes back unchanged, line breaks
  // included, while the error names the type without the text that was attached to it.
  expect([ok, JSON.parse(stdout.trim().split("\n").at(-1) ?? "")]).toEqual([
    false,
    {
      ok: false,
      action: breakOut,
      error: "unsupported-op:upload",
      results: [{ op: 0, type: "apiRequest", status: 201 }],
    },
  ]);
  // Skips the three tickets the office starts with. The other two show that the steps before the
  // stop took effect, by request and by form, and that the title was stored as plain text.
  expect(office.tickets.slice(3).map(({ title }) => title)).toEqual([breakOut, "Broken chair"]);
  expect(office.log()).not.toContain("GET /logout.do");
});

/**
 * `routes` goes to the office; the other fields, `hasExpired` among them, are passed on in the
 * script's input. The mode "authorized" also makes `autorun` add the `--confirmed` flag.
 */
interface AutorunInput {
  readonly instruction: string;
  readonly mode?: string;
  readonly confirmedDestructive?: readonly string[];
  readonly routes?: OfficeRoutes;
  readonly hasExpired?: boolean;
}

/**
 * Starts the office, the bridge and the model, lets the script run to its end and returns what
 * each side saw. Each decision is one answer of the model, in order.
 */
async function autorun(main: string, { routes, ...input }: AutorunInput, ...decisions: object[]) {
  // The given routes are spread last, so a test can replace `/task` itself, as the one about
  // reloading does.
  const { office, cwd, save } = await startOfficeRun({
    routes: { "GET /task": () => ({ body: `<!doctype html><title>Task</title>${main}` }), ...routes },
  });
  // The main process signs in again, and renews the file.
  const relogin = {
    // `JSON.stringify` calls this method, so the new session is made and saved while the reply is
    // being written, not when the service is set up. The file is therefore renewed when the script
    // asks for it.
    toJSON() {
      save("session.json", office.signIn());
      return { ok: true, updated: 1 };
    },
  };
  const bridge = await startService({ "POST /v1/web-system/relogin": relogin });
  // Ends the sessions before the script starts, so the first page it opens already meets a login
  // that no longer holds.
  if (input.hasExpired) office.expireSessions();
  // The decision is wrapped in a few words, so the script has to find the JSON inside the model's
  // text.
  const replies = decisions.map((decision) => ({
    choices: [{ message: { content: `So: ${JSON.stringify(decision)}` } }],
  }));
  const model = await startService({ "POST /chat/completions": replies });
  const { stdout } = await runCommand(autorunWebTask, {
    cwd,
    args: input.mode === "authorized" ? ["--confirmed"] : [],
    env: {
      ...env,
      ANTHROPIC_BASE_URL: model.base,
      ANTHROPIC_API_KEY: "k",
      TOVIX_MODEL: "m",
      TOVIX_CONNECTOR_BRIDGE_URL: bridge.base,
      TOVIX_CONNECTOR_BRIDGE_TOKEN: "t",
    },
    input: { baseUrl: `${office.base}/task`, storageState: "session.json", ...input },
  });
  // The last message of a request is the current question. `questions[n]` is what the model saw
  // before decision `n`, so the effect of decision `n` shows in `questions[n + 1]`.
  const questions = model.requests.map(({ body }) =>
    textOf(recordsOf(fieldsOf(body).messages).at(-1)?.content),
  );
  return { stdout, result: JSON.parse(stdout), model, office, questions };
}

/** An order as many newer systems show it: lines as cards, long lists of choices, and all of it sent by a script. */
const orderPage = (tell: string) => {
  const materials = Array.from(
    { length: 60 },
    (_, size) => `<option value="${size}">Valve DN${size}</option>`,
  );
  // The quotation marks are part of the search, so size 5 cannot match inside "25". `card(25,
  // 500)` gives a line with Valve DN25 chosen and a quantity of 500.
  const card = (size: number, quantity: number) =>
    `<div class="card"><label>Material <select>${materials.join("").replace(`"${size}"`, `"${size}" selected`)}</select></label>
      <label>Quantity <input type="number" value="${quantity}"></label> <button type="button">Remove</button></div>`;
  // Seventy links stand before the form, so its fields come late in the list of elements.
  const links = Array.from({ length: 70 }, (_, place) => `<p><a href="#${place}">Note ${place}</a></p>`);
  // Quantities are sent in the order of the page, DN25 first. Remove has `type="button"` and so
  // does not submit, while Send, without a type, does. `tell` is script text that runs with the
  // answer's `msg` in scope.
  return `${links.join("")}<form id="order">${card(25, 500)}${card(50, 40)}<button>Send</button></form><script>
    order.onsubmit = (event) => {
      event.preventDefault();
      const body = JSON.stringify({ quantities: [...order.querySelectorAll("input")].map((one) => one.value) });
      fetch("/orders", { method: "POST", body }).then((answer) => answer.json()).then(({ msg }) => { ${tell} });
    };</script>`;
};
const NOTICE = "document.body.append(Object.assign(document.createElement('div'), { textContent: msg }))";
/**
 * When nothing matches, the result is NaN, which JSON writes as null, so a missing element does
 * not quietly become element 0.
 */
const indexOf = (question: string, element: RegExp) => Number(element.exec(question)?.[1]);

test("an autonomous run sees what each line of an order holds, also below a long page", async () => {
  const routes = { "POST /orders": () => ({ body: { code: 200, msg: "Stored" } }) };
  const input = { instruction: "Make the DN50 line 45", mode: "authorized", routes };
  // This run is there to read the numbers from the first question. They hold for the second run
  // because that one opens the same page afresh.
  const look = await autorun(orderPage(NOTICE), input, { done: false });
  const [question = ""] = look.questions;
  const quantity = indexOf(
    question,
    /\[(\d+)\] <input:number> Quantity = "40" \(in the line "Material Valve DN50 /,
  );
  const send = indexOf(question, /\[(\d+)\] <button> Send/);
  expect(question).toMatch(/<button:button> Remove \(in the line "Material Valve DN25 Quantity 500 /);

  const press = { index: send, changes: true };
  const done = { done: true, reason: "Saved" };
  // The second press repeats the first on purpose, to see that a button which has already sent
  // something is not pressed again.
  const { result, office, questions } = await autorun(
    orderPage(NOTICE),
    input,
    { index: quantity, value: "45" },
    press,
    press,
    done,
  );
  // One entry proves that the order was sent once, and its content that DN50 was changed while
  // DN25 kept its 500.
  expect(office.requests.flatMap(({ route, body }) => (route === "POST /orders" ? [body] : []))).toEqual([
    { quantities: ["500", "45"] },
  ]);
  // Question 2 follows the first press and tells what was sent, the status and the new text on the
  // page; question 3 follows the refused second press.
  expect(questions[2]).toMatch(/sent POST .*\/orders: the system answered 200 .* → new on the page: Stored/);
  expect(questions[3]).toContain("this button has sent something already");
  expect(result).toMatchObject({ success: true, stopReason: "model-done" });
  expect(result).not.toHaveProperty("warning");
});

// In all three cases the refusal is in the body alone, since the route sets no error status. The
// last one leaves `tell` empty, so the page shows nothing and the answer itself has to reveal it.
test.each([
  ["in a notice", { code: 500, msg: "Price above the limit" }, NOTICE],
  ["in a window of the browser", { code: 500, msg: "Price above the limit" }, "alert(msg)"],
  ["nowhere on the page", { success: false, msg: "Price above the limit" }, ""],
])("an order that the system refuses %s is not reported as saved", async (_, body, tell) => {
  const routes = { "POST /orders": () => ({ body }) };
  const input = { instruction: "Order it", mode: "authorized", routes };
  const [question = ""] = (await autorun(orderPage(tell), input, { done: false })).questions;
  const press = { index: indexOf(question, /\[(\d+)\] <button> Send/), changes: true };
  // The model claims success and even gives a proof; neither may outweigh the refusal in the
  // system's answer.
  const { result, questions } = await autorun(orderPage(tell), input, press, {
    done: true,
    reason: "Saved",
    proof: "Saved",
  });
  expect(questions[1]).toContain("Price above the limit");
  if (tell) expect(questions[1]).toContain("new on the page: Price above the limit");
  // `toMatchObject` wants arrays of the same length, so the trajectory has exactly two steps: one
  // before the first action, and the press with the raw answer.
  expect(result).toMatchObject({
    success: false,
    warning: expect.stringContaining("Look in the system before sending again"),
    trajectory: { steps: [{}, { feedback: { sent: [{ answer: JSON.stringify(body) }] } }] },
  });
});

test("an order whose fate nobody knows is not sent twice", async () => {
  // A 504 comes from a gateway that stopped waiting, so it does not tell whether the order was
  // stored. A second press could order twice.
  const routes = { "POST /orders": () => ({ status: 504, body: "Gateway Time-out" }) };
  const input = { instruction: "Order it", mode: "authorized", routes };
  const [question = ""] = (await autorun(orderPage(""), input, { done: false })).questions;
  const press = { index: indexOf(question, /\[(\d+)\] <button> Send/), changes: true };
  const { result, office, questions } = await autorun(orderPage(""), input, press, press, { done: false });
  expect(questions[1]).toContain("may have been stored");
  expect(office.log().filter((route) => route === "POST /orders")).toHaveLength(1);
  expect(result).toMatchObject({
    success: false,
    warning: expect.stringContaining("before sending again"),
  });
});

/** Drop-downs as component libraries make them, and a line that goes by a button without words. */
const LIBRARY_FORM = `<style>.box, li { cursor: pointer }</style>${["Supplier", "Store", "Goods", "Unit"]
  .map((name) => `<p><span>${name}</span> <span class="box" onclick="open_(this)">Choose</span></p>`)
  .join("")}<div id="line"><span>Amount</span> <button type="button">−</button><input value="1"></div>
  <button type="button" title="Remove" onclick="line.remove()"><svg width="9" height="9"></svg></button>
  <script>const open_ = (box) => {
    const list = document.body.appendChild(document.createElement("ul"));
    list.innerHTML = "<li>First</li>";
    list.onclick = () => { box.textContent = "First"; list.remove(); };
  };</script>`;

test("an autonomous run goes on while choices of a library's own change the page, and presses a picture", async () => {
  const input = { instruction: "Order it", mode: "authorized", confirmedDestructive: ["Remove"] };
  // Remove has a picture and no words, so the name it is found by below comes from its `title`;
  // Amount gets its name from the text next to it.
  const [question = ""] = (await autorun(LIBRARY_FORM, input, { done: false })).questions;
  expect(question).toContain('<input> Amount = "1"');
  const boxes = [...question.matchAll(/\[(\d+)\] <span> Choose/g)].map(([, index]) => Number(index));
  expect(boxes).toHaveLength(4);
  const remove = indexOf(question, /\[(\d+)\] <button:button> Remove/);
  // An opened list is appended at the end of the page, so its one choice gets the number after
  // Remove. Choosing takes the list away again, which frees that number for the next box and
  // leaves the others as they were.
  const choices = boxes.flatMap((index) => [{ index }, { index: remove + 1 }]);
  const { result, questions } = await autorun(
    LIBRARY_FORM,
    input,
    ...choices.map((choice) => ({ ...choice, changes: false })),
    { index: remove },
    { done: true },
  );
  // Pressing the picture removes the whole line, and Amount with it.
  expect(questions.at(-1)).not.toContain("Amount");
  // Four boxes with two clicks each, and Remove, make nine actions; the step before the first
  // action makes ten.
  expect(result).toMatchObject({ success: true, steps: 10 });
});

test("an autonomous run ends that only reloads a page, though each time a hidden token is new and a clock goes on", async () => {
  // The route is a function, so each load raises the counter and gives the hidden field a new
  // value. Together with the clock, no two looks at the page are the same, although nothing has
  // been achieved.
  let looks = 0;
  const body = () =>
    `<title>Task</title><a href="/task">Orders</a><form><input type="hidden" name="token" value="${looks++}"><input name="q"></form>
    <p id="clock"></p><script>setInterval(() => { clock.textContent = "Now " + Date.now(); })</script>`;
  const input = { instruction: "Find order 7", routes: { "GET /task": () => ({ body: body() }) } };
  // Twelve clicks on a link to the page itself. The run has to stop by its own judgement, which
  // the reason "no-progress" tells apart from an end by the model's final `done`.
  const { result } = await autorun("", input, ...Array(12).fill({ index: 0, kind: "read" }), { done: true });
  expect(result).toMatchObject({
    success: false,
    stopReason: "no-progress",
    trajectory: { finalState: { signal: expect.stringContaining("it is not done") } },
  });
});

test("an autonomous run signs in again when its login has ended", async () => {
  const input = { instruction: "Look at it", hasExpired: true };
  // The very first question already shows the page, so the new login was made before the model was
  // asked.
  const { questions } = await autorun("<p>Open orders: 7</p>", input, { done: true });
  expect(questions[0]).toContain("Open orders: 7");
});

test("an autonomous run succeeds by what its actions bring about, and keeps no value", async () => {
  // "Online" has the role of a status from the start and must not count as success; the text that
  // counts is the one that Save brings about.
  const page = `<h1>Rename the team</h1><p role="status">Online</p><input name="team"><input type="password" name="pin" value="hunter2">
    <button onclick="this.outerHTML = '<p class=success>Renamed</p>'">Save</button>`;
  const input = { instruction: "Rename the team", mode: "authorized" };
  // The model never says that it is done: the run ends by itself after Save, which is element 2
  // behind the two fields.
  const { stdout, result, model } = await autorun(page, input, { index: 0, value: "Owls" }, { index: 2 });
  expect(result).toMatchObject({
    stopReason: "success-feedback",
    steps: 3,
    card: { completionCriteria: ["Renamed"] },
  });
  // The question is a string inside a JSON body, hence the escaped quotation marks and line
  // breaks. The password field is listed, but without a value, unlike the field before it.
  expect(JSON.stringify(model.requests[0]?.body)).toContain(
    '[0] <input> team = \\"\\"\\n[1] <input:password> pin\\n',
  );
  // What was typed must not be in the printed result, and what the password field held must not
  // reach the model.
  expect(stdout).not.toContain("Owls");
  expect(JSON.stringify(model.requests)).not.toContain("hunter2");
});

test("an autonomous run tells the rows of a list apart, and answers the page's question as the user has", async () => {
  // The row changes only when the browser's question is accepted, so the success text proves that
  // the dialog was answered with yes.
  const row = (name: string) =>
    `<tr><td>${name}<td><button onclick="if (confirm('Sure?')) this.outerHTML = '<p class=success>${name} is gone</p>'">Delete</button>`;
  const input = { instruction: "Delete Bo", mode: "authorized", confirmedDestructive: ["Delete"] };
  const { result, model } = await autorun(`<table>${row("Ann")}${row("Bo")}</table>`, input, { index: 1 });
  // Both buttons read Delete; the words of the row are what tells element 1 from element 0.
  expect(JSON.stringify(model.requests[0]?.body)).toContain('[1] <button> Delete (in the line \\"Bo Delete');
  expect(result).toMatchObject({ success: true, card: { completionCriteria: ["Bo is gone"] } });
});

test("an autonomous run opens a menu that is no button, and does not call done what it gave up", async () => {
  // No space stands between the two elements, since `nextSibling` would otherwise be that text and
  // the menu would stay hidden. The span can be recognised by its pointer cursor alone.
  const menu = `<span style="cursor: pointer" onclick="this.nextSibling.hidden = false">Actions</span><div hidden><a href="/help">Manual</a></div>`;
  const gaveUp = { done: false, reason: "No way to delete" };
  const { result, model } = await autorun(menu, { instruction: "Delete it" }, { index: 0 }, gaveUp);
  // The link gets a number after the click has shown it.
  expect(JSON.stringify(model.requests[1]?.body)).toContain("[0] <span> Actions\\n[1] <a> Manual");
  expect(result).toMatchObject({
    success: false,
    stopReason: "model-gave-up",
    trajectory: { finalState: { signal: "No way to delete" } },
  });
});

test("an autonomous run writes only when it was confirmed, and ends when a click leads to another site", async () => {
  const input = { instruction: "Pay", baseUrl: "http://127.0.0.1:1", mode: "authorized" };
  // The mode asks for writing but the flag is missing. Neither an office nor a model is started
  // here, so the refusal has to come before either is needed.
  expect((await runCommand(autorunWebTask, { input })).stderr).toContain("CONFIRMATION_REQUIRED");

  const other = await startService({ "GET /": "Find the partner" });
  // Details tries a DELETE that is blocked, and the run goes on; the link to the other service is
  // what ends it.
  const { result, office } = await autorun(
    `<button onclick="${DELETE_TICKET}">Details</button><a href="${other.base}/">Partner</a>`,
    { instruction: "Find the partner" },
    { index: 0 },
    { index: 1 },
  );
  expect([result.blockedWrites, office.tickets.length]).toEqual([[`DELETE ${office.base}/api/tickets/1`], 3]);
  // `ok` tells that the script itself ran properly, `success` whether the task was achieved, so
  // the two can differ.
  expect(result).toMatchObject({
    ok: true,
    success: false,
    stopReason: "action-blocked:off-allowlist-navigation",
  });

  // The same request as behind Details, but × says nothing about what it does and the decision
  // does not either, so here the run ends at the click.
  const unknown = await autorun(
    `<button onclick="${DELETE_TICKET}">×</button>`,
    { instruction: "Pay" },
    { index: 0 },
  );
  expect(unknown.result).toMatchObject({ stopReason: "action-blocked:write-blocked-in-read-only" });
  expect(unknown.office.tickets).toHaveLength(3);
});

test("an autonomous run asks its model what a click does whose words no list has", async () => {
  const page = `<button onclick="this.outerHTML = '<p>3 pedidos</p>'">Buscar</button><a href="/pedidos/eliminar/1">Eliminar</a>`;
  // Both decisions name element 0: the search button replaces itself with plain text, and the link
  // then moves up to its place. `changes` is the model's own verdict on the click.
  const [search, remove] = [
    { index: 0, changes: false },
    { index: 0, changes: true },
  ];
  const { result, office } = await autorun(page, { instruction: "Ver los pedidos" }, search, remove);
  expect(result).toMatchObject({ steps: 3, stopReason: "action-blocked:write-blocked-in-read-only" });
  // The link was not even opened; a GET alone could already delete something.
  expect(office.log()).not.toContain("GET /pedidos/eliminar/1");
});

test("a capture waits until the user has signed in, and its file opens the system", async () => {
  const typedByUser = `document.forms[0].username.value = "${OFFICE_LOGIN.username}";
    document.forms[0].password.value = "${OFFICE_LOGIN.password}"; document.forms[0].submit()`;
  const user = new EventEmitter();
  // The listener has to exist before the event is emitted, because an emitter does not keep events
  // for those who come later.
  const mayType = once(user, "types");
  // The page asks for `?ready=1`, and this answer is held back until the user "types". Then the
  // page's script fills in the form and sends it, so the sign-in happens during the capture's
  // waiting.
  const routes = {
    "GET /login": async ({ session, query }: OfficeRequest) =>
      query.ready
        ? mayType.then(() => ({}))
        : {
            headers: { "set-cookie": `sid=${session.id}` },
            body: `<form method="post"><input type="hidden" name="csrf" value="${session.csrfToken}"><input name="username">
              <input type="password" name="password"></form><script>fetch("?ready=1").then(() => { ${typedByUser} })</script>`,
          },
  };
  const { office, cwd, execute } = await startOfficeRun({ routes, tokenInHeader: true });
  const withoutWindow = path.join(cwd, "browser.sh");
  // A small wrapper adds `--headless` and passes all other arguments on, so a capture that opens a
  // window also runs without a screen. The mode makes the file executable.
  writeFileSync(withoutWindow, `#!/bin/sh\nexec "${browser}" --headless "$@"\n`, { mode: 0o755 });
  let polls = 0;
  // The clock stands still, and the user starts to type after five looks at the sign-in page.
  const pause = async () => void (++polls === 5 && user.emit("types"));
  const { stdout } = await runCommand((terminal) => captureSession({ ...terminal, pause }), {
    cwd,
    args: ["--base-url", office.base, "--system-id", "office"],
    env: { TOVIX_SHELL_BROWSER: withoutWindow, TOVIX_USER_DATA_DIR: cwd },
  });
  // The two paths are taken out, since they are checked by their permissions below.
  const { sessionPath, profilePath, ...answer } = JSON.parse(stdout);
  expect(answer).toMatchObject({ ok: true, completedSignal: true, cookieCount: 1, sessionStorageCount: 1 });
  // The mask keeps the permission bits: the session and the profile are for their owner alone.
  expect([sessionPath, profilePath].map((file) => statSync(file).mode & 0o777)).toEqual([0o600, 0o700]);
  // The real test of the file: another script reads a page of the system with it.
  const read = await execute(
    "web.read",
    [{ type: "apiRequest", path: "/tickets" }],
    "--storage-state",
    sessionPath,
  );
  expect(read.extracted[0].text).toContain("Printer is out of toner");
});

/**
 * Takes the first two inputs in the order of the page, so the name has to stand before the
 * password. A third one, such as the code, is not sent.
 */
const SEND_LOGIN = `async function send() {
  const [username, password] = [...document.querySelectorAll("input")].map(({ value }) => value);
  const answer = await fetch("/api/login", { method: "POST", body: JSON.stringify({ username, password }) });
  if (answer.ok) location.href = "/";
}`;
const FIELDS = '<input placeholder="Name"><input type="password">';

// The number is how often the login may be sent. The first page shows its fields after 600 ms and
// puts a link beside them that would lead to `/lost`; the last one must not be sent at all, as the
// saved login has no code for it.
test.each([
  [
    "with late fields and no form",
    `setTimeout(() => (document.body.innerHTML = \`${FIELDS}<a href="javascript:;" onclick="location.href='/lost'">Lost it?</a>
       <div style="cursor: pointer" onclick="send()"><span>Go</span></div>\`), 600)`,
    1,
  ],
  [
    "whose form a script sends",
    `document.body.innerHTML = \`<form onsubmit="send(); return false">${FIELDS}<button>Go</button></form>\``,
    1,
  ],
  [
    "that also wants a code",
    `document.body.innerHTML = \`${FIELDS}<input placeholder="Code"><button onclick="send()">Go</button>\``,
    0,
  ],
])("a saved login is entered into a page %s", async (_, script, sendings) => {
  const body = `<!doctype html><title>Office</title><body><script>${SEND_LOGIN} ${script}</script>`;
  const { office } = await startOfficeRun({ routes: { "GET /login": () => ({ body }) } });
  const { stdout } = await runCommand(signInOnPage, {
    input: { loginUrl: `${office.base}/login`, allowedDomains: ["127.0.0.1"], ...OFFICE_LOGIN },
    env,
  });
  // `/lost` is kept in the filter so that a click on the wrong element makes the comparison fail.
  const sent = office.log().filter((route) => ["POST /api/login", "GET /lost"].includes(route));
  expect(sent).toEqual(Array(sendings).fill("POST /api/login"));
  const cookies = [expect.objectContaining({ name: "sid" })];
  expect(JSON.parse(stdout)).toMatchObject(
    sendings ? { ok: true, state: { cookies } } : { ok: false, obstacle: "wants more" },
  );
});
