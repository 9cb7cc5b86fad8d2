import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { checked, read } from "../evidence-fixture.ts";
import type { YesOrNoQuestion } from "../judge/yes-or-no.ts";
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
  writeFileSync(path.join(workspacePath, ".ignore"), "# private\npay/a.csv\nTreatment of Ann.txt\n");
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
