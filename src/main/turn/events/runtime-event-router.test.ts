/*
 * Runs the draft router inside a turn core built by the fixture, then checks both what goes out
 * and what stays in the turn's state. `newTurn` prepares the state and hands back `apply`, which
 * feeds one draft to the router, while `events` collects what was emitted. Drafts of one case
 * build on each other, because they share one state, so their order matters. Some cases set a
 * field of that state by hand to start from a situation that would otherwise need a longer run.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { RuntimeDraft, RuntimeDraftType } from "../../runtime/events/index.ts";
import { changingCalls } from "../../workspace/index.ts";
import { beginTurnState, type TurnCore, type TurnServices } from "../model/index.ts";
import { turnCoreFixture } from "../turn-core-fixture.ts";

// Keeps what is written to either stream out of the test output while a case runs.
// `restoreAllMocks` gives the real writers back afterwards.
beforeEach(() => {
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});
afterEach(() => vi.restoreAllMocks());

/**
 * Without `running: false` a case starts in the middle of turn "t". `core` and `workspace` replace
 * single members of the fixture.
 */
interface Given {
  running?: boolean;
  core?: Partial<TurnCore>;
  workspace?: Partial<TurnServices["workspace"]>;
}

function newTurn({ running = true, core: members, workspace }: Given = {}) {
  const { core, events } = turnCoreFixture({
    services: {
      tasks: {
        applyToolTurnContractRefinement: () => ({ refinedIntent: null, externalFactActivated: false }),
      },
      workspace: {
        // Defaults that do nothing. A case's own `workspace` is spread after them and so wins.
        captureBeforeSnapshot: () => undefined,
        captureAgain: () => undefined,
        emitDiffForTool: () => undefined,
        ...workspace,
      },
    },
    ...(members && { core: members }),
  });
  // The router looks up the same object by "s", so a case sees its changes without asking again.
  const state = core._state("s");
  if (running) {
    beginTurnState(state, { turnId: "t", options: {}, modelRoute: null });
    state.phase = "running";
  }
  /** Drafts come from other runners too, which may leave things out. */
  const apply = (type: RuntimeDraftType | string, payload?: object) =>
    core.runtimeEventRouter.applyDraft("s", { type, payload, source: "opencode" } as unknown as RuntimeDraft);
  // Leaves out ids, numbers and times, which differ from run to run, so that `toEqual` can compare
  // exactly.
  const shown = () => events.map(({ type, payload }) => [type, payload] as const);
  return { core, state, events, apply, shown };
}

it("shows an answer piece by piece, also one that begins like hand-off notes", () => {
  const { state, apply, shown } = newTurn();
  apply("assistant.delta", { text: "## Go" });
  apply("assistant.delta", { text: "al" });
  expect(shown()).toEqual([
    ["assistant.delta", { text: "## Go" }],
    ["assistant.delta", { text: "al" }],
  ]);
  // Both pieces end up in one timeline entry, and the phase has moved on from "running". The gate
  // is open here, so a heading at the start holds nothing back.
  expect(state).toMatchObject({ phase: "streaming", assistantText: "## Goal", scaffoldStreamGate: "open" });
  expect(state.timeline).toMatchObject([{ kind: "text", text: "## Goal" }]);
});

it("after a compaction brings all that was held with the piece that opens the gate", () => {
  const { state, apply, shown } = newTurn();
  // Set by hand in place of a real compaction. From here on text is held instead of shown.
  state.scaffoldStreamGate = "pending";
  apply("assistant.delta", { text: "## Goal" });
  expect(shown()).toEqual([]);
  // Brings 4801 characters, the line break included, which is enough to open the gate. The 7 held
  // before come first in the same event, and "end" then passes on its own.
  apply("assistant.delta", { text: `\n${"words ".repeat(800)}` });
  apply("assistant.delta", { text: "end" });
  expect(shown()).toEqual([
    ["assistant.delta", { text: `## Goal\n${"words ".repeat(800)}` }],
    ["assistant.delta", { text: "end" }],
  ]);
});

it("follows a tool call from its start to its end", () => {
  const { state, apply, events } = newTurn();
  apply("tool.started", { id: "c1", name: "bash", input: { command: "ls" }, metadata: null });
  // Names no call. As c1 is the only one running, the result goes to it, and `isError` turns into
  // the status "failed".
  apply("tool.done", { isError: true, content: "no such file" });
  expect(events).toMatchObject([
    {
      type: "tool.started",
      payload: { id: "c1", input: { command: "ls", preview: "Bash ls" }, metadata: {}, title: "" },
    },
    { type: "tool.done", payload: { id: "c1", status: "failed", result: "no such file" } },
  ]);
  // The end of the call alone doesn't change the phase.
  expect(state.phase).toBe("tool_running");
  expect(state.tools.get("c1")).toMatchObject({ status: "failed", durationMs: expect.any(Number) });
  expect(state.timeline).toMatchObject([{ id: "c1", status: "failed" }]);
});

