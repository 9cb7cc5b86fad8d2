import { describe, expect, it } from "vitest";
import {
  analyzeStatusScaffold,
  STREAM_HOLD_CHAR_LIMIT,
  scaffoldStreamGate,
  statusScaffoldNote,
  stripStatusScaffoldPrefix,
} from "./status-scaffold.ts";

const FILES_LAST = [
  "## Goal",
  "Build the report.",
  "## Constraints & Preferences",
  "(none)",
  "## Progress",
  "Half done.",
  "## Relevant Files",
  "- src/app.py",
  "- README.md: how to start",
].join("\n");
const NO_GAP = "Objective\na\nWork State\nb\nNext Move\nc\nBlocked\nd";

describe("notes that the model wrote for itself", () => {
  it.each([
    ["a reply right after the file list", `${FILES_LAST}\nHere is the answer.\n`, "Here is the answer."],
    ["a reply after a blank line", `${NO_GAP}\n\nThe real reply.`, "The real reply."],
    ["nothing else", "**Objective:**\n**Work State:**\n**Next Move:**\n**Relevant Files：**\n(无)", ""],
    ["nothing else but blank lines", `${NO_GAP}\n\n`, ""],
  ])("are cut off before %s", (_, text, reply) => {
    expect(stripStatusScaffoldPrefix(text)).toMatchObject({ text: reply, stripped: true, pure: !reply });
  });

  it.each([
    ["no line parts them from the reply", NO_GAP, true],
    ["they stand in the middle", `Hello!\n\n${FILES_LAST}`, true],
    ["there are three headings only", "Objective\nWork State\nNext Move\n\nReply", false],
    ["only one heading is telling", "Goal\nProgress\nDone\nWork State\n\nReply", false],
    ["the headings are list items", "- Goal\n- Work State\n- Next Move\n- Blocked\n\nReply", false],
    [
      "a heading stands after line 120",
      `Goal\nWork State\nNext Move\n${"x\n".repeat(117)}Blocked\n\nReply`,
      false,
    ],
    [
      "a heading stands after 8,000 characters",
      `Goal\nWork State\nNext Move\n${"x".repeat(7970)}\nBlocked\n\nReply`,
      false,
    ],
  ])("stay when %s", (_, text, isScaffold) => {
    expect(stripStatusScaffoldPrefix(text)).toMatchObject({ text, stripped: false, pure: false });
    expect(analyzeStatusScaffold(text).isScaffold).toBe(isScaffold);
  });

  it.each([
    ["a file list", FILES_LAST.replaceAll("\n##", "\n\n##"), "\n"],
    ["blank lines", `\n\n**Objective:**\na\n**Work State:**\nb\n**Next Move:**\nc\n**Blocked:**\nd`, "\n\n"],
  ])("never appear while the reply is written letter by letter after %s", (_, notes, gap) => {
    const text = `${notes}${gap}Here is the answer.`;
    const verdicts = [...text].map((_, index) => scaffoldStreamGate(text.slice(0, index + 1)));
    expect(verdicts.find(({ action }) => action === "flush")?.text).toBe("Here ");
    expect(verdicts.at(-1)).toEqual({ action: "flush", text: "Here is the answer." });
  });
});

it("shows other replies at once, and one that begins with a known heading once it is long enough", () => {
  expect(scaffoldStreamGate("")).toEqual({ action: "hold", text: "" });
  expect(scaffoldStreamGate("Hi")).toEqual({ action: "flush", text: "Hi" });
  expect(scaffoldStreamGate("## Go")).toEqual({ action: "hold", text: "" });
  expect(scaffoldStreamGate("## Going")).toEqual({ action: "flush", text: "## Going" });
  const long = "## Goal\n".padEnd(STREAM_HOLD_CHAR_LIMIT, "x");
  expect(scaffoldStreamGate(long).action).toBe("hold");
  expect(scaffoldStreamGate(`${long}x`)).toEqual({ action: "flush", text: `${long}x` });
});

it("tells in the user's language that a reply was hidden", () => {
  expect(statusScaffoldNote("你好 مرحبا")).toContain("已隐藏");
  expect(statusScaffoldNote("مرحبا")).toContain("أُخفي");
  expect(statusScaffoldNote("Hello")).toContain("hidden");
});
