import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ToolRecord } from "../../../../shared/records/index.ts";
import { aUsage } from "../../../../shared/records/records-fixture.ts";
import {
  appendTimelineText,
  MEDIA_PREVIEW_LABELS,
  upsertTimelineTool,
} from "../../../../shared/turn/index.ts";
import { dataFolderForTest } from "../../../config/data-folder-fixture.ts";
import { looksLikeLeakedToolCallText, withoutStrayEnd } from "../../../engine-text/index.ts";
import { setLocale } from "../../../preferences/index.ts";
import { beginTurnState, createTurnState, type RunnerDone, type TurnState } from "../../model/index.ts";
import { classifyTurnFailure } from "./classify-failure.ts";
import { cutOffNotes } from "./ending-notes.ts";
import { compactDiagnosticValue } from "./failure-diagnostics.ts";
import { appendIncompleteTurnSummary, compactToolResultPreview } from "./incomplete-summary.ts";

let state: TurnState;

beforeEach(() => {
  state = createTurnState("s");
  beginTurnState(state, { turnId: "t", options: {}, modelRoute: null });
});
afterEach(() => void vi.unstubAllEnvs());

const clean: RunnerDone = { code: 0 };
const warn = (detail: string) =>
  state.notices.push({
    type: "engine.warning",
    turnId: "t",
    source: "",
    ts: 1,
    payload: { notice: { code: "", level: "warning", detail } },
  });
const addTool = (tool: Partial<ToolRecord> = {}) => {
  const id = tool.id ?? `tool${state.tools.size}`;
  state.tools.set(id, { id, name: "bash", status: "done", ...tool });
};
const codeOf = (payload: RunnerDone, output: string) => classifyTurnFailure(payload, output, state)?.code;

describe("why a turn failed", () => {
  it("forgives a warning that the engine recovered from, but not one that nothing came after", () => {
    warn("fetch failed: ECONNRESET");
    state.processEvents.push({
      rawType: "error",
      event: { message: "read ECONNRESET" },
      effects: [],
      handled: true,
      summary: "",
    });
    expect(codeOf(clean, "Here is the whole answer.")).toBeUndefined();
    expect(codeOf(clean, "")).toBe("MODEL_CONNECTION_FAILED");
    expect(codeOf({ ...clean, error: "stream ended" }, "Half an answer.")).toBe("MODEL_CONNECTION_FAILED");
    expect(codeOf({ code: 1 }, "Half an answer.")).toBe("MODEL_CONNECTION_FAILED");
  });

  it("tells a character that was not saved from everything else", () => {
    const payload = { code: 1, failureCode: "CHARACTER_DRAFT_PERSISTENCE_FAILED", error: "ECONNRESET" };
    expect(classifyTurnFailure(payload, "", state)).toMatchObject({
      code: "CHARACTER_DRAFT_PERSISTENCE_FAILED",
      message: "ECONNRESET",
      suppressIncompleteSummary: true,
    });
  });

  it.each([
    ["an empty answer", clean, "  ", "EMPTY_ASSISTANT_COMPLETION"],
    ["an engine that interrupted itself", { code: 0, engineInterrupted: true }, "", "ENGINE_INTERRUPTED"],
    ["an engine that ended", { code: 1, source: "process.close" }, "x.", "ENGINE_PROCESS_EXITED"],
    ["any other bad end", { code: 3, resultSubtype: "odd" }, "x.", "ENGINE_RESULT_FAILED"],
    ["a call written as text", clean, '<tool_call>{"name":"read"}', "MALFORMED_TOOL_CALL_TEXT"],
  ])("names %s", (_, payload, output, code) => {
    expect(codeOf(payload, output)).toBe(code);
  });

  it("finds a call that was written into the thoughts, but not what they only consider", () => {
    state.thinkingText = 'So I call\n<invoke name="a"><parameter name="b">';
    expect(codeOf(clean, "All is well.")).toBe("MALFORMED_TOOL_CALL_TEXT");
    state.thinkingText += "\nis how the user's log shows it. Optional<Function> fits better.";
    expect(codeOf(clean, "All is well.")).toBeUndefined();
  });

  it("knows a stream that broke off after a step, but keeps what was said after it", () => {
    state.lastStopReason = "unknown";
    state.sawRecognizedStopReason = true;
    expect(codeOf(clean, "Let me count.")).toBeUndefined();
    appendTimelineText(state, "Let me count.");
    addTool();
    upsertTimelineTool(state, { id: "tool0", name: "bash", status: "done" }, MEDIA_PREVIEW_LABELS.en);
    expect(codeOf(clean, "Let me count.")).toBe("TRUNCATED_TURN_END");
    vi.stubEnv("TOVIX_TRUNCATED_END_GUARD", "0");
    expect(codeOf(clean, "Let me count.")).toBeUndefined();
    vi.unstubAllEnvs();
    appendTimelineText(state, "There are 42 rows.");
    expect(codeOf(clean, "There are 42 rows.")).toBeUndefined();
    expect(cutOffNotes(state)).toEqual([{ code: "ANSWER_END_UNKNOWN" }]);
  });

  it.each(["Paris", "好", "apple, banana, cherry", "text-align: center;", "2**10", "**Luna"])(
    "takes the short answer %j as it is, whether or not the model's service says why it ended",
    (answer) => {
      state.enginePayload = { rawText: "a request of some length" } as TurnState["enginePayload"];
      state.usage = aUsage(0, 2);
      for (const reason of ["stop", "unknown", ""]) {
        state.lastStopReason = reason;
        expect(codeOf(clean, answer)).toBeUndefined();
      }
    },
  );
});

