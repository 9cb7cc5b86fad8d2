/*
 * Puts conversations through a real engine bench in which the test plays the model and can disturb
 * the traffic between host and engine. A test queues replies on bench.gateway, sends a prompt with
 * chat.ask or chat.send, and then compares how the turn ended, what drafts the runner gave out and
 * what requests the model received. Replies are handed out in the order in which requests come in,
 * so they are queued before the prompt that needs them. The tests share one bench, which is why
 * the proxy hooks, left-over replies and the request count are reset before each of them.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { sanitizeError } from "../../src/main/runtime/policy/index.ts";
import { createGate } from "../bench/story.ts";
import { type EngineBench, HISTORY, startEngineBench } from "./conversations.ts";

/**
 * A turn that fails ends with a plain text like this one instead of a result object, so the hang
 * test compares the whole end with it.
 */
const UNREACHABLE = "The assistant engine became unreachable. Please retry.";

let bench: EngineBench;
/**
 * The gateway's list of turns keeps growing over the whole run. This is its length when the
 * current test began, so asked()[0] is the test's own first request.
 */
let seen = 0;

beforeAll(async () => {
  bench = await startEngineBench();
});
afterAll(() => bench.stop());
beforeEach(() => {
  // Tests replace these hooks and leave them in place. Without the reset, one that drops all
  // events would go on doing so in the next test.
  bench.proxy.onCall = () => "pass";
  bench.proxy.onEvent = () => true;
  // A prompt that was stopped in time never asked for its own.
  bench.gateway.dropReplies();
  seen = bench.gateway.turns().length;
});

/** What the model was asked in this test, request by request. */
const asked = () => bench.gateway.turns().slice(seen);
/**
 * When the model makes this call a sub-agent starts, and the next reply in the queue goes to the
 * sub-agent's request, not to the turn's.
 */
const helper = { tool: "task", input: { description: "Look", prompt: "Look", subagent_type: "general" } };
const isPrompt = ({ path: called }: { readonly path: string }) => called.endsWith("/prompt_async");

