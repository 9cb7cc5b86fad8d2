/*
 * Checks how stored messages and those told by another history become one list: prompts of the
 * engine go, the rest is merged by turn, and schedule drafts are compared. The tests build items
 * with user and answer, whose number is a minute, and mostly compare contents alone, so a wrong
 * order or a lost message shows at once.
 */
import { describe, expect, it } from "vitest";
import { recordRichness } from "../../shared/conversation/index.ts";
import type { ToolRecord } from "../../shared/records/index.ts";
import { minute, prompt, engineTexts as texts } from "./conversation-fixture.ts";
import type { ConversationItem } from "./conversation-item.ts";
import { withoutEnginePrompts } from "./engine-prompts.ts";
import { mergeProjectionConversation, scheduledDraftsMatch } from "./index.ts";

/**
 * The capital and the line break matter: the text matches the engine's sentence only once it is
 * folded to one line and lower case.
 */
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
const toolOf = (id: string) => ({ id, name: "read" }) as ToolRecord;

describe("prompts of the engine", () => {
  const prompts = ["<prompt>", "[Task Contract] x", "<recovery>", CONTINUE];

  it("that an earlier version stored make room for the user's own words", () => {
    // The contract marker counts only at the start of a text, so the request that mentions it
    // midway stays. CONTINUE must come last before "to itself": another user message between them
    // would end the state in which answers are dropped, as "next" does.
    const items = [
      user(prompt("my words"), 0),
      user("", 1, { files: [{ name: "a.png" }] }),
      user("Fill in the [Task Contract] for Ms Berg", 2),
      ...["", ...prompts.slice(1)].map((text) => user(text, 3)),
      answer("to itself", 4),
      user("next", 5),
      answer("to the user", 6),
    ];
    const shown = ["my words", "", "Fill in the [Task Contract] for Ms Berg", "next", "to the user"];
    expect(contents(withoutEnginePrompts(items, texts))).toEqual(shown);
  });

  it("are the user's words in a message of a turn", () => {
    // The turn id alone exempts these texts. Even CONTINUE keeps its answer, and the layered
    // prompt is not unwrapped.
    const items = [...prompts, prompt("a pasted log")].flatMap((text, index) => {
      const turnId = `t${index}`;
      return [user(text, index, { turnId }), answer("answer", index, { turnId })];
    });
    expect(withoutEnginePrompts(items, texts)).toEqual(items);
  });
});

