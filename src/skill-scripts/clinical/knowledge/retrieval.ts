/* Search without a model: each hit says why it scored, and each search whether anything is close enough to build on. */
import type { EmrCase } from "../record/emr-case.ts";
import { annotateLabs } from "../record/labs.ts";
import { exactNumber } from "../record/readings.ts";

/**
 * Points per shared key for code, diagnosis, labPattern and keyword; sex and age count once. A
 * shared code under the same diagnosis name gives 3 + 2 = 5.
 */
const WEIGHTS = { code: 3, diagnosis: 2, labPattern: 1.5, sex: 0.5, age: 1, keyword: 0.5 };
const CLOSE_AGE_YEARS = 10;
const DEFAULT_LIMIT = 5;
/** One shared diagnosis reaches it; the same sex and a close age do not. */
const MIN_RELEVANT_SCORE = 2;
/** Two shared tokens reach it. */
const MIN_SEARCH_SCORE = 1;

export interface CaseHit {
  readonly case: EmrCase;
  readonly score: number;
  readonly reasons: readonly string[];
}

export interface SearchResult {
  readonly hits: readonly CaseHit[];
  readonly hasRelevant: boolean;
}

type Term = readonly [score: number, reason: string];

/**
 * Repeated keys count once and empty ones not at all: the codes i10, i10 and an empty one against
 * i10 give a count of 1, and with weight 3 a score of 3.
 */
function sharedTerm(one: Iterable<string>, other: Iterable<string>, weight: number, reason: string): Term {
  const others = new Set(other);
  const count = [...new Set(one)].filter((key) => key && others.has(key)).length;
  return [weight * count, `${reason}${count}`];
}

const codesOf = ({ problems }: EmrCase) => problems.map(({ icd }) => icd.toLowerCase());
const diagnosesOf = ({ problems }: EmrCase) => problems.map(({ name }) => name.toLowerCase());
/**
 * A lab must share both name and direction to match, so a high and a low value of the same lab
 * have nothing in common. Results with any other flag are left out.
 */
const abnormalPattern = (emr: EmrCase) =>
  annotateLabs(emr).flatMap(({ name, flag }) => (flag === "low" || flag === "high" ? `${name}|${flag}` : []));

function similarityTerms(query: EmrCase, candidate: EmrCase): Term[] {
  const [one, other] = [query.demographics, candidate.demographics];
  // An age that cannot be read makes the difference NaN, which fails the comparison below and
  // earns nothing. Ages 60 and 68 differ by 8 and earn the point.
  const years = Math.abs((exactNumber(one.age) ?? Number.NaN) - (exactNumber(other.age) ?? Number.NaN));
  return [
    sharedTerm(codesOf(query), codesOf(candidate), WEIGHTS.code, "共享诊断编码 ×"),
    sharedTerm(diagnosesOf(query), diagnosesOf(candidate), WEIGHTS.diagnosis, "共享诊断名 ×"),
    sharedTerm(abnormalPattern(query), abnormalPattern(candidate), WEIGHTS.labPattern, "相同异常化验模式 ×"),
    [one.sex && one.sex === other.sex ? WEIGHTS.sex : 0, "同性别"],
    [years <= CLOSE_AGE_YEARS ? WEIGHTS.age : 0, `年龄相近(±${years})`],
  ];
}

/** Latin words, numbers and codes whole; Chinese, which has no blanks, as pairs of characters. */
function tokenize(text: string): string[] {
  // A token needs at least two characters, so single letters and digits are passed over.
  const latin = text.toLowerCase().match(/[a-z0-9][a-z0-9.]+/g) ?? [];
  // 高血压 becomes 高血 and 血压. A run of one character stays a token of its own, which is what the
  // minimum of 1 is for.
  const pairs = (text.match(/[\u4e00-\u9fff]+/g) ?? []).flatMap((run) =>
    Array.from({ length: Math.max(1, run.length - 1) }, (_, index) => run.slice(index, index + 2)),
  );
  return [...latin, ...pairs];
}

function caseText({ problems, specialty, narrative, labs, imaging }: EmrCase): string {
  return [
    ...problems.flatMap(({ name, icd }) => [name, icd]),
    ...specialty.findings,
    narrative.chiefComplaint,
    narrative.presentIllness,
    ...labs.map(({ name }) => name),
    ...imaging.map(({ finding }) => finding),
  ].join(" ");
}

function rank(
  cases: readonly EmrCase[],
  termsOf: (candidate: EmrCase) => Term[],
  { limit, minScore }: { limit: number | undefined; minScore: number },
): SearchResult {
  // Equal scores keep the order of the library, since the sort is stable. A limit that is absent,
  // NaN, zero or negative gives 5 hits at most.
  const hits = cases
    .map((candidate) => {
      const terms = termsOf(candidate).filter(([score]) => score > 0);
      const score = terms.reduce((sum, [score]) => sum + score, 0);
      return { case: candidate, score, reasons: terms.map(([, reason]) => reason) };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .slice(0, limit && limit > 0 ? limit : DEFAULT_LIMIT);
  return { hits, hasRelevant: hits.some(({ score }) => score >= minScore) };
}

/** A stored case is not its own precedent. */
export function retrieveSimilar(query: EmrCase, library: readonly EmrCase[], limit?: number): SearchResult {
  const others = library.filter(({ caseId }) => !caseId || caseId !== query.caseId);
  return rank(others, (candidate) => similarityTerms(query, candidate), {
    limit,
    minScore: MIN_RELEVANT_SCORE,
  });
}

export function searchKb(
  library: readonly EmrCase[],
  { query, queryCase, limit }: { query: string; queryCase?: EmrCase | undefined; limit?: number | undefined },
): SearchResult {
  const tokens = tokenize(query);
  // With an empty query the keywords add nothing and `queryCase` alone decides; with neither,
  // there are no hits. The query 高血压 found whole in a case gives 2 tokens × 0.5 = 1, just enough
  // to be relevant.
  const termsOf = (candidate: EmrCase) => [
    sharedTerm(tokens, tokenize(caseText(candidate)), WEIGHTS.keyword, "关键词命中×"),
    ...(queryCase ? similarityTerms(queryCase, candidate) : []),
  ];
  return rank(library, termsOf, { limit, minScore: MIN_SEARCH_SCORE });
}
