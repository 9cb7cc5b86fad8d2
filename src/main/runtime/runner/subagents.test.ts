/*
 * Drives the sub-agent runtime with raw engine events and checks what reaches the turn: the
 * ingested drafts, the two maps of pending requests and the calls to the host's callbacks. Each
 * test builds a fresh runtime through one helper, whose verdict decides whether a request is
 * answered or shown. Requests that need no look at a mail are handled before handleEvent returns,
 * so most checks follow at once; the others poll.
 */
import { describe, expect, it, vi } from "vitest";
import type { RuntimeDraft } from "../events/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { childRequestId } from "./subagent-items.ts";
import { createOpencodeSubagentRuntime } from "./subagents.ts";
import type { PendingPermission, PendingQuestion } from "./types.ts";

const CHILD = "ses_child";
const toldPrivate = { of: ["costs.csv"], files: [], inWords: true };

/**
 * The default verdict `ask` leads to a card. With `allow` or `deny` the runtime answers by itself
 * and the map of pending permissions stays empty as long as the answer arrives.
 */
function startRuntime(verdict: "allow" | "deny" | "ask" = "ask") {
  const drafts: RuntimeDraft[] = [];
  const pendingPermissions = new Map<string, PendingPermission>();
  const pendingQuestions = new Map<string, PendingQuestion>();
  const allowChildSession = vi.fn(() => true);
  const answerPermission = vi.fn(async () => true);
  const onProgress = vi.fn();
  const runtime = createOpencodeSubagentRuntime({
    // The runtime calls nothing else on the view, so one method behind a cast is enough.
    getServer: () => ({ allowChildSession }) as unknown as EngineSessionView,
    decide: () => ({ verdict }),
    // Three outcomes are told apart here: plain null means there is nothing to look at and the
    // card comes at once, a promise of null means the request ends as denied, and a promise of a
    // subject leads to a card with the added facts.
    lookAtMail: ({ subject }) =>
      subject.toolName === "mail_send_mail"
        ? Promise.resolve(subject.input.to === "li" ? { ...subject, toldPrivate } : null)
        : null,
    factsForCard: (subject) => ({ toldPrivate: subject.toldPrivate ?? null }),
    answerPermission,
    pendingPermissions,
    pendingQuestions,
    ingest: (batch) => void drafts.push(...batch),
    onProgress,
    // A fixed clock lets the tests compare the `ts` of items exactly.
    now: () => 7,
  });
  return {
    runtime,
    drafts,
    pendingPermissions,
    pendingQuestions,
    allowChildSession,
    answerPermission,
    onProgress,
    types: () => drafts.map((draft) => draft.type),
    events: () => drafts.flatMap((draft) => (draft.type === "subagent.event" ? draft.payload.events : [])),
  };
}

const permissionAsked = {
  type: "permission.asked",
  properties: { sessionID: CHILD, id: "per 1", permission: "bash", metadata: { command: "ls" } },
};

