import { expect, test } from "vitest";
import { createCapabilities } from "../../capabilities/index.ts";
import { ownerScopeFromPrincipal } from "../../identity/index.ts";
import { issueRuntimeIdentity } from "../../runtime-identity/token.ts";
import { loadBundledRegistry } from "../../skills/index.ts";
import { connectTo } from "../client-fixture.ts";
import { createToolBrokerMcpServer } from "./server.ts";

const secret = "s".repeat(32);
const ids = { workspaceId: "w", projectId: "w", sessionId: "c", turnId: "t", attemptId: "a" };
const principalId = ownerScopeFromPrincipal("device:mine") ?? "";
const daily = { type: "daily", hour: 8, minute: 30 } as const;
const summary = {
  id: "sum",
  title: "Summary",
  prompt: "Sum up",
  schedule: daily,
  sessionId: "c",
  enabled: true,
};

async function setUp() {
  const { call } = await connectTo(
    createToolBrokerMcpServer({
      context: { platformOnly: true },
      registryDeps: {
        capabilities: createCapabilities({ loadBundledRegistry }),
        readTasks: async () => [
          { ...summary, ownerPrincipal: "device:mine" },
          { ...summary, id: "other", ownerPrincipal: "user:other" },
        ],
      },
      runtimeIdentity: { secret, isRevoked: () => false },
    }),
  );
  const token = issueRuntimeIdentity({ ...ids, principalId }, { secret, audience: "tool-broker" });
  return (tool: string, args: object = {}) => call(tool, { ...args, __tovixRuntimeToken: token });
}

test("the agent sees the tasks of its user only, and proposes a change of one of them", async () => {
  const call = await setUp();
  expect((await call("tovix_schedule_list")).tasks).toMatchObject([
    { taskId: "sum", when: "Daily at 08:30", state: "on", runsInThisConversation: true },
  ]);
  const later = { ...daily, hour: 9, minute: 15 };
  expect(await call("tovix_schedule_card", { taskId: "sum", schedule: later })).toMatchObject({
    ok: true,
    proposal: { taskId: "sum", title: "Summary", prompt: "Sum up", schedule: later },
  });
  const ofOpenCard = { taskId: "open", prompt: "Sum up", schedule: later };
  expect(await call("tovix_schedule_card", ofOpenCard)).toMatchObject({
    when: "Daily at 09:15",
    proposal: ofOpenCard,
  });
  expect(await call("tovix_schedule_card", { taskId: "open", withdraw: true })).toMatchObject({
    proposal: { taskId: "open", withdraws: true },
  });
  for (const wrong of [
    { taskId: "other", remove: true },
    { remove: true },
    { taskId: "open", schedule: later },
  ])
    expect(await call("tovix_schedule_card", wrong)).toMatchObject({ error: "TASK_NOT_FOUND" });
});

test("a card that could not run, or may come too late, says so", async () => {
  const call = await setUp();
  const card = (schedule: object) => call("tovix_schedule_card", { prompt: "Turn off the stove", schedule });
  expect(await card({ type: "once", at: "2020-01-01T07:00:00" })).toMatchObject({
    error: "TIME_HAS_PASSED",
    hint: expect.stringMatching(/^It is \d{4}-/),
  });
  expect(await card({ type: "yearly" })).toMatchObject({ error: "INVALID_SCHEDULE" });
  const noteFor = async (minutes: number) => {
    const at = new Date(Date.now() + minutes * 60_000).toISOString();
    return (await card({ type: "once", at })).note;
  };
  expect(await noteFor(5)).toMatch(/It is \d{4}-.*too late/);
  expect(await noteFor(90)).not.toContain("too late");
});