describe("merging", () => {
  /** "a2" is the second attempt at "a". */
  const merge = (base: ConversationItem[], incoming: ConversationItem[]) =>
    mergeProjectionConversation(base, incoming, (turnId) => turnId.slice(0, 1));
  // Counts letters without blanks, as the comparison does: each word has 4 letters in 5
  // characters, so text(120) is cut at 150 characters and text(79) at 98.
  const text = (length: number) => "word ".repeat(length).slice(0, length * 1.25);

  it("joins what tells of one message and keeps the rest", () => {
    const base = [user("go", 5, { turnId: "a" }), answer("done", 5, { turnId: "a" })];
    // The request and the answer meet their stored items by role and turn. Each steering message
    // has a key of its own and goes in before the turn's answer; the last item names no turn and
    // is skipped.
    const incoming = [
      user("go", 5, { turnId: "a", id: "projection:a:user" }),
      user("steer", 6, { turnId: "a", steer: true, steerSeq: 1 }),
      user("steer again", 7, { turnId: "a", meta: { steer: true, steerSeq: 2 } }),
      answer("done, at length", 5, { turnId: "a", failed: true, record: { tools: [toolOf("a")] } }),
      answer("no turn", 8),
    ];
    const merged = merge(base, incoming);
    expect(contents(merged)).toEqual(["go", "steer", "steer again", "done"]);
    expect(merged[3]).toMatchObject({ failed: true, record: { tools: [{ id: "a" }] } });
    // Merging the same history again finds each message by its key and adds nothing.
    expect(contents(merge(merged, incoming))).toEqual(contents(merged));
  });

  it("places a message by its turn, whatever the clock said, and names a repeated request once", () => {
    const stored = [
      user("go", 9, { turnId: "a" }),
      user("go", 1, { turnId: "b" }),
      user("on", 0, { turnId: "c" }),
    ];
    // "in doubt" goes behind the request of b despite its late time. The request of a2 is left out
    // because a made it already, while its answer follows the items of a. The empty answer of d
    // has no stored turn to join and no words, so it is dropped.
    const told = [
      answer("in doubt", 60, { turnId: "b" }),
      user("go", 50, { turnId: "a2" }),
      answer("second try", 51, { turnId: "a2" }),
      answer("", 52, { turnId: "d" }),
    ];
    expect(contents(merge(stored, told))).toEqual(["go", "second try", "go", "in doubt", "on"]);
  });

  // The limits are 80 shared letters and 30 minutes: 79 letters inside 80 do not join, nor do
  // equal words 31 minutes apart.
  it.each([
    ["a long answer inside a longer one", text(120), `${text(120)} and a summary`, 10, 1],
    ["a short answer inside a longer one", text(79).trim(), `x${text(79)}`, 10, 2],
    ["equal short answers", "Done.", "Done. ", 10, 1],
    ["equal answers, long apart", "Done.", "Done.", 31, 2],
  ])("of messages without a turn finds %s", (_case, storedText, toldText, minutes, count) => {
    expect(merge([answer(storedText, 0)], [answer(toldText, minutes, { turnId: "t" })])).toHaveLength(count);
  });

  // Words are compared only with stored items that lack a turn id, so two turns may end alike.
  it("keeps equal answers of two turns", () => {
    expect(merge([answer("Done.", 0, { turnId: "a" })], [answer("Done.", 1, { turnId: "b" })])).toHaveLength(
      2,
    );
  });

  it("keeps the richer record, of equal ones the known one", () => {
    // Three tools do not make this compact record the richer one; it scores below the full record
    // with a single tool.
    const short = {
      tools: ["a", "b", "c"].map(toolOf),
      assistantText: "x",
      persistenceCompact: true,
    } as const;
    const full = { assistantText: "x", engineMessageId: "m", tools: [toolOf("a")] };
    expect([null, short, full].map(recordRichness)).toEqual([0, 1, 4]);
    const recordOf = (known: ConversationItem["record"], other: ConversationItem["record"]) =>
      merge(
        [answer("x", 0, { turnId: "a", record: known })],
        [answer("x", 0, { turnId: "a", record: other })],
      )[0]?.record;
    expect(recordOf(short, full)).toMatchObject(full);
    // Equal scores keep the stored record, since the incoming one has to be strictly richer to
    // win.
    expect(recordOf({ tools: [toolOf("a")] }, { tools: [toolOf("b")] })?.tools).toEqual([toolOf("a")]);
  });
});

it("tells whether two cards propose one schedule", () => {
  const card = (scheduledDraft: object) => ({ meta: { scheduledDraft } });
  const draft = { title: "Report", rrule: "DAILY" };
  // One shared title needs a further fact on at least one side, and facts given on both sides must
  // agree. So a rule missing from the second card still matches, but two bare titles do not.
  const cases: [object, object, boolean][] = [
    [draft, { title: " Report " }, true],
    [draft, { draft: { prompt: "Report", rrule: "DAILY" } }, true],
    [{ title: "Report" }, { title: "Report" }, false],
    [draft, { title: "Report", rrule: "WEEKLY" }, false],
    [draft, { title: "Other", rrule: "DAILY" }, false],
  ];
  for (const [one, other, expected] of cases) {
    // One card sits on the message and the other in its record, so both places are read.
    expect(scheduledDraftsMatch(card(one), { record: card(other) }), JSON.stringify(other)).toBe(expected);
  }
  expect(scheduledDraftsMatch(card(draft), {})).toBe(false);
});
