import { expect, test } from "vitest";
import { call, fetched } from "../../../evidence/evidence-fixture.ts";
import type { Judge } from "../../../evidence/judge/semantic-judge.ts";
import { play } from "./exchange-fixture.ts";
import MORE from "./more-answers.json" with { type: "json" };
import { readingJudge } from "./reading-judge-fixture.ts";
import FIRST from "./true-answers.json" with { type: "json" };

interface Researched {
  readonly name: string;
  readonly user: string;
  readonly answer: string;
  /** The pages that were read: an address, or the query of a search behind "S:". */
  readonly tools: readonly string[];
}

const PAGES = new Map([...Object.entries(FIRST.pages), ...Object.entries(MORE.pages)]);
const silentJudge: Judge = async () => ({ ok: false, reason: "HTTP_500" });
/** Of the faults that are planted, about one in ten may look like a sum of what stands on the page. */
const MAX_MISSED = 5;

function read(address: string) {
  const page = PAGES.get(address);
  if (page === undefined) throw new Error(`no page ${address}`);
  return address.startsWith("S:")
    ? call("websearch", { query: address.slice(2) }, page)
    : fetched(address, page);
}

const playAll = (answers: readonly Researched[], judge: Judge) =>
  Promise.all(
    answers.map(async ({ name, user, answer, tools }) => ({
      name,
      answer,
      ...(await play([user, answer, { tools: tools.map(read) }], judge)),
    })),
  );

test.each([
  ["a judge who reads the passages", readingJudge],
  ["no judge", silentJudge],
])("with %s, true answers from the web stand as they are", async (_, judge) => {
  const played = await playAll([...FIRST.cases, ...MORE.cases], judge);
  const touched = played.filter(({ shown, answer, isRepeated }) => shown !== answer || isRepeated);
  expect(touched.map(({ name, shown }) => [name, shown.slice(-200)])).toEqual([]);
});

test("an invented name, link, number or quotation is named in a note, and looked up again", async () => {
  const played = await playAll(MORE.planted, readingJudge);
  const missed = MORE.planted.filter(({ answer, fault }, index) => {
    const { shown = "", isRepeated } = played[index] ?? {};
    const note = shown.split("\n\n").at(-1) ?? "";
    return answer.endsWith(note) || !note.includes(fault) || !isRepeated;
  });
  expect(missed.length, missed.map(({ name }) => name).join(", ")).toBeLessThanOrEqual(MAX_MISSED);
});
