import { describe, expect, it } from "vitest";
import { recordRichness } from "../../shared/conversation/index.ts";
import { minute, prompt, engineTexts as texts } from "./conversation-fixture.ts";
import type { ConversationItem } from "./conversation-item.ts";
import {
  buildMetadataIndex,
  mergeMetadata,
  mergeProjectionConversation,
  mergeUserDisplayText,
  scheduledDraftsMatch,
  stripInternalContinuationTurns,
} from "./index.ts";

const CONTINUE =
  "Continue if you have next steps, or stop and ask for clarification\nif you are unsure how to proceed.";
const user = (content: string, at: number, more: ConversationItem = {}): ConversationItem => ({
  role: "user",
  content,
  timestamp: minute(at),
  ...more,
});
const answer = (content: string, at: number, more: ConversationItem = {}): ConversationItem => ({
  ...user(content, at, more),
  role: "assistant",
});
const contents = (items: readonly ConversationItem[]) => items.map((item) => item.content);

describe("internal turns", () => {
  it("are hidden up to the next user message, in the order of time", () => {
    const items = [user("next", 5), user("hi", 0), answer("hello", 1), user(CONTINUE, 2), answer("…", 3)];
    expect(contents(stripInternalContinuationTurns(items, texts))).toEqual(["next", "hi", "hello"]);
    const others = [user(CONTINUE, 0, { turnId: "a" }), answer("stays", 1, { turnId: "b" })];
    expect(contents(stripInternalContinuationTurns(others, texts))).toEqual(["stays"]);
  });

  it("leave the reply behind a hand-off, and nothing of an answer that is only one", () => {
    const reply = answer("NOTES\nthe reply", 0, {
      record: { assistantText: "NOTES\nthe reply", tools: [1] },
    });
    const items = [reply, answer("NOTES\n", 1), answer("before NOTES\nafter", 2)];
    expect(stripInternalContinuationTurns(items, texts)).toEqual([
      { ...reply, content: "the reply", record: { assistantText: "the reply", tools: [1] } },
    ]);
    const plain = [user("hi", 0)];
    expect(stripInternalContinuationTurns(plain, texts)).toBe(plain);
  });
});

describe("the user's words", () => {
  const shown = (engine: ConversationItem[], stored: ConversationItem[]) =>
    contents(mergeUserDisplayText(engine, stored, texts));

  it("come from the stored message with the closest time", () => {
    const stored = [user("far", 5), user("near", 14, { files: ["a.png"], turnId: "t" })];
    expect(mergeUserDisplayText([user(prompt("x"), 10)], stored, texts)).toEqual([
      user("near", 10, {
        files: ["a.png"],
        turnId: "t",
        meta: { displaySource: "tovix-raw-user", opencodeEnginePromptHidden: true },
      }),
    ]);
    expect(shown([user("x", 10)], [user("earlier", 8), user("later", 12)])).toEqual(["earlier"]);
    // The first is only the engine's; it must not take the second one's words.
    expect(shown([user("old", 1), user("x", 4)], [user("mine", 4)])).toEqual(["old", "mine"]);
  });

  it("come from the last stored messages when times tell nothing, else from the prompt itself", () => {
    const stored = [user("one", 0), user("two", 1), user("three", 2)];
    expect(shown([user(prompt("x"), 100), user(prompt("y"), 101)], stored)).toEqual(["two", "three"]);
    expect(shown([user("typed", 100)], stored)).toEqual(["typed"]);
    const alone = [
      user(prompt("my words"), 0),
      user("<prompt>", 1),
      user("[Task Contract] x", 1),
      user(CONTINUE, 2),
    ];
    expect(shown(alone, [])).toEqual(["my words"]);
  });

  it("may be missing beside files", () => {
    const items = [user("", 0, { files: ["a.png"], turnId: "t" }), user("", 1), user("<recovery>", 2)];
    expect(mergeProjectionConversation(items, [], texts)).toEqual([items[0]]);
  });
});

describe("stored metadata", () => {
  const merged = (item: ConversationItem, local: ConversationItem) =>
    mergeMetadata(item, buildMetadataIndex([local]).get("m1"));
  const engine = answer("raw", 0, {
    engineMessageId: "m1",
    record: { assistantText: "raw", tools: [1], notices: ["engine"], meta: { opencode: { agent: "build" } } },
  });

  it("brings the checked answer and the turn's record to the engine's item", () => {
    const stored = answer(" checked ", 1, {
      turnId: "t",
      failed: true,
      meta: { rated: 1 },
      record: {
        engineMessageId: "m1",
        artifacts: ["a"],
        notices: [],
        meta: { evidenceGate: {}, opencode: {} },
      },
    });
    expect(merged(engine, stored)).toMatchObject({
      content: "checked",
      turnId: "t",
      failed: true,
      meta: { rated: 1 },
      record: {
        assistantText: "checked",
        tools: [1],
        artifacts: ["a"],
        notices: [],
        timeline: [],
        meta: { evidenceGate: {}, opencode: { agent: "build" } },
      },
    });
    expect(merged(engine, { ...stored, record: { engineMessageId: "m1" } })?.content).toBe("raw");
  });

  it("takes away an answer that was replaced", () => {
    expect(
      merged(engine, answer("old", 0, { engineMessageId: "m1", meta: { superseded: true } })),
    ).toBeNull();
  });
});