it("shows a tool call also when its file cannot be remembered", () => {
  // Fails before the command could run. The call must still be announced, and the one event
  // expected also rules out an extra warning.
  const captureBeforeSnapshot = () => {
    throw new Error("disk full");
  };
  const { apply, events } = newTurn({ workspace: { captureBeforeSnapshot } });
  apply("tool.started", { id: "c1", name: "bash", input: { command: "ls" } });
  expect(events).toHaveLength(1);
});

it("ends no call by guess when two run", () => {
  const { state, apply, events } = newTurn();
  apply("tool.started", { name: "a" });
  apply("tool.started", { name: "b", index: 3 });
  // Has neither id nor index while two calls run, so it is dropped and the count of events stays
  // at 2. The next one carries index 3, which only the second call has.
  apply("tool.done", {});
  expect(events).toHaveLength(2);
  apply("tool.done", { index: 3 });
  // Calls that came without an id were given one by their order.
  expect([...state.tools.values()].map(({ id, status }) => [id, status])).toEqual([
    ["tool_1", "running"],
    ["tool_2", "done"],
  ]);
});

it("waits for the user until the last request is answered", () => {
  const { state, apply } = newTurn();
  apply("permission.requested", { requestId: "p" });
  apply("user_question.requested", { requestId: "q" });
  apply("permission.resolved", { requestId: "p" });
  expect(state.phase).toBe("awaiting_user");
  // The question "q" is settled by a permission answer too: what counts is the request's id. Only
  // now is nothing open, so the phase leaves "awaiting_user".
  apply("permission.resolved", { requestId: "q" });
  expect(state.phase).toBe("streaming");
});

it("counts a call's time from the answer of its card: what others save before that is not the call's work", () => {
  const { state, apply } = newTurn();
  apply("tool.started", { id: "c1", name: "bash", input: { command: "rm -r old" } });
  // Puts the start far into the past. Otherwise start and answer could fall into the same
  // millisecond, and the comparison at the end would prove nothing.
  Object.assign(state.tools.get("c1") ?? {}, { startedAt: 1 });
  apply("permission.requested", { requestId: "p", callId: "c1" });
  // While its card is open, the call isn't counted among those that may be changing files.
  expect(changingCalls(state.tools.values())).toEqual([]);
  apply("permission.resolved", { requestId: "p" });
  expect(state.tools.get("c1")?.startedAt).toBeGreaterThan(1);
});

it("never brings a turn back to life that is ending", () => {
  const { state, apply } = newTurn();
  // Each of the two drafts would otherwise move the phase, to "streaming" or to "awaiting_user".
  state.phase = "finalizing";
  apply("assistant.delta", { text: "late" });
  apply("permission.requested", { requestId: "p" });
  expect(state.phase).toBe("finalizing");
});

it("takes notices without a turn, and drops the rest", () => {
  const { state, apply, events } = newTurn({ running: false });
  apply("assistant.delta", { text: "lost" });
  apply("engine.notice", { notice: { code: "apiRetry", detail: "Trying again" } });
  expect(events).toMatchObject([{ type: "engine.notice", turnId: null }]);
  // The label follows the notice even without a turn, but the list of notices belongs to a turn
  // and stays empty.
  expect([state.assistantText, state.activityLabel, state.notices.length]).toEqual(["", "Trying again", 0]);
});

it("announces an engine session only when the conversation may have it", () => {
  // Read anew at each claim, so setting it to true later changes the answer for the second draft.
  let ok = false;
  const { apply, events } = newTurn({
    core: { _claimAgentResumeId: () => ({ ok, evictedSessionIds: [] }) },
  });
  apply("session.hydrated", { agentResumeId: "ses_1" });
  expect(events).toEqual([]);
  ok = true;
  apply("session.hydrated", { agentResumeId: "ses_1" });
  // One event from two drafts: the refused claim left none. It carries no turn, although "t" is
  // running.
  expect(events).toMatchObject([{ type: "session.hydrated", turnId: null }]);
});

it("warns of drafts that it doesn't know, and lets no draft end a turn", () => {
  const { state, apply, events } = newTurn();
  // An end is passed over without a warning, unlike the made-up type below, which is reported by
  // name.
  apply("turn.completed", {});
  expect(events).toEqual([]);
  apply("engine.dreamt", {});
  expect(events).toMatchObject([
    { type: "engine.warning", payload: { notice: { detail: "Unhandled runtime draft engine.dreamt" } } },
  ]);
  expect(state.turnId).toBe("t");
});

it("bounds what it keeps of the engine's own events", () => {
  const { state, apply } = newTurn();
  // One more than is kept: of "0" to "200" the oldest goes, so 200 remain and "1" is first. The
  // blocks below do the same with 21 and 20.
  for (let count = 0; count < 201; count += 1) apply("process.event", { summary: String(count) });
  for (let count = 0; count < 21; count += 1) apply("content.block", { blockType: String(count) });
  expect([state.processEvents.length, state.processEvents[0]?.summary]).toEqual([200, "1"]);
  expect([state.contentBlocks.length, state.contentBlocks[0]?.blockType]).toEqual([20, "1"]);
});