describe("a turn", () => {
  test("is streamed, ends once and is remembered by the next, also on a new view", async () => {
    const chat = bench.open("first");
    // The array is one reply, streamed in five pieces 20 ms apart. The string after it answers the
    // second turn.
    bench.gateway.reply([{ text: "Hello, I am here.", pieces: 5, everyMs: 20 }], "You said hello.");
    expect(await chat.ask("Hello")).toMatchObject({
      code: 0,
      output: "Hello, I am here.",
      interrupted: false,
    });
    expect(chat.streamed()).toBe("Hello, I am here.");

    // Letting the idle engine go makes the next turn open a second view. The resume id stays the
    // same, so the history has to come from the engine's session and not from the view.
    expect(chat.runner.recycleIdleEngine("test")).toBe(true);
    expect(await chat.ask("What did I say?")).toMatchObject({ output: "You said hello." });
    expect(JSON.stringify(asked()[1]?.body.messages)).toContain("Hello, I am here.");
    expect(new Set(chat.resumeIds).size).toBe(1);
    expect(chat.views).toHaveLength(2);
    expect(chat.ends).toHaveLength(2);
    expect(chat.drafts.filter(({ type }) => type === "turn.accepted")).toHaveLength(2);
  });

  test("shows nothing of another conversation that streams at the same time", async () => {
    const chats = ["a", "b", "c", "d"].map((letter) => ({ letter, chat: bench.open(`letter-${letter}`) }));
    const answer = (letter: string) => letter.repeat(60);
    // The four requests may arrive in any order, so the reply is worked out from the request
    // itself. "Write the letter c" ends in "c" and gets 60 of them, in 30 pieces, 5 ms apart, so
    // that the streams overlap.
    const script = ({ userText }: { userText: string }) => [
      { text: answer(userText.slice(-1)), pieces: 30, everyMs: 5 },
    ];
    bench.gateway.reply(script, script, script, script);
    // Promise.all keeps the order of its input, so ends[index] belongs to chats[index] whichever
    // turn finishes first.
    const ends = await Promise.all(chats.map(({ letter, chat }) => chat.ask(`Write the letter ${letter}`)));
    for (const [index, { letter, chat }] of chats.entries()) {
      expect(ends[index]).toMatchObject({ output: answer(letter) });
      expect(chat.streamed()).toBe(answer(letter));
    }
  });

  test("that is stopped while the model answers ends at once, and the next is not disturbed", async () => {
    const chat = bench.open("stopped-midway");
    // Nobody opens this gate, so the story can end only by being aborted. "Short answer." stays
    // queued for the next request.
    bench.gateway.reply([{ text: "A very long story" }, createGate()], "Short answer.");
    chat.send("Tell me a story");
    // The first delta proves that the model is already answering, which makes this a stop in the
    // middle and not one before the start.
    await chat.draft("assistant.delta");
    chat.runner.interrupt();
    expect(await chat.end()).toMatchObject({ interruptedByUser: true });
    // The user sees the end before the engine has wound down. Until then the runner counts as busy
    // and turns a new message away with false instead of queueing it.
    expect(chat.runner.isBusy()).toBe(true);
    expect(chat.runner.sendUserMessage("Too early")).toBe(false);

    expect(await chat.ask("Be short")).toMatchObject({ code: 0, output: "Short answer." });
    await expect.poll(() => asked()[0]?.aborted).toBe(true);
    // The story and the short answer. A third request would mean that "Too early" had got through
    // after all.
    expect(asked()).toHaveLength(2);
  });

  test("takes a message that is added to it", async () => {
    const chat = bench.open("steered");
    // Holds the reply between its two halves, so the added message is certain to arrive while the
    // turn is running.
    const gate = createGate();
    bench.gateway.reply([{ text: "First " }, gate, { text: "part." }], "Second part.");
    chat.send("Begin");
    await chat.draft("assistant.delta");
    expect(await chat.runner.steer("And then?")).toBe(true);
    gate.open();
    // The added message leads to a second request within the same turn. The texts of both answers
    // are joined by an empty line, and the turn still ends once.
    expect(await chat.end()).toMatchObject({ output: "First part.\n\nSecond part." });
    expect(chat.ends).toHaveLength(1);
  });
});

describe("permissions", () => {
  test("are asked of the user by mode, and an always is kept for this conversation alone", async () => {
    const chat = bench.open("asks", { spawn: { permissionMode: "ask" } });
    const push = [{ tool: "bash", input: { command: "git push --dry-run", description: "Publish" } }];
    // Five replies for three turns: call and closing words for the first, the same for the second,
    // and a last call for the other conversation.
    bench.gateway.reply(push, "Tried.", push, "Tried again.", push);
    chat.send("Publish it");
    const { payload } = await chat.draft("permission.requested");
    expect(payload).toMatchObject({ toolName: "bash", input: { command: "git push --dry-run" } });
    expect(chat.runner.respondPermission(payload.requestId, { allow: true, remember: true })).toBe(true);
    // An answer closes the request, so a second one for the same id finds nothing open and is
    // turned down.
    expect(chat.runner.respondPermission(payload.requestId, { allow: true })).toBe(false);
    expect(await chat.end()).toMatchObject({ output: "Tried." });
    expect(await chat.ask("Once more")).toMatchObject({ output: "Tried again." });
    // Two turns ran the same command, but the remembered answer covered the second, so the count
    // stays at one.
    expect(chat.drafts.filter(({ type }) => type === "permission.requested")).toHaveLength(1);

    // If the remembered answer reached beyond its conversation, no request would come here and the
    // wait for the draft would fail.
    const other = bench.open("asks-too", { spawn: { permissionMode: "ask" } });
    other.send("Publish it");
    const request = await other.draft("permission.requested");
    other.runner.respondPermission(request.payload.requestId, { allow: false });
    await other.end();
  });
});

