/*
 * Checks the capability module from its text rules up to finished plans and context. The first two
 * tables call the fact and hint functions directly; the others go through an instance in which
 * three skills count as installed. A second instance has a registry that throws, which separates
 * the pack rules from skill scoring.
 */
import { expect, test } from "vitest";
import { loadBundledRegistry } from "../skills/index.ts";
import { hintMatcher } from "./hints.ts";
import { createCapabilities } from "./index.ts";
import { queryFacts } from "./query-facts.ts";

/**
 * Guides exist for these three alone; any other skill in the graph has a null guide path, and the
 * context gives it no line.
 */
const INSTALLED = ["tovix-office-intent", "tovix-runtime-packs", "tovix-pdf"];
const capabilities = createCapabilities({
  loadBundledRegistry,
  findInstalledGuide: (id) => (INSTALLED.includes(id) ? `/skills/${id}/SKILL.md` : null),
});
/**
 * An empty name means no attachment at all, not a file without a name.
 */
const request = (text: string, name = "") => ({ text, files: name ? [{ name }] : [] });

test.each([
  ["convert this picture to webp", "a.png", { image: true, runtime: true, creativeCreate: false }],
  ["帮我分析这份表格", "", { xlsx: true, spreadsheetAnalysis: true }],
  ["build a landing page", "", { appCreate: true, browserQa: true, web: true, uiQuality: true }],
  ["总结这份合同", "REPORT.PDF", { pdf: true, readSummary: true, evidenceLookup: false, docx: true }],
  ["内容说明", "", { readSummary: true }],
  ["x\n客户\n回复\ny", "", { mail: false }],
  ["a boat", "", { web: false }],
])("the facts of %j with %j", (text, name, facts) => {
  // Only the listed facts are compared. "a boat" holds "oa" but not as a word of its own, and 客户
  // and 回复 on separate lines do not make a pair.
  expect(queryFacts(request(text, name))).toMatchObject(facts);
});

test.each([
  ["remove bg", "Remove the background, please", true],
  ["resize library", "libraries for resizing", true],
  ["去背景", "请帮我去背景", true],
  ["go to", "go to it", false],
  ["chart", "a charter", false],
])("the hint %j and the text %j", (hint, text, matches) => {
  // "libraries for resizing" becomes "library for resize", so both words of the hint occur. In "go
  // to" each word is shorter than three letters, which leaves nothing to match and gives false.
  expect(hintMatcher(text)(hint)).toBe(matches);
});

test.each([
  ["帮我分析这份表格", "", "tovix-excel-data-analysis"],
  ["build a landing page", "", "tovix-app-builder"],
  ["总结这份合同", "a.pdf", "tovix-pdf"],
  ["create a deck for the board", "", "tovix-pptx"],
  ["convert this picture to webp", "a.png", "tovix-runtime-packs"],
])("%j with %j leads to %s", (text, name, id) => {
  const recommended = capabilities.recommendSkillCapabilityGraph({ ...request(text, name), maxSkills: 3 });
  expect(recommended.map((node) => node.id)).toContain(id);
});

test("the context names guides that can be read, keeps its budget, and is not given for a greeting", () => {
  const context = capabilities.compactCapabilityContext({ text: "read the pdf" });
  expect(context).toMatch(/- tovix-pdf .* guide=\/skills\/tovix-pdf\/SKILL\.md\n/);
  expect(context).not.toContain("tovix-document-query");
  expect(capabilities.compactCapabilityContext({})).toMatch(
    /skills\):\n- tovix-office-intent .*\n- tovix-runtime-packs /,
  );
  const forAnything = capabilities.compactCapabilityContext({ text: "弄一下", files: [{ name: "a.txt" }] });
  expect(forAnything).toContain("read the guide of its kind:\n- /skills/tovix-pdf/SKILL.md\n");
  // A limit of 100 is raised to 500, and the marker is counted within those 500.
  const cut = capabilities.compactCapabilityContext({ text: "read the pdf", maxChars: 100 });
  expect([cut.length, cut.split("\n").at(-1)]).toEqual([500, "[capabilities truncated]"]);
  expect(
    ["你好", "What is the capital of France?", "an app"].map((text) =>
      capabilities.shouldInjectCapabilityContext({ text }),
    ),
  ).toEqual([false, false, true]);
});

const withoutRegistry = createCapabilities({
  loadBundledRegistry() {
    throw new Error("unreadable");
  },
});

test.each([
  ["open localhost:3000", "", ["web-automation"], []],
  ["summarise it", "a.pdf", [], ["large-document", "pro-pdf"]],
  ["the PDF table structure is broken", "", ["pro-pdf"], ["large-document"]],
  ["compress it", "a.mp4", ["ffmpeg"], []],
  ["compress the pdfs", "", [], []],
])("the packs for %j with %j need no registry", (text, name, requiredPackIds, enhancementPackIds) => {
  // "compress the pdfs" needs nothing: the pdf rule wants the whole word, and a bare "compress"
  // counts only with a media file attached.
  const plan = withoutRegistry.planCapabilityReadiness(request(text, name));
  expect(plan).toMatchObject({ requiredPackIds, enhancementPackIds, source: "baseline" });
});

test.each([
  ["installedPackIds", "ready"],
  ["installingPackIds", "preparing"],
  ["unavailablePackIds", "degraded"],
])("a required pack among the %s makes the plan %s", (state, status) => {
  // The computed key comes last in the object and replaces one of the three empty sets.
  const none = new Set<string>();
  const packs = {
    installedPackIds: none,
    installingPackIds: none,
    unavailablePackIds: none,
    [state]: new Set(["ffmpeg"]),
  };
  const plan = { requiredPackIds: ["ffmpeg"], enhancementPackIds: ["pro-pdf"] };
  expect(capabilities.resolveCapabilityReadiness(plan, packs)).toMatchObject({
    status,
    missingRequiredPackIds: [],
  });
});
