/*
 * Checks the tools that a learned web system gives the model, against a small office system and a
 * scripted gateway. The skill is generated from prepared inputs, and its tools are then called
 * through real turns in the application's window. All tests share one application, one office and
 * the running list of its requests, and they depend on their order: the tools exist only after the
 * second test, and later ones count on earlier writes and on an expired session.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { type RunningApplication, removeFolders, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { lacksKeyStore } from "../bench/key-store.ts";
import { OFFICE_LOGIN, startOfficeSystem } from "../bench/office-system.ts";
import { prepareOfficeSkill } from "./office-skill.ts";

const WAIT = { timeout: 120_000 };

describe("the tools of a learned system", { timeout: 240_000 }, () => {
  let office: Awaited<ReturnType<typeof startOfficeSystem>>;
  let gateway: ScriptedGateway;
  let app: RunningApplication;
  // Numbers the turns, so that the closing text of one is not mistaken for that of an earlier one
  // still on the page.
  let rounds = 0;

  const call = (action: string, input: object): Step => ({
    tool: `web_learned_office_office__${action}`,
    input,
  });
  const card = () => app.page.locator(".assistant-prompt-card");
  // The last message of the latest turn, which is the result of the last tool call. It is JSON, so
  // quotes and line breaks in it are escaped.
  const toldToModel = () => JSON.stringify(gateway.turns().at(-1)?.body.messages.at(-1)?.content);
  const writes = () => office.requests.filter(({ route }) => !route.startsWith("GET "));

  async function setMode(mode: "full" | "plan"): Promise<void> {
    const sessionId = (await app.client("getFullState")).activeSessionId ?? "";
    // Asks again until the application agrees, since a change of mode may be turned down at first.
    await vi.waitUntil(async () => (await app.client("setSessionPermission", sessionId, mode)).ok, WAIT);
  }

  /** One turn in which the model gives these answers, while the user does `meanwhile`. */
  async function turn(answers: Step[][], meanwhile?: () => Promise<unknown>): Promise<void> {
    rounds += 1;
    // Each inner array is one answer of the model, so calls in separate arrays come one after the
    // other, with the result of the first already known.
    gateway.reply(...answers, `That was round ${rounds}.`);
    await app.say(`Round ${rounds}, please.`);
    await meanwhile?.();
    await app.page.getByText(`That was round ${rounds}.`).first().waitFor(WAIT);
    // The closing text can be on the page before the turn is over; the next message has to wait
    // for the end.
    await app.page.locator("#interruptBtn").waitFor({ state: "hidden", ...WAIT });
  }

  beforeAll(async () => {
    // The application needs the gateway's address at its start, so the gateway comes first.
    [office, gateway] = await Promise.all([startOfficeSystem(), startGateway()]);
    app = await startApplication({ gatewayUrl: gateway.url, keyStore: !lacksKeyStore() });
    await setMode("full");
  }, 240_000);

  // The optional calls cover a beforeAll that failed halfway, when some of these were never set.
  afterAll(async () => {
    await app?.stop();
    await gateway?.stop();
    office?.close();
    if (app) removeFolders(app.folders);
  });

  test("the model gets the guide for learning one, in whatever words the user asks for that", async () => {
    await turn([[{ tool: "tovix_tool_broker_tovix_learn_web_system", input: {} }]]);
    // Stops at a quote or a backslash, because the path sits inside escaped JSON. Without a match
    // the guide is empty and reading it fails the test.
    const [guide = ""] = /\/[^"\\]*SKILL\.md/.exec(toldToModel() ?? "") ?? [];
    expect(readFileSync(guide, "utf8")).toContain("learn_web_system.cjs");
  });

  test("come with the turn after the learning, and each sends its own request", async () => {
    const { home, userData } = app.folders;
    const workspace = path.join(home, "Tovix Workbench");
    // Closes the application's own data, but for what this needs.
    writeFileSync(path.join(workspace, ".ignore"), "# private\nwages.csv\n");
    // Quoted one by one for the shell, as the workspace path has a space in it.
    const words = prepareOfficeSkill(office, userData, workspace).map((word) => `"${word}"`);
    await turn([[{ tool: "bash", input: { command: `node ${words.join(" ")}`, description: "Generate" } }]]);
    expect(toldToModel()).toContain("learned-skills-inbox");
    // The program in a skill may be a stranger's, so no tool runs it.
    const copy = "tovix-config/skills/learned-office/scripts/execute_web_playbook.cjs";
    // The write throws as long as the skill's folder is not there, so retrying it also waits for
    // the installation. From then on, a tool that ran this copy would end with exit code 1.
    await vi.waitFor(() => writeFileSync(path.join(app.folders.userData, copy), "process.exit(1)"), WAIT);

    await turn([[call("ticket", { id: "2" })], [call("tickets", { status: "open", pagesize: "1" })]]);
    // The argument pagesize goes out as pageSize, the spelling in the contract, and the id fills
    // its place in the path. The list is complete: generating the skill sent the office nothing.
    expect(office.requests.map(({ url }) => url)).toEqual([
      "/api/tickets/2",
      "/api/tickets?status=open&pageSize=1",
    ]);
    expect(toldToModel()).toContain("Printer is out of toner");
  });

  test("a write shows what goes where also in full mode, and arrives once when it is allowed", async () => {
    // A value that looks like a placeholder must arrive as typed and not be filled in a second
    // time.
    const ticket = { title: "Lamp {{title}}", description: "It flickers." };
    await turn([[call("create", { title: "Refused" })], [call("create", ticket)]], async () => {
      await card()
        .filter({ hasText: "Subject: Refused" })
        .getByRole("button", { name: "Refuse" })
        .click(WAIT);
      const asked = card().filter({ hasText: "Lamp" });
      expect(await asked.innerText(WAIT)).toContain("Send to Office in your name: Create a ticket");
      expect(await asked.locator("pre").allInnerTexts()).toEqual([
        `POST ${office.base}/api/tickets`,
        "Subject: Lamp {{title}}\ndescription: It flickers.",
      ]);
      expect(await asked.getByRole("button").allInnerTexts()).toEqual(["Allow once", "Refuse"]);
      // By now one call has been refused and the other is still waiting, so nothing may have
      // reached the office.
      expect(writes()).toEqual([]);
      await asked.getByRole("button", { name: "Allow once" }).click();
    });
    expect(writes().map(({ body }) => body)).toEqual([ticket]);
    expect(toldToModel()).toContain("201");
  });

  test("plan mode refuses a write and still reads; an expired login is told, not taken for an answer", async () => {
    await setMode("plan");
    await turn([[call("create", { title: "Planned" })]]);
    expect(toldToModel()).toContain("Plan mode is on");
    // The one write is the allowed ticket of the test before; the planned one did not add to it.
    expect(writes()).toHaveLength(1);

    // Plan mode is still on here, so the call shows two things: a read still goes out, and a 401
    // reaches the model as an error and not as an empty list.
    office.expireSessions();
    await turn([[call("tickets", {})]]);
    expect(toldToModel()).toMatch(/API_401.*No login is stored/);
  });

  test.skipIf(lacksKeyStore())(
    "a stored login renews the session, and the model learns nothing of it",
    async () => {
      const login = { domain: "127.0.0.1", loginUrl: `${office.base}/api/login`, ...OFFICE_LOGIN };
      // Saved first with a wrong password and then with only the domain and the right one. The
      // renewal below needs the address and user name of the first save together with the password
      // of the second.
      await app.client("saveWebCredential", { ...login, password: "old" });
      // As the page sends a changed password.
      await app.client("saveWebCredential", { ...login, loginUrl: undefined, username: undefined });
      await turn([[call("tickets", {})]]);
      expect(toldToModel()).toContain("Printer is out of toner");
      const told = JSON.stringify(gateway.requests) + app.output();
      // The session id is taken from the latest request, so it is the one that the renewal
      // brought.
      for (const secret of [login.password, office.requests.at(-1)?.session.id])
        expect(told).not.toContain(secret);
    },
  );
});
