/*
 * Replays recorded event streams through the reducer and compares what comes out with a short
 * story of the turn. recorded reads a fixture, retell feeds its events in order to a single
 * runtime state, and tell puts each event's drafts and effects into lines. The stories are
 * compared whole, so an extra, missing or misplaced line fails the test.
 */
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { createOpencodeRuntimeState, type ReducedEngineEvent, reduceOpencodeRuntimeEvent } from "./index.ts";

/* The fixtures are event streams of the real engine, with short ids and without the fields that nobody reads. */

interface RecordedEvent {
  readonly type: string;
  /**
   * Not every event names a session; retell lets those without one through.
   */
  readonly properties: { readonly sessionID?: string };
}

function recorded(name: string): RecordedEvent[] {
  // Resolved from this module, so the folder in which the tests are started doesn't matter.
  const file = new URL(`./fixtures/${name}.jsonl`, import.meta.url);
  // Without the trim a final line break would leave an empty last line, on which JSON.parse
  // throws.
  return readFileSync(file, "utf8")
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line) as RecordedEvent);
}

/** What a turn reports and asks for, in order, one line each; pieces of one text are joined. */
function retell(events: readonly RecordedEvent[], sessionID = "ses_1"): string[] {
  // One state for the whole stream, because the reducer is handed what earlier events left there.
  const state = createOpencodeRuntimeState();
  const lines: string[] = [];
  // With a label, a piece is added to the last line if that begins with the same label: "Hel" and
  // "lo" become "says: Hello". Any line in between starts a new one. An empty label never joins.
  const say = (label: string, text: string) => {
    if (label && lines.at(-1)?.startsWith(label)) lines[lines.length - 1] += text;
    else lines.push(label + text);
  };
  for (const event of events) {
    // Skips the events of other sessions, such as a sub-agent's, before they can touch the state.
    if (event.properties.sessionID && event.properties.sessionID !== sessionID) continue;
    const reduced = reduceOpencodeRuntimeEvent(event, state, () => null);
    // Fails on an event with an effect of unknown kind and names its type. An event without a
    // process event passes, as undefined isn't false.
    expect(reduced.processEvent?.payload.handled, event.type).not.toBe(false);
    tell(reduced, say);
  }
  return lines;
}

function tell({ drafts, effects }: ReducedEngineEvent, say: (label: string, text: string) => void): void {
  // An event's drafts are told before its effects, which fixes the order of lines that come from
  // the same event.
  for (const draft of drafts) {
    if (draft.type === "assistant.delta") say("says: ", draft.payload.text);
    else if (draft.type === "assistant.thinking.delta") say("thinks: ", draft.payload.text);
    else if (draft.type === "tool.started")
      say("", `starts ${draft.payload.name} ${JSON.stringify(draft.payload.input)}`);
    else if (draft.type === "tool.done") {
      const { id, isError, content } = draft.payload;
      say("", `${id} ${isError ? "failed" : "done"}: ${content?.split("\n").at(0)}`);
    } else if (draft.type !== "usage.updated") say("", draft.type);
  }
  // Effects whose kind starts with "assistant_" are left out: the text is told from the drafts,
  // and would otherwise show up again.
  for (const effect of effects) {
    if (effect.kind === "usage") say("", `step: ${effect.stopReason}, ${effect.usage.input_tokens} tokens`);
    else if (effect.kind === "error") say("", `error: ${effect.message}`);
    else if (effect.kind === "permission") say("", `asks to use ${effect.toolName} for ${effect.callId}`);
    else if (effect.kind === "question") say("", `asks: ${effect.questions[0]?.question}`);
    else if (!effect.kind.startsWith("assistant_")) say("", effect.kind);
  }
}

// Each row pairs the name of a fixture with its story. Calls may finish in another order than they
// started, as in "failing-tool", where call_2 ends before call_1.
it.each([
  [
    "text",
    ["thinks: The user wants a greeting.", "says: Hello, dear reader.", "step: stop, 100 tokens", "complete"],
  ],
  [
    "tool",
    [
      "says: Let me look.",
      'starts read {"filePath":"/workspace/notes.txt"}',
      "call_1 done: <path>/workspace/notes.txt</path>",
      "step: tool-calls, 100 tokens",
      'starts bash {"command":"for i in 1 2; do echo line $i; sleep 0.4; done","description":"Count"}',
      "asks to use bash for call_2",
      "permission.resolved",
      "call_2 done: line 1",
      "step: tool-calls, 100 tokens",
      "says: Two lines.",
      "step: stop, 100 tokens",
      "complete",
    ],
  ],
  [
    "failing-tool",
    [
      'starts read {"filePath":"/workspace/missing.txt"}',
      'starts skill {"name":"pdf-tools"}',
      'call_2 failed: Skill "pdf-tools" not found. Available skills: customize-opencode',
      "call_1 failed: File not found: /workspace/missing.txt",
      "step: tool-calls, 100 tokens",
      "asks: Which colour?",
      'starts question {"questions":[{"question":"Which colour?"}]}',
      "user_question.resolved",
      'call_3 done: User has answered your questions: "Which colour?"="Blue".',
      "step: tool-calls, 100 tokens",
      "says: It is missing.",
      "step: stop, 100 tokens",
      "complete",
    ],
  ],
  // The engine says "idle" after a failure too, and twice.
  ["failure", ["error: HTTP 400: The model refuses.", "complete", "complete"]],
  ["abort", ["says: Once upon a time", "error: Aborted", "complete", "complete"]],
  // What the engine wrote to itself is counted but not shown.
  ["compaction", ["step: stop, 100 tokens", "context_compacted", "complete"]],
])("retells a turn: %s", (name, story) => {
  expect(retell(recorded(name))).toEqual(story);
});

it("keeps a sub-agent's session apart from its parent's", () => {
  const events = recorded("subagent");
  // Retells the parent's session, the default: the helper's own words are missing, and only the
  // result of the task call shows its work.
  expect(retell(events)).toEqual([
    'starts task {"description":"Count files","prompt":"Count the files.","subagent_type":"general"}',
    'call_1 done: <task id="ses_2" state="completed">',
    "step: tool-calls, 100 tokens",
    "says: The helper found one file.",
    "step: stop, 100 tokens",
    "complete",
  ]);
  // The same events once more, with a fresh state and the helper's session as the one to follow.
  expect(retell(events, "ses_2")).toEqual(["says: One file.", "step: stop, 100 tokens", "complete"]);
});
