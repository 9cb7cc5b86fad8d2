/*
 * Checks that questions asked at one moment reach the callback as one, that callers get back the
 * verdicts for their own statements, and that a null reply leads to smaller repeats. The callbacks
 * stand in for the model and record what they are asked. In the first and last test they work out
 * verdicts from the texts named in each statement, so a wrong renaming or slice shows as a wrong
 * verdict.
 */
import { expect, onTestFinished, test, vi } from "vitest";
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
  // Seven texts go in and five come out: a shared file is sent once, and the later mails become
  // `mail_2` and `mail_3`.
  expect(asked.map(({ texts }) => Object.values(texts))).toEqual([
    ["Ann: rota", "rota", "Bo: sale", "sale", "Cy"],
  ]);
  expect(await questions.ask({ texts: {}, statements: ["Yes"] }, async () => null)).toBeNull();
});

test("an unclear reply costs only the mail that it is about its verdict, and a slow one is not asked for again", async () => {
  const asked: number[] = [];
  const unclearFor = async (name: string, delay = 0) => {
    const questions = new JoinedQuestions();
    const mails = ["Ann", "Bo", "Cy", "Di", "Eve"].map((mail) =>
      questions.ask({ texts: { mail }, statements: ["`mail` is right"] }, async ({ texts, statements }) => {
        asked.push(statements.length);
        vi.setSystemTime(Date.now() + delay);
        return Object.values(texts).includes(name) ? null : statements.map(() => true);
      }),
    );
    return await Promise.all(mails);
  };
  // Only Date is faked: the gathering delay must still run on real timers.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  expect(await unclearFor("Bo")).toEqual([[true], null, [true], [true], [true]]);
  // The five split into three and two, the three into two and one, and the pair with Bo into
  // single questions.
  expect(asked.splice(0)).toEqual([5, 3, 2, 2, 1, 1, 1]);
  // The first reply moves the clock 20 seconds, past the 10 allowed for repeating, so no halves
  // are asked.
  expect(await unclearFor("Bo", 20_000)).toEqual([null, null, null, null, null]);
  expect(asked).toEqual([5]);
});

test("what comes while others are answered is joined too, and a long text is judged with few others", async () => {
  const asked: number[] = [];
  const answers: (() => void)[] = [];
  const questions = new JoinedQuestions();
  const about = (mail: string) =>
    questions.ask(
      { texts: { mail }, statements: [`\`mail\` is ${mail.length} long`] },
      ({ texts, statements }) => {
        asked.push(statements.length);
        const verdicts = statements.map((one) => {
          const [, name = "", length] = /`(\w+)` is (\d+)/.exec(one) ?? [];
          return texts[name]?.length === Number(length);
        });
        return new Promise((answer) => answers.push(() => answer(verdicts)));
      },
    );
  const long = ["a", "b", "c"].map((sign) => about(sign.repeat(30_000)));
  await expect.poll(() => asked).toEqual([1, 1, 1]);
  // Three requests are open, the most at once, so these 28 wait together and go out in rows of
  // ten, ten and eight.
  const short = Array.from({ length: 28 }, (_, index) => about("x".repeat(index + 1)));
  for (let given = 0; given < 6; given += 1) {
    await expect.poll(() => answers.length).toBeGreaterThan(0);
    answers.shift()?.();
  }
  expect(new Set(await Promise.all([...long, ...short].map(async (one) => (await one)?.[0])))).toEqual(
    new Set([true]),
  );
  expect(asked).toEqual([1, 1, 1, 10, 10, 8]);
});