describe("merging", () => {
  const merge = (base: ConversationItem[], incoming: ConversationItem[]) =>
    mergeProjectionConversation(base, incoming, texts);
  const text = (length: number) => "word ".repeat(length).slice(0, length * 1.25);

  it("joins what tells of one message and keeps the rest, questions first", () => {
    const base = [answer("done", 5, { turnId: "a" }), user("go", 5, { turnId: "a" })];
    const incoming = [
      user("go", 5, { turnId: "a", id: "projection:a:user" }),
      answer("done, at length", 5, { turnId: "a", failed: true, record: { tools: [1] } }),
      user("steer", 6, { turnId: "a", steer: true, steerSeq: 1 }),
      user("steer again", 7, { turnId: "a", meta: { steer: true, steerSeq: 2 } }),
      answer("no turn", 8),
    ];
    const merged = merge(base, incoming);
    expect(contents(merged)).toEqual(["go", "done", "steer", "steer again"]);
    expect(merged[1]).toMatchObject({ failed: true, record: { tools: [1] } });
    expect(contents(merge(merged, incoming))).toEqual(contents(merged));
  });

  it.each([
    ["a long answer inside a longer one", text(120), `${text(120)} and a summary`, 10, 1],
    ["a short answer inside a longer one", text(79).trim(), `x${text(79)}`, 10, 2],
    ["equal short answers", "Done.", "Done. ", 10, 1],
    ["equal answers, long apart", "Done.", "Done.", 31, 2],
  ])("finds %s", (_case, engineText, storedText, minutes, count) => {
    const stored = answer(storedText, minutes, { turnId: "t" });
    expect(merge([answer(engineText, 0)], [stored])).toHaveLength(count);
  });

  it("believes what is stored about an answer's end: to the engine, a stopped one has failed", () => {
    const told = { terminal: "turn.failed", assistantText: "half", tools: [1] };
    const engine = answer("half", 1, { turnId: "a", source: "opencode", failed: true, record: told });
    const stored = answer("half", 1, { turnId: "a", record: { terminal: "turn.interrupted" } });
    const [merged] = mergeProjectionConversation([engine], [stored], texts);
    expect(merged).toMatchObject({ record: { terminal: "turn.interrupted", tools: [1] } });
    expect(merged).not.toHaveProperty("failed");
  });

  it("keeps equal answers of two turns", () => {
    expect(merge([answer("Done.", 0, { turnId: "a" })], [answer("Done.", 1, { turnId: "b" })])).toHaveLength(
      2,
    );
  });

  it("keeps the richer record, of equal ones the known one", () => {
    const short = { resultBlocks: [1], persistenceCompact: true };
    const full = { assistantText: "x", engineMessageId: "m", tools: [1] };
    expect([null, short, full].map(recordRichness)).toEqual([0, 2, 4]);
    const recordOf = (known: object, other: object) =>
      merge(
        [answer("x", 0, { turnId: "a", record: { ...known } })],
        [answer("x", 0, { turnId: "a", record: { ...other } })],
      )[0]?.record;
    expect(recordOf(short, full)).toMatchObject(full);
    expect(recordOf({ tools: [1] }, { tools: [2] })).toMatchObject({ tools: [1] });
  });
});

it("tells whether two cards propose one schedule", () => {
  const card = (scheduledDraft: object) => ({ meta: { scheduledDraft } });
  const draft = { title: "Report", rrule: "DAILY" };
  const cases: [object, object, boolean][] = [
    [draft, { title: " Report " }, true],
    [draft, { draft: { prompt: "Report", rrule: "DAILY" } }, true],
    [{ title: "Report" }, { title: "Report" }, false],
    [draft, { title: "Report", rrule: "WEEKLY" }, false],
    [draft, { title: "Other", rrule: "DAILY" }, false],
  ];
  for (const [one, other, expected] of cases) {
    expect(scheduledDraftsMatch(card(one), { record: card(other) }), JSON.stringify(other)).toBe(expected);
  }
  expect(scheduledDraftsMatch(card(draft), {})).toBe(false);
});
