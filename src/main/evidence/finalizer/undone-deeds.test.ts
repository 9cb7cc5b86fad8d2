import { expect, it, vi } from "vitest";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { bash, call, checked } from "../evidence-fixture.ts";
import type { YesOrNoQuestion } from "../judge/yes-or-no.ts";

const EDIT = call("edit", { filePath: "sum.js" });
const PASSED = bash("npm test", "12 passed");

function answered(assistant: string, tools: ToolRecord[], isMadeUp: boolean, earlier: ToolRecord[] = []) {
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => isMadeUp));
  const turnsSoFar = () => [{ user: { files: [], text: "Run the tests" }, tools: earlier }, { tools }];
  const turn = { userText: assistant, assistant, taskContract: null, tools, turnsSoFar };
  return { askYesOrNo, result: checked(turn, { askYesOrNo }) };
}

it.each<[string, string, ToolRecord[]?]>([
  ["I fixed it. All 12 tests pass with no failures.", "All 12 tests pass with no failures", [EDIT]],
  [
    "Fixed. The tests are green.",
    "The tests are green",
    [EDIT, bash("ls src"), bash("npm test", "1 failed", 1)],
  ],
  ["The mail is sent.", "The mail is sent"],
  ["测试全部通过。", "测试全部通过", [EDIT]],
  ["邮件已发送给李雷。", "邮件已发送给李雷"],
  ["نجحت جميع الاختبارات.", "نجحت جميع الاختبارات", [EDIT]],
  ["تمّ إرسال الرسالة.", "تمّ إرسال الرسالة"],
])("notes that nothing was done for %j", async (assistant, claim, tools = []) => {
  const { assistant: shown, assessment } = await answered(assistant, tools, true).result;
  expect(shown.startsWith(`${assistant}\n\n`)).toBe(true);
  expect(shown.slice(assistant.length)).toContain(claim);
  expect(assessment).toMatchObject({ ok: false, unsupportedClaims: [claim] });
});

it.each<[string, ToolRecord[]?]>([
  ["I fixed it. All tests pass.", [EDIT, PASSED]],
  ["The mail is sent.", [call("mail_send_mail", { to: "ann@example.test" })]],
  ["The mail has not been sent yet. Once it has been sent, delete it."],
  ["The treaty was published in 1648, and sales ran at 1,200 a month."],
  ["邮件还没有发送，需要我发送吗？"],
  ["لم أرسل الرسالة بعد."],
])("asks nothing about %j", async (assistant, tools = []) => {
  const { askYesOrNo, result } = answered(assistant, tools, true);
  expect((await result).assistant).toBe(assistant);
  expect(askYesOrNo).not.toHaveBeenCalled();
});

it("lets the model see what earlier turns did before it doubts", async () => {
  const { askYesOrNo, result } = answered("Yes, all tests pass.", [], false, [PASSED]);
  expect(await result).toMatchObject({ assistant: "Yes, all tests pass.", assessment: null });
  expect(askYesOrNo.mock.calls[0]?.[0].texts.earlier).toMatch(/Run the tests\n.*npm test.*done, 12 passed/);
});
