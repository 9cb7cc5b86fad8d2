/*
 * Runs views against a real engine process whose model is a scripted gateway, so what the engine
 * does with a prompt can be seen from both ends. The setup makes one engine profile and one
 * gateway for all tests. Each test opens its own conversations on them, scripts the replies before
 * it sends a prompt, and then waits for events of the view or for turns at the gateway. As the
 * gateway is shared, its turns include those of earlier tests.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type ScriptedGateway, startGateway } from "../../../../test/bench/gateway.ts";
import { resolveOpencodeCommand } from "../../config/index.ts";
import { prepareEngineHome } from "../config/engine-home.ts";
import { type EngineEvent, getSharedServer, type ServeProfile } from "../server/index.ts";
import { OpencodeServerManager } from "./session-view.ts";

/**
 * The system's temporary folder can itself be a link, as on macOS. With the path resolved, what a
 * shell's pwd prints can be compared with `workspace`.
 */
const root = realpathSync(mkdtempSync(path.join(tmpdir(), "session-view-")));
const workspace = path.join(root, "workspace");

let gateway: ScriptedGateway;
let profile: ServeProfile;

beforeAll(async () => {
  const dataDir = path.join(root, "engine");
  mkdirSync(workspace);
  mkdirSync(dataDir);
  gateway = await startGateway();
  // Asking before bash is what makes the engine send the permission request that the sub-agent
  // test waits for.
  const configContent = JSON.stringify({
    model: "scripted/model",
    permission: { bash: "ask" },
    provider: {
      scripted: {
        npm: "@ai-sdk/openai-compatible",
        options: { baseURL: gateway.url, apiKey: "none" },
        models: { model: { name: "Scripted" } },
      },
    },
  });
  // HOME points into the temporary root, away from the user's own. The engine home's entries come
  // last and so win over both.
  const env = { PATH: process.env.PATH, HOME: root, ...prepareEngineHome(dataDir, {}) };
  const serverCommand = resolveOpencodeCommand() ?? "";
  profile = { serverCommand, cwd: workspace, dataDir: path.join(dataDir, "engine.db"), env, configContent };
});

afterAll(async () => {
  getSharedServer(profile).terminate();
  await gateway.stop();
  // The engine's end isn't awaited, so its files may still be in use for a moment; the retries
  // bridge that.
  rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
});

async function openConversation(resumeSessionID: string | null = null) {
  const usage = { recordModelUsage: vi.fn(), flush: async () => undefined };
  const view = new OpencodeServerManager(
    {
      ...profile,
      ownerSessionId: `conversation ${Math.random()}`,
      isChatActive: () => false,
      model: null,
      agent: null,
      resumeSessionID,
    },
    {
      getSharedServer,
      usage,
      prompt: {
        resolveLiveFilePath: (attachment) => attachment.path ?? "",
        isArchiveFilePath: () => false,
        normalizeRoleActivationContract: () => null,
      },
      activePresetFilePartMimes: () => [],
      stageLargeInputText: ({ text }) => ({ staged: false, text }),
    },
  );
  await view.start();
  await view.createSession();
  const heard: EngineEvent[] = [];
  // Listens before it subscribes, so that the first event isn't lost.
  view.on("event", (event) => void heard.push(event as EngineEvent));
  view.subscribe();
  // Searches all that was heard so far, so an event that came before the call counts too. It gives
  // the first of its type, which after a second turn would be an old one.
  const hears = (type: string) =>
    vi.waitFor(() => {
      const event = heard.find((candidate) => candidate.type === type);
      if (!event) throw new Error(`no ${type} yet`);
      return event;
    }, 20_000);
  return { view, heard, usage, hears };
}

