/*
 * Guards the prompt texts in all interface languages and the personas built from them. The first
 * test compares the structure of each language with English and looks for blank or broken lines.
 * The second pins the fallback for unknown languages and the openings of the finished personas.
 */
import { expect, test } from "vitest";
import { LOCALES } from "../../../shared/locales/index.ts";
import {
  AGENT_GUIDE_I18N,
  buildAgentBasePersona,
  buildAgentSubagentPersona,
  SKILL_INDEX_I18N,
} from "./index.ts";

test.each(LOCALES)("%s says as much as English, each sentence on one line", (locale) => {
  // Wrapping and flattening gives 1 for a plain sentence and the number of entries for a list, so
  // both kinds of field are counted alike.
  const counts = (texts: object) => Object.entries(texts).map(([key, text]) => [key, [text].flat().length]);
  // The pairs stand in an array, so the order of the fields must match English too. It compares
  // counts, not meaning: a list with one rule more or less fails, a wrong translation does not.
  expect(counts(AGENT_GUIDE_I18N[locale])).toEqual(counts(AGENT_GUIDE_I18N.en));
  const lines = Object.values({ ...AGENT_GUIDE_I18N[locale], ...SKILL_INDEX_I18N[locale] }).flat();
  // Compares the offending lines with an empty list, so a failure prints the sentences themselves.
  // Line breaks matter because the personas join their sentences with one and give each list rule
  // its own dash.
  expect(lines.filter((line) => !line.trim() || line.includes("\n"))).toEqual([]);
});

test("a persona speaks the language of the interface, and English for one that nobody knows", () => {
  // "fr" is not among the known locales, so `guideTexts` falls back to the English texts.
  expect(buildAgentBasePersona("fr")).toBe(buildAgentBasePersona("en"));
  // Stored prompts are recognised by these two.
  const chinese = buildAgentBasePersona("zh-CN");
  // The blank line comes from the empty entry after the title in the builder's list; without it
  // the heading would run straight into the identity sentence.
  expect(chinese).toMatch(/^# 青岚全局说明\n\n/);
  expect(chinese).toContain("不要自称 Claude、Claude Code 或 Anthropic 产品");
  // The `s` flag lets `.*` run across the line breaks between identity and the first rule. The
  // match therefore fixes the order: title, identity, blank line, then the rules with their
  // dashes.
  expect(buildAgentSubagentPersona("en")).toMatch(
    /^# Tovix Subagent Rules\n\nYou are .*\n\n- You are a subtask/s,
  );
});