describe("a card that is open when the user adds a message", () => {
  const push = [{ tool: "bash", input: { command: "git push --dry-run", description: "Publish" } }];

  // The second value holds the replies that go ahead of the push. With the helper in front, the
  // push is made by the sub-agent, and so the card is the sub-agent's.
  test.each([
    ["of the turn", []],
    ["of a sub-agent", [[helper]]],
  ])("%s is taken back, and comes again once its call takes the message in", async (name, before) => {
    const chat = bench.open(`adds ${name}`, { spawn: { permissionMode: "ask" } });
    const requests = () =>
      chat.drafts.flatMap((draft) =>
        draft.type === "permission.requested" ? [draft.payload.requestId] : [],
      );
    // The push is queued twice because the added message ends the first call unrun, and the model
    // then makes it again. In the turn's own case "Published." already ends the turn and "All
    // done." is left for beforeEach to drop.
    bench.gateway.reply(...before, push, push, "Published.", "All done.");
    chat.send("Publish it");
    await expect.poll(requests).toHaveLength(1);
    expect(await chat.runner.steer("To the other branch")).toBe(true);
    await expect.poll(requests).toHaveLength(2);
    const [taken = "", open = ""] = requests();
    // The model learns of the message from the newest request, where the note on the unanswered
    // card has to stand before the user's words.
    expect(JSON.stringify(asked().at(-1)?.body.messages)).toMatch(/answered in words.*To the other branch/);
    // The first card is void once it is taken back. Only the id that came with the repeated call
    // still accepts an answer.
    expect(chat.runner.respondPermission(taken, { allow: true })).toBe(false);
    expect(chat.runner.respondPermission(open, { allow: true })).toBe(true);
    await chat.end();
  });
});

describe("sub-agents", () => {
  const delegate = [
    { tool: "task", input: { description: "Look", prompt: "Look around", subagent_type: "general" } },
  ];

  test("ask the user like the turn itself, and keep their words out of its answer", async () => {
    const chat = bench.open("delegates", { spawn: { permissionMode: "ask" } });
    const push = [{ tool: "bash", input: { command: "git push --dry-run", description: "Publish" } }];
    // The order of requests decides who gets what: the turn delegates, the sub-agent pushes and
    // says its words, and the turn closes with "All done."
    bench.gateway.reply(delegate, push, "The helper's words.", "All done.");
    chat.send("Have it published");
    const { payload } = await chat.draft("permission.requested");
    expect(chat.runner.respondPermission(payload.requestId, { allow: true })).toBe(true);
    expect(await chat.end()).toMatchObject({ output: "All done." });
    expect(chat.streamed()).toBe("All done.");
  });

  test("stop with the turn", async () => {
    const chat = bench.open("stops-helpers");
    bench.gateway.reply(delegate, [{ text: "Looking around" }, createGate()]);
    chat.send("Have a look");
    // The first request is the turn's and the second the sub-agent's. Waiting for both makes sure
    // that the stop meets a sub-agent at work.
    await expect.poll(asked).toHaveLength(2);
    chat.runner.interrupt();
    await chat.free();
    await expect.poll(() => asked()[1]?.aborted).toBe(true);
    expect(await chat.ask("Never mind")).toMatchObject({ code: 0 });
  });
});

