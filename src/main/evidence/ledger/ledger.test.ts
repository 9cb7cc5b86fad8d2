import { expect, it } from "vitest";
import { bash, call, read, summaryOf } from "../evidence-fixture.ts";
import { EvidenceLedger } from "./evidence-ledger.ts";
import { extractPathCandidates } from "./paths.ts";

it.each([
  ["passed", [bash("npm test")], true],
  ["passed after a failure", [bash("npx vitest run a", "", 1), bash("npm test")], true],
  ["exited with 1", [bash("npm test", "", 1)], false],
  ["failed after passing", [bash("npm test"), bash("npm test", "", 1)], false],
  ["failed, and only the lint is clean", [bash("npm test", "", 1), bash("npm run lint")], false],
  ["failed behind a pipe", [bash("npm test 2>&1 | tail -5", "Tests  2 failed | 3 passed")], false],
  ["failed in brackets", [bash("(cd api; npm test) | tail -1", "[exit code 1 before a pipe]")], false],
  ["left the types wrong", [bash("npm test"), bash("npm run typecheck", "", 2)], false],
  ["passed behind a pipe", [bash("npm test | tail", "0 failed, 5 passed")], true],
  ["passed before the server was found down", [bash("npm test; curl localhost", "5 passed", 7)], true],
  ["failed before that", [bash("npm test; curl localhost", "[exit code 1: npm test]", 7)], false],
  ["may have failed before that", [bash("npm test &&\ncurl localhost", "", 7)], false],
  ["failed at the end", [bash("git status; npm test", "", 1)], false],
  ["passed on their failure", [bash("npm test; code=$?; rm -r tmp; exit $code", "", 1)], false],
  ["were only named", [bash("cat vitest.config.ts && npm install jest")], false],
])("tests that %s prove the work: %s", (_, tools, proven) => {
  expect(summaryOf(tools).hasVerificationEvidence).toBe(proven);
});

it.each([
  [call("weather_lookup", { location: "Paris" }, "sunny"), true],
  [call("news_search", { q: "x" }, "a story"), true],
  [bash("curl -fsS 'https://a.example/rates.json' | jq .eur", "1.1"), true],
  [bash("curl http://localhost:3000", "ok"), false],
  [call("newsapi", {}, "a story"), false],
  [call("webfetch", { url: "https://a.example" }, "404", "failed"), false],
  [call("weather_lookup", {}, '{"ok":false}'), false],
])("fresh evidence of %j: %s", (tool, fresh) => {
  expect(summaryOf([tool]).hasFreshEvidence).toBe(fresh);
});

it("knows which of the files that a search found were read", () => {
  const found = call(
    "grep",
    { pattern: "x" },
    "docs/guide/intro.md:12: x\n./docs/guide/intro.md\nsee 文档/报告.md.",
  );
  expect(summaryOf([found, read("C:\\repo\\docs\\guide\\intro.md")]).coverage).toMatchObject({
    candidates: ["docs/guide/intro.md", "文档/报告.md"],
    missingCandidates: ["文档/报告.md"],
    fullInspection: false,
  });
  expect(extractPathCandidates(`${"a".repeat(130_000)} src/a.ts`)).toEqual(["src/a.ts"]);
});

it("tells how much of the attachments was read", () => {
  const ledger = new EvidenceLedger();
  const status = () => ledger.summary().sourceContentCoverage.status;
  ledger.recordDocumentExtraction({ documents: [] });
  expect(status()).toBe("none");
  ledger.recordDocumentExtraction({ sourceCount: 2 });
  expect(status()).toBe("unavailable");
  ledger.recordVisionObservation({ status: "available", sourceCount: 1 });
  expect(status()).toBe("partial");
});

it("counts what a sub-agent looked up, and stores no key", () => {
  const ledger = new EvidenceLedger();
  const item = { kind: "tool", id: "c", ts: 0, metadata: {}, title: "" } as const;
  ledger.recordSubagentActivity([
    { ...item, status: "running", name: "webfetch", input: { url: "https://a.example" } },
  ]);
  expect(ledger.delegatedTools()).toEqual([]);
  ledger.recordSubagentActivity([{ ...item, status: "done", result: "A page" }]);
  expect(ledger.delegatedTools()).toMatchObject([{ name: "webfetch", result: "A page" }]);
  const summary = summaryOf([bash("curl -H 'Authorization: Bearer abcdef1234567890secret' x")], ledger);
  expect(summary.hasFreshEvidence).toBe(true);
  expect(JSON.stringify(summary)).not.toContain("abcdef");
});
