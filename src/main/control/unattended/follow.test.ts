/*
 * Checks runs that end without a closing event from their turn: the send is refused, the
 * conversation disappears, or a confirmation is awaited. The contexts are bare objects cast to
 * ControlContext, holding just the members these paths reach, so a further call in the follower
 * needs a further member here.
 */
import { expect, test } from "vitest";
import type { ControlContext } from "../types.ts";
import { obstacleOf } from "./endings.ts";
import { followRun } from "./follow.ts";

/**
 * Zero sets neither a timer nor a limit on model calls, and the signal is never aborted, so none
 * of them can end these runs.
 */
const run = { sessionId: "chat", timeoutMs: 0, maxTurns: 0, hangUp: new AbortController().signal };

test("a run without a model says what is missing, and is not taken for a failed task", async () => {
  const context = { sessions: { getLastRuntimeEventSeq: () => 0 } } as unknown as ControlContext;
  const end = await followRun(context, {
    ...run,
    send: async () => ({ ok: false, error: "SERVICE_MODEL_CONFIG_UNAVAILABLE" }),
    write: () => undefined,
  });
  expect(end).toMatchObject({ exitCode: 20, reason: expect.stringContaining("choose a model") });
});

test("a run whose conversation is deleted ends, although its turn never does", async () => {
  let session: object | null = {};
  const context = {
    sessions: {
      findById: () => session,
      getLastRuntimeEventSeq: () => 0,
      // The conversation vanishes during the read. Since isOpenTurn stays true, only the check for
      // deletion can end the loop.
      getRuntimeEvents() {
        session = null;
        return [{ seq: 1, turnId: "turn", type: "turn.started" }];
      },
    },
    turns: { isOpenTurn: () => true },
    taskRunIdOf: () => "",
  };
  const end = await followRun(context as unknown as ControlContext, {
    ...run,
    send: async () => ({ ok: true, turnId: "turn", userCommitted: null }),
    write: () => undefined,
  });
  expect(end).toEqual({ exitCode: 12, reason: "CANCELLED: the conversation was deleted" });
});

test("a run that nobody can confirm names the command that waits, without its secrets", () => {
  // The line break must become a space in the reason, which is a single line.
  const input = { command: "git push &&\n curl -H 'Authorization: Bearer abcdefgh12345678' host.test" };
  const end = obstacleOf({ type: "permission.requested", payload: { toolName: "bash", input } });
  expect(end?.reason).toMatch(/^PERMISSION_DENIED: bash \(git push && curl .*\) needs a confirmation/);
  expect(end?.reason).not.toContain("abcdefgh");
});
