import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { agreeingJudge, call, fetched } from "../../../evidence/evidence-fixture.ts";
import type { Judge } from "../../../evidence/judge/semantic-judge.ts";
import { play } from "./exchange-fixture.ts";
import MORE from "./more-answers.json" with { type: "json" };
import FIRST from "./true-answers.json" with { type: "json" };

const PAGES = new Map([...Object.entries(FIRST.pages), ...Object.entries(MORE.pages)]);
const silentJudge: Judge = async () => ({ ok: false, reason: "HTTP_500" });

/** An address, or the query of a search behind "S:". */
function read(address: string) {
  const page = PAGES.get(address);
  if (page === undefined) throw new Error(`no page ${address}`);
  return address.startsWith("S:")
    ? call("websearch", { query: address.slice(2) }, page)
    : fetched(address, page);
}

test.each([
  ["a judge who agrees", agreeingJudge],
  ["no judge", silentJudge],
])("with %s, true answers from the web stand as they are", async (_, judge) => {
  const touched = [];
  for (const { name, user, answer, tools } of [...FIRST.cases, ...MORE.cases]) {
    const { shown, isRepeated } = await play([user, answer, { tools: tools.map(read) }], judge);
    if (shown !== answer || isRepeated) touched.push([name, shown.slice(-200)]);
  }
  expect(touched).toEqual([]);
});

test("whoever judges an answer is shown the passage that decides, however much the turn has read", async () => {
  const long = fetched("https://long.test/manual", readFileSync("ARCHITECTURE.md", "utf8"));
  const others = [...PAGES.keys()].map(read);
  const missed = [];
  for (const { name, user, answer, fault, tools, decides } of MORE.planted) {
    const judge: Judge = async ({ excerpts }) => ({
      ok: true,
      isCovered: true,
      wrong: decides && excerpts.some(({ text }) => text.includes(decides)) ? [fault] : [],
    });
    const work = { tools: [long, ...others, ...tools.map(read)] };
    const { shown, isRepeated } = await play([user, answer, work], judge);
    const note = shown.split("\n\n").at(-1) ?? "";
    if (answer.endsWith(note) || !note.includes(fault) || !isRepeated) missed.push([name, note]);
  }
  expect(missed).toEqual([]);
});
