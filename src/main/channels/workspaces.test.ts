/*
 * Asks the workspace channels as the page does, through a ChannelBench, and then looks at the real
 * managers to see what became of projects and conversations. The tests cover adding, switching,
 * removing and finding workspaces, the refusals, and the versions with their names and busy
 * states. The versions service is a mock that the tests share, so an implementation set in one of
 * them can reach the next.
 */
import { rmSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { assistantMembers as members } from "../../shared/channels/index.ts";
import { registerWorkspaceChannels } from "./workspaces.ts";
import { ChannelBench } from "./workspaces-fixture.ts";
import type { WorkspaceVersions } from "./workspaces-versions.ts";

/**
 * Has the form that `isVersionId` asks for, so a call with it gets past that check.
 */
const FULL_ID = "a1b2c3d4";
const versions = {
  isMutating: vi.fn(() => false),
  history: vi.fn(async () => ({ ok: true, mode: "local", versions: [] as object[] })),
  save: vi.fn(async () => {
    // A plain Error with a code and no VersionFailure, so `versionCall` has to find the code
    // through `errorCode`.
    throw Object.assign(new Error("too many files"), { code: "VERSION_SNAPSHOT_LIMIT_REACHED" });
  }),
};
/**
 * The bench's own context has null for the versions service, and every version call would be
 * refused as unavailable; the mock is therefore put in here.
 */
const bench = new ChannelBench((context) => {
  registerWorkspaceChannels({
    ...context,
    workspaceVersionService: versions as unknown as WorkspaceVersions,
  });
});

/** The workspace on show and the one that the next message works on. */
function shown() {
  const { projects, sessions } = bench.context;
  const conversation = sessions.findById(sessions.activeSessionId);
  return [projects.activeProjectId, conversation?.projectId ?? null];
}

async function add(name: string): Promise<string> {
  // Set before the channel is asked, since adding opens the dialog. It stays set, and later calls
  // in a test build on that.
  bench.chosen = [bench.newFolder(name)];
  const answer = await bench.ask(members.addProject);
  if (!answer.ok) throw new Error(answer.error);
  return answer.projectId;
}

it("keeps the active workspace and the active conversation together", async () => {
  const first = bench.context.projects.activeProjectId ?? "";
  const second = await add("second");
  expect(shown()).toEqual([second, second]);
  await bench.ask(members.switchProject, first);
  expect(shown()).toEqual([first, first]);
  // The dialog still answers with the folder of `second`, so nothing new is added: the existing
  // workspace is found and shown again.
  expect(await bench.ask(members.addProject)).toMatchObject({ existed: true, projectId: second });
  expect(shown()).toEqual([second, second]);

  // With its conversations archived, the first workspace has none to make active. The switch must
  // then leave null and not the conversation of the other workspace.
  for (const { id } of bench.context.sessions.listForProject(first)) bench.context.sessions.archive(id);
  expect(await bench.ask(members.switchProject, first)).toMatchObject({ ok: true, sessions: [] });
  expect(shown()).toEqual([first, null]);
  expect(await bench.ask(members.switchProject, "unknown")).toEqual({ ok: false, error: "NOT_FOUND" });
});

it("removes a workspace with its conversations and their runners, and moves on", async () => {
  const first = bench.context.projects.activeProjectId ?? "";
  const second = await add("second");
  // Read before the removal, after which another conversation is active.
  const conversation = bench.context.sessions.activeSessionId;
  expect(await bench.ask(members.removeProject, second)).toMatchObject({ state: { activeProjectId: first } });
  // The list is not emptied between tests, so this also fails if the test before had ended a
  // runner.
  expect(bench.ended).toEqual([conversation]);
  expect(shown()).toEqual([first, first]);
  await bench.ask(members.removeProject, first);
  expect(shown()).toEqual([null, null]);
  expect(await bench.ask(members.removeProject, first)).toEqual({ ok: false, error: "NOT_FOUND" });
});

it("lets a workspace go on where its folder lies now, but not beside another one or under a running turn", async () => {
  const id = bench.context.projects.activeProjectId ?? "";
  const conversation = bench.context.sessions.activeSessionId ?? "";
  // Leaves the dialog at the folder of the second workspace, which makes the first search below
  // end in FOLDER_TAKEN.
  await add("second");
  const find = () => bench.ask(members.findProjectFolder, id);
  expect(await find()).toEqual({ ok: false, error: "FOLDER_TAKEN" });
  const moved = bench.newFolder("moved");
  bench.chosen = [moved];
  bench.busy.add(conversation);
  expect(await find()).toEqual({ ok: false, error: "WORKSPACE_BUSY" });
  bench.busy.delete(conversation);
  expect(await find()).toMatchObject({ ok: true });
  expect(bench.context.projects.workingFolder(id)).toEqual({ ok: true, path: moved });
  // Looks for the one id only, because `ended` still holds what earlier tests have left there.
  expect(bench.ended).toContain(conversation);
});

it("refuses with words what the list cannot take", async () => {
  const id = bench.context.projects.activeProjectId ?? "";
  bench.chosen = null;
  expect(await bench.ask(members.addProject)).toEqual({ ok: false, canceled: true });
  bench.chosen = [bench.newFolder("gone")];
  // The folder is chosen and then deleted, so the dialog names a path that no longer exists.
  rmSync(bench.chosen[0] ?? "", { recursive: true });
  expect(await bench.ask(members.addProject)).toEqual({ ok: false, error: "INVALID_WORKDIR" });
  expect(await bench.ask(members.renameProject, id, "  ")).toEqual({ ok: false, error: "INVALID" });
  // The same id twice is not an order of the workspaces.
  expect(await bench.ask(members.reorderProjects, [id, id])).toMatchObject({
    ok: false,
    error: "INVALID_PROJECT_ORDER",
  });
});

it("names a version by the user's message, until they delete that", async () => {
  const { projects, sessions } = bench.context;
  const sessionId = sessions.activeSessionId ?? "";
  // The line break is deliberate: in the list it has to show as a single blank.
  sessions.pushMessageTo(sessionId, "user", "Write to\nMona's school", null, { turnId: "turn-1" });
  const asked = sessions.getConversation(sessionId).at(-1)?.id;
  const saved = { id: FULL_ID, timestamp: 1, subject: "Task completed snapshot" };
  const earlier = { ...saved, request: "Fix the title" };
  // One version points to the message by its ids, the other holds the words themselves, so both
  // ways of naming are run through.
  versions.history.mockImplementation(async () => ({
    ...{ ok: true, mode: "local" },
    versions: [{ ...saved, request: `${sessionId}/${asked}` }, earlier],
  }));
  const list = () => bench.ask(members.getProjectVersionHistory, projects.activeProjectId ?? "");
  expect(await list()).toMatchObject({
    versions: [{ ...saved, request: "Write to Mona's school" }, earlier],
  });
  sessions.deleteMessagesFromTurn(sessionId, "turn-1");
  expect(await list()).toMatchObject({ versions: [saved, earlier] });
  // `toMatchObject` passes over additional fields, so a request left behind would go unnoticed
  // above. The search through the whole answer finds it.
  expect(JSON.stringify(await list())).not.toContain("Mona");
});

it("keeps versions of a folder only while nothing works in it", async () => {
  const id = bench.context.projects.activeProjectId ?? "";
  const conversation = bench.context.sessions.activeSessionId ?? "";
  const error = async (answer: Promise<{ ok: boolean; error?: string }>) => (await answer).error;

  expect(await error(bench.ask(members.saveProjectVersion, id))).toBe("VERSION_SNAPSHOT_LIMIT_REACHED");
  bench.busy.add(conversation);
  expect(await error(bench.ask(members.saveProjectVersion, id))).toBe("WORKSPACE_BUSY");
  // Reading goes on while the turn runs; only changes are refused.
  expect(await bench.ask(members.getProjectVersionHistory, id)).toMatchObject({ ok: true });
  // This folder contains `first`, where the busy conversation works. No turn runs in the outer
  // workspace itself, so the refusal comes from the overlap.
  const outer = bench.context.projects.add(bench.folder);
  expect(await error(bench.ask(members.restoreProjectVersion, outer.id, FULL_ID))).toBe("WORKSPACE_BUSY");
  bench.busy.delete(conversation);
  // Holds for one call. No turn is running any more, so this refusal stems from the service alone.
  versions.isMutating.mockReturnValueOnce(true);
  expect(await error(bench.ask(members.restoreProjectVersion, id, FULL_ID))).toBe("WORKSPACE_BUSY");
  expect(await error(bench.ask(members.restoreProjectVersion, id, "--force"))).toBe("INVALID_VERSION");
  // The id is well formed, so the call gets as far as looking for the project.
  expect(await error(bench.ask(members.restoreProjectVersion, "unknown", FULL_ID))).toBe("PROJECT_NOT_FOUND");
});
