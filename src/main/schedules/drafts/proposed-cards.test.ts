import { expect, it } from "vitest";
import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { cardOfProposal, createProposalObserver } from "./proposed-cards.ts";

const call = (id: string, name: string, result: unknown) =>
  [
    { type: "tool.started", payload: { id, name } },
    { type: "tool.done", payload: { id, status: "done", result: { content: JSON.stringify(result) } } },
  ] as unknown as RuntimeEvent[];

it("makes a card of each sound call of the agent's tool, and of nothing else", () => {
  const taken: unknown[] = [];
  const observe = createProposalObserver((...given) => taken.push(given));
  const proposal = { title: "Rent", prompt: "Pay the rent", schedule: { type: "daily", hour: 9 } };
  observe("s", call("1", "tovix_tb_tovix_schedule_card", { ok: true, proposal }));
  observe("s", call("2", "tovix_tb_tovix_schedule_card", { ok: false, error: "INVALID_SCHEDULE" }));
  observe("s", call("3", "somebody_tovix_schedule_card", { ok: true, proposal }));
  expect(taken).toEqual([["s", proposal]]);

  const [first, second, lost] = ["4", "5", "6"].map((id) =>
    call(id, "tovix_tb_tovix_schedule_card", { ok: true, proposal: { title: id } }),
  );
  observe(
    "s",
    [lost, first, second].flatMap((events) => events?.[0] ?? []),
  );
  observe(
    "s",
    [second, first].flatMap((events) => events?.[1] ?? []),
  );
  observe("s", [{ type: "assistant.final", payload: {} }] as unknown as RuntimeEvent[]);
  expect(taken.slice(1)).toEqual([
    ["s", { title: "4" }],
    ["s", { title: "5" }],
  ]);

  const stateOf = (id: string) => (id === "t" ? "made" : id === "open" ? "offered" : "unknown");
  const scope = { sessionId: "s", projectId: "p", stateOf } as const;
  expect(cardOfProposal({ ...proposal, taskId: "t", removes: true }, scope, Date.now())).toMatchObject({
    status: "pending",
    source: "agent",
    change: { taskId: "t", removes: true },
    draft: { prompt: "Pay the rent", scheduleText: "Daily at 09:00", sessionId: "s" },
  });
  expect(cardOfProposal({ ...proposal, schedule: {} }, scope, Date.now())).toBeNull();
  expect(cardOfProposal({ ...proposal, taskId: "gone", removes: true }, scope, Date.now())).toBeNull();
  const taskIdOf = (taskId: string) => cardOfProposal({ ...proposal, taskId }, scope, Date.now())?.taskId;
  expect(["open", "made up"].map(taskIdOf)).toEqual(["open", undefined]);
});
