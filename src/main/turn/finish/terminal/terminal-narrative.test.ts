/*
 * Checks when an earlier answer is joined with the closing line, and how text spoken between steps
 * is split into paragraphs again.
 */
import { expect, it } from "vitest";
import type { TimelineEntry } from "../../../../shared/records/index.ts";
import { partedBySteps, promoteTerminalNarrative } from "./terminal-narrative.ts";

/**
 * The casts allow entries with no more than the fields these functions read.
 */
const said = (text: string) => ({ kind: "text", text }) as TimelineEntry;
const used = (name: string) => ({ kind: "tool", name }) as TimelineEntry;

it.each([
  ["a long answer before the last tick", "x".repeat(400), [used("TodoWrite")], true],
  ["a short one with a heading and a table", "# Sales\n| a | b |\n|---|---|", [used("todowrite")], true],
  ["a short one", "x".repeat(300), [used("todowrite")], false],
  ["one that other work followed", "x".repeat(400), [used("todowrite"), used("bash")], false],
  ["one that nothing followed", "x".repeat(400), [], false],
])("%s", (_, delivery, between, promoted) => {
  const timeline = [said("Hello"), said(delivery), ...between, said("All done.")];
  const narrative = promoteTerminalNarrative(timeline, "All done.");
  expect(narrative).toMatchObject({
    promoted,
    assistant: promoted ? `${delivery}\n\nAll done.` : "All done.",
  });
  // A promoted answer moves into the closing entry and its own entry goes: in the first case four
  // entries become three.
  expect(narrative.timeline).toHaveLength(timeline.length - Number(promoted));
});

it("parts what was said between steps, but no sentence that a notice came into", () => {
  // Unlike a tool call, a notice starts no new paragraph, so the two halves around it stay one
  // sentence.
  const notice = { kind: "notice" } as unknown as TimelineEntry;
  const timeline = [said("I look."), used("bash"), said("Now the "), notice, said("second file.")];
  const parted = "I look.\n\nNow the second file.";
  expect(partedBySteps(timeline, "I look.Now the second file.")).toBe(parted);
  expect(partedBySteps(timeline, "I look.Now the second file.\n\nStopped.")).toBe(`${parted}\n\nStopped.`);
  // Text that does not begin with everything said in the timeline comes back unchanged, the empty
  // one too.
  for (const answer of ["Now the second file.", ""]) expect(partedBySteps(timeline, answer)).toBe(answer);
});
