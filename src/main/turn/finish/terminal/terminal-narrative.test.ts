import { expect, it } from "vitest";
import type { TimelineEntry } from "../../../../shared/records/index.ts";
import { promoteTerminalNarrative } from "./terminal-narrative.ts";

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
  expect(narrative.timeline).toHaveLength(timeline.length - Number(promoted));
});
