/*
 * Takes answers that follow a turn with tool calls and pins down when their facts from memory are
 * questioned. The helper keeps one order: whenToCheck, the immediate check, then checkFurther if
 * there is one. In that last step the yes-or-no ruling decides whether the judge is called at all,
 * and what the judge calls wrong ends up in the note below the answer.
 */
import { expect, it, vi } from "vitest";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { bash, checked, fetched } from "../evidence-fixture.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import { whenToCheck } from "./answer-finalizer.ts";

const page = fetched("https://tax.example/es", "Spain: the standard rate is 21 %.");
const failed = { ...fetched("https://tax.example/es", "404"), status: "failed" };
const ownPage = fetched("http://localhost:8080/", "My shop");

/** What stands below "23 %." in the end, and what the model was asked for that. */
async function followUp(
  before: ToolRecord,
  { now = [] as ToolRecord[], ruling = [true] as boolean[] | null },
) {
  const turnsSoFar = () => [{ user: { files: [], text: "VAT in Spain?" }, tools: [before] }, {}];
  const turn = { userText: "And Portugal?", assistant: "It is 23 %.", tools: now, turnsSoFar };
  // "23 %" stands in the answer, so it passes the filter for words that the answer really says; an
  // empty note then means that the judge was not asked.
  const judge = vi.fn<Judge>(async () => ({ ok: true, wrong: ["23 %"], isCovered: false }));
  const askYesOrNo = vi.fn(async () => ruling);
  const when = whenToCheck({ ...turn, fileChanges: [], inputFiles: [] });
  const atOnce = await checked({ ...turn, taskContract: null }, { judge, askYesOrNo });
  // Nothing may be asked or changed yet: the question waits for checkFurther.
  expect([atOnce.assistant, askYesOrNo.mock.calls]).toEqual([turn.assistant, []]);
  const { assistant, isUnsettled } = (await atOnce.checkFurther?.()) ?? atOnce;
  const note = assistant.slice(turn.assistant.length).trim();
  return { when, note, isUnsettled, asked: askYesOrNo.mock.calls, judged: judge.mock.calls };
}

it("names what an answer adds from memory to what was looked up before, when the model takes it for that", async () => {
  const { when, note, asked, judged } = await followUp(page, {});
  expect([when, note]).toEqual([
    "later",
    "Note: nothing was looked up this time, and the pages read before do not say “23 %”.",
  ]);
  expect(asked).toMatchObject([
    [{ texts: { looked_up_before: "VAT in Spain?", user_request: "And Portugal?" } }],
  ]);
  expect(judged).toMatchObject([
    [{ isFromMemory: true, excerpts: [{ text: expect.stringContaining("21 %") }] }],
  ]);

  // A plain no ends the matter before the judge; null means that no ruling came, so the answer
  // stays unsettled instead of counting as cleared.
  expect(await followUp(page, { ruling: [false] })).toMatchObject({ note: "", judged: [] });
  expect(await followUp(page, { ruling: null })).toMatchObject({ note: "", judged: [], isUnsettled: true });
});

// The first three rows lack an earlier successful look-up of outside facts, and the last has one
// among its own tools.
it.each([
  ["nothing was looked up before", bash("ls", "a.txt"), {}],
  ["the page before did not open", failed, {}],
  ["the page before was the user's own", ownPage, {}],
  ["this answer has pages of its own", page, { now: [page] }],
])("asks nobody when %s", async (_, before, work) => {
  expect(await followUp(before, work)).toMatchObject({ when: null, note: "", asked: [], judged: [] });
});

it("holds up no answer of which sources were wanted", async () => {
  const turn = { userText: "And the latest rate in Portugal?", assistant: "It is 23 %." };
  const askYesOrNo = vi.fn(async () => [true]);
  const turnsSoFar = () => [{ tools: [page] }, {}];
  const result = await checked({ ...turn, turnsSoFar }, { askYesOrNo });
  // The question is put off to checkFurther, which is offered but not run here.
  expect(askYesOrNo).not.toHaveBeenCalled();
  expect(result.checkFurther).toBeDefined();
});
