/*
 * Checks what the page's client sends through the shell, and what it makes of what comes back,
 * against a page half held in memory. A row of the table calls one member and compares the
 * recorded request with the expected channel and arguments. The later tests go the other way, with
 * refusals, pushed payloads and file lookups that fail. Requests and listeners belong to one
 * `connect()` call, so the tests share none.
 */
import { expect, test, vi } from "vitest";
import type { AssistantClient, ModelSelection } from "../shared/channels/index.ts";
import type { ShellPage } from "../shell/page/index.ts";
import { createAssistantClient } from "./index.ts";

/** A page half of the shell that keeps what is sent and gives out what is pushed. */
function connect(answer: unknown = { ok: true }) {
  const sent: unknown[][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const page: ShellPage = {
    invoke: async (...request) => {
      sent.push(request);
      return answer;
    },
    send: (...request) => void sent.push(request),
    on: (channel, listener) => {
      // A set keeps an equal callback once, so a client that handed on the caller's own function
      // would lose its second subscription.
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => known.delete(listener);
    },
    onConnection: () => () => undefined,
    pathForFile: async (file) => {
      // Thrown in an async function, this reaches the client as a rejected promise.
      if (file.name === "lost") throw new Error("The main process is gone.");
      return file.name === "made in the page" ? "" : `/home/${file.name}`;
    },
    loopbackAddress: (url) => url,
  };
  const push = (channel: string, payload: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener(payload);
  };
  return { client: createAssistantClient(page), sent, push };
}

const message = { text: "Hello", files: [], sessionId: "s1" };
const selection: ModelSelection = {
  mode: "auto",
  autoPoolMode: "recommended",
  autoModelIds: [],
  manualModelId: "",
};
const start = { sessionId: "s1", receiptId: "r1", actionToken: "t1", expectedPreviewVersion: 2 };

/**
 * The request is the channel followed by its arguments. The first rows hand a bare member to
 * `map`, which calls it with value, index and array: `deleteSession("s2", 0, ["s2"])` must still
 * send "s2" alone, and work without `this`. A spread literal such as `...{ filePath: "/etc/passwd"
 * }` gets an extra field past the type check, so that the client itself has to override or drop
 * it.
 */
const packing: [what: string, call: (client: AssistantClient) => unknown, request: unknown[]][] = [
  ["no argument, whatever the caller has", (c) => ["event"].map(c.checkForUpdates), ["updates:check"]],
  ["one argument only", (c) => ["s1", "s2"].slice(1).map(c.deleteSession), ["session:delete", "s2"]],
  ["arguments in their order", (c) => c.createSession("Title", "p1"), ["session:create", "Title", "p1"]],
  ["a missing record as an empty one", (c) => c.listScheduledTasks(), ["scheduled-tasks:list", {}]],
  ["a one-way message", (c) => c.sendRendererHeartbeat(), ["app:renderer-heartbeat", {}]],

  ["a message without options", (c) => c.sendMessage("Hello", [], "s1"), ["assistant:input", message]],
  [
    "a message with null for options",
    (c) => c.steerMessage("Hello", [], "s1", null, null),
    ["assistant:steer", { ...message, displayFiles: null }],
  ],
  [
    "a message with options",
    (c) => c.interruptAndSend("Hello", [], "s1", [], { modelSelection: selection }),
    ["assistant:interrupt-and-send", { ...message, displayFiles: [], modelSelection: selection }],
  ],
  [
    "a permission that is not remembered",
    (c) => c.respondPermission("s1", "r1", true),
    ["assistant:permission-response", { sessionId: "s1", requestId: "r1", allow: true, remember: false }],
  ],
  [
    "null for a message that the engine does not know",
    (c) => c.rewindSession("s1", "t1"),
    ["session:rewind", { sessionId: "s1", turnId: "t1", engineMessageId: null }],
  ],
  ["fifty versions", (c) => c.getProjectVersionHistory("p1"), ["project:version-history", "p1", 50]],
  ["an export as it is", (c) => c.exportPack("p1"), ["project:export-pack", "p1", {}]],
  ["no conversation", (c) => c.revealInFolder("/a"), ["filetree:reveal", { filePath: "/a", sessionId: "" }]],
  [
    "the defaults of a group's member",
    (c) => c.agentRuntime.listHooks(),
    ["agent-runtime:hook-list", { sessionId: "", limit: 100 }],
  ],

  [
    "the options' conversation before the argument's",
    (c) => c.getSessionConversation("s1", { sessionId: "s2", limit: 5 }),
    ["session:get-conversation", { sessionId: "s2", limit: 5 }],
  ],
  [
    "the argument's path before the options'",
    (c) => c.readTextFile("/a.md", { maxBytes: 9, ...{ filePath: "/etc/passwd" } }),
    ["files:read-text", { filePath: "/a.md", maxBytes: 9 }],
  ],

  ["every pack", (c) => c.checkRuntimePackHealth(""), ["runtime-packs:health", {}]],
  ["one pack", (c) => c.checkRuntimePackHealth("git"), ["runtime-packs:health", { id: "git" }]],
  ["a pack by its id", (c) => c.installRuntimePack("git"), ["runtime-packs:install", { id: "git" }]],
  [
    "a pack by a record",
    (c) => c.installRuntimePack({ id: "git", repair: true }),
    ["runtime-packs:install", { id: "git", repair: true }],
  ],
  [
    "a login by two texts",
    (c) => c.loginAccountWithSms("123", "9"),
    ["account:sms-login", { phone: "123", code: "9" }],
  ],
  [
    "a login by a record",
    (c) => c.loginAccountWithSms({ phone: "123", code: "9" }, "8"),
    ["account:sms-login", { phone: "123", code: "9" }],
  ],

  [
    "no path, so that the user is asked",
    (c) => c.characterWorlds.previewCharacterImport({ sourcePath: "" }),
    ["character:import-preview"],
  ],
  [
    "only the fields that a character channel knows",
    (c) => c.characterWorlds.startPreview({ ...start, ...{ ownerScope: "somebody else" } }),
    ["character-worlds:preview-start", start],
  ],
];

test.each(packing)("sends %s", (_what, call, request) => {
  const { client, sent } = connect();
  // Nothing is awaited here: the client reaches `invoke` or `send` before its first pause, so the
  // request is recorded by the time the call returns.
  call(client);
  // The outer list demands exactly one request. `toEqual` passes over undefined fields of a record
  // but compares the lengths of lists, so a trailing undefined argument would fail.
  expect(sent).toEqual([request]);
});

test("gives a refusal as the answer of a call, and as an error where a value was asked for", async () => {
  const refusal = { ok: false, error: "CONNECTION_LOST" };
  const { client } = connect(refusal);
  expect(await client.listModels()).toEqual(refusal);
  await expect(client.getFullState()).rejects.toThrow("CONNECTION_LOST");
  // To `typeof`, null is an object too; it must come back as a value and not be searched for `ok`.
  expect(await connect(null).client.getAppIconUrl()).toBeNull();
});

test("adds a listener for each subscription, and removes exactly the one that was ended", () => {
  const { client, push } = connect();
  const listener = vi.fn();
  client.onRuntimePackProgress(listener);
  // The same function subscribes twice, so "first" arrives twice; after one removal "second"
  // arrives once. Without a wrapper for each subscription the set would hold one entry, and
  // removing it would silence both.
  const remove = client.onRuntimePackProgress(listener);
  push("runtime-packs:progress", "first");
  remove();
  push("runtime-packs:progress", "second");
  expect(listener.mock.calls).toEqual([["first"], ["first"], ["second"]]);
});

test("answers an empty path for a file that has none, also when it cannot be looked up", async () => {
  const { client } = connect();
  // The first name gets its path from the page. The second gets an empty answer and the third a
  // rejection; both then fall back to the file's own path, which a `File` built here does not
  // have.
  const paths = ["a.txt", "made in the page", "lost"].map((name) =>
    client.getPathForFile(new File([], name)),
  );
  expect(await Promise.all(paths)).toEqual(["/home/a.txt", "", ""]);
});
