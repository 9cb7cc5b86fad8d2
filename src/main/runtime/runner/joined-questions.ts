import type { Ruling, YesOrNoQuestion } from "../../evidence/index.ts";

type Verdicts<Verdict> = readonly Verdict[] | null;
type Ask<Verdict> = (question: YesOrNoQuestion) => Promise<Verdicts<Verdict>>;

/** The mails that a model sends together arrive one after the other. */
const GATHERING_MS = 50;
const MOST_JOINED = 10;
/** The texts of these together, so that a long one is judged by itself. */
const MOST_CHARS = 40_000;
/** What comes meanwhile is joined, and not put in line behind them one by one. */
const MOST_AT_ONCE = 3;
/** After that nothing is asked again: cards wait for it, and the model may take long once more. */
const LONGEST_REPEATING_MS = 10_000;

interface Waiting<Verdict> {
  readonly question: YesOrNoQuestion;
  readonly answer: (verdicts: Verdicts<Verdict>) => void;
}

/**
 * Puts what is asked at one moment, or while others are answered, as one question, so that nine mails wait for one answer and not for
 * each other's.
 */
export class JoinedQuestions<Verdict extends Ruling = boolean> {
  readonly #waiting: Waiting<Verdict>[] = [];
  #atWork = 0;

  ask(question: YesOrNoQuestion, ask: Ask<Verdict>): Promise<Verdicts<Verdict>> {
    return new Promise((answer) => {
      this.#waiting.push({ question, answer });
      if (this.#waiting.length === 1) setTimeout(() => this.#askAll(ask), GATHERING_MS);
    });
  }

  /** Where the model does not answer, the others run out of time together, and not one after another. */
  #askAll(ask: Ask<Verdict>, isAnswering = true): void {
    while (this.#waiting.length > 0 && (this.#atWork < MOST_AT_ONCE || !isAnswering)) {
      this.#atWork += 1;
      void askTogether(this.#takeSome(), ask).then((isAnswered) => {
        this.#atWork -= 1;
        this.#askAll(ask, isAnswered);
      });
    }
  }

  #takeSome(): readonly Waiting<Verdict>[] {
    const texts = new Set<string>();
    const end = this.#waiting.findIndex(({ question }, index) => {
      for (const text of Object.values(question.texts)) texts.add(text);
      return index === MOST_JOINED || (index > 0 && [...texts].join("").length > MOST_CHARS);
    });
    return this.#waiting.splice(0, end < 0 ? MOST_JOINED : end);
  }
}

/**
 * False without a clear answer. A model that judges a long row may leave out one value, and nobody knows which: the row is then asked again
 * in halves, down to single questions.
 */
async function askTogether<Verdict>(
  waiting: readonly Waiting<Verdict>[],
  ask: Ask<Verdict>,
  repeatedUntil = Date.now() + LONGEST_REPEATING_MS,
): Promise<boolean> {
  const verdicts = await ask(joined(waiting.map(({ question }) => question))).catch(() => null);
  if (!verdicts && waiting.length > 1 && Date.now() < repeatedUntil) {
    const middle = Math.ceil(waiting.length / 2);
    const halves = [waiting.slice(0, middle), waiting.slice(middle)];
    const answered = await Promise.all(halves.map((half) => askTogether(half, ask, repeatedUntil)));
    return answered.includes(true);
  }
  let told = 0;
  for (const { question, answer } of waiting) {
    const first = told;
    told += question.statements.length;
    answer(verdicts?.slice(first, told) ?? null);
  }
  return verdicts !== null;
}

/** A text that several have, such as a changed file, stands there once. Of others with one name, the later ones get a number. */
function joined(questions: readonly YesOrNoQuestion[]): YesOrNoQuestion {
  const texts = new Map<string, string>();
  const statements = questions.flatMap((question, index) => {
    const names = new Map<string, string>();
    for (const [name, text] of Object.entries(question.texts)) {
      const [same] = [...texts].find(([, other]) => other === text) ?? [];
      const own = same ?? (texts.has(name) ? `${name}_${index + 1}` : name);
      texts.set(own, text);
      names.set(name, own);
    }
    return question.statements.map((statement) =>
      statement.replace(/(?<=`)\w+(?=`)/g, (name) => names.get(name) ?? name),
    );
  });
  const isToldWhy = questions.some((question) => question.isToldWhy);
  return { texts: Object.fromEntries(texts), statements, ...(isToldWhy && { isToldWhy }) };
}
