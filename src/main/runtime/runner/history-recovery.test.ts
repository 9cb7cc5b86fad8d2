/*
 * Checks how a turn's answer is recovered from message history, against a made-up session view and
 * without an engine. Small builders make messages at offsets from one turn start, and recoveryOver
 * puts a recovery over them with spies for the reads and the supplemental output. Tests that need
 * paging, a hang or a failure replace the read spy's behaviour before they call the recovery.
 */
import { describe, expect, it, vi } from "vitest";
import type { EngineSessionView, SessionStatus } from "../view/index.ts";
import { createOpencodeHistoryRecovery } from "./history-recovery.ts";

/**
 * Must not be 0, which the recovery takes for "no turn" and answers without reading. An offset of
 * -20 gives 999,980, before the turn.
 */
const TURN_START = 1_000_000;

const user = (id: string, at: number, text: string, moreParts: readonly object[] = []) => ({
  info: { id, role: "user", time: { created: TURN_START + at } },
  parts: [{ type: "text", text }, ...moreParts],
});
/**
 * With null for completed the field is left out, so the message counts as unfinished. What more
 * holds goes into info last and can set finish, error or summary.
 */
const assistant = (
  id: string,
  created: number,
  completed: number | null,
  text: string,
  more: object = {},
) => ({
  info: {
    id,
    role: "assistant",
    time: { created: TURN_START + created, ...(completed !== null && { completed: TURN_START + completed }) },
    ...more,
  },
  parts: [{ type: "text", text }],
});

/**
 * The tool part matters as much as the finish: a tool other than the to-do list discards text held
 * back before it.
 */
const used = (tool: string, { info, parts }: ReturnType<typeof assistant>) => ({
  info: { ...info, finish: "tool-calls" },
  parts: [...parts, { type: "tool", tool }],
});

function recoveryOver(messages: readonly unknown[], status: SessionStatus = "busy", turnStart = TURN_START) {
  // Gives the whole history without a cursor, so one read is enough unless a test replaces this.
  const read = vi.fn(async () => ({ data: messages, response: undefined }));
  const onSupplementalOutput = vi.fn();
  const recovery = createOpencodeHistoryRecovery({
    // The prompt is looked up by this exact text, so the last user message of a history must carry
    // it to be found.
    getServer: () => ({ lastPromptText: "Sum it up", messages: read }) as unknown as EngineSessionView,
    getTurnStartedAt: () => turnStart,
    getPendingPromptPayload: () => null,
    getSessionStatus: async () => status,
    getSyncTimeoutMs: () => 50,
    onSupplementalOutput,
  });
  return { recovery, read, onSupplementalOutput };
}

const prompt = user("u1", 10, "Sum it up");
const step = assistant("a1", 20, 30, "Let me look at the file first.", { finish: "tool-calls" });
const final = assistant("a2", 40, 50, "It is a report.", { finish: "stop" });

