import { expect, test } from "vitest";
import type { YesOrNoQuestion } from "../../evidence/index.ts";
import { JoinedQuestions } from "./joined-questions.ts";

test("what is asked of several mails at one moment is one question, and each gets its own verdicts", async () => {
  const asked: YesOrNoQuestion[] = [];
  const ask = async (question: YesOrNoQuestion) => {
    asked.push(question);
    return question.statements.map((statement) => {
      const [file = "", mail = ""] = [...statement.matchAll(/`(\w+)`/g)].map(
        ([, name = ""]) => question.texts[name],
      );
      return !mail.includes(file);
    });
  };
  const questions = new JoinedQuestions();
  const about = (mail: string, ...files: string[]) =>
    questions.ask(
      {
        texts: { mail, ...Object.fromEntries(files.map((file, index) => [`file_${index + 1}`, file])) },
        statements: files.map((_, index) => `\`file_${index + 1}\` has nothing of \`mail\``),
      },
      ask,
    );
  expect(
    await Promise.all([about("Ann: rota", "rota"), about("Bo: sale", "rota", "sale"), about("Cy", "sale")]),
  ).toEqual([[false], [true, false], [true]]);
  expect(asked.map(({ texts }) => Object.values(texts))).toEqual([
    ["Ann: rota", "rota", "Bo: sale", "sale", "Cy"],
  ]);
  expect(await questions.ask({ texts: {}, statements: ["Yes"] }, async () => null)).toBeNull();
});
