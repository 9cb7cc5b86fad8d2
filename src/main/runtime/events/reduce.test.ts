/*
 * Feeds raw engine events to the reducer and compares the drafts, effects, progress flag and
 * timeline entry that come back. The helpers build events around a few fixed ids (message `m`,
 * part `p`, call `c`), so successive calls in one test speak of the same message, part or call.
 * They share one `state`, which makes the order of calls part of each case. A test that plays a
 * second scenario under the same ids first resets the state or removes the message.
 */
import { beforeEach, describe, expect, it } from "vitest";
import {
  createOpencodeRuntimeState,
  type OpencodeRuntimeState,
  type ReducedEngineEvent,
  reduceOpencodeRuntimeEvent,
  resetOpencodeRuntimeState,
} from "./index.ts";

let state: OpencodeRuntimeState;
// Without a fresh state, the roles and shown texts of one test would leak into the next: a part
// `p` already recorded as "Hello" would show nothing when "Hello" comes again.
beforeEach(() => {
  state = createOpencodeRuntimeState();
});

/**
 * The last argument replaces the default guide lookup, so `pdf-tools` is the one id with a guide,
 * whatever is installed.
 */
const reduce = (type: string, properties: object) =>
  reduceOpencodeRuntimeEvent({ id: "evt_1", type, properties }, state, (skill) =>
    skill === "pdf-tools" ? "/skills/pdf-tools/SKILL.md" : null,
  );
const message = (role: string, more: object = {}) =>
  reduce("message.updated", { info: { id: "m", role, ...more } });
/**
 * A snapshot holds the whole text of the part so far. It also registers the type of `p`, which a
 * delta does not carry.
 */
const text = (value: string, type = "text") =>
  reduce("message.part.updated", { part: { id: "p", messageID: "m", type, text: value } });
const delta = (value: string) =>
  reduce("message.part.delta", { messageID: "m", partID: "p", field: "text", delta: value });
/**
 * `more` lands beside `status` in the tool's state. The part names no message, so its type is
 * recorded but no owner.
 */
const tool = (status: string, more: object = {}, name = "bash") =>
  reduce("message.part.updated", {
    part: { id: "t", callID: "c", type: "tool", tool: name, state: { status, ...more } },
  });

/**
 * Joins what the user would read from one event. It fits only events that give answer text or
 * nothing: a stop or a reasoning draft would fail the check on effects, which expects one
 * `assistant_text` for each draft.
 */
function shown({ drafts, effects, progress }: ReducedEngineEvent): string {
  const texts = drafts.map((draft) => (draft.type === "assistant.delta" ? draft.payload.text : draft.type));
  expect(effects).toEqual(texts.map((text) => ({ kind: "assistant_text", text })));
  expect(progress).toBe(texts.length > 0);
  return texts.join("|");
}

describe("answer text", () => {
  it("waits until it is known whose it is", () => {
    // With no role known, "Hel" is parked and "lo" is added to it. The role then releases "Hello"
    // in one piece, and the last snapshot adds nothing.
    expect([text("Hel"), delta("lo"), message("assistant"), text("Hello")].map(shown)).toEqual([
      "",
      "",
      "Hello",
      "",
    ]);
    resetOpencodeRuntimeState(state);
    // Once the role turns out to be `user`, the parked text is recorded without being shown, and
    // so is the snapshot after it.
    expect([text("My words"), message("user"), text("My words")].map(shown)).toEqual(["", "", ""]);
  });

  it("ends with its message when the next one follows at once, as after the user has added to the turn", () => {
    // The role is sent first, or the text would be parked and no draft would come back.
    const say = (messageID: string, value: string) => {
      reduce("message.updated", { info: { id: messageID, role: "assistant" } });
      const part = { id: `p-${messageID}`, messageID, type: "text", text: value };
      return reduce("message.part.updated", { part }).drafts.map(({ type }) => type);
    };
    // " more" continues `m1`, which is still speaking, so no stop is sent. The first words of `m2`
    // close `m1` before they are shown.
    expect([say("m1", "One"), say("m1", "One more"), say("m2", "Two")]).toEqual([
      ["assistant.delta"],
      ["assistant.delta"],
      ["assistant.message_stop", "assistant.delta"],
    ]);
    // A retry closes the open message and leaves none speaking, so `m2` can go on below without a
    // second stop.
    expect(reduce("session.status", { status: { type: "retry" } }).drafts).toMatchObject([
      { type: "assistant.message_stop" },
    ]);
    expect(say("m2", "Two and a half")).toEqual(["assistant.delta"]);
    // A tool part clears the speaking message without a stop draft, so `m3` has nothing left to
    // close.
    tool("running", { input: { command: "ls" } });
    expect(say("m3", "Three")).toEqual(["assistant.delta"]);
  });

  it("waits until its part's type is known", () => {
    message("assistant");
    // Both deltas are held because the type of `p` is unknown. The empty snapshot supplies the
    // type, and with no text of its own it releases the held "Hello".
    expect([delta("He"), delta("llo"), text("")].map(shown)).toEqual(["", "", "Hello"]);
    // Removing the message also forgets its parts, so the type of `p` is unknown again for the
    // second half.
    reduce("message.removed", { messageID: "m" });
    message("assistant");
    // This snapshot has text, so it replaces the held "He" instead of following it. The type is
    // known from then on: " you" passes straight through, and the last snapshot adds only "!".
    expect([delta("He"), text("Hello"), delta(" you"), text("Hello you!")].map(shown)).toEqual([
      "",
      "Hello",
      " you",
      "!",
    ]);
  });

  it("shows nothing for a rewritten text, and goes on from there", () => {
    message("assistant");
    // "Two" does not begin with "One", so nothing is shown, but it becomes the new base. "Two
    // three" is then measured against "Two" and yields " three".
    expect([text("One"), text("Two"), text("Two three")].map(shown)).toEqual(["One", "", " three"]);
  });

  it("makes no step of the work out of a piece of text", () => {
    message("assistant");
    const pieces = [text("One"), delta(" two"), text("One two three")];
    expect(pieces.map(({ processEvent }) => processEvent)).toEqual([null, null, null]);
  });

  it("leaves out what the engine writes to itself, also in the process timeline", () => {
    message("assistant", { summary: true });
    const held = delta("secret notes");
    // The summary mark is checked before role and type, so the text stays hidden even when the
    // same part comes back as reasoning.
    expect([held, text("secret notes"), text("secret notes", "reasoning")].map(shown)).toEqual(["", "", ""]);
    // Searching the whole serialised result covers the timeline entry too, which `shown` does not
    // look at.
    expect(JSON.stringify([held, text("secret notes")])).not.toContain("secret");
  });
});

