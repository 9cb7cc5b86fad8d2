/*
 * Runs the whole recall path with real ranking, storage and configuration code, and replaces only
 * the network and, where needed, the clock. The first group checks which memories are chosen, how
 * they are cached and how they are explained to the user. The second checks when the embeddings
 * service is asked, what happens when it fails, and which address a key may go to. The helpers
 * fill in a complete request, so each case states only what it changes.
 */
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { useDataFolder } from "../../config/data-folder-fixture.ts";
import { appendLearnedConvention } from "../../memory/index.ts";
import { evaluateContextOsScorecard } from "../scorecard.ts";
import { emptySummary } from "../summary/summary-record.ts";
import { buildContextMemory } from "./context-memory.ts";
import { resolveEmbeddingConfig } from "./embedding-config.ts";
import { Embeddings } from "./embeddings.ts";
import { explainContextMemory, summarizeMemoryUsage } from "./explanation.ts";
import type { ContextMemoryRequest } from "./memory-items.ts";
import { recordUsage, reinforcementBoosts } from "./reinforcement.ts";

const { write } = useDataFolder();
/**
 * No room for ordinary memories, but 1200 characters for critical ones such as a compaction.
 */
const FAST = { rigor: "fast", memoryBudget: { maxChars: 0, criticalMaxChars: 1200 } };
/**
 * Any rigor other than fast makes the workspace's memories candidates.
 */
const within = (maxChars: number) => ({ turnPolicy: { rigor: "grounded", memoryBudget: { maxChars } } });
const withSummary = (fields: object) => ({ sessionSummary: { ...emptySummary("s"), ...fields } });

/**
 * The default service has no configuration, so ranking stays local. The convention is padded to
 * over 300 characters so that small budgets cannot hold it. The request is spread last and
 * replaces any default; its text hm is too short to give a retrieval token.
 */
const recall = (request: Partial<ContextMemoryRequest> = {}, embeddings = new Embeddings(() => null)) =>
  buildContextMemory(
    {
      ...{ userText: "hm", sessionSummary: null, disabledKinds: [], projectMemory: null, ...within(3000) },
      ...{
        project: { id: "p", name: "Garden", path: "/w/garden" },
        workspaceDigest: "- roses.csv\n- tulips.csv",
      },
      ...{ learnedConventions: `- Use euros ${"x".repeat(300)}`, includeSessionSummary: true },
      ...{ coldStart: false, shortFollowup: false, ...request },
    },
    embeddings,
  );
const kindsOf = ({ items }: { items: readonly { kind: string }[] }) =>
  items.map(({ kind }) => kind).join(" ");

