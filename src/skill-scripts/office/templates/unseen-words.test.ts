import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { replaceText } from "./replace-text.ts";

async function replace(text: string, changes: Record<string, string>, ...options: string[]) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), text);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const args = ["a.docx", "c.json", "b.docx", ...options];
  return JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
}

const LONGER = "perhaps within longer words";

test.each([
  [
    "شهدت سلوى حداد. قيل لسلوى، وسلوى غادرت. التوقيع: سَلوى حدّاد.",
    "سلوى حداد",
    { text: ["التوقيع: [سَلوى حدّاد]."], [LONGER]: ["لسلوى", "وسلوى"] },
  ],
  [
    "جاء أحمد خليفة. وقّع احمد خليفه. ثم أحمـــد.",
    "أحمد خليفة",
    { text: ["وقّع [احمد خليفه]. ثم", "ثم [أحمـــد]."] },
  ],
  ["جاء سامي الحداد. سُلّم للحداد.", "سامي الحداد", { [LONGER]: ["للحداد"] }],
  [
    "Ann García came. Anns bil, GARCIA'nın evi, the annual fee was planned.",
    "Ann García",
    { text: ["bil, [GARCIA]'nın evi,"], [LONGER]: ["Anns"] },
  ],
  ["Das ist schön, und schon vorbei.", "schön", undefined],
  [
    "周建国住院。周老滑倒，四周潮湿，家属周小军到场。护士说周老疼，建国笑了。一周后复查。",
    "周建国",
    { [LONGER]: ["建国笑了", "周老滑倒", "家属周小军"] },
  ],
  ["本合同一式两份，合作期满另签合同。", "合同", undefined],
])(
  "of a name that was taken out, each writing is told, and the longer words behind that: %s",
  async (text, name, left) => {
    for (const options of [[], ["--everywhere"]])
      expect((await replace(text, { [name]: "[X]" }, ...options)).stillIn).toEqual(left);
  },
);

test("a changed word that only looks like a Chinese name is not told, unless it is to be gone everywhere", async () => {
  const text = `新合同到期。${[..."门窗床桌椅灯锅碗瓢"].map((thing) => `新${thing}到货`).join("，")}。`;
  expect(await replace(text, { 新合同: "协议" })).not.toHaveProperty("stillIn");
  expect((await replace(text, { 新合同: "协议" }, "--everywhere")).stillIn).toHaveProperty([LONGER]);
});

test("a name that other words hold is replaced with its signs, and in them only when that is wanted", async () => {
  const text = "قال عليّ: التعليم مهم. نظر عليه، ثم عليه أيضًا، وعلي هنا. عليك به.";
  const changes = { علي: "كريم", عليك: "عليك" };
  expect((await replace(text, changes)).replaced).toEqual({
    phrases: 1,
    changedIn: {
      علي: ["أيضًا، و[علي] هنا.", "[علي]ه (2 times)", "عليّ: الت[علي]م مهم.", "قال [عليّ]: التعليم"],
    },
  });
  expect(await replace(text, changes, "--words")).toMatchObject({
    replaced: { phrases: 1, changedIn: {} },
    stillIn: { [LONGER]: ["عليه", "وعلي", "التعليم"] },
  });
  expect(await replace("التعليم مهم.", { علي: "كريم" }, "--words")).toMatchObject({
    error: "TEXT_NOT_FOUND",
    stillIn: { [LONGER]: ["التعليم"] },
  });
});
