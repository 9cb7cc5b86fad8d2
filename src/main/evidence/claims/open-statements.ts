import { distinct } from "../../../shared/values/index.ts";
import type { EvidenceCorpus } from "./evidence-corpus.ts";
import { isInOtherLanguage, isInOtherScript } from "./languages.ts";
import { namesIn } from "./names.ts";
import { valuesIn } from "./number-values.ts";
import { unfoundedNumbers } from "./numbers.ts";
import type { Passage, Passages } from "./passages.ts";
import { openQuotations } from "./quotations.ts";
import { type Statement, statementsOf } from "./statements.ts";
import { termsOf } from "./terms.ts";

const MAX_STATEMENTS = 200;
const MAX_QUESTION_CHARS = 600;
const MAX_JUDGED = 12;
const PASSAGES_PER_STATEMENT = 3;
/** Below it no source speaks of the same thing: advice, a remark, what everybody knows. */
const SAME_SUBJECT = 0.4;
/** Above it the statement repeats its source. */
const SAME_WORDS = 0.95;

/** A statement of an answer that the sources leave open, with the passages that come nearest to it. */
export interface OpenStatement {
  readonly text: string;
  /** Its names, numbers and quotations that stand in no source. */
  readonly details: readonly string[];
  readonly passages: readonly Passage[];
}

/**
 * What is worth asking a judge about: first the details that no source has, then what differs from a source's words.
 * All is covered when the rest of the answer repeats its sources.
 */
export async function openStatementsOf(
  answer: string,
  question: string,
  corpus: EvidenceCorpus,
): Promise<{ readonly open: OpenStatement[]; readonly isAllCovered: boolean }> {
  const passages = await corpus.passages();
  const statements = statementsOf(answer).slice(0, MAX_STATEMENTS);
  const asked = termsOf(question.slice(0, MAX_QUESTION_CHARS));
  const nearest = statements.map(({ text }) =>
    passages.bestFor(termsOf(text), PASSAGES_PER_STATEMENT, asked),
  );
  const values = [...passages.values, ...valuesIn(corpus.supplied)];
  const numbers = unfoundedNumbers(
    statements.map(({ text }) => text),
    { values, question, operandsFor: (at) => (nearest[at] ?? []).map(({ text }) => text) },
  );
  const weighed = statements.map((statement, at) => {
    const { text } = statement;
    const [first] = nearest[at] ?? [];
    const isTranslated = first !== undefined && isInOtherScript(text, first.text);
    const likeness = isTranslated ? SAME_SUBJECT : likenessOf(text, nearest[at] ?? []);
    const isForeign = first !== undefined && isInOtherLanguage(text, first.text);
    // German sets a capital on every noun, which shows where its source is in English.
    const names = isTranslated
      ? []
      : openNames(statement, statements, passages, corpus).filter((name) => !isForeign || name.includes(" "));
    return {
      text,
      details: distinct([
        ...names,
        ...(numbers[at] ?? []),
        ...openQuotations(text, nearest[at] ?? [], corpus),
      ]),
      passages: nearest[at] ?? [],
      likeness,
    };
  });
  const doubtful = weighed.filter(({ details }) => details.length > 0);
  const differing = weighed
    .filter(
      ({ details, likeness }) => details.length === 0 && likeness >= SAME_SUBJECT && likeness < SAME_WORDS,
    )
    .toSorted((a, b) => a.likeness - b.likeness);
  const open = [...doubtful, ...differing]
    .filter(({ passages: found }) => found.length > 0)
    .slice(0, MAX_JUDGED);
  const isAllCovered = weighed.every(
    (statement) => statement.likeness >= SAME_WORDS || open.includes(statement),
  );
  return { open, isAllCovered };
}

/** How many words of a statement its passages hold, from 0 to 1. */
function likenessOf(text: string, passages: readonly Passage[]): number {
  const terms = distinct(termsOf(text));
  const held = terms.filter((term) => passages.some((passage) => passage.terms.has(term)));
  return terms.length === 0 ? 1 : held.length / terms.length;
}

function openNames(
  { text, label, group }: Statement,
  statements: readonly Statement[],
  passages: Passages,
  corpus: EvidenceCorpus,
): string[] {
  const labels = statements
    .filter((other) => other.group === group && other.label)
    .map((other) => other.label);
  const isNamed = (name: string) => isKnownName(name, passages, corpus);
  // "Duration" and "Ropeworks" look alike. In a list of things, the labels beside it are names that a source has.
  const namesThings =
    labels.length > 2 && labels.filter((other) => corpus.holdsAsName(other)).length * 2 >= labels.length;
  const said = namesIn(text.slice(label.length));
  const candidates = namesThings && /^\p{Lu}\S* \p{Lu}/u.test(label) ? [label, ...said] : said;
  return candidates.filter((name) => !isNamed(name));
}

/** Most words of a name are enough, as is its abbreviation: titles, first names and spellings differ. */
function isKnownName(name: string, passages: Passages, corpus: EvidenceCorpus): boolean {
  // Whom the user speaks of, they know.
  if (
    corpus.observed.includes(name) ||
    name.split(" ").some((word) => word.length > 2 && corpus.supplied.includes(word))
  )
    return true;
  const words = termsOf(name.replace(/^The /, ""));
  if (!/\p{Script=Han}/u.test(name) && passages.shareTogether(words) > 0.5) return true;
  const initials = name.match(/\p{Lu}/gu)?.join("") ?? "";
  return initials.length > 1 && new RegExp(`\\b${initials}\\b`).test(corpus.observed);
}