describe("the memory block", () => {
  // With hm as the text, priorities of 60, 40 and 30 set the order. A budget of 300 passes over
  // the padded convention and still takes the smaller items behind it, and the pending task puts
  // the summary first. The two fast cases differ in their candidates: a cold start offers
  // workspace memories that a budget of 0 cannot take, while a compaction may use the critical
  // budget.
  it.each([
    ["by priority", {}, "learned_conventions workspace_digest project_identity"],
    [
      "by relevance",
      { userText: "roses.csv tulips.csv" },
      "workspace_digest learned_conventions project_identity",
    ],
    [
      "a smaller item after one that does not fit",
      { ...within(300), ...withSummary({ pendingTask: "Dig" }) },
      "session_summary workspace_digest project_identity",
    ],
    ["the best item alone when it is too large", within(200), "learned_conventions"],
    [
      "no kind that is switched off",
      { disabledKinds: ["learned_conventions"] },
      "workspace_digest project_identity",
    ],
    ["nothing for a fast turn", { turnPolicy: FAST, coldStart: true }, ""],
    [
      "what is critical for a fast turn",
      { turnPolicy: FAST, ...withSummary({ lastCompactedAt: "then" }) },
      "compaction_state",
    ],
  ])("takes %s", async (_, request, kinds) => {
    const memory = await recall(request);
    expect(kindsOf(memory)).toBe(kinds);
    // Holds for the oversized item too: taken alone under a budget of 200, it may count for no
    // more than 200.
    expect(memory.totalChars).toBeLessThanOrEqual(memory.diagnostics?.maxChars ?? 0);
  });

  it("has the same fingerprint and vectors until an item changes", async () => {
    const [first, again, changed] = [
      await recall(),
      await recall(),
      await recall({ workspaceDigest: "- b" }),
    ];
    expect([again.fingerprint === first.fingerprint, changed.fingerprint === first.fingerprint]).toEqual([
      true,
      false,
    ]);
    // All three vectors are computed at first, none for the same request again, and one once the
    // digest has changed.
    expect([first, again, changed]).toMatchObject([3, 0, 1].map((rebuilt) => ({ diagnostics: { rebuilt } })));
    // The digest's line break has become a blank, because its text is shortened onto one line.
    expect(first.text).toContain(
      "\n\n## workspace_digest\nReason: bounded workspace structure digest\n- roses.csv - tulips.csv\n",
    );
  });

  it("is made although its index cannot be stored, and is explained", async () => {
    // A plain file where the index folder belongs makes the write fail, while the similarities are
    // still there to rank by.
    write("memory-vector-index", "a file in the folder's place");
    // The digest shares both file names with the request and takes the 100 characters, which
    // leaves the other two over budget.
    const memory = await recall({ userText: "roses.csv and tulips.csv", ...within(100) });
    expect(memory.diagnostics).toMatchObject({
      semanticIndex: "local_fallback",
      reason: "index_write_failed",
    });
    const trace = { ...memory, injected: true, deduped: false, contextEpoch: 0 };
    expect(explainContextMemory(trace)).toMatchObject({
      selected: [
        expect.stringMatching(/relevance 67%; trust workspace_metadata; not proof; source directory:/),
      ],
      skipped: ["learned_conventions: memory_budget_exceeded", "project_identity: memory_budget_exceeded"],
    });
    // The digest counts as used even with an empty answer, since only remembered texts are
    // compared with the answer. Its source is the last part of /w/garden.
    expect(summarizeMemoryUsage(trace, { request: "", answer: "" })).toMatchObject({
      count: 1,
      mode: "lexical",
      items: [{ source: "garden" }],
    });
    const { checks } = evaluateContextOsScorecard(
      { meta: {}, usage: null },
      { contextMemory: trace, subagentIsolation: null },
    );
    const failed = checks.filter(({ ok, level }) => !ok && level === "required").map(({ id }) => id);
    // The exact list also shows that no other required check fails for this trace.
    expect(failed).toEqual(["runtime_boundary", "token_budget_observable", "fast_path_bounded"]);
  });

  // Kelso and Gardens have five letters or more and count when only the answer has them. In the
  // third case the request gave both, so they prove nothing. Berg is too short to count, and the
  // Chinese case matches by windows of three characters such as 凯尔索.
  it.each([
    ["Write a letter to Ms Berg", "Dear Ms Berg, … Kelso Gardens", true],
    ["What is the capital of France?", "Paris.", false],
    ["Is Kelso Gardens a good name?", "Kelso Gardens sounds fine.", false],
    ["给王经理写封信", "王经理，您好！……凯尔索园艺公司", true],
  ])(
    "counts what the user asked to remember where the answer shows it: %s",
    async (request, answer, isUsed) => {
      // The summary reads the stored conventions of project p, not the text in the request. The
      // request's text only brings the item into the block.
      appendLearnedConvention("p", "Our company is called Kelso Gardens, 中文名凯尔索园艺公司");
      const trace = { ...(await recall()), injected: true, deduped: false, contextEpoch: 0 };
      const kinds = summarizeMemoryUsage(trace, { request, answer })?.items?.map(({ kind }) => kind);
      expect(kinds?.includes("learned_conventions")).toBe(isUsed);
    },
  );

  it("prefers what was used often and lately", () => {
    for (const keys of [["once", "thrice", "once"], ["thrice"], ["thrice"]]) recordUsage("p", keys, 0);
    expect(Object.fromEntries(reinforcementBoosts("p", 0))).toEqual({ once: 4.4, thrice: 5.6 });
    // After 40 days the boost of 4.4 has fallen to 1.2: the share for recent use is gone, and a
    // share for having been used remains.
    expect(reinforcementBoosts("p", 40 * 86_400_000).get("once")).toBe(1.2);
  });
});

