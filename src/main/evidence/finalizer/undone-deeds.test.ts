import { expect, it, vi } from "vitest";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { bash, call, checked, contractOfType } from "../evidence-fixture.ts";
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

const FAILED = bash("python3 title.py report.docx", "PermissionError: report.docx is in use", 1);
const REFUSED = { ...call("bash", { command: "rm old.txt" }, "", "failed"), metadata: { refused: true } };
const SERVER = call("calendar_add_event", { title: "Lunch" }, '{"ok":false,"error":"offline"}');
const EN = /\n\nNote: .* a step failed or was refused\.$/;

it.each<[string, ToolRecord[], RegExp]>([
  ["Done.", [FAILED], EN],
  ["The lunch is in your calendar.", [SERVER], EN],
  ["The title is new, and the site is online.", [EDIT, FAILED], EN],
  // The sub-agent says that all went well.
  ["The old files are gone.", [REFUSED, call("task", { description: "Tidy up" }, "Done")], EN],
  // The user refused this, and allowed something else.
  ["Everything is tidy.", [REFUSED, bash("python3 tidy.py")], EN],
  ["搞定！", [REFUSED], /\n\n备注：.*失败了或被拒绝了。$/],
  ["تم التعديل.", [FAILED], /\n\nملاحظة: .*فشلت أو رُفضت\.$/],
])("asks about %j, whatever its words, since a step failed and nothing made up for it", async (...given) => {
  const [assistant, tools, note] = given;
  const { askYesOrNo, result } = answered(assistant, tools, true);
  const { assistant: shown, assessment } = await result;
  expect(shown).toMatch(note);
  expect(askYesOrNo).toHaveBeenCalledOnce();
  // The next turn is told of it.
  expect(assessment).toMatchObject({ ok: false, unsupportedClaims: [shown.slice(assistant.length + 2)] });
  expect((await answered(assistant, tools, false).result).assistant).toBe(assistant);
});

it.each<[string, ToolRecord[]]>([
  ["it went well at the second try", [FAILED, bash("python3 title.py report.docx")]],
  ["it was done another way", [call("edit", { filePath: "a.md" }, "", "failed"), bash("sed -i s/a/b/ a.md")]],
  ["the user allowed it after all", [REFUSED, bash("rm old.txt")]],
  ["there was only nothing to find", [bash("grep title notes.md | head", "", 1)]],
])("asks nothing where %s", async (_case, tools) => {
  const { askYesOrNo, result } = answered("Done.", tools, true);
  expect((await result).assistant).toBe("Done.");
  expect(askYesOrNo).not.toHaveBeenCalled();
});

it.each([
  [[], "\n\nNote: nothing was done this time that bears out “I have fixed it”."],
  [[EDIT], ""],
])("doubts that a task of code was done with the calls %j", async (tools, note) => {
  const taskContract = contractOfType("code_change", []);
  const turn = { userText: "Fix this code", assistant: "I have fixed it.", taskContract, tools };
  const { assistant } = await checked(turn, { askYesOrNo: async () => [true] });
  expect(assistant).toBe(turn.assistant + note);
});

it("lets the model see what earlier turns did before it doubts", async () => {
  const { askYesOrNo, result } = answered("Yes, all tests pass.", [], false, [PASSED]);
  expect(await result).toMatchObject({ assistant: "Yes, all tests pass.", assessment: null });
  expect(askYesOrNo.mock.calls[0]?.[0].texts.earlier).toMatch(/Run the tests\n.*npm test.*done, 12 passed/);
});
