/*
 * Checks the guardrails, the reading of a model's decision, the start conditions of a run, and the
 * making and merging of procedure cards, without a browser or a model. Most cases call the
 * functions directly with plain data. Those on the two commands go through runCommand with a JSON
 * input and compare the exit status and the output. The expected texts are exact, so a change of a
 * reason, an error code or a card's wording has to be made here too.
 */
import { expect, test } from "vitest";
import { runCommand } from "../../base/testing/index.ts";
import { autorunWebTask } from "./autorun.ts";
import { decisionToAction } from "./decision.ts";
import { distillCard } from "./distill.ts";
import { progressSignature, shouldStop, validateAction } from "./guardrails.ts";
import { distillProcedureCard } from "./procedure-card.ts";
import { emptyGraph, mergeCardIntoGraph, retrieveCards } from "./procedure-graph.ts";

const BLOCKED = "write-blocked-in-read-only";

// Each row rests on the order of checks in validateAction. "Delete draft" is confirmed, yet
// dry-run still blocks it, since that mode is checked before the confirmation. An unknown mode
// such as "full" is treated as read-only, and a type that is on no list, such as "hover", counts
// as a write. A port makes another host, so 8443 is off the allow-list.
test.each([
  ["read-only", "click", "Orders", "read"],
  ["read-only", "click", "Approve", BLOCKED],
  ["read-only", "click", "Frobnicate", BLOCKED],
  ["read-only", "click", "转账", BLOCKED],
  ["read-only", "click", "查看详情", "read"],
  ["dry-run", "click", "Transfer funds", "submit-blocked-in-dry-run"],
  ["full", "click", "同意", BLOCKED],
  ["read-only", "hover", "Orders", BLOCKED],
  ["dry-run", "fill", "Title", "authorized"],
  ["dry-run", "click", "Pay now", "submit-blocked-in-dry-run"],
  ["dry-run", "press", "Enter", "submit-blocked-in-dry-run"],
  ["dry-run", "click", "Delete draft", "submit-blocked-in-dry-run"],
  ["authorized", "click", "Cancel", "destructive-needs-confirmation"],
  ["authorized", "click", "Delete draft", "authorized"],
  ["authorized", "goto", "https://a.crm.example/", "read"],
  ["authorized", "goto", "https://crm.example:8443/", "off-allowlist-navigation"],
])("in %s a %s on %s is %s", (mode, type, label, reason) => {
  // The action has no id and no url, so the confirmation is looked up by the label, and a "goto"
  // takes its address from the target.
  const guardrails = { mode, allowedDomains: ["*.crm.example"], confirmed: new Set(["Delete draft"]) };
  expect(validateAction({ type, label, target: label }, guardrails).reason).toBe(reason);
});

test("a click is judged by what it does, whatever the model or the control calls it", () => {
  const link = {
    i: 0,
    tag: "a",
    type: "",
    name: "OK",
    isPassword: false,
    holds: null,
    href: "",
    line: "",
    posts: false,
    isNavigation: false,
  };
  // An empty kind falls back to what the tag suggests, here a click, and the address then makes it
  // a submit.
  const typeOf = (kind: string, more = {}) =>
    decisionToAction({ index: "0", kind }, [{ ...link, ...more }])?.action.type;
  expect([typeOf("read"), typeOf("click", { posts: true }), typeOf("", { href: "/order/del?id=3" })]).toEqual(
    ["click", "submit", "submit"],
  );
  // Number(null) would be 0 and would pick the first element, so a null index has to become NaN
  // before it is compared.
  expect(decisionToAction({ index: null }, [link])).toBeNull();
});

