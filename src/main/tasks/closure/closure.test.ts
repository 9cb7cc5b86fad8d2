/*
 * Checks when a broken-off turn is continued, and that this happens at most once across restarts.
 * The table tests the decision alone; the later tests run the recovery runtime on a real session
 * manager with a fake host. Each `start` makes a new runtime over the same sessions, so only what
 * was stored passes from one run to the next. The host records what it was sent and told in `sent`
 * and `phases`, which are reset before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { TaskContract } from "../../../shared/records/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import { type ParentClosureSource, refuseParentClosure } from "./decision.ts";
import { createParentClosureRecoveryRuntime, type ParentClosureHost } from "./recovery-runtime.ts";

/**
 * 4799 characters, well over the 1200 that the stored objective keeps.
 */
const REQUEST = "Fix it. ".repeat(600).trim();
/**
 * Would be continued as it stands, so each row below shows the effect of its own change. The huge
 * thumbnail tests that the stored row stays small enough for the store to accept.
 */
const SOURCE: ParentClosureSource = {
  turnId: "parent",
  taskContract: { taskType: "code_change", categories: [] } as unknown as TaskContract,
  taskCoreFingerprint: "",
  objective: REQUEST,
  files: [{ name: "a.png", thumbnail: "x".repeat(200_000) }],
  limits: { permissionMode: "plan" },
  tools: [
    { id: "1", status: "done" },
    { id: "2", status: "canceled" },
    { id: "3", status: "pending" },
  ],
  end: "incomplete",
  failure: null,
  hasPendingUserInput: false,
  isFollowed: false,
  wasFurtherPass: false,
};

it.each<[Partial<ParentClosureSource>, string | null]>([
  [{ taskContract: null }, null],
  [{ end: "interrupted" }, "INTERRUPTED"],
  [{ end: "completed" }, "NOT_INCOMPLETE"],
  [{ failure: { lasts: false, hasOwnRescue: true } }, "SPECIALIZED_RESCUE"],
  [{ failure: { lasts: true, hasOwnRescue: false } }, "WOULD_FAIL_AGAIN"],
  [{ hasPendingUserInput: true }, "WAITING_FOR_USER"],
  [{ tools: [] }, "NO_EXECUTION_EVIDENCE"],
  [{ wasFurtherPass: true }, "ALREADY_ATTEMPTED"],
  [{ tools: [], isFollowed: true }, null],
  [{ tools: [], isFollowed: true, failure: { lasts: false, hasOwnRescue: false } }, "NO_EXECUTION_EVIDENCE"],
])("answers %j with %s", (change, refusal) => {
  expect(refuseParentClosure({ ...SOURCE, ...change })).toBe(refusal);
});

const fixture = new SessionsFixture();
let sessions: SessionManager;
let id: string;
let sent: Parameters<ParentClosureHost["sendContinuation"]>[1][];
let phases: string[];
let hasNewerMessage: boolean;

beforeEach(() => {
  sessions = fixture.start();
  id = sessions.create("p").id;
  sessions.turns.admitTurnInput(id, { turnId: "parent", userText: REQUEST });
  sent = [];
  phases = [];
  hasNewerMessage = false;
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

/** One run of the application, which may die in its send. */
function start(send: "works" | "refused" | "dies before admission" | "dies after admission" = "works") {
  // An "unavailable" phase is recorded by its reason, the others by their name.
  return createParentClosureRecoveryRuntime(sessions, {
    emit: (_, { phase, reason }) => phases.push(reason ?? phase),
    emitNotice: () => undefined,
    hasNewerMessage: () => hasNewerMessage,
    async sendContinuation(sessionId, continuation) {
      if (send === "refused") return { ok: false, error: "NO_MODEL" };
      if (send !== "dies before admission") {
        // A later run looks for this turn id in the ledger, and on finding it marks the row
        // dispatched without sending again.
        sessions.turns.admitTurnInput(sessionId, { turnId: continuation.turnId });
        sent.push(continuation);
      }
      // A promise that never settles leaves the claim unmarked, as a crash would.
      return send === "works" ? { ok: true } : new Promise(() => undefined);
    },
  });
}

async function restart(): Promise<void> {
  await start().resumePendingParentClosures();
  // Has to outlast `CLAIM_LEASE_MS`, or the second scan, which takes over a dead run's claim,
  // would not run.
  await vi.advanceTimersByTimeAsync(120_000);
}

it("continues a parent once, however often it is asked", async () => {
  const closures = start();
  const results = await Promise.all([1, 2].map(() => closures.maybeParentClosureRecovery(id, SOURCE)));
  // The first call claims the row before it first waits, so the second finds it taken.
  expect(results).toMatchObject([{ ok: true }, { attempted: false, reason: "ALREADY_CLAIMED" }]);
  await restart();
  expect([sent.length, phases]).toEqual([1, ["started", "dispatched"]]);
  expect(sent[0]?.guidance).toContain("1 done, 1 failed, 1 unfinished");
});

it.each(["dies before the claim", "dies before admission", "dies after admission"] as const)(
  "continues it once, with its files and within its limits, when the application %s",
  async (death) => {
    if (death === "dies before the claim") start().prepareParentClosureRecovery(id, SOURCE);
    else void start(death).maybeParentClosureRecovery(id, SOURCE);
    const visits = vi.spyOn(sessions.tasks, "listPendingParentClosureRecoveries");
    sessions.create("p");
    await restart();
    await restart();
    expect(sent).toMatchObject([{ files: [{ name: "a.png" }], limits: SOURCE.limits }]);
    expect(sessions.tasks.getParentClosureRecovery(id, "parent")?.status).toBe("dispatched");
    // Both visits belong to the first restart, one per scan. The second restart finds nothing
    // open, and the other conversation is never visited.
    expect(visits.mock.calls).toEqual([[id], [id]]);
  },
);

it("leaves the task to a newer message, also when that came between two runs of the application", async () => {
  start().prepareParentClosureRecovery(id, SOURCE);
  hasNewerMessage = true;
  await restart();
  // The first restart has already closed the row, so the task stays dropped although no newer
  // message is reported now.
  hasNewerMessage = false;
  await restart();
  expect([sent, phases]).toEqual([[], []]);
});

it("gives up for good when the continuation is refused, and says why", async () => {
  const result = await start("refused").maybeParentClosureRecovery(id, SOURCE);
  await restart();
  expect([result.attempted, sent, phases]).toEqual([true, [], ["started", "NO_MODEL"]]);
});
