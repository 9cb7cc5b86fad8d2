/*
 * Checks that an engine session stays with one conversation and is resumed only where it belongs.
 * The cases go through the manager, which changes records and the index on disk, or call the
 * binding, continuity and artifact functions directly. A second start from the same fixture stands
 * for a restart, so what it finds must already have been written. Bindings are built from the
 * manager's state at that moment, so the order of messages and bindings within a case matters.
 */
import { existsSync } from "node:fs";
import { expect, it } from "vitest";
import { buildLayeredEngineText } from "../engine-text/index.ts";
import {
  buildResumeBinding,
  classifyResumeContinuity,
  hasResumeArtifacts,
  migrateGlobalResumeArtifacts,
  resetSessionEngineCache,
  type SessionManager,
  verifyResumeBinding,
  verifyRunnerResumeContinuity,
} from "./index.ts";
import { SessionsFixture } from "./sessions-fixture.ts";

const fixture = new SessionsFixture();
const user = (content: string) => ({ role: "user", content });

it("gives an engine session to one conversation only", () => {
  const manager = fixture.start();
  const [a, b, c] = [manager.create("p"), manager.create("p"), manager.create("p")];
  // Trimming leaves an empty id, which is refused before any holder is looked up.
  expect(manager.claimAgentResumeId(a.id, "  ")).toEqual({ ok: false, evictedSessionIds: [] });
  expect(manager.claimAgentResumeId(a.id, " e1 ", bindingOf(manager, a.id, "e1"))).toMatchObject({
    ok: true,
  });
  // Set on the record directly, because a claim would evict the other holder and two owners could
  // never arise.
  b.agentResumeId = "e1";
  expect(manager.findAgentResumeOwner("e1", a.id)).toBe(b);
  expect(manager.claimAgentResumeId(c.id, "e1").evictedSessionIds).toEqual([a.id, b.id]);
  expect([a.agentResumeId, a.agentResumeBinding, manager.findAgentResumeOwner("e1", c.id)]).toEqual([
    undefined,
    undefined,
    null,
  ]);
  // An empty id is falsy, so the placeholder text is stored instead.
  manager.markLegacyContextHydrated(c.id, "");
  expect(c.legacyContextHydratedAgentResumeId).toBe("fresh-opencode-session");
  // The first call deletes the link fields; the second finds none set and reports that nothing
  // changed.
  expect([manager.clearAgentResumeId(c.id), manager.clearAgentResumeId(c.id)]).toEqual([true, false]);
  expect(c).not.toHaveProperty("legacyContextHydratedAt");
});

it("knows a new engine session after a crash that follows at once", () => {
  const manager = fixture.start();
  const { id } = manager.create("p");
  manager.claimAgentResumeId(id, "e1");
  manager.clearAgentResumeId(id);
  // The clear removed the id, so this counts as a new engine session and is saved at once rather
  // than with the delay of an ordinary save.
  manager.claimAgentResumeId(id, "e2");
  expect(fixture.start().findById(id)?.agentResumeId).toBe("e2");
});

it("settles at the start which of two conversations owns an engine session", () => {
  const at = (day: number) => ({
    createdAt: "2020-01-01T00:00:00.000Z",
    updatedAt: `2020-01-0${day}T00:00:00.000Z`,
  });
  // The later `updatedAt` decides: day 3 beats day 2, although the winner names the engine session
  // only in `claudeSessionId`.
  const sessions = [
    { id: "old", agentResumeId: "e1", agentResumeBinding: { version: 1 }, ...at(2) },
    { id: "new", claudeSessionId: "e1", ...at(3) },
  ];
  fixture.write("sessions-index.json", { activeSessionId: "old", sessions: { p: sessions } });
  fixture.start();
  const [old, recent] = fixture.read("sessions-index.json").sessions.p;
  expect([old.agentResumeId, old.agentResumeBinding]).toEqual([undefined, undefined]);
  expect([recent.agentResumeId, recent.claudeSessionId]).toEqual(["e1", undefined]);
});

it("resumes only what the engine session was opened for", () => {
  const manager = fixture.start();
  const session = manager.create("p");
  expect(verifyResumeBinding(session, bindingOf(manager, session.id))).toMatchObject({ reason: "no_resume" });
  manager.setAgentResumeId(session.id, "e1");
  expect(verifyResumeBinding(session, bindingOf(manager, session.id))).toMatchObject({
    reason: "legacy_unbound_resume",
  });

  // This binding is made before any user message, so its first-message hash is empty and the check
  // passes over that field later.
  manager.setAgentResumeId(session.id, "e1", bindingOf(manager, session.id));
  manager.pushMessageTo(session.id, "user", "first  words");
  // Both paths become `c:/folder/reports` before hashing: trimmed, with forward slashes, in lower
  // case.
  const sameThings = bindingOf(manager, session.id, "e1", {
    path: "c:/folder/REPORTS ",
    skills: [" b", "a", "a"],
  });
  expect(verifyResumeBinding(session, sameThings)).toEqual({ ok: true, reason: "binding_match" });
  // The skills hash does differ here, but it is not among the compared fields.
  const moreSkills = bindingOf(manager, session.id, "e1", { skills: ["a", "b", "c"] });
  expect(verifyResumeBinding(session, moreSkills).ok).toBe(true);
  const elsewhere = bindingOf(manager, session.id, "e1", { path: "/elsewhere" });
  expect(verifyResumeBinding(session, elsewhere)).toMatchObject({
    reason: "binding_workspacePathHash_mismatch",
  });

  // Now the stored binding carries the hash of the first message, so replacing that message must
  // show.
  manager.setAgentResumeId(session.id, "e1", sameThings);
  manager.deleteMessagesFromTurn(session.id, "none");
  manager.popLastUserMessage(session.id);
  manager.pushMessageTo(session.id, "user", "other words");
  const rewritten = bindingOf(manager, session.id, "e1");
  expect(verifyResumeBinding(session, rewritten)).toMatchObject({
    reason: "binding_firstUserMessageHash_mismatch",
  });
  // Must start with a digit, so a range such as `^1.2` taken from the project's own dependencies
  // would fail here.
  expect(rewritten.opencodeVersion).toMatch(/^\d+\.\d+/);
});

