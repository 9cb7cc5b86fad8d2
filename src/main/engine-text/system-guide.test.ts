/*
 * Checks how a guide is fitted into a character limit, and how a request is scored against a
 * section. One sample guide serves most cases: its sections differ in size and title so that each
 * limit forces another choice between keeping, shortening and leaving out.
 */
import { expect, test } from "vitest";
import { intentOverlapScore } from "./intent-relevance.ts";
import { TRUNCATION_NOTICE, truncateSystemGuidance } from "./system-guide.ts";

const section = (title: string, words: string, times: number) =>
  `## ${title}\n\n${words.repeat(times).trim()}`;

/**
 * The appendix alone exceeds 7,600 characters, so no limit used below has room for it unless the
 * guide fits whole. "Tool Protocols" differs from a guardrail by its last letter and must rank as
 * ordinary.
 */
const GUIDE = [
  "You are the agent.",
  section("Spreadsheets", "cells and formulas ", 20),
  section("Mail", "letters and replies ", 20),
  section("Huge appendix", "more of everything ", 400),
  section("Tool Protocol (compact)", "call tools well ", 60),
  section("Large Input Protocol", "read in slices ", 20),
  section("Tool Protocols", "not a guardrail ", 10),
].join("\n\n");

test("a guide that fits is sent as it is", () => {
  // The guide's own length still fits, and limits that are not positive numbers mean no limit.
  for (const limit of [GUIDE.length, undefined, "none", "0", -1]) {
    expect(truncateSystemGuidance(` ${GUIDE}\n`, limit)).toBe(GUIDE);
  }
});

test("guardrails come first, then what the request is about, then the names of the rest", () => {
  const fitted = truncateSystemGuidance(GUIDE, "2900", { intentText: "write letters and replies" });
  const headings = fitted.split("\n").filter((line) => line.startsWith("## "));
  expect(headings).toEqual([
    "## Tool Protocol (compact)",
    "## Large Input Protocol",
    "## Mail",
    "## Spreadsheets",
    "## Tool Protocols",
  ]);
  expect(fitted.startsWith("You are the agent.\n\n## Tool")).toBe(true);
  expect(fitted).toContain("input limit: Huge appendix. Ask");
  expect(fitted.endsWith(`\n\n${TRUNCATION_NOTICE}`)).toBe(true);
});

test("the longest guardrail gives way first, and keeps how it begins", () => {
  // Head and both guardrails take 1,333 characters even without the notice. The longer guardrail,
  // 987 against 324, bears the whole cut.
  const fitted = truncateSystemGuidance(GUIDE, 1100);
  expect(fitted).toMatch(/## Tool Protocol \(compact\)\n\ncall tools well [\s\S]{150,}\n\[…\]\n\n## Large/);
  expect(fitted).toContain("read in slices ".repeat(20).trim());
});

test("no limit is ever exceeded", () => {
  for (let limit = 1; limit < GUIDE.length; limit += 41) {
    expect(truncateSystemGuidance(GUIDE, limit, { intentText: "mail" }).length).toBeLessThanOrEqual(limit);
  }
  const plain = truncateSystemGuidance("no headings 😀".repeat(100), 300);
  expect(plain).toMatch(/^no headings 😀/u);
  // With the u flag this matches only half of a pair, so it fails if the cut splits an emoji.
  expect(plain).not.toMatch(/\p{Surrogate}/u);
  expect(truncateSystemGuidance(GUIDE, 10)).toBe(`\n\n${TRUNCATION_NOTICE}`.slice(0, 10));
});

test.each([
  ["fix the build", "Build failures", 1],
  ["生成报告", "报告生成", 2],
  ["the file. of a", "file the of", 0],
  ["open src/main now", "src/main or src", 1],
  ["?", "anything", 0],
])("relevance of %j to %j is %i", (request, candidate, score) => {
  expect(intentOverlapScore(request, candidate)).toBe(score);
});