describe("sub-agents", () => {
  it("shows what a tool server's tool would do, though the engine's request does not say it", () => {
    const { runtime, pendingPermissions } = startRuntime();
    const [tool, input] = ["playwright_browser_click", { element: "Buy now" }];
    // The running part has to come first: its input is remembered under `c1`, and the request
    // below, whose metadata is empty, gets it through the same call id.
    const part = { id: "p1", type: "tool", tool, callID: "c1", state: { status: "running", input } };
    runtime.handleEvent(CHILD, { type: "message.part.updated", properties: { part } });
    const properties = { id: "per_1", permission: tool, metadata: {}, tool: { callID: "c1" } };
    runtime.handleEvent(CHILD, { type: "permission.asked", properties });
    expect([...pendingPermissions.values()]).toMatchObject([{ request: { payload: { input } } }]);
  });

  it("says on the card of a mail what that tells of private files, and shows none where the model hears of a fault first", async () => {
    const { runtime, pendingPermissions, events } = startRuntime();
    // Both requests get the verdict `ask`; only the recipient decides what the look at the mail
    // yields.
    for (const to of ["wu", "li"]) {
      const properties = { sessionID: CHILD, id: to, permission: "mail_send_mail", metadata: { to } };
      runtime.handleEvent(CHILD, { type: "permission.asked", properties });
    }
    // The look resolves after handleEvent has returned, so the items have to be waited for. They
    // keep the order in which the requests came.
    await expect.poll(events).toMatchObject([
      { rawRequestId: "wu", status: "auto_denied" },
      { rawRequestId: "li", status: "requested" },
    ]);
    expect([...pendingPermissions.values()]).toMatchObject([{ rawRequestId: "li", facts: { toldPrivate } }]);
  });

  it.each([
    ["allow", "auto_allowed"],
    ["deny", "auto_denied"],
  ] as const)("answers a request by the host's verdict: %s", (verdict, status) => {
    const { runtime, answerPermission, pendingPermissions, types, events } = startRuntime(verdict);
    runtime.handleEvent(CHILD, permissionAsked);
    // No waiting is needed: the runtime calls answerPermission before its first await, still
    // within handleEvent.
    expect(answerPermission).toHaveBeenCalledWith({
      ...{ rawRequestId: "per 1", sessionID: CHILD },
      subject: expect.objectContaining({ toolName: "bash", input: { command: "ls" } }),
      judgement: { verdict },
    });
    // A request that is answered automatically leaves an item in the turn's list but never a
    // `permission.requested` draft.
    expect(types()).toEqual(["subagent.event"]);
    expect(events()).toMatchObject([{ kind: "permission", status, toolName: "bash" }]);
    expect(pendingPermissions.size).toBe(0);
  });

  it("refuses a request whose judgement breaks off", () => {
    const { runtime, answerPermission, events } = startRuntime("ask");
    // Node's file functions throw on a path with a null byte. The host's verdict is `ask`, so the
    // `deny` expected below can only come from the runtime turning an error into a refusal.
    const [tool, filepath] = ["write", "/elsewhere/a\0.md"];
    const properties = { sessionID: CHILD, id: "per_1", permission: tool, metadata: { filepath } };
    runtime.handleEvent(CHILD, { type: "permission.asked", properties });
    expect(answerPermission).toHaveBeenCalledWith(
      expect.objectContaining({ judgement: expect.objectContaining({ verdict: "deny" }) }),
    );
    expect(events()).toMatchObject([{ kind: "permission", status: "auto_denied" }]);
  });

  it("puts a request to the user when the automatic answer got lost, unless the turn is over", async () => {
    const { runtime, answerPermission, pendingPermissions, types } = startRuntime("allow");
    // False means that the reply did not reach the engine, as opposed to a call that throws.
    answerPermission.mockResolvedValue(false);
    runtime.handleEvent(CHILD, permissionAsked);
    await expect.poll(() => pendingPermissions.size).toBe(1);
    // The first event reports `auto_allowed` before the reply's fate is known. Once it proves
    // lost, the card follows, and then the item that says `requested`.
    expect(types()).toEqual(["subagent.event", "permission.requested", "subagent.event"]);

    pendingPermissions.clear();
    runtime.handleEvent(CHILD, permissionAsked);
    // The reset comes while the reply is still awaited. The continuation then sees that the states
    // map has been replaced and shows no card.
    runtime.reset();
    // An immediate runs after the waiting promise callbacks, so a card that was wrongly shown
    // would be in the map by now.
    await new Promise((resolve) => setImmediate(resolve));
    expect(pendingPermissions.size).toBe(0);
  });

  it("shows requests under ids that name the child, and closes them when the engine does", () => {
    const { runtime, drafts, pendingPermissions, pendingQuestions, types } = startRuntime();
    runtime.handleEvent(CHILD, permissionAsked);
    // The space in `per 1` becomes an underscore here, while `rawRequestId` keeps the engine's
    // spelling.
    const requestId = "subagent:ses_child:per_1";
    expect(drafts[0]).toMatchObject({
      type: "permission.requested",
      payload: {
        requestId,
        toolName: "bash",
        input: { command: "ls" },
        subagent: { sessionId: CHILD, rawRequestId: "per 1" },
      },
    });
    expect(pendingPermissions.get(requestId)).toMatchObject({
      rawRequestId: "per 1",
      sessionID: CHILD,
      request: drafts[0],
    });
    // The engine names only its own id. The entry is found because the same child and raw id give
    // the same key again.
    runtime.handleEvent(CHILD, { type: "permission.replied", properties: { requestID: "per 1" } });
    expect(pendingPermissions.size).toBe(0);

    runtime.handleEvent(CHILD, {
      type: "question.asked",
      properties: { id: "q1", questions: [{ question: "Which?", options: [] }] },
    });
    expect(pendingQuestions.get(childRequestId(CHILD, "q1"))?.questions).toHaveLength(1);
    // A card's draft, and likewise the draft that closes it, goes out while the event is being
    // handled; the batch of items follows at the end. Hence each of the three events gives a pair.
    expect(types()).toEqual([
      "permission.requested",
      "subagent.event",
      "permission.resolved",
      "subagent.event",
      "user_question.requested",
      "subagent.event",
    ]);
  });

  it("tells of a child's failure, shortened and without secrets, and ends nothing", () => {
    const { runtime, types, events } = startRuntime();
    // The 700 letters alone exceed the limit of 600, so the text is still cut after the credential
    // has been replaced.
    const message = `Authorization: Bearer sk-${"a1".repeat(20)}\n${"x".repeat(700)}`;
    runtime.handleEvent(CHILD, { type: "session.error", properties: { error: { message } } });
    // The idle report must add nothing: the list of types below still holds the failure's single
    // entry.
    runtime.handleEvent(CHILD, { type: "session.idle", properties: { sessionID: CHILD } });
    expect(types()).toEqual(["subagent.event"]);
    const [failure] = events();
    expect(failure).toMatchObject({ kind: "error" });
    const told = failure?.kind === "error" ? failure.message : "";
    expect(told).toHaveLength(600);
    expect(told).not.toContain("a1a1");
  });

  it("reports a child's tools and counts them as progress of the turn", () => {
    const { runtime, onProgress, events } = startRuntime();
    // The call is first heard of when it has already completed, so this one event has to yield
    // both its start and its end, yet count as progress once.
    runtime.handleEvent(CHILD, {
      type: "message.part.updated",
      properties: {
        part: {
          id: "p1",
          messageID: "m1",
          type: "tool",
          tool: "read",
          callID: "c1",
          state: { status: "completed", input: { filePath: "a.txt" }, output: "text" },
        },
      },
    });
    expect(onProgress).toHaveBeenCalledTimes(1);
    expect(events()).toMatchObject([
      { ts: 7, kind: "tool", id: "c1", name: "read", status: "running", input: { filePath: "a.txt" } },
      { ts: 7, kind: "tool", id: "c1", status: "done", result: "text" },
    ]);
  });

  // The first two cases differ only in the tool's name, which shows that metadata alone isn't
  // enough at a start. The third uses the other spelling, `sessionID`.
  it.each<[string, RuntimeDraft, boolean]>([
    [
      "the task tool's start",
      {
        type: "tool.started",
        source: "opencode",
        payload: {
          id: "c",
          name: "Task",
          input: {},
          metadata: { sessionId: CHILD },
          title: "",
          parentToolUseId: null,
        },
      },
      true,
    ],
    [
      "another tool's start",
      {
        type: "tool.started",
        source: "opencode",
        payload: {
          id: "c",
          name: "read",
          input: {},
          metadata: { sessionId: CHILD },
          title: "",
          parentToolUseId: null,
        },
      },
      false,
    ],
    [
      "any tool's end",
      {
        type: "tool.done",
        source: "opencode",
        payload: { id: "c", isError: false, metadata: { sessionID: CHILD }, title: "" },
      },
      true,
    ],
  ])("learns of a child, or not, from %s", (_, draft, known) => {
    const { runtime, allowChildSession } = startRuntime();
    runtime.registerFromDrafts([draft]);
    expect(runtime.hasKnownSubagents()).toBe(known);
    expect(allowChildSession).toHaveBeenCalledTimes(known ? 1 : 0);
  });
});