it.each([
  ["<｜DSML｜function_calls>", true],
  ["<|tool_call begin|>", true],
  ["<tool_call>read</tool_call>", true],
  [`Let me look.<tool_call>{"name":"read"}</tool_call>\n\nThe file says ${"word ".repeat(40)}`, true],
  ["I read it.\n<function=read>\n<parameter=path>a.txt", true],
  ["a.txt</parameter>\n</invoke>", true],
  ['{"name":"read"}\n</tool_call>', true],
  ["</tool_call>", true],
  ["The rent is 1,450 a month.\n</tool_call>", false],
  ["Die Miete beträgt 1.450 € im Monat.</function></tool_call>\n", false],
  ["An <invoke tag, a <parameter tag and <function", false],
  ["List<Parameter> holds them, and Optional<Function> may be empty", false],
  ['A call starts with <invoke name="x"> and ends with </invoke>, which you can see here.', false],
  ['```xml\n<invoke name="x">\n<parameter name="y">1</parameter>\n</invoke>\n```', false],
  ["It begins with `<tool_call>`", false],
  ["a | b | c", false],
  ["", false],
])("takes %j for a leaked call: %s", (text, isLeak) => {
  expect(looksLikeLeakedToolCallText(text)).toBe(isLeak);
});

it.each([
  ["The rent is 1,450 a month.\n</tool_call>", "The rent is 1,450 a month."],
  ["Die Miete beträgt 1.450 €</function></tool_call>\n", "Die Miete beträgt 1.450 €"],
  ["What is missing at the end is </function>"],
  ['Write:\n\n    <function name="sum">\n      a + b\n    </function>'],
])(
  "takes off the end of a call that was never begun, and no tag that the answer is about: %j",
  (text, answer = text) => {
    expect(withoutStrayEnd(text)).toBe(answer);
  },
);

describe("the summary of an unfinished turn", () => {
  beforeEach(() => {
    dataFolderForTest();
    setLocale("zh-CN");
  });

  it("lists what was left, what was done, and what went wrong last, once", () => {
    for (let count = 0; count < 7; count += 1)
      addTool({ status: "running", input: { command: `step ${count}` } });
    addTool({ result: { content: "42", truncated: false }, input: { description: "  " } });
    state.pendingQuestions.set("q", { requestId: "q", questions: [] });
    warn("Claude  is\noverloaded");
    const text = appendIncompleteTurnSummary("So far", state, {});
    expect(text).toMatch(/^So far\n\n---\n\n本轮没有形成完整最终回答/);
    expect(text).toContain("仍在等待你确认");
    expect(text).toContain("最后错误/提示：assistant is overloaded");
    expect(text).toContain("- step 5（bash）\n- 另外 1 个");
    expect(text).toContain("- 工具（bash）\n  42");
    expect(appendIncompleteTurnSummary(text, state, {})).toBe(text);
  });

  it("is in the user's language, and is not added to one in another", () => {
    expect(appendIncompleteTurnSummary("", state, {})).toMatch(/^当前模型没有返回任何可用内容/);
    addTool({ result: "42", input: { description: "Count" } });
    const chinese = appendIncompleteTurnSummary("", state, {});
    setLocale("en");
    expect(appendIncompleteTurnSummary("", state, {})).toMatch(
      /^The work stopped before [\s\S]*whose results are kept:\n- Count \(bash\)\n {2}42\n\nSend a message/,
    );
    expect(appendIncompleteTurnSummary(chinese, state, {})).toBe(chinese);
  });

  it.each([
    [{ size: 1 }, '{"size":1}'],
    [["a", { b: 1 }], 'a\n{"b":1}'],
    [7, ""],
    ["x\r\n\n\n\ny", "x\n\ny"],
    ["abcdef", "abcd…"],
  ])("previews the result %j", (result, preview) => {
    expect(compactToolResultPreview(result, 4 + preview.length * Number(!preview.endsWith("…")))).toBe(
      preview,
    );
  });
});

it("sends no secret and no endless text to the service", () => {
  const sent = compactDiagnosticValue({
    rawError: `Authorization: Basic dXNlcjpwYXNz\nBearer abcdef123456 ${'{"password":"hunter22"}'} access_token=zzz9`,
    url: "https://ann:pw123@host/x",
    accessToken: "abc",
    emptyToken: "",
    long: "x".repeat(5000),
    deep: [[[[[[[1]]]]]]],
  }) as Record<string, unknown>;
  expect(JSON.stringify(sent)).not.toMatch(/dXNl|abcdef|hunter22|zzz9|pw123|"abc"/);
  expect(sent).toMatchObject({ accessToken: "[redacted]", emptyToken: "" });
  expect(sent.rawError).toContain("Bearer [redacted]");
  expect(sent.long).toHaveLength(4000);
  expect(JSON.stringify(sent.deep)).toContain("[truncated]");
});