test("conversations of one folder stream side by side and hear only themselves", async () => {
  const conversations = [];
  for (const word of ["apple", "birch"]) conversations.push({ word, ...(await openConversation()) });
  // Either conversation may reach the gateway first, so the reply goes by the prompt's text and
  // not by its turn. Forty pieces 5 ms apart take about 200 ms, which lets the two streams
  // overlap.
  const answer = ({ userText }: { userText: string }) => {
    const text = `${userText.includes("apple") ? "apple" : "birch"} `.repeat(40);
    return [{ text, pieces: 40, everyMs: 5 }];
  };
  gateway.reply(answer, answer);
  await Promise.all(conversations.map(({ view, word }) => view.sendPrompt({ text: `Say ${word}` })));
  for (const { word, heard, usage, hears } of conversations) {
    await hears("session.idle");
    // Searches whole events, so a single one from the other conversation would add the second
    // word.
    const words = new Set(JSON.stringify(heard).match(/apple|birch/g));
    expect([...words]).toEqual([word]);
    expect(usage.recordModelUsage).toHaveBeenCalled();
  }
});

test("the next view knows what was said, and finds the prompt as it was sent", async () => {
  const first = await openConversation();
  const picture = path.join(root, "picture.png");
  writeFileSync(picture, "not really a picture");
  gateway.reply("A tree.");
  await first.view.sendPrompt({
    text: "What is this? ",
    files: [{ path: picture, name: "picture.png", isImage: true }],
    allowImageFileParts: true,
  });
  await first.hears("session.idle");
  first.view.terminate();

  const next = await openConversation(first.view.sessionID);
  expect(next.view.wasResumed).toBe(true);
  const { data } = await next.view.messages({ limit: 16 });
  expect(JSON.stringify(data)).toContain("A tree.");
  const [prompt] = data as { parts: { type: string; text?: string; synthetic?: boolean }[] }[];
  // Text parts marked synthetic are not part of what was sent as the prompt's text.
  const sent = prompt?.parts.filter((part) => part.type === "text" && !part.synthetic);
  expect(sent?.map((part) => part.text)).toEqual([first.view.lastPromptText]);

  expect((await openConversation("ses_unknown")).view.wasResumed).toBe(false);
});

test("a sub-agent's request is heard and answered in its own session", async () => {
  const { view, heard, hears } = await openConversation();
  const task = { description: "Look", prompt: "Say where you are", subagent_type: "general" };
  // In the order of the model calls: the parent starts the sub-agent, the sub-agent runs bash, the
  // sub-agent answers, the parent ends.
  gateway.reply(
    [{ tool: "task", input: task }],
    [{ tool: "bash", input: { command: "pwd", description: "Shows the folder" } }],
    "It is here.",
    "All done.",
  );
  await view.sendPrompt({ text: "Ask someone where we are" });
  const request = await hears("permission.asked");
  const child = request.__tovixSubagentSessionID;
  expect(child).toBe(request.properties.sessionID);
  expect(view.diagnostics().childSessionIDs).toEqual([child]);
  await view.respondPermission(String(request.properties.id), { reply: "once" }, { sessionID: child });
  await vi.waitFor(() => expect(JSON.stringify(heard)).toContain("All done."), 20_000);
  // The last four turns are parent, child, child, parent. The second to last is the child's call
  // after bash ran, and its last message carries the command's output.
  expect(String(gateway.turns().at(-2)?.body.messages.at(-1)?.content)).toContain(workspace);
});

test("an abort ends the model call", async () => {
  const { view } = await openConversation();
  // The pause outlasts the 10 seconds allowed below, so the call can't end by itself in time to
  // pass for an aborted one.
  gateway.reply([{ text: "Once upon a time" }, { waitMs: 60_000 }]);
  const before = gateway.turns().length;
  await view.sendPrompt({ text: "Tell a long story" });
  // Waits until the call has reached the gateway; an abort before that would have no model call to
  // end.
  await vi.waitFor(() => expect(gateway.turns().length).toBe(before + 1), 10_000);
  expect(await view.getSessionStatus()).toBe("busy");
  expect(await view.abort()).toBe(true);
  await vi.waitFor(() => expect(gateway.turns().at(-1)?.aborted).toBe(true), 10_000);
  expect(await view.isSessionIdle()).toBe(true);
});