describe("tool calls", () => {
  it("fails a call that the engine could not make, though it reports success", () => {
    const { drafts } = tool("completed", { input: { tool: "gone" }, output: "Unavailable" }, "invalid");
    expect(drafts.at(-1)).toMatchObject({ type: "tool.done", payload: { isError: true } });
  });

  const kinds = (reduced: ReducedEngineEvent) => reduced.drafts.map((draft) => draft.type);

  it("are announced once they have an input, and closed once", () => {
    const input = { command: "ls" };
    // The engine may repeat a status or send `running` after the end. Neither may open or close
    // call `c` again.
    expect(
      [
        tool("pending", { input: {} }),
        tool("running", { input }),
        tool("running", { input }),
        tool("completed", { input, output: "a" }),
        tool("completed", { input, output: "a" }),
        tool("running", { input, output: "late" }),
      ].map(kinds),
    ).toEqual([[], ["tool.started"], [], ["tool.done"], [], []]);
    resetOpencodeRuntimeState(state);
    // A call first heard of when it fails still gets its start, so the end does not stand alone.
    expect(kinds(tool("error", { error: "Broken" }))).toEqual(["tool.started", "tool.done"]);
  });

  it("count as progress while their output grows, and report a percentage once", () => {
    const input = { command: "npm install" };
    tool("running", { input });
    // An unchanged output is no progress. The added line break is progress but repeats 10%, so it
    // brings no second notice. The last output puts 20% behind 9000 characters, so the figure must
    // be found at the end of a long text.
    const runs = [
      "working",
      "working",
      "install 10%",
      "install 10%\n",
      `${"compiling\n".repeat(900)}install 20%`,
    ].map((output) => tool("running", { input, metadata: { output } }));
    expect(runs.map(({ progress }) => progress)).toEqual([true, false, true, true, true]);
    expect(runs.flatMap(({ drafts }) => drafts).map(({ payload }) => payload)).toMatchObject([
      { notice: { code: "workProgress", replacesCode: "progress:c:generic", detail: "Progress: 10%" } },
      { notice: { code: "workProgress", replacesCode: "progress:c:generic", detail: "Progress: 20%" } },
    ]);
  });

  it("tell of a download before it prints anything", () => {
    // The input holds only the command and there is no output yet. The notice comes second, after
    // the start of the call.
    const { drafts } = tool("running", { input: { command: "curl -o big.zip https://example.org/big.zip" } });
    expect(drafts.at(1)).toMatchObject({ payload: { notice: { progress: { domain: "download" } } } });
  });

  it("lead the model to a capability guide that it took for a skill", () => {
    const error = 'Skill "pdf-tools" not found.';
    // The input is empty, so the name of the skill can come only from the error text.
    const { drafts } = tool("error", { input: {}, error }, "skill");
    expect(drafts.map((draft) => draft.type)).toEqual([
      "tool.started",
      "tool.done",
      "engine.notice",
      "runtime.control",
    ]);
    expect(drafts[1]).toMatchObject({
      payload: { content: expect.stringMatching(/^Skill "pdf-tools" not found\.\n\nTovix/) },
    });
    // The match is case-sensitive: the steering text says "read", while the text appended to the
    // output says "Read".
    const text = expect.stringContaining("read `/skills/pdf-tools/SKILL.md`");
    expect(drafts[3]).toMatchObject({ payload: { action: "steer", skillId: "pdf-tools", text } });
    resetOpencodeRuntimeState(state);
    // `../pdf-tools` does not have the form of a skill id, so it is never looked up. The word "No"
    // from the error is tried, has no guide, and just the start and the end remain.
    expect(tool("error", { input: { name: "../pdf-tools" }, error: "No" }, "skill").drafts).toHaveLength(2);
  });

  it("are told by events of their own as well", () => {
    const call = { callID: "c", tool: "read", input: { filePath: "a" } };
    // The failure names no tool and has empty content, so its text comes from `error.message`. The
    // success after it finds the call already closed.
    expect(
      [
        reduce("session.next.tool.called", call),
        reduce("session.next.tool.progress", call),
        reduce("session.next.tool.failed", { callID: "c", content: [], error: { message: "Gone" } }),
        reduce("session.next.tool.success", call),
      ].map(({ drafts }) => drafts.map(({ payload }) => payload)),
    ).toMatchObject([[{ name: "read" }], [], [{ isError: true, content: "Gone" }], []]);
  });
});