// Each row holds local messages, engine messages and the expected reason. "sorts" has five
// characters, one too few to count when merely contained in a prompt, yet it passes when both
// texts are equal. "Hi" is shorter still and matches only because the user's words are taken out
// of the built prompt first.
it.each([
  [[user("please sort")], [user("<prompt> Please  SORT </prompt>")], "recent_user_overlap"],
  [[user("sorts")], [user("<prompt> sorts </prompt>")], "recent_user_history_mismatch"],
  [[user("sorts")], [{ role: "user", parts: [{ text: "sorts" }] }], "recent_user_overlap"],
  [[user("sorts")], [{ role: "assistant", content: "hello" }], "official_history_empty"],
  [[], [user("hello")], "official_history_for_empty_local_session"],
  [[user("Hi"), user("Yes")], [user(buildLayeredEngineText({ userText: "Hi" }))], "recent_user_overlap"],
])("tells whose history the engine holds: %j, %j", (localMessages, officialMessages, reason) => {
  expect(classifyResumeContinuity({ localMessages, officialMessages }).reason).toBe(reason);
});

it("doesn't wait for an engine that keeps silent", async () => {
  const manager = fixture.start();
  const { id } = manager.create("p");
  manager.pushMessageTo(id, "user", "mine, truly");
  const page = (content: string) => async () => ({ conversation: [user(content)] });
  const check = (getConversationPage: () => Promise<{ conversation: unknown[] }>) =>
    verifyRunnerResumeContinuity({
      runner: { getConversationPage },
      sessionManager: manager,
      sessionId: id,
      timeoutMs: 20,
    });
  // This promise never settles, so only the limit of 20 ms ends the wait, and silence counts as a
  // pass.
  expect((await check(() => new Promise(() => undefined))).reason).toBe("official_history_timeout");
  expect(await check(page("mine, truly"))).toMatchObject({ ok: true, reason: "recent_user_overlap" });
  expect(await check(page("somebody else's"))).toMatchObject({ ok: false });
  // The message has no words to compare, so only the turn id can tie the engine's entry to it.
  manager.pushMessageTo(id, "user", "", [{ name: "a.png" }], { turnId: "t" });
  const named = async () => ({ conversation: [{ role: "user", content: "Attached: a.png", turnId: "t" }] });
  expect(await check(named)).toEqual({ ok: true, reason: "known_turn" });
  // A failed request is passed on to the caller, unlike a silent one.
  await expect(check(() => Promise.reject(new Error("gone")))).rejects.toThrow("gone");
});

it("looks after what earlier engines left, and keeps the guide", () => {
  fixture.start();
  fixture.write("tovix-config/sessions/e1/log.json", "x");
  fixture.write("tovix-config/skills/e1/skill.md", "x");
  fixture.write("session-guides/s/AGENT.md", "guide");
  expect(hasResumeArtifacts("s", "e2")).toBe(false);
  expect(hasResumeArtifacts("s", "e1")).toBe(true);
  // The first call moves the session log under the conversation's guide folder; the second finds
  // nothing left to move.
  expect([migrateGlobalResumeArtifacts("s", "e1"), migrateGlobalResumeArtifacts("s", "e1")]).toEqual([
    true,
    false,
  ]);
  const left = (name: string) => existsSync(fixture.path("session-guides", "s", name));
  expect([left("sessions/e1/log.json"), left("skills")]).toEqual([true, false]);
  resetSessionEngineCache("s");
  expect([left("sessions"), left("AGENT.md")]).toEqual([false, true]);
  // As a folder name, `..` would lead out of the guides folder, so the reset must throw before it
  // deletes anything.
  expect(() => resetSessionEngineCache("..")).toThrow();
  expect(existsSync(fixture.folder)).toBe(true);
});

/**
 * The defaults describe one fixed situation, so a case names only what differs. The first user
 * message is looked up on each call.
 */
function bindingOf(
  manager: SessionManager,
  sessionId: string,
  resumeId = "e1",
  { path = "C:\\Folder\\Reports", skills = ["a", "b"] } = {},
) {
  return buildResumeBinding({
    session: manager.findById(sessionId),
    project: { id: "p", path },
    activeSkillIds: skills,
    sessionManager: manager,
    resumeId,
  });
}