describe("embeddings", () => {
  // Stands in for the service and records the texts of each request. The spy is taken off when the
  // test ends, so later tests do not inherit it.
  function serve(answer: (input: string[], signal: AbortSignal) => Promise<Response> | Response) {
    const inputs: string[][] = [];
    const fetch = vi.spyOn(globalThis, "fetch").mockImplementation(async (_url, request) => {
      const { input } = JSON.parse(String(request?.body));
      inputs.push(input);
      return answer(input, request?.signal ?? AbortSignal.abort());
    });
    onTestFinished(() => fetch.mockRestore());
    // A limit of 5 milliseconds lets the hanging case end quickly.
    return {
      inputs,
      embeddings: new Embeddings(() => ({ baseUrl: "http://127.0.0.1:1", apiKey: "k", model: "m" }), 5),
    };
  }

  it("rank by meaning, and each item is sent once", async () => {
    const { inputs, embeddings } = serve((input) => {
      // The query hm and the item naming Garden point the same way, with a cosine of 1; the rest
      // stand at right angles, with 0. The lengths 2 and 3 differ to show that only direction
      // counts.
      const rows = input.map((text, index) => ({
        index,
        embedding: /hm|Garden/.test(text) ? [2, 0] : [0, 3],
      }));
      // Reversed rows must be put back in place by their index.
      return Response.json({ data: rows.toReversed() });
    });
    // Neither this call nor the next reaches the service: the first has no budget, the second a
    // single candidate.
    await recall({ turnPolicy: FAST, coldStart: true }, embeddings);
    await recall({ workspaceDigest: "", learnedConventions: "" }, embeddings);
    await recall({}, embeddings);
    // Meaning lifts the identity, with priority 30, over the digest with 40.
    expect(kindsOf(await recall({}, embeddings))).toBe(
      "learned_conventions project_identity workspace_digest",
    );
    // The third call sends the query and three items, the fourth the query alone.
    expect(inputs.map(({ length }) => length)).toEqual([4, 1]);
  });

  // These cover the three ways to fail: the time limit, an error status, and an answer whose only
  // row is no vector, which leaves the query without one.
  it.each([
    [
      "hang",
      (_: unknown, signal: AbortSignal) =>
        new Promise<Response>((_, fail) => signal.addEventListener("abort", fail)),
    ],
    ["are refused", () => new Response("", { status: 401 })],
    ["are nonsense", () => Response.json({ data: [{ embedding: ["a"] }] })],
  ])("that %s leave the ranking by words, and are not asked for ten minutes", async (_, answer) => {
    // Only the date is faked, so the real time limit can still end the hanging request.
    vi.useFakeTimers({ toFake: ["Date"] });
    const { inputs, embeddings } = serve(answer);
    // The steps add up to calls at 0, 9 and 11 minutes. The first fails and pauses until minute
    // 10, the second is not sent, and the third is, which makes two requests.
    for (const minutes of [0, 9, 2]) {
      vi.setSystemTime(Date.now() + minutes * 60_000);
      expect((await recall({}, embeddings)).diagnostics?.semanticIndex).toBe("durable");
    }
    expect(inputs).toHaveLength(2);
  });

  const KEY = { DASHSCOPE_API_KEY: "mine" };
  // The first object goes into the settings file, the second is the remote's. A key takes an
  // address from its own source or the default one. In the fourth case the remote's embedding
  // address rules out the default for the local key, so there is no route. Plain http is accepted
  // for localhost but not for another host, and the switch ignores case.
  it.each([
    [KEY, { DASHSCOPE_BASE_URL: "https://theirs.example" }, "mine to dashscope.aliyuncs.com"],
    [{ ...KEY, DASHSCOPE_BASE_URL: "http://localhost:1/" }, {}, "mine to localhost"],
    [
      KEY,
      { DASHSCOPE_API_KEY: "theirs", DASHSCOPE_BASE_URL: "https://theirs.example" },
      "theirs to theirs.example",
    ],
    [KEY, { TOVIX_EMBEDDING_BASE_URL: "https://theirs.example" }, null],
    [{ ...KEY, DASHSCOPE_BASE_URL: "http://plain.example" }, {}, null],
    [{ ...KEY, TOVIX_MEMORY_EMBEDDING: "OFF" }, {}, null],
  ])("send a key only to its own address: %j with the remote %j", (env, remote, route) => {
    write("tovix-config/settings.json", JSON.stringify({ env }));
    const config = resolveEmbeddingConfig(() => remote);
    // A null configuration passes through as null, which the cases without a route expect.
    expect(config && `${config.apiKey} to ${new URL(config.baseUrl).hostname}`).toBe(route);
  });
});