describe("between turns", () => {
  test("the context is shortened without any work of the engine's own, and can be rewound", async () => {
    const chat = bench.open("history");
    bench.gateway.reply("One.", "Two.");
    await chat.ask("First");
    const second = await chat.ask("Second");
    await chat.free();
    // Shortening must not ask the model for a summary, so the count of requests stays at two. It
    // must not cost the user any history either: the page still lists all four messages.
    expect(await chat.runner.compactContext({ auto: true, reason: "budget" })).toBe(true);
    expect(asked()).toHaveLength(2);
    const { conversation } = await chat.runner.getConversationPage();
    expect(conversation.map(({ content }) => content)).toEqual(["First", "One.", "Second", "Two."]);

    // An end can also be a plain text, so the type is narrowed before the message id is read.
    const messageId = typeof second === "object" ? second.engineMessageId : null;
    expect(await chat.runner.revert(messageId ?? "")).toBe(true);
    await chat.ask("Third");
    // Rewinding to the second turn takes its answer out of what the model is sent, not just out of
    // what is shown.
    expect(JSON.stringify(asked().at(-1)?.body.messages)).not.toContain("Two.");
  });

  test("old results are cleared, and after a restart their calls are no work of the new turn", async () => {
    const before = bench.open("before-restart");
    // Each file gets 2000 lines of 23 characters, 46,000 in all, so eight results make a history
    // long enough for the old ones to be cleared.
    const files = Array.from({ length: 8 }, (_, index) => path.join(before.cwd, `part ${index}.txt`));
    for (const file of files) writeFileSync(file, "Some words of its own.\n".repeat(2000));
    // One reply for each file, so the reads happen in eight successive steps and not side by side
    // in one.
    bench.gateway.reply(...files.map((filePath) => [{ tool: "read", input: { filePath } }]));
    await before.ask("Read them");
    await before.ask("Thank you");
    before.runner.terminate();

    // The resume id lets a new runner go on with the old engine session, whose history is full of
    // tool calls that this runner did not see happen.
    const after = bench.open("after-restart", { spawn: { resumeSessionId: before.resumeIds[0] } });
    const requests = asked().length;
    await after.ask("Change the cover");
    // It would be asked for its answer once more if it seemed to have worked after that.
    expect(asked()).toHaveLength(requests + 1);
    await after.ask("And the title");
    expect(JSON.stringify(asked().at(-1)?.body.messages)).toContain("Old tool result content cleared");
    // The calls from before the restart are in the history, but none of them may be reported as a
    // tool draft of the new runner.
    expect(after.drafts.filter(({ type }) => type.startsWith("tool."))).toEqual([]);
  });
});

