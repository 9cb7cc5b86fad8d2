import { expect, it } from "vitest";
import { bash, call } from "../evidence-fixture.ts";
import { buildEvidenceGraph } from "./evidence-graph.ts";
import { buildEvidenceReplayBundle } from "./replay-bundle.ts";
import type { FinishedTurn } from "./turn-steps.ts";

const turn: FinishedTurn = {
  turnId: "t",
  terminal: "turn.completed",
  user: { text: "Do it", files: null },
  tools: [
    call("task", { description: "Look around" }),
    { ...bash(`${"x ".repeat(105)}https://ann:hunter2hunter2hunter2@a.example/`), parentToolUseId: "task" },
    { ...call("write", { content: "y".repeat(100_000) }), parentToolUseId: "gone" },
  ],
  fileChanges: [
    {
      ...{
        turnId: "t",
        toolId: "write",
        filePath: "/w/a",
        fileName: "a",
        status: "added",
        originalContent: null,
      },
      diff: Array(81).fill({ type: "add", content: "y" }),
      stats: { adds: 81, dels: 0 },
    },
  ],
  artifacts: [],
  meta: {
    evidenceGate: {
      ok: true,
      required: true,
      strongClaim: true,
      hasEvidence: true,
      reason: "",
      advisoryReasons: ["a", "b"],
    },
  },
};

it("draws who did what, and the gap that the gate noted", () => {
  const { nodes, edges } = buildEvidenceGraph(turn);
  expect(edges.filter(({ type }) => type !== "used_tool").map(({ from, to }) => `${from} > ${to}`)).toEqual([
    "turn:t > subagent:task",
    "subagent:task > tool:bash",
    "turn:t > subagent:gone",
    "subagent:gone > tool:write",
    "turn:t > file:/w/a",
    "turn:t > evidence_gap:t",
  ]);
  expect(nodes.at(-1)?.label).toBe("a, b");
});

it("keeps both views small and free of passwords, also of one that a cut would split", () => {
  const bundle = buildEvidenceReplayBundle(turn);
  expect(bundle.items.find(({ kind }) => kind === "file_change")?.replay).toMatchObject({
    diffPreview: Array(80).fill("+y"),
    diffTruncated: true,
  });
  const stored = JSON.stringify([buildEvidenceGraph(turn), bundle]);
  expect(stored).not.toContain("hunter");
  expect(stored.length).toBeLessThan(8000);
});
