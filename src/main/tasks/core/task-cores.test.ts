/*
 * Runs `TaskCores` against the sessions and ledger of a fixture instead of mocks. A helper takes a
 * message through admission, run start and capture in the order that a real capture depends on,
 * and the tests start one or more turns with it. They cover storing, a repeated start, drift
 * between turns, and the shortening of cores that are too large.
 */
import { expect, test } from "vitest";
import type { ContextMemoryItem, ContextMemoryTrace } from "../../../shared/records/index.ts";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import { contractOf } from "../contract/contract-fixture.ts";
import { workFixture } from "../work-fixture.ts";
import { type CoreSources, TaskCores, trustedSourceTaskCore } from "./index.ts";

const fixture = new SessionsFixture();

function setUp() {
  const sessions = fixture.start();
  const { sessionId, turn, work, runs } = workFixture(sessions);
  const cores = new TaskCores(sessions, work);
  const row = (turnId: string) => sessions.turns.getTurnInputByTurnId(sessionId, turnId);
  /** Starts the message's turn as far as its dispatch, and admits the message first if the ledger lacks it. */
  function start(turnId: string, sources: Partial<CoreSources> = {}) {
    // The turn is changed in place because `TaskCores` holds a closure over this same object. The
    // later start time gives a newly built core another `capturedAt`, even for the same turn id.
    Object.assign(turn, { turnId, generation: turn.generation + 1, startedAt: turn.startedAt + 1 });
    // A second start of the same id finds its row here and admits nothing, which is how a message
    // comes to start twice.
    const admitted =
      row(turnId) ??
      sessions.turns.admitTurnInput(sessionId, { turnId, delivery: "direct", userText: "Fix" });
    if (!admitted) throw new Error("Not admitted");
    // Capture is refused unless an admission has been bound for the session first.
    cores.bindTurnAdmission(() => turn, admitted, "direct");
    runs.begin(sessionId, "Fix", {});
    return cores.captureAndPersistTaskCore(turn, {
      projectId: "p",
      files: [],
      taskContract: contractOf("Fix this code"),
      ...sources,
    });
  }
  // For turns that must succeed: a refusal fails the test with its reason, and the result narrows
  // to the ok form.
  function started(...call: Parameters<typeof start>) {
    const captured = start(...call);
    if (!captured.ok) throw new Error(captured.reason);
    return captured;
  }
  const lifecycle = (turnId: string) => sessions.tasks.getTaskLifecycle(sessionId, turnId);
  return { sessions, sessionId, turn, cores, start, started, row, lifecycle };
}

test("the core is stored with the message, and kept only while its turn lasts", () => {
  const { sessionId, turn, cores, started, row, lifecycle } = setUp();
  const { taskCore } = started("a");
  expect(taskCore).toMatchObject({
    contextRegistryId: expect.stringMatching(/^ctx_/),
    fingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
    contract: { intentContract: { taskType: "code_change", objective: "Fix this code" } },
  });
  // The ledger gives back an equal core, while `of` below must hand out the very object that
  // capture returned.
  expect(row("a")?.taskCore).toEqual(taskCore);
  expect(lifecycle("a")).toMatchObject({ status: "running", taskCoreFingerprint: taskCore.fingerprint });
  expect(cores.of(sessionId)?.taskCore).toBe(taskCore);
  // A turn without an id is over, so the record kept for it must no longer be visible.
  turn.turnId = null;
  expect(cores.of(sessionId)).toBeNull();
});

test("a message that starts a second time runs with its first core, unless the engine may have had it", () => {
  const { sessions, sessionId, start, started, lifecycle } = setUp();
  const { taskCore } = started("a");
  // The second start is one tick later, so a new core would differ in `capturedAt`. Full equality
  // therefore shows that the first one came back.
  expect(started("a").taskCore).toEqual(taskCore);
  expect(lifecycle("a")).toMatchObject({ status: "running", taskCoreFingerprint: taskCore.fingerprint });
  // Once an attempt has claimed the dispatch, the earlier core is no longer reused, and the
  // ledger's own reason comes through.
  sessions.turns.claimTurnInputDispatch(sessionId, "a", { ownerScope: taskCore.ownerScope, attemptId: "x" });
  expect(start("a")).toEqual({ ok: false, reason: "TASK_CORE_IMMUTABLE" });
});

test("a turn that continues another tells whether the sources have changed", () => {
  const { sessionId, started } = setUp();
  // Without a path, the name is what keeps this file in the references.
  const files = [{ name: "a.txt", size: 1 }];
  const sourceTaskCore = started("a", { files }).taskCore;
  expect(started("b", { files, sourceTaskCore }).recoveryContext).toEqual({
    compared: true,
    drifted: false,
    reasons: [],
  });
  // Only the size differs, 2 instead of 1. It is part of the file reference, so that alone changes
  // the source fingerprint.
  expect(started("c", { files: [{ name: "a.txt", size: 2 }], sourceTaskCore }).taskCore).toMatchObject({
    sourceTaskCoreFingerprint: sourceTaskCore.fingerprint,
    recovery: { contextDrifted: true, contextDriftReasons: ["SOURCE_CONTEXT_CHANGED"] },
  });
  const { ownerScope } = sourceTaskCore;
  // Both session and owner must match, and a match returns the same object, not a copy.
  expect(trustedSourceTaskCore(sessionId, ownerScope, sourceTaskCore)).toBe(sourceTaskCore);
  expect(trustedSourceTaskCore("other", ownerScope, sourceTaskCore)).toBeNull();
  expect(trustedSourceTaskCore(sessionId, "other", sourceTaskCore)).toBeNull();
});

// These characters take three bytes each in UTF-8. With 250 in the path and 150 in the name, a
// file takes over 1,200 bytes, and a core lists the files twice, in the snapshot and as contract
// inputs. Dropping memory entries is enough there. With 500 a file takes over 1,950 bytes, so both
// memory lists go and the files take three steps of four: 40, 36, 32, 28.
test.each([
  [250, { skipped: 0, files: 40 }],
  [500, { skipped: 0, items: 0, files: 28 }],
])("forty files with paths of %i Chinese characters leave %j", (length, left) => {
  const forty = <Item>(make: (index: number) => Item) =>
    Array.from({ length: 40 }, (_, index) => make(index));
  const items = forty(
    (index): ContextMemoryItem => ({
      ...{
        id: `item${index}`,
        kind: "project_memory",
        reason: "",
        trust: "",
        proof: false,
        sourceVersion: "",
      },
      ...{ relevance: 0, semanticRelevance: 0, size: 1 },
      sourcePointers: [{ type: "file", filePath: "目".repeat(170) }],
    }),
  );
  // The same forty entries fill both lists, so what differs in the result comes from the order of
  // shortening.
  const contextMemory: ContextMemoryTrace = {
    ...{ items, skipped: items, diagnostics: null, fingerprint: "f", totalChars: 1 },
    ...{ injected: true, contextEpoch: 0, deduped: false },
  };
  // The index keeps the paths distinct, and even 500 characters stay under the 512 that a path may
  // have.
  const files = forty((index) => ({ path: `/${index}/${"档".repeat(length)}`, name: "名".repeat(150) }));
  const { context, sources } = setUp().started("a", { files, contextMemory }).taskCore.contextSnapshot;
  const { skippedCount, itemCount } = context.memory;
  // Only the counts named in the row are compared, so the first row leaves the number of items
  // open.
  expect({ skipped: skippedCount, items: itemCount, files: sources.files.length }).toMatchObject(left);
});
