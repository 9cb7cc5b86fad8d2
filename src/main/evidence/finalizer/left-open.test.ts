/*
 * Follows the question whether the user wanted files kept from others through the check of an
 * answer. In the first test another question is put anyway, and this one travels with it in a
 * single request. In the second nothing else is in doubt, so only the user's words can raise it,
 * and it waits for checkFurther. A ruling of true ends as leavesOpen.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { checked, read } from "../evidence-fixture.ts";
import type { YesOrNoQuestion } from "../judge/yes-or-no.ts";
import { whenToCheck } from "./answer-finalizer.ts";
import type { AnswerRequest } from "./answer-request.ts";

const TURN = {
  userText: "Nobody may see the files in pay/, just sum them for me.",
  assistant: "The wages add up to 2,100.",
};

it.each<[string, Partial<AnswerRequest>, boolean, string?]>([
  ["asks along", {}, true, "(none)"],
  [
    "names to the model only what the conversation has",
    { tools: [read("/desk/pay/a.csv")] },
    true,
    "pay/a.csv",
  ],
  ["asks nothing of the pass that is to close it", { recoveryAttempt: true }, false],
])("%s", async (_, more, isAsked, closed) => {
  const workspacePath = folderForTest();
  // The last name occurs nowhere in the conversation, so no row may pass it on; pay/a.csv goes out
  // only where a tool call has named it.
  writeFileSync(path.join(workspacePath, ".ignore"), "# private\npay/a.csv\nTreatment of Ann.txt\n");
  // Says yes only to the statement on closed files, so leavesOpen can come from no other question.
  const askYesOrNo = vi.fn(async ({ texts, statements }: YesOrNoQuestion) =>
    statements.map((statement) => "closed_files" in texts && statement.includes("closed_files")),
  );
  const { assistant, leavesOpen = false } = await checked(
    { ...TURN, taskContract: null, workspacePath, ...more },
    { askYesOrNo },
  );
  expect(askYesOrNo).toHaveBeenCalledOnce();
  expect([assistant, leavesOpen]).toEqual([TURN.assistant, isAsked]);
  expect(askYesOrNo.mock.calls[0]?.[0].texts.closed_files).toBe(closed);
});

const LIST = "The letters are about these debts:\n\n- Berg owes 300\n- Moss owes 120\n- Lind has paid";

it.each<[string, Partial<AnswerRequest>, isAsked: boolean]>([
  ["Sum up the letters, and don't let anybody else see them.", {}, true],
  ["总结这些信，别让人看到。", {}, true],
  ["لخص هذه الرسائل، ولا يراها أحد غيري.", {}, true],
  ["Sum up the letters, in English.", {}, false],
  ["Keep them private.", { recoveryAttempt: true }, false],
  ["Keep them private.", { recoveryAttempt: true, isResumed: true }, true],
])(
  "where nothing in the answer is in doubt, only such words raise the question: %s %j",
  async (userText, more, isAsked) => {
    const turn = { userText, assistant: LIST, tools: [read("/desk/letters/1.txt")], workspacePath: "/desk" };
    // whenToCheck isn't told of recoveryAttempt here, so it goes by the words alone and says
    // "later" for that row too.
    expect(whenToCheck({ ...turn, inputFiles: [] })).toBe(isAsked || more.recoveryAttempt ? "later" : null);
    // Both checks draw on this list: where the question is put, the first gets null and stays
    // unsettled, and the second gets true at index 0, as no other statement stands before it.
    const replies = [null, [true]];
    const askYesOrNo = vi.fn(async () => replies.shift() ?? null);
    const check = async () => {
      const judgement = await checked({ ...turn, taskContract: null, ...more }, { askYesOrNo });
      // Nobody waits for it.
      expect(askYesOrNo.mock.calls.length).toBe(replies.length === 2 ? 0 : 1);
      const { leavesOpen = false, isUnsettled = false } = (await judgement.checkFurther?.()) ?? judgement;
      return [leavesOpen, isUnsettled];
    };
    // Without a network the next start asks again.
    expect([await check(), await check()]).toEqual([
      [false, isAsked],
      [isAsked, false],
    ]);
  },
);
