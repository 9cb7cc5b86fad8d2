/*
 * Drives the two hook channels against a runtime kept in a map and a config store whose write can
 * be made to fail. The steps share that map and run in order: two declarations that fail, one that
 * succeeds, then two removals of the same id. Each step relies on what the one before left in the
 * map.
 */
import { expect, test, vi } from "vitest";
import { assistantMembers, type PublicHook } from "../../shared/channels/index.ts";
import { CodedError } from "../store/tasks/index.ts";
import { type AgentRuntimeChannelContext, registerAgentRuntimeChannels } from "./agent-runtime.ts";
import { ConversationBench } from "./conversations-fixture.ts";

const bench = new ConversationBench();
const members = assistantMembers.agentRuntime;

test("a hook that can't be declared or kept leaves the former one in force", async () => {
  const hooks = new Map<string, PublicHook>([["a", { id: "a", type: "command" }]]);
  const upsert = vi.fn();
  const runtime = {
    list: () => [...hooks.values()],
    register(declaration: Readonly<Record<string, unknown>>) {
      // Thrown before the map is touched, so this refusal leaves no new entry to undo.
      if (!declaration.type) throw new CodedError("PUBLIC_HOOK_TYPE_INVALID");
      const hook = { ...declaration, id: String(declaration.id) };
      hooks.set(hook.id, hook);
      return hook;
    },
    unregister: (id: string) => hooks.delete(id),
  };
  const { context } = bench.open();
  const publicHooks = { runtime, config: { upsert, remove: () => false } };
  registerAgentRuntimeChannels({ ...context, publicHooks } as unknown as AgentRuntimeChannelContext);

  const declare = (type?: string) => bench.ask(members.upsertHook, { id: "a", type });
  expect(await declare()).toMatchObject({ ok: false, error: "PUBLIC_HOOK_TYPE_INVALID" });
  // Fails a single time, and only after the runtime has taken the new hook, which is the later of
  // the two points where a replacement can break.
  upsert.mockImplementationOnce(() => {
    throw new Error("disk full");
  });
  expect(await declare("http")).toMatchObject({
    ok: false,
    error: "PUBLIC_HOOK_INVALID",
    detail: "disk full",
  });
  expect([...hooks.values()]).toEqual([{ id: "a", type: "command" }]);
  expect(await declare("http")).toEqual({ ok: true, hook: { id: "a", type: "http" } });
  // The config stub answers false to both removals, so `removed` follows the map's delete alone:
  // true, then false.
  expect(await bench.ask(members.removeHook, "a")).toEqual({ ok: true, removed: true });
  expect(await bench.ask(members.removeHook, "a")).toEqual({ ok: true, removed: false });
});
