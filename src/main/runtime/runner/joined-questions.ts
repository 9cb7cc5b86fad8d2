import type { YesOrNoQuestion } from "../../evidence/index.ts";

type Verdicts = readonly boolean[] | null;
type Ask = (question: YesOrNoQuestion) => Promise<Verdicts>;

/** The mails that a model sends together arrive one after the other. */
const GATHERING_MS = 50;
const MOST_JOINED = 10;

interface Waiting {
  readonly question: YesOrNoQuestion;
  readonly answer: (verdicts: Verdicts) => void;
}

/** Puts what is asked at one moment as one question, so that nine mails wait for one answer and not for each other's. */
export class JoinedQuestions {
  #waiting: Waiting[] = [];

  ask(question: YesOrNoQuestion, ask: Ask): Promise<Verdicts> {
    return new Promise((answer) => {
      this.#waiting.push({ question, answer });
      if (this.#waiting.length === 1) setTimeout(() => this.#askAll(ask), GATHERING_MS);
    });
  }

  #askAll(ask: Ask): void {
    const all = this.#waiting;
    this.#waiting = [];
    for (let first = 0; first < all.length; first += MOST_JOINED)
      void askTogether(all.slice(first, first + MOST_JOINED), ask);
  }
}

async function askTogether(waiting: readonly Waiting[], ask: Ask): Promise<void> {
  const verdicts = await ask(joined(waiting.map(({ question }) => question))).catch(() => null);
  let told = 0;
  for (const { question, answer } of waiting) {
    const first = told;
    told += question.statements.length;
    answer(verdicts?.slice(first, told) ?? null);
  }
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
  return { texts: Object.fromEntries(texts), statements };
}
