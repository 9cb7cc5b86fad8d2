/*
 * Tries restore and fork of a checkpoint with sessions and stores from the fixture and a runner
 * that plays the engine. Each test makes a conversation of six messages, takes a checkpoint at one
 * turn and acts on it. It then compares both sides, what the runner was asked to do and which
 * messages the transcript holds, because the two must end at the same turn.
 */
import { expect, test, vi } from "vitest";
import { SessionsFixture } from "../../../sessions/sessions-fixture.ts";
import { RuntimeCheckpointStore } from "../../../store/checkpoints/index.ts";
import { AgentTaskGraphStore } from "../../../store/tasks/index.ts";
import { createRuntimeCheckpointForSession } from "./creation.ts";
import { type CheckpointContext, createCheckpointService } from "./service.ts";

const fixture = new SessionsFixture();

/** A conversation of three turns, and an engine that tells its history in pages of one turn. */
function open(folder = fixture.folder) {
  const sessions = fixture.start();
  const { id: sessionId } = sessions.create("p", "Report");
  const turns = ["1", "2", "3"];
  for (const turn of turns) {
    const turnId = `t${turn}`;
    sessions.pushMessageTo(sessionId, "user", `Question ${turn}`, null, { turnId });
    // Only the answer is stored with its engine id, such as "msg_1b". The id of a question,
    // "msg_1a", is found nowhere but in the engine's history.
    const record = { turnId, engineMessageId: `msg_${turn}b` };
    sessions.pushMessageTo(sessionId, "assistant", `Answer ${turn}`, null, { turnId, record });
  }
  const runner = {
    agentResumeId: "ses_1",
    isBusy: () => false,
    revert: vi.fn(async (_messageId: string) => true),
    unrevert: vi.fn(async () => true),
    fork: vi.fn(async (_messageId: string): Promise<unknown> => ({ id: "ses_2" })),
    // Pages run from the newest turn back. Without a cursor comes turn 3 with msg_3a, msg_3b and
    // the cursor "2", and the page of turn 1 ends the history with null.
    async getConversationPage({ before }: { before?: string | null }) {
      const turn = Number(before ?? turns.length);
      const items = ["user", "assistant"].map((role, place) => {
        return { role, engineMessageId: `msg_${turn}${"ab"[place]}` };
      });
      return { conversation: items, nextBefore: turn > 1 ? String(turn - 1) : null };
    },
  };
  const { db } = sessions.stores();
  const context = {
    sessions,
    projects: { find: () => ({ path: folder }) },
    engine: { pool: { get: () => runner }, ensureSessionRunner: async () => ({ runner }) },
    turns: {
      // No turn is running and the engine session can be claimed, so nothing here stands in the
      // way of a restore or fork.
      facts: () => ({ turnId: null, tools: new Map() }),
      claimEngineSession: () => ({ ok: true }),
    },
    store: new RuntimeCheckpointStore(db),
    graphs: new AgentTaskGraphStore(db),
    eventBus: { emit: vi.fn(), forgetRecent: vi.fn() },
    hooks: { run: async () => ({ allow: true }) },
    tasks: { taskOfTurn: () => ({ taskRun: null }) },
    getDiffsForTurn: () => [],
  } as unknown as CheckpointContext;
  const service = createCheckpointService(context);
  const create = (turnId?: string) =>
    createRuntimeCheckpointForSession(context, service, sessionId, { turnId });
  const said = (id = sessionId) => sessions.getConversation(id).map(({ content }) => content);
  return { sessions, sessionId, runner, service, create, said };
}

test("a restore keeps the checkpoint's turn and takes back what followed, in engine and transcript", async () => {
  const { sessionId, runner, service, create, said } = open();
  const { id: checkpointId, engineMessageId } = await create("t1");
  expect(engineMessageId).toBe("msg_1b");
  await service.restore({ checkpointId, sessionId, workspacePath: fixture.folder });
  // The engine takes back from the first message after the kept turn, the question msg_2a, and not
  // from the checkpoint's own msg_1b.
  expect(runner.revert.mock.calls).toEqual([["msg_2a"]]);
  expect(said()).toEqual(["Question 1", "Answer 1"]);
});

test("a restore that fails takes back only what it did to the engine", async () => {
  const { sessions, sessionId, runner, service, create, said } = open();
  // The transcript fails after the engine has already gone back, which is the state that has to be
  // undone.
  vi.spyOn(sessions, "deleteMessagesFromTurn").mockImplementation(() => {
    throw new Error("disk full");
  });
  const restore = async (turnId: string) => {
    const { id: checkpointId } = await create(turnId);
    return service.restore({ checkpointId, sessionId, workspacePath: fixture.folder });
  };
  await expect(restore("t2")).rejects.toThrow("disk full");
  expect(runner.unrevert).toHaveBeenCalledOnce();
  // All six messages are still there, so engine and transcript agree again.
  expect(said()).toHaveLength(6);
  // Nothing follows t3, so this restore succeeds although the deletion would still throw. The
  // count of one revert below is that of t2.
  await restore("t3");
  expect(runner.revert).toHaveBeenCalledOnce();
});

test("a fork goes on after the checkpoint's turn; one that fails leaves the user where they were", async () => {
  const { sessions, sessionId, runner, service, create, said } = open();
  const { id: checkpointId } = await create("t2");
  const { session } = await service.fork({ checkpointId, sessionId });
  // The copy is cut at the first message that it must not contain, the question of turn 3.
  expect(runner.fork).toHaveBeenCalledWith("msg_3a");
  expect(said(session.id)).toEqual(["Question 1", "Answer 1", "Question 2", "Answer 2"]);
  expect(sessions.activeSessionId).toBe(session.id);

  sessions.switchTo(sessionId);
  // With a neighbour in the project, a failed fork that returned to some other session would show
  // in activeSessionId.
  sessions.create("p", "Neighbour");
  sessions.switchTo(sessionId);
  // Counted before the attempt, so that a copy left behind by the failed fork would be noticed.
  const before = sessions.listForProject("p").length;
  // The engine answers once without a new session, which the service must treat as a failure.
  runner.fork.mockResolvedValueOnce(null);
  await expect(service.fork({ checkpointId, sessionId })).rejects.toThrow("OPENCODE_FORK_FAILED");
  expect([sessions.activeSessionId, sessions.listForProject("p").length]).toEqual([sessionId, before]);
});

test("where the engine would lose a copy's folder, a fork has the transcript and a session of its own to come", async () => {
  // The folder's name contains "%20" as plain characters, and that is all that differs from the
  // other tests.
  const { sessions, sessionId, runner, service, create, said } = open(`${fixture.folder}/My%20Project`);
  const { id: checkpointId } = await create("t1");
  const { session } = await service.fork({ checkpointId, sessionId });
  expect(said(session.id)).toEqual(["Question 1", "Answer 1"]);
  // The copy has no engine session to resume and does not borrow that of the original, whose
  // history goes on beyond turn 1.
  expect(sessions.findById(session.id)?.agentResumeId).toBeUndefined();
  expect(runner.fork).not.toHaveBeenCalled();
});
