/*
 * Checks what is put before a user's message when the engine lacks the conversation, and when the
 * message is too short to mean anything alone. Both halves pass stored messages and a summary
 * straight to the function under test, with no store or engine behind them. The small fixtures
 * differ in whether an answer bears an engine message id, which is what separates engine history
 * from older history. The long one overfills both size limits.
 */
import { describe, expect, it } from "vitest";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { addLayersToEngineText } from "../../engine-text/index.ts";
import { type RehydrationQuestion, withSessionRehydratePrefix } from "./rehydration.ts";
import { withShortFollowupContext } from "./short-followup.ts";

const asked = (content: string): ConversationMessage => ({ role: "user", content });
const answered = (content: string, more: ConversationMessage = {}): ConversationMessage => ({
  role: "assistant",
  content,
  engineMessageId: "m",
  ...more,
});
const ON_ENGINE = [asked("one"), answered("first")];
/**
 * A null id marks an answer that did not come from the engine.
 */
const LEGACY = [asked("old"), answered("older", { engineMessageId: null })];
/**
 * Each message exceeds the 700 characters that one line may keep, and its number shows which ones
 * survived.
 */
const LONG = Array.from({ length: 30 }, (_, index) => asked(`message-${index} ${"x".repeat(900)}`));

describe("rehydration", () => {
  // The defaults describe a running, resumed session, for which nothing is added. Each case
  // overrides just what should change that.
  const rehydrate = (question: Partial<RehydrationQuestion>, summary = "") =>
    withSessionRehydratePrefix(
      {
        ...{ coldStart: false, usedResume: true, messages: ON_ENGINE, project: null, userText: "Next" },
        ...{ session: { title: "Talk", agentResumeId: "ses_1" }, ...question },
      },
      summary,
    );
  const fresh = { coldStart: true, usedResume: false };
  const failed = answered("Error", { engineMessageId: null, failed: true });

  // The failed turn counts as no older history because its answer is unfinished. In the last row
  // the stored id equals the resume id "a", and that match alone prevents a second telling.
  it.each([
    ["a fresh engine session", fresh, true],
    ["a fresh one with nothing to tell", { ...fresh, messages: [] }, false],
    ["the second turn", {}, false],
    ["a resumed session after a restart", { coldStart: true }, false],
    ["a turn after one that failed early", { messages: [asked("one"), failed] }, false],
    ["history from before the engine", { messages: [...LEGACY, ...ON_ENGINE] }, true],
    [
      "that history a second time",
      {
        messages: LEGACY,
        session: { title: "", agentResumeId: "a", legacyContextHydratedAgentResumeId: "a" },
      },
      false,
    ],
  ])("for %s", (_, question, rehydrated) => {
    expect(rehydrate(question).rehydrated).toBe(rehydrated);
  });

  it("tells where the files of earlier messages lie, also of messages without words", () => {
    const files = [{ name: "log.txt", path: "/papers/big log.txt" }];
    const { text } = rehydrate({
      ...fresh,
      messages: [{ ...asked("What is this?"), files }, answered("A log."), { ...asked(""), files }],
      userText: "",
    });
    const attached = "(attached: /papers/big log.txt)";
    expect(text).toContain(`- User: What is this? ${attached}\n- Assistant: A log.\n- User: ${attached}\n`);
    expect(text).toContain("is sending:\n(stands in the attached files)\n");
    // Nine photos against a limit of five: numbers 0 to 4 are named and the other 4 are counted.
    const photos = Array.from({ length: 9 }, (_, index) => ({ path: `/papers/${index}.jpg` }));
    const many = rehydrate({
      ...fresh,
      messages: [{ ...asked("Smaller"), files: photos }],
      userText: "Again",
    });
    expect(many.text).toContain("/papers/4.jpg, and 4 more)");
  });

  it("drops the oldest messages first, and names the user's own words as the question", () => {
    // The text already has a layer around it, yet the notice must quote "Next" and not the time.
    const userText = addLayersToEngineText("Next", { platformContext: "The time" });
    const { text } = rehydrate({ ...fresh, messages: LONG, userText }, "s".repeat(3000));
    const [notice = ""] = /\[Session Resume Notice.*\[End resume notice\]/s.exec(text) ?? [];
    expect(notice).toMatch(/message-29 x+…\n\nThe actual question the user is sending:\nNext\n/);
    // The 18 newest of 30 messages are 12 to 29, so the count limit alone would keep message 12.
    // Its absence shows that the character limit took more away.
    expect(notice).not.toContain("message-12 ");
    expect(notice.length).toBeLessThanOrEqual(12_000);
  });
});

describe("a short follow-up", () => {
  const follow = (userText: string, messages = ON_ENGINE, summary = "") =>
    withShortFollowupContext({ userText, engineText: userText, messages }, summary);

  it("is a few words that mean nothing alone", () => {
    const terse = ["继续", "为什么", "？？？？", "ok?", "。", "Continue.", "تابع"];
    // "why not?" begins like a question but is too long, and "ok" lacks the mark that makes "ok?"
    // a follow-up. The blank text trims to nothing and matches neither pattern.
    const said = [...terse, "继续写第二章", "why not?", "ok", " "];
    expect(said.filter((text) => follow(text).applied)).toEqual(terse);
    // Even a terse word gets no block when there is neither a message nor a summary to refer to.
    expect(follow("继续", []).applied).toBe(false);
  });

  // The last three rows end on a request without an answer, which is told as an interruption.
  it.each([
    [ON_ENGINE, "already COMPLETED"],
    [
      [asked("one"), answered("half", { record: { terminal: "turn.stalled" } })],
      "did NOT finish (it stalled)",
    ],
    [[...ON_ENGINE, asked("two")], "did NOT finish (it was interrupted)"],
    [[...ON_ENGINE, asked("two")], "is not repeated before the user"],
    [[...ON_ENGINE, asked("keep it after all")], "newer than all in the summary: keep it after all"],
  ])("is told how the turn before ended: %#", (messages, line) => {
    expect(follow("继续", messages).text).toContain(line);
  });

  it("keeps the last exchange beside a long summary", () => {
    const { text } = follow("继续", LONG, "s".repeat(5000));
    // The summary ends in a cut mark and exactly the last two messages follow it: lines go first,
    // down to two, and then the summary shrinks.
    expect(text).toMatch(/s…\n\nRecent visible conversation:\n- User: message-28 .*\n- User: message-29 /);
    expect(text).toContain("[End short follow-up continuity]");
  });
});