describe("what goes wrong between host and engine", () => {
  test.each([
    { name: "never arrived is sent once more", fate: "cut-before" as const },
    { name: "arrived without an answer is not sent again", fate: "cut-after" as const },
  ])("a prompt that $name", async ({ fate }) => {
    const chat = bench.open(`prompt-${fate}`);
    await chat.ask("Hello");
    let failures = 1;
    // The counter is touched only for prompts, as && stops at other calls. The first prompt finds
    // 1 and is cut, a repeated one finds 0 and passes.
    bench.proxy.onCall = (call) => (isPrompt(call) && failures-- > 0 ? fate : "pass");
    bench.gateway.reply("Sent.");
    expect(await chat.ask("Send the mail")).toMatchObject({ code: 0, output: "Sent." });
    // The engine works in order: a second copy would be asked before this message.
    await chat.ask("Thank you");
    expect(asked().filter(({ userText }) => userText.includes("Send the mail"))).toHaveLength(1);
  });

  test("a message that is stopped on its way does not run", async () => {
    const chat = bench.open("stopped-on-its-way");
    await chat.ask("Hello");
    const aborts = () => bench.proxy.calls.filter((call) => call.path.endsWith("/abort")).length;
    const abortsBefore = aborts();
    let release: (() => void) | undefined;
    // The promise keeps the prompt waiting in the proxy until release is called. Other calls pass
    // at once, so the stop can overtake the prompt.
    bench.proxy.onCall = (call) =>
      isPrompt(call)
        ? new Promise<void>((resolve) => {
            release = resolve;
          })
        : "pass";
    // Should the prompt run after all, its request would hang at the gate without being aborted,
    // and the check at the end would find it.
    bench.gateway.reply([{ text: "Deleting." }, createGate()]);
    chat.send("Delete everything");
    await expect.poll(() => release).toBeDefined();
    chat.runner.interrupt();
    // The stop has to reach the engine first, and find nothing there.
    await expect.poll(aborts).toBeGreaterThan(abortsBefore);
    // Now the prompt arrives at an engine that has already dealt with the stop, so that earlier
    // stop alone cannot hold it back.
    release?.();
    expect(await chat.end()).toMatchObject({ interruptedByUser: true });
    await chat.free();
    expect(await chat.views.at(-1)?.getSessionStatus()).toBe("idle");
    // Index 0 is the finished "Hello". A later request is tolerated if it was aborted, since what
    // counts is that nothing keeps running.
    const goesOn = () => asked().filter(({ aborted }, index) => index > 0 && !aborted);
    await expect.poll(goesOn).toEqual([]);
  });

  test.each([
    { name: "all", first: 0 },
    { name: "all but the first few", first: 3 },
  ])("events get lost, $name, and cost neither the answer nor the end", async ({ first }) => {
    const chat = bench.open(`lost-events-${first}`);
    await chat.ask("Hello");
    let left = first;
    // Events of the "server." kind pass without using up the allowance. With first at 3, three
    // others pass and the rest are dropped; with 0 none of them gets through.
    bench.proxy.onEvent = (type) => type.startsWith("server.") || left-- > 0;
    bench.gateway.reply([{ waitMs: 300 }, { text: "All of it." }]);
    expect(await chat.ask("Go on")).toMatchObject({ code: 0, output: "All of it." });
    // One end for "Hello" and one for this turn. An answer recovered without events must not be
    // reported as ended twice.
    expect(chat.ends).toHaveLength(2);
  });

  const push = { tool: "bash", input: { command: "git push --dry-run", description: "Publish" } };
  const question = { question: "Which?", header: "Choice", options: [{ label: "This", description: "It" }] };
  test.each([
    { name: "permission request", steps: [push] },
    { name: "question", steps: [{ tool: "question", input: { questions: [question] } }] },
    { name: "sub-agent with its request", steps: [helper, push] },
  ])("a $name that falls into a gap of the events still reaches the user, once", async ({ name, steps }) => {
    const chat = bench.open(`gap-${name}`, { spawn: { permissionMode: "ask" } });
    await chat.ask("Hello");
    let wasLost = false;
    // Drops every event, but notes when a request was among them. Only then is it certain that the
    // card fell into the gap.
    bench.proxy.onEvent = (type) => {
      wasLost ||= type.endsWith(".asked");
      return false;
    };
    bench.gateway.reply(...steps.map((step) => [step]));
    chat.send("Go on");
    const type = name === "question" ? "user_question.requested" : "permission.requested";
    const shown = () => chat.drafts.filter((draft) => draft.type === type);
    await expect.poll(() => wasLost).toBe(true);
    // Events have to pass again before the stream is cut, or the new connection would be as silent
    // as the old one.
    bench.proxy.onEvent = () => true;
    bench.proxy.cutEvents();
    const { requestId } = (await chat.draft(type)).payload;
    // The lookup of open permission requests shows that the runner has caught up. A higher count
    // after the second cut means it has looked again while the card was still open, which is when
    // a duplicate could appear.
    const looks = () => bench.proxy.calls.filter((call) => call.path === "/permission").length;
    const before = looks();
    bench.proxy.cutEvents();
    await expect.poll(() => looks()).toBeGreaterThan(before);
    if (name === "question") chat.runner.respondUserQuestion(requestId, { answers: ["This"] });
    else chat.runner.respondPermission(requestId, { allow: true });
    // The queue is empty by now, and "Done." is what the gateway answers then.
    expect(await chat.end()).toMatchObject({ code: 0, output: "Done." });
    expect(shown()).toHaveLength(1);
  });

  test("an engine that hangs is replaced, and the next turn still knows what was said", async () => {
    // A probe time of 300 ms and a limit of two failures let the hang be noticed while the test
    // waits.
    const chat = bench.open("hangs", { timing: { HEALTH_PROBE_MS: 300, HEALTH_MAX_FAILS: 2 } });
    const neighbour = bench.open("neighbour");
    await Promise.all([chat.ask("My name is Ada"), neighbour.ask("Hello")]);
    const pid = chat.views.at(-1)?.process?.pid ?? 0;
    // Keeps the model silent for a minute, so the turn cannot end by itself before the engine is
    // frozen.
    bench.gateway.reply([{ waitMs: 60_000 }]);
    chat.send("Work on it");
    await expect.poll(asked).toHaveLength(3);
    // A negative pid addresses the whole process group. SIGSTOP freezes it without ending it, so
    // there is no exit to notice and only the missing answers give the hang away.
    process.kill(-pid, "SIGSTOP");
    expect(await chat.end()).toBe(UNREACHABLE);

    expect(await chat.ask("What is my name?")).toMatchObject({ code: 0 });
    expect(JSON.stringify(asked().at(-1)?.body.messages)).toContain("My name is Ada");
    expect(await neighbour.ask("Still there?")).toMatchObject({ code: 0 });
    // A different pid shows that a new process took over, and not that the frozen one was woken.
    expect(chat.views.at(-1)?.process?.pid).not.toBe(pid);
  });
});