it("announces a call that writes files before it is permitted, once, since its files are read then", () => {
  const input = { filePath: "a.md", content: "New" };
  // `metadata` serves as the input of the call, and `callID` ties the request to the tool parts
  // below, which is why `running` does not start it again.
  const asked = { id: "per_1", permission: "write", metadata: input, tool: { callID: "c" } };
  expect(reduce("permission.asked", asked).drafts).toMatchObject([
    { type: "tool.started", payload: { id: "c", name: "write", input } },
  ]);
  expect(tool("running", { input }, "write").drafts).toEqual([]);
  expect(tool("completed", { input, output: "Done" }, "write").drafts).toMatchObject([{ type: "tool.done" }]);
});

it("passes on what a request covers, and lets the user answer in own words unless the engine forbids it", () => {
  const asked = {
    id: "per_1",
    permission: "external_directory",
    patterns: ["/etc/*"],
    tool: { callID: "c" },
  };
  expect(reduce("permission.asked", asked).effects).toMatchObject([
    {
      kind: "permission",
      requestId: "per_1",
      toolName: "external_directory",
      patterns: ["/etc/*"],
      input: {},
      callId: "c",
    },
  ]);
  // The `null` entry becomes a question with empty text instead of being dropped, so the list
  // keeps its length and order.
  const questions = [{ question: "Which?" }, { question: "Sure?", custom: false, multiple: true }, null];
  expect(reduce("question.asked", { id: "que_1", questions }).effects).toMatchObject([
    {
      requestId: "que_1",
      questions: [
        { question: "Which?", allowCustom: true, multiSelect: false },
        { question: "Sure?", allowCustom: false, multiSelect: true },
        { question: "" },
      ],
    },
  ]);
});

it("counts reasoning as output", () => {
  // Output is 10 + 5 = 15. The cache count that the event leaves out is reported as 0.
  const part = { type: "step-finish", tokens: { input: 7, output: 10, reasoning: 5, cache: { read: 3 } } };
  expect(reduce("message.part.updated", { part }).effects).toMatchObject([
    {
      usage: {
        input_tokens: 7,
        output_tokens: 15,
        cache_read_input_tokens: 3,
        cache_creation_input_tokens: 0,
      },
    },
  ]);
});

it("tells unknown events from silent ones, and takes anything for an event", () => {
  expect(reduce("brand.new", {})).toMatchObject({
    effects: [{ kind: "unknown", type: "brand.new" }],
    progress: false,
    processEvent: { payload: { handled: false, summary: "brand.new" } },
  });
  expect(reduce("plugin.added", {}).processEvent).toBeNull();
  // No state is passed here, so each event is reduced against a new, empty one.
  for (const event of [{ type: "session.diff" }, { type: 7 }, null]) {
    expect(reduceOpencodeRuntimeEvent(event)).toMatchObject({
      drafts: [],
      effects: [],
      processEvent: { payload: { handled: true, summary: "" } },
    });
  }
  // With no `error` in the event, the properties themselves are the cause. They hold no text, so
  // the fixed message is used.
  expect(reduce("session.error", {}).effects).toMatchObject([{ kind: "error", message: "Engine error" }]);
});
