import { expect, test, vi } from "vitest";
import { assistantMembers as members } from "../../shared/channels/index.ts";
import type { ScheduledTaskDraft } from "../../shared/records/index.ts";
import { ConversationBench } from "./conversations-fixture.ts";
import type { MessageRouter } from "./message-routing.ts";
import { registerSendChannels, type ScheduleDrafts } from "./turns.ts";

const bench = new ConversationBench();
const plain = { engineText: null, requiredSuccessfulTools: [], webLearningIntent: false };

function open(parseDraftSmart?: ScheduleDrafts["parseDraftSmart"]) {
  const opened = bench.open();
  const router = {
    resolveCharacterWorldsAdjustment: () => null,
    resolveEngineRouting: vi.fn<MessageRouter["resolveEngineRouting"]>(() => plain),
    ensureRoutingAvailable: async () => ({ ok: true }) as const,
    ensureWebSystemLearningSkillForSession: async () => ({ ok: false, error: "NOT_FOUND" }) as const,
  };
  const scheduleDrafts: ScheduleDrafts = {
    looksLikeScheduledTaskIntent: () => parseDraftSmart !== undefined,
    parseDraftSmart: parseDraftSmart ?? (async () => ({ ok: false, error: "EMPTY" })),
  };
  registerSendChannels({ ...opened.context, router, scheduleDrafts });
  return { ...opened, router, session: opened.sessions.create("p") };
}

const send = (sessionId: string) =>
  bench.ask(members.sendMessage, "Remind me every day", undefined, sessionId);

test("a message goes to the turn of its conversation, and the answer names both", async () => {
  const { session, turns } = open();
  expect(await send(session.id)).toMatchObject({
    ok: true,
    turnId: "t",
    sessionId: session.id,
    projectId: "p",
  });
  expect(turns.sendUserMessage).toHaveBeenCalledOnce();
  expect(await send("")).toEqual({ ok: false, error: "SESSION_ID_REQUIRED" });
  expect(await send("unknown")).toEqual({ ok: false, error: "NO_SESSION" });
});

test("a steer that needs a tool of its own becomes a turn of its own", async () => {
  const { session, turns, router } = open();
  const steer = () => bench.ask(members.steerMessage, "Go on", undefined, session.id);
  await steer();
  router.resolveEngineRouting.mockReturnValue({
    ...plain,
    requiredSuccessfulTools: ["tovix_character_draft"],
  });
  await steer();
  const options = turns.sendUserMessage.mock.calls.map((call: unknown[]) => call[3]);
  expect(options).toEqual([
    expect.objectContaining({ mode: "steer" }),
    expect.not.objectContaining({ mode: "steer" }),
  ]);
});

test("a request for a schedule is shown once and answered with a card", async () => {
  const draft = { title: "Reminder" } as ScheduledTaskDraft;
  const { session, sessions, turns } = open(async () => ({ ok: true, draft, source: "model" }));
  expect(await send(session.id)).toMatchObject({ ok: true, scheduledDraft: true });
  expect(turns.completeLocalAssistantTurn).toHaveBeenCalledWith(
    session.id,
    "Remind me every day",
    [],
    expect.objectContaining({ recordUser: false, turnId: "echo" }),
  );
  expect(sessions.getConversation(session.id)).toHaveLength(1);
});

test("a message that was shown and then refused is withdrawn, unless others follow it", async () => {
  const { session, sessions, turns } = open(async () => ({ ok: false, error: "SCHEDULE_NOT_FOUND" }));
  turns.sendUserMessage.mockResolvedValueOnce({ ok: false, error: "NO_API_KEY", detail: "" });
  expect(await send(session.id)).toEqual({
    ok: false,
    error: "NO_API_KEY",
    sessionId: session.id,
    projectId: "p",
  });
  expect(sessions.getConversation(session.id)).toEqual([]);

  turns.sendUserMessage.mockImplementationOnce(async () => {
    sessions.pushMessageTo(session.id, "user", "Something else", null, { turnId: "later" });
    return { ok: false, error: "NO_API_KEY" };
  });
  await send(session.id);
  expect(sessions.getConversation(session.id)).toHaveLength(2);
});

test("only an answered message whose files are still there is repeated", async () => {
  const { session, sessions, turns } = open();
  const retry = () => bench.ask(members.retryLastMessage, session.id);
  expect(await retry()).toEqual({ ok: false, error: "NO_USER_MESSAGE" });
  const files = [
    { name: "here", path: bench.folder },
    { name: "gone.txt", path: bench.path("gone.txt") },
  ];
  sessions.pushMessageTo(session.id, "user", "Read these", files);
  expect(await retry()).toEqual({ ok: false, error: "NOTHING_TO_RETRY" });
  sessions.pushMessageTo(session.id, "assistant", "Done");
  const detail = "Attachments no longer available: gone.txt";
  expect(await retry()).toEqual({
    ok: false,
    error: "FILES_UNAVAILABLE",
    params: { detail: "gone.txt" },
    detail,
  });
  bench.write("gone.txt", "back");
  expect(await retry()).toMatchObject({ ok: true });
  expect(turns.retryLastMessage).toHaveBeenCalledOnce();
});