describe("a model gateway that fails", () => {
  test("before anything has happened gets the same prompt once more", async () => {
    const chat = bench.open("gateway-fails-early");
    await chat.ask("Hello");
    bench.gateway.reply([{ status: 400, message: "bad gateway" }], "Recovered.");
    expect(await chat.ask("Try it")).toMatchObject({ code: 0, output: "Recovered." });
    // "Hello", the failed request and its repetition.
    expect(asked()).toHaveLength(3);
  });

  test("in a way that needs a fresh engine session gets the history with the prompt, and only then", async () => {
    const chat = bench.open("fresh-session");
    await chat.ask("Hello");
    const second = await chat.ask("Take this back");
    await chat.free();
    await chat.runner.revert((typeof second === "object" && second.engineMessageId) || "");
    bench.gateway.reply([{ status: 400, message: "body too large" }], "Recovered.");
    expect(await chat.ask("Try it")).toMatchObject({ code: 0, output: "Recovered." });
    await chat.ask("And on");
    // In order: "Hello", the message taken back, the refused attempt, its repetition in a fresh
    // session, and the turn after that. Only the fourth carries the history, because from then on
    // the new session has it.
    expect(asked().map(({ userText }) => userText.includes(HISTORY))).toEqual([
      false,
      false,
      false,
      true,
      false,
    ]);
    expect(new Set(chat.resumeIds).size).toBe(2);
  });

  // The same refusal three times over, so that a repeated request does not meet a good answer
  // straight away.
  const tooLong = (status: number, message: string) => Array.from({ length: 3 }, () => [{ status, message }]);
  test.each([
    {
      name: "a rate limit that speaks of length",
      end: "429",
      script: tooLong(429, "Reduce the length of the messages, max tokens per minute"),
    },
    {
      name: "a sub-agent's request that stays too large",
      end: "413",
      script: [[helper], ...tooLong(413, "No")],
    },
  ])("with $name ends the turn and keeps the engine session", async ({ name, end, script }) => {
    const chat = bench.open(name);
    await chat.ask("Hello");
    bench.gateway.reply(...script);
    // The expected text goes through the same function as the runner's own errors, so the test
    // does not depend on its wording.
    expect(await chat.ask("Try it")).toBe(sanitizeError(end));
    expect(await chat.ask("And on")).toMatchObject({ code: 0 });
    // Both failures resemble a context that is too long, yet neither may lead to a fresh session,
    // so there is a single resume id.
    expect(new Set(chat.resumeIds).size).toBe(1);
  });

  test("after a command has run does not make it run again", async () => {
    const chat = bench.open("gateway-fails-late", { folder: "late" });
    // Appending makes the file a counter: a second run would leave two lines.
    const command = "echo run >> runs.txt";
    bench.gateway.reply(
      [{ tool: "bash", input: { command, description: "Counts" } }],
      [{ status: 400, message: "bad gateway" }],
    );
    // The same refusal is overcome by a repetition when nothing has happened yet. Here a command
    // has run, so it ends the turn.
    expect(await chat.ask("Count")).toBe(sanitizeError("bad gateway"));
    const runs = path.join(chat.cwd, "runs.txt");
    expect(existsSync(runs)).toBe(true);
    expect(readFileSync(runs, "utf8")).toBe("run\n");
    expect(asked()).toHaveLength(2);
    expect(chat.ends).toHaveLength(1);
  });
});
