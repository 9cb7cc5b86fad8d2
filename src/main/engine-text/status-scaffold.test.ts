/*
 * Checks that hand-off notes at the head of a reply are cut off, both from a finished text and
 * while one is still arriving. The two sample notes end differently, one in a file list and one in
 * an ordinary section, because the reply's start is found in another way for each. The rest pins
 * the near misses that must stay untouched and the moment at which the gate lets text through.
 */
import { describe, expect, it } from "vitest";
import { STREAM_HOLD_CHAR_LIMIT, scaffoldStreamGate, stripStatusScaffoldPrefix } from "./status-scaffold.ts";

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
/**
 * Four headings, two of them anchors, are just enough to count as notes. "Blocked" is no file
 * list, so a blank line must part it from a reply.
 */
const NO_GAP = "Objective\na\nWork State\nb\nNext Move\nc\nBlocked\nd";

describe("notes that the model wrote for itself", () => {
  it.each([
    ["a reply right after the file list", `${FILES_LAST}\nHere is the answer.\n`, "Here is the answer."],
    ["a reply after a blank line", `${NO_GAP}\n\nThe real reply.`, "The real reply."],
  ])("are cut off before %s", (_, text, reply) => {
    expect(stripStatusScaffoldPrefix(text)).toBe(reply);
  });

  it.each([
    ["there is nothing else", "**Objective:**\n**Work State:**\n**Next Move:**\n**Relevant Files：**\n(无)"],
    ["nothing but blank lines follows", `${NO_GAP}\n\n`],
    ["no line parts them from the reply", NO_GAP],
    ["they stand in the middle", `Hello!\n\n${FILES_LAST}`],
    ["there are three headings only", "Objective\nWork State\nNext Move\n\nReply"],
    ["only one heading is telling", "Goal\nProgress\nDone\nWork State\n\nReply"],
    ["the headings are list items", "- Goal\n- Work State\n- Next Move\n- Blocked\n\nReply"],
    ["a heading stands after line 120", `Goal\nWork State\nNext Move\n${"x\n".repeat(117)}Blocked\n\nReply`],
    [
      "a heading stands after 8,000 characters",
      `Goal\nWork State\nNext Move\n${"x".repeat(7970)}\nBlocked\n\nReply`,
    ],
  ])("stay when %s", (_, text) => {
    expect(stripStatusScaffoldPrefix(text)).toBe(text);
  });

  it.each([
    ["a file list", FILES_LAST.replaceAll("\n##", "\n\n##"), "\n"],
    ["blank lines", `\n\n**Objective:**\na\n**Work State:**\nb\n**Next Move:**\nc\n**Blocked:**\nd`, "\n\n"],
  ])("never appear while the reply is written letter by letter after %s", (_, notes, gap) => {
    const text = `${notes}${gap}Here is the answer.`;
    const verdicts = [...text].map((_, index) => scaffoldStreamGate(text.slice(0, index + 1)));
    // The first flush waits for the space: "Here" alone could still be a file name or a heading.
    expect(verdicts.find(({ action }) => action === "flush")?.text).toBe("Here ");
    expect(verdicts.at(-1)).toEqual({ action: "flush", text: "Here is the answer." });
  });
});

it("shows other replies at once, and one that begins with a known heading once it is long enough", () => {
  expect(scaffoldStreamGate("")).toEqual({ action: "hold", text: "" });
  expect(scaffoldStreamGate("Hi")).toEqual({ action: "flush", text: "Hi" });
  expect(scaffoldStreamGate("## Go")).toEqual({ action: "hold", text: "" });
  expect(scaffoldStreamGate("## Going")).toEqual({ action: "flush", text: "## Going" });
  // Padded to exactly 4,096 characters, the last length still held; one more flushes the whole
  // text.
  const long = "## Goal\n".padEnd(STREAM_HOLD_CHAR_LIMIT, "x");
  expect(scaffoldStreamGate(long).action).toBe("hold");
  expect(scaffoldStreamGate(`${long}x`)).toEqual({ action: "flush", text: `${long}x` });
});