describe("the answer in the engine's history", () => {
  it("belongs to the prompt as sent, whatever the engine added to it", async () => {
    // Left out when the message's text is compared with the prompt as sent; counted in, it would
    // keep u1 from matching.
    const engineNote = [{ type: "text", text: "Read a.txt", synthetic: true }];
    const history = [
      user("u0", -20, "Sum it up"),
      assistant("a0", -10, -5, "An earlier answer."),
      user("u1", 10, "Sum it up", engineNote),
    ];
    const ask = { requireCurrentPrompt: true };
    // The same text was also sent at -20, but only a prompt from the turn's start on counts. That
    // makes it u1 at 10, and a0 at -10 is too early to answer it.
    expect(await recoveryOver(history).recovery.latestAssistant(ask)).toBeNull();
    expect(await recoveryOver([...history, final]).recovery.latestAssistant(ask)).toEqual({
      output: "It is a report.",
      engineMessageId: "a2",
      completed: true,
      completedAt: TURN_START + 50,
      createdAt: TURN_START + 40,
    });
    const between = recoveryOver([...history, final], "idle", 0);
    expect(await between.recovery.latestAssistant(ask)).toBeNull();
    expect(between.read).not.toHaveBeenCalled();
  });

  // The status decides only when the answer is not complete: "idle" lets the step's text through,
  // while "busy" and "unknown" give null. An error on the newest reply rules out even the earlier
  // step, and a summary is never an answer.
  it.each<[string, readonly unknown[], SessionStatus, string | null]>([
    ["a finished answer", [prompt, step, final], "busy", "It is a report."],
    ["a step before a tool call", [prompt, step], "busy", null],
    ["a step, with the next model call hanging", [prompt, step, assistant("a2", 40, null, "")], "busy", null],
    ["a step, with the engine idle", [prompt, step], "idle", "Let me look at the file first."],
    ["an unfinished answer", [prompt, assistant("a1", 20, null, "It is")], "unknown", null],
    [
      "what a failure left behind",
      [prompt, step, assistant("a2", 40, 50, "It i", { error: { name: "APIError" } })],
      "idle",
      null,
    ],
    [
      "the engine's summary for itself",
      [prompt, assistant("a2", 40, 50, "## Goal", { summary: true })],
      "idle",
      null,
    ],
  ])("saves a silent turn or doesn't: %s", async (_, messages, status, output) => {
    const answer = await recoveryOver(messages, status).recovery.recoverStalledFinal();
    expect(answer?.output ?? null).toBe(output);
  });

  it("gives up on a history that doesn't come in time", async () => {
    const { recovery, read } = recoveryOver([]);
    // Never settles, so only the limit of 50 ms can end the wait.
    read.mockReturnValue(new Promise(() => undefined));
    expect(await recovery.recoverStalledFinal()).toBeNull();
  });

  // Only text that the official answer starts with can be completed: after "It is" the missing
  // rest is " a report.". Other text is replaced in the result without a supplemental call, hence
  // null.
  it.each([
    ["completes cut text", "It is", " a report."],
    ["completes missing text", "", "It is a report."],
    ["replaces other text", "Something else", null],
    ["leaves equal text", "It is a report.", null],
  ])("%s of the live view", async (_, output, missing) => {
    const { recovery, onSupplementalOutput } = recoveryOver([prompt, final]);
    expect(await recovery.syncFinalOutput({ code: 0, output })).toEqual({
      code: 0,
      output: "It is a report.",
      engineMessageId: "a2",
      resultFromOfficialHistory: output !== "It is a report.",
    });
    const calls = missing === null ? [] : [[{ official: "It is a report.", missing }]];
    expect(onSupplementalOutput.mock.calls).toEqual(calls);
  });

  // The last prompt gets an empty reply, so the result rests on the earlier answers alone. Text
  // beside the to-do tool is kept because a whole answer follows it; text beside bash is dropped.
  it("holds what was answered to each prompt of a long turn, and nothing that was said on the way", async () => {
    const steps = Array.from({ length: 50 }, (_, index) =>
      used("bash", assistant(`s${index}`, 100 + index, 101 + index, `Looking at part ${index}.`)),
    );
    const history = [
      user("u0", -90, "Count"),
      assistant("a0", -80, -70, "7", { finish: "stop" }),
      user("u1", 10, "Report"),
      ...steps.slice(0, 25),
      assistant("a1", 200, 240, "The report.", { finish: "stop" }),
      // Added while that was being written.
      user("u2", 220, "And a table"),
      ...steps.slice(25).map((step, index) => ({
        ...step,
        info: {
          ...step.info,
          time: { created: TURN_START + 250 + index, completed: TURN_START + 251 + index },
        },
      })),
      used("todowrite", assistant("t1", 290, 295, "| a table |")),
      assistant("a2", 300, 310, "All done.", { finish: "stop" }),
      user("u3", 320, "Sum it up"),
      assistant("a3", 330, 340, "", { finish: "stop" }),
    ];
    const { recovery, read } = recoveryOver([]);
    // The cursor is the index where the page began. With 59 messages and pages of 16, the reads
    // begin at 43, 27, 11 and 0, and only the last reaches back before the turn.
    read.mockImplementation((async ({ limit, before }: { limit: number; before?: string }) => {
      const end = before ? Number(before) : history.length;
      const begin = Math.max(0, end - limit);
      return { data: history.slice(begin, end), cursor: begin > 0 ? String(begin) : null };
    }) as never);
    const ended = await recovery.syncFinalOutput({ code: 0, output: "Looking at part 0. Looking" });
    expect(ended.output).toBe("The report.\n\n| a table |\n\nAll done.");
  });

  it("keeps the completion as it is when the history can't be read", async () => {
    const { recovery, read } = recoveryOver([]);
    read.mockRejectedValue(new Error("messages failed"));
    const payload = { code: 0, output: "It is" };
    // The very same object, not a copy: a failed read must leave the completion untouched.
    expect(await recovery.syncFinalOutput(payload)).toBe(payload);
  });
});
