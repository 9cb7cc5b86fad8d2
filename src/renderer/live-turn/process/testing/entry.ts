/*
 * Gives a page under test the modules it needs, builders for timeline entries, and functions that
 * draw a turn into the page. `answers.ts` is imported before the others because modules run in
 * import order, and its proxy has to wrap `assistantClient` before they first call it. `turnWith`
 * makes a running turn of the built entries, `ended` closes it and `show` draws either.
 */
import type { TimelineEntry, ToolEntry } from "../../../../shared/records/index.ts";
import { answers } from "./answers.ts";

export { answers };

import { type LiveTurn, newLiveTurn } from "../../model/index.ts";
import { renderProcess } from "../index.ts";

export * from "../../../base/index.ts";
export * from "../../model/index.ts";
export * from "../index.ts";

/**
 * A fixed start keeps durations the same on each run: by default a tool built below lasts 1200 ms
 * and a thought 4000.
 */
const START = 1_700_000_000_000;

export function tool(id: string, name: string, more: Partial<ToolEntry> = {}): ToolEntry {
  return {
    kind: "tool",
    id,
    name,
    preview: "",
    input: {},
    partialJson: "",
    status: "done",
    result: null,
    parentToolUseId: null,
    startTs: START,
    ts: START + 1200,
    ...more,
  };
}

export const text = (id: string, words: string): TimelineEntry => ({
  kind: "text",
  id,
  text: words,
  status: "done",
  ts: START,
});

export const thought = (id: string, words: string, status: "streaming" | "done" = "done"): TimelineEntry => ({
  kind: "thinking",
  id,
  text: words,
  collapsed: true,
  status,
  startTs: START,
  ts: START + 4000,
});

export const notice = (code: string, detail: string, more: object = {}): TimelineEntry => ({
  kind: "notice",
  code,
  level: "progress",
  detail,
  done: false,
  replace: false,
  replacesCode: "",
  ts: START,
  ...more,
});

/** A running turn, its tools known by their entries. */
export function turnWith(timeline: TimelineEntry[], more: Partial<LiveTurn> = {}): LiveTurn {
  const calls = timeline.filter((entry) => entry.kind === "tool");
  return {
    ...newLiveTurn("turn-1", START),
    timeline,
    tools: new Map(calls.map((call) => [call.id, call])),
    ...more,
  };
}

/**
 * Leaves the given turn as it was. The non-null `final` is what makes `show` draw the copy as
 * sealed.
 */
export const ended = (
  turn: LiveTurn,
  type: "turn.completed" | "turn.failed" = "turn.completed",
): LiveTurn => ({
  ...turn,
  final: { type, payload: { assistant: "" }, ts: START },
});

/** Below the first article comes that of another turn. */
export function beginNextTurn(): void {
  const article = document.querySelector("article");
  // A shallow clone has the article's attributes but none of its content, hence the new slot. As
  // it stands after the first one, `show` still finds the first.
  const next = article?.cloneNode() as HTMLElement;
  const slot = document.createElement("div");
  slot.dataset.role = "process";
  next.append(slot);
  article?.after(next);
  renderProcess(slot, turnWith([tool("next", "bash")]), { sessionId: "session-1", sealed: false });
}

/** Draws a turn into the page's process slot, which stands in the article of its conversation. */
export function show(turn: LiveTurn): void {
  const slot = document.querySelector<HTMLElement>('[data-role="process"]');
  renderProcess(slot, turn, { sessionId: "session-1", sealed: turn.final !== null });
}