test("a run ends that sees the same page four times, or only pages that it has seen", () => {
  const stopAfter = (...paths: string[]) =>
    shouldStop(
      1,
      30,
      paths.map((path) => {
        // A path may carry, after a space, what the fields hold: "/a 1" is the page /a with "1" in
        // it.
        const [url, held = ""] = `https://crm.example${path}`.split(" ");
        return progressSignature({ url: url ?? "", title: "CRM", held });
      }),
    );
  expect(stopAfter("/a", "/a?p=2", "/a#top", "/a")).toBe("no-progress");
  // Eleven pages, of which the last new one is at index 2. The eight after it were all seen
  // before, which is just enough to stop, though no four in a row are equal.
  expect(stopAfter(..."aababababab".replace(/./g, " /$&").trim().split(" "))).toBe("no-progress");
  const goingOn = [
    ["/a", "/a", "/a"],
    ["/#/a", "/#/b", "/#/c", "/#/d"],
    ["/a", "/a 1", "/a 1,2", "/a 1,2,3"],
  ];
  for (const paths of goingOn) expect(stopAfter(...paths)).toBe("");
});

// In turn: no task at all, a task without a configured model, and a start page that new URL cannot
// parse, which throws and so ends as FATAL.
test.each([
  ["", 2, "BAD_INPUT"],
  [{ task: "Export", url: "https://crm.example" }, 3, "MODEL_UNAVAILABLE"],
  [{ task: "Export", url: "crm" }, 1, "FATAL"],
])("a run with the input %j does not start", async (input, status, code) => {
  const ran = await runCommand(autorunWebTask, { input });
  expect([ran.status, JSON.parse(ran.stderr).code]).toEqual([status, code]);
});

test("a card keeps the procedure, and nothing personal or brittle", async () => {
  const steps = [
    { observation: { url: "https://crm.example", title: "Home" }, action: { type: "goto" } },
    {
      action: { type: "type", label: "Name #user > .field", value: "Alice" },
      feedback: { error: "Call 138 0013 8000" },
    },
    {
      action: { type: "click", role: "button at (120, 340)" },
      feedback: { success: "Saved, Bearer abc.def" },
    },
  ];
  const input = { instruction: "Invite alice@crm.example", steps, finalState: { success: true } };
  expect(JSON.parse((await runCommand(distillCard, { input })).stdout)).toMatchObject({
    id: "invite-email",
    preconditions: [expect.any(String), "start from: Home"],
    steps: [
      { order: 1, action: "navigate" },
      { order: 2, action: "fill", note: "enter the Name value <task-provided>" },
      { order: 3, note: "click button" },
    ],
    completionCriteria: ["Saved, Bearer <token>"],
    recovery: ['if "Call <phone>" appears, re-check the preceding Name and retry'],
    provenance: { success: true },
  });
  expect((await runCommand(distillCard, { input: "{" })).status).toBe(1);
});

test("a graph merges equal cards, relates those of one intent, and keeps Chinese intents apart", () => {
  // Frozen, so that a merge which assigned to the first graph's own members would throw instead of
  // passing unnoticed.
  let graph = Object.freeze(emptyGraph());
  const add = (instruction: string, ...types: string[]) => {
    const merged = mergeCardIntoGraph(
      graph,
      distillProcedureCard({ instruction, steps: types.map((type) => ({ action: { type } })) }),
    );
    graph = merged.graph;
    return `${merged.action} ${merged.nodeId}`;
  };
  expect([
    add("Export report!", "fill"),
    add("export  report", "fill"),
    add("Export report", "fill", "click"),
    add("Export report", "click"),
    add("导出月度报表", "click"),
    add("提交请假申请", "click"),
  ]).toEqual([
    "add export-report",
    "merge export-report",
    "specialize export-report-2",
    "alternative export-report-3",
    "add 导出月度报表",
    "add 提交请假申请",
  ]);
  expect(graph.nodes[0]?.card.provenance?.runs).toBe(2);
  expect(graph.edges.map(({ from, kind }) => `${from} ${kind}`)).toEqual([
    "export-report specialize",
    "export-report alternative",
  ]);
  expect(retrieveCards(graph, "我要请假").map(({ id }) => id)).toEqual(["提交请假申请"]);
  expect(retrieveCards(graph, "a report", { limit: 1 }).map(({ id }) => id)).toEqual(["export-report"]);
});
