/*
 * Numbers in words, such as "CUARTA.- Renta" and "the fifth clause". Written in figures, they are found like all others. Whoever
 * changes the text decides what is meant, and counts on in these words.
 */
import type { Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import { nearest } from "../templates/paragraphs.ts";
import { countOn } from "./typed-numbers.ts";

/** From one on, in the languages in which contracts are often written. Endings for gender and case are left out. */
const WORDS = [
  "one first uno primer primero primera primeiro primeira primo prima premier première eins erste eerste أول أولى",
  "two second dos segundo segunda dois duas deux deuxième secondo seconda zwei zweite twee tweede ثاني ثانية",
  "three third tres tercer tercero tercera três terceiro terceira trois troisième terzo terza drei dritte drie derde ثالث ثالثة",
  "four fourth cuatro cuarto cuarta quatro quarto quarta quatre quatrième vier vierte vierde رابع رابعة",
  "five fifth cinco quinto quinta cinq cinquième fünf fünfte vijf vijfde خامس خامسة",
  "six sixth seis sexto sexta sixième sesto sesta sechs sechste zes zesde سادس سادسة",
  "seven seventh siete séptimo séptima sétimo sétima sete sept septième settimo settima sieben siebte siebente zeven zevende سابع سابعة",
  "eight eighth ocho octavo octava oito oitavo oitava huit huitième ottavo ottava acht achte achtste ثامن ثامنة",
  "nine ninth nueve noveno novena nove nono nona neuf neuvième neun neunte negen negende تاسع تاسعة",
  "ten tenth diez décimo décima dez dix dixième decimo decima zehn zehnte tien tiende عاشر عاشرة عشر عشرة",
  "eleven eleventh once undécimo undécima onze onzième undicesimo undicesima elf elfte elfde",
  "twelve twelfth doce duodécimo duodécima doze douze douzième dodicesimo dodicesima zwölf zwölfte twaalf twaalfde",
  "thirteen thirteenth trece decimotercero decimotercera treze treize treizième tredicesimo tredicesima dreizehn dreizehnte dertien dertiende",
  "fourteen fourteenth catorce decimocuarto decimocuarta quatorze quatorzième quattordicesimo quattordicesima vierzehn vierzehnte veertien veertiende",
  "fifteen fifteenth quince decimoquinto decimoquinta quinze quinzième quindicesimo quindicesima fünfzehn fünfzehnte vijftien vijftiende",
  "sixteen sixteenth dieciséis decimosexto decimosexta dezesseis seize seizième sedicesimo sedicesima sechzehn sechzehnte zestien zestiende",
  "seventeen seventeenth diecisiete decimoséptimo decimoséptima dezessete diciassettesimo diciassettesima siebzehn siebzehnte zeventien zeventiende",
  "eighteen eighteenth dieciocho decimoctavo decimoctava dezoito diciottesimo diciottesima achtzehn achtzehnte achttien achttiende",
  "nineteen nineteenth diecinueve decimonoveno decimonovena dezenove diciannovesimo diciannovesima neunzehn neunzehnte negentien negentiende",
  "twenty twentieth veinte vigésimo vigésima vinte vingt vingtième ventesimo ventesima zwanzig zwanzigste twintig twintigste",
];
const plain = (word: string) => word.toLowerCase().normalize("NFD").replace(/\p{M}/gu, "");
const NUMBERS = new Map(
  WORDS.flatMap((words, index) => words.split(" ").map((word) => [plain(word), index + 1] as const)),
);

function numberNamed(word: string): number | undefined {
  const name = plain(word).replace(/^[وبفك]?ال|^لل/u, "");
  return NUMBERS.get(name) ?? NUMBERS.get(name.replace(/(?<=[aeo])[smnr]$/, ""));
}

/** Others than people type in these languages, so that "２０ ０１" is known to be one number. */
const DIGITS = "０１２３４５６７８９";
const asWideAs = (text: string, number: number) =>
  String(number)
    .padStart(text.length, "0")
    .replace(/\d/g, (digit) => DIGITS.charAt(Number(digit)));
const numberIn = (digits: string) => Number(digits.normalize("NFKC"));

/** No number that names something begins a sentence, as in "Term. Five years". */
const NAMING_WORD = /(?<![\p{L}\p{M}]|[.!?]\s+(?=\p{Lu}\p{Ll}))[\p{L}\p{M}]{2,}/gu;

/** "the ０００５ clause" of "the fifth clause": each letter keeps its place. */
export const inFigures = (text: string): string =>
  text
    .replace(NAMING_WORD, (word) => {
      const number = numberNamed(word);
      return number ? asWideAs(word, number) : word;
    })
    // "vigésima primera", "twenty-first" and "الخامس عشر"
    .replace(/(０+[１２]０)[\s-](０+[１-９])(?![０-９])|(０+[１-９])\s(０+１０)/g, (all, ...parts) =>
      asWideAs(
        all,
        parts.slice(0, 4).reduce((sum, part) => sum + numberIn(part ?? "0"), 0),
      ),
    );

/** What contracts call their clauses. */
const CLAUSE =
  "(?:[ck]l[aá]u[sz]|art[ií][ck]|artigo|sec[ct]|se[cç]+[aã]o|sezion|p[aá]rr?[aá](?:fo|gr)|apartad|e?stipul|pacto|ziff|abs(?:atz|chnitt)|(?:[وبفك]?ال|لل)?(?:بند|بنود|ماد[ةه]|مواد|فقر))";
const BEGINS_AS_CLAUSE = new RegExp(`^${CLAUSE}`, "iu");
const CLAUSE_NAMED = new RegExp(
  String.raw`(?<!\p{L})${CLAUSE}[\p{L}\p{M}]*\.?\s+\p{N}|０[０-９]+\s+${CLAUSE}`,
  "iu",
);

export const isClauseWord = (word: string): boolean => BEGINS_AS_CLAUSE.test(word);
/** Such as "clause 5". */
export const namesClauses = (text: string): boolean => CLAUSE_NAMED.test(inFigures(text));

/** Whether the number that a text `inFigures` begins with was a word. */
export const isInWords = (text: string): boolean => text.startsWith("０");

const WORD = String.raw`[\p{L}\p{M}]+(?:-[\p{L}\p{M}]+)*`;
const SIGN = String.raw`(\s?[.:\p{Pd}]+(?=\s|$)|\s*$)`;
const HEADING = new RegExp(String.raw`^\s*((?:${WORD}\s+){0,2}?)(${WORD})${SIGN}`, "u");
const NUMBERED = new RegExp(String.raw`^\s*((?:${WORD}\s+){0,2}?)(０[０-９]+)${SIGN}`, "u");
/** Two lines may begin alike by chance. */
const LEAST = 3;
/** Of a heading that its text goes on behind. */
const LONGEST = 60;

/** Whether two lines are the same but for their first word, as "CUARTA.- Renta" and "QUINTA.- Renta" are. */
export function isSameHeading(one: string, other: string): boolean {
  const [first, second] = [one, other].map((line) => {
    const [start = "", lead = "", , sign = ""] = HEADING.exec(line) ?? [];
    const rest = line.slice(start.length).trim();
    return start && /\p{L}/u.test(rest) ? [lead, sign, rest].join("\n") : null;
  });
  return Boolean(first) && first === second;
}

/** A line that begins like others but for one word, which may be its number. */
interface Heading {
  readonly paragraph: Element;
  readonly lead: string;
  readonly label: string;
  readonly word: string;
  /** 0 for a word that nobody here can read. */
  readonly known: number;
  readonly line: string;
}

interface ClauseInWords extends ClauseNumber, Omit<Heading, "paragraph"> {
  readonly number: number;
}

type Texts = ReadonlyMap<Element, { readonly shown: string }>;
type Clauses = ReadonlyMap<Element, ClauseInWords>;

function rowsIn(texts: Texts, isNumbered: (paragraph: Element) => boolean): Map<string, Heading[]> {
  const all = [...texts].flatMap(([paragraph, { shown }]) => {
    const found = NUMBERED.exec(inFigures(shown)) ?? HEADING.exec(shown);
    const [start = "", lead = "", written = "", sign = ""] = found ?? [];
    if (!(lead || sign) || isNumbered(paragraph) || nearest(paragraph, ["tbl"])) return [];
    const end = start.length - sign.length;
    const known = isInWords(written) ? numberIn(written) : 0;
    const word = shown.slice(end - written.length, end);
    return { paragraph, lead, word, known, sign, label: shown.slice(0, end).trim(), line: shown.trim() };
  });
  const idOf = (...parts: string[]) =>
    parts
      .join("\n")
      .replace(/[^\S\n]+/g, " ")
      .toLowerCase();
  const words = new Map<string, string[]>();
  for (const { lead, sign, word } of all)
    words.set(idOf(lead, sign), [...(words.get(idOf(lead, sign)) ?? []), word]);
  const rows = new Map<string, Heading[]>();
  for (const { sign, line, ...heading } of all) {
    // "TRIGÉSIMA PRIMERA" goes on from "TRIGÉSIMA".
    const [, lead = "", tens = ""] = /^(.*?)(\S+\s+)$/s.exec(heading.lead) ?? [];
    const isOn = tens && words.get(idOf(lead, sign))?.some((word) => isSameWord(word, tens.trim()));
    const whole = isOn ? { ...heading, lead, word: tens + heading.word, known: 0 } : heading;
    const id = idOf(whole.lead, sign);
    rows.set(id, [...(rows.get(id) ?? []), { ...whole, line: line.slice(0, LONGEST) }]);
  }
  return rows;
}

const wordsOf = (row: readonly Heading[]) => [...new Set(row.map(({ word }) => plain(word)))];

/** Whether two words are one but for their endings, as "третья" and "третьей" are. */
export function isSameWord(one: string, other: string): boolean {
  const [first, second] = [plain(one), plain(other)];
  let same = 0;
  while (same < first.length && first[same] === second[same]) same += 1;
  const rest = Math.max(first.length, second.length) - same;
  return rest === 0 || (same >= LEAST && rest <= LEAST && same > rest);
}

/** Finds the one of these words that a text has with another ending. */
function finderOf(words: readonly string[]): (word: string) => string | undefined {
  const startOf = (word: string) => plain(word).slice(0, LEAST);
  const byStart = new Map<string, string[]>();
  for (const word of words) byStart.set(startOf(word), [...(byStart.get(startOf(word)) ?? []), word]);
  return (word) => byStart.get(startOf(word))?.find((one) => isSameWord(one, word));
}

const PAIR = new RegExp(String.raw`(?<![\p{L}\p{M}])(${WORD})\s+(?=(${WORD}))`, "gu");

/** What stands behind each word of the text, headings left out. */
function followersIn(texts: Texts, rows: ReadonlyMap<string, readonly Heading[]>): Map<string, string[]> {
  const headings = new Set(
    [...rows.values()].flatMap((row) => (row.length < LEAST ? [] : row.map(({ paragraph }) => paragraph))),
  );
  const followers = new Map<string, string[]>();
  for (const [paragraph, { shown }] of texts)
    for (const [, name = "", next = ""] of headings.has(paragraph) ? [] : shown.matchAll(PAIR)) {
      const behind = followers.get(name.toLowerCase()) ?? [];
      followers.set(name.toLowerCase(), behind);
      behind.push(next);
    }
  return followers;
}

/** Whether the text has these words behind one that has few others there, as "clause" has, and "the" has not. */
function areNamed(row: readonly Heading[], followers: ReadonlyMap<string, readonly string[]>): boolean {
  const find = finderOf(wordsOf(row));
  const isLead = finderOf([...new Set(row.map(({ lead }) => lead.trim().split(/\s+/).at(-1) ?? ""))]);
  return [...followers].some(([name, behind]) => {
    const named = behind.flatMap((next) => find(next) ?? []);
    // "Monthly rent" alone tells nothing.
    const least = isLead(name) ? 1 : 2;
    return 3 * named.length >= behind.length && new Set(named).size >= least;
  });
}

/** Whether a word that one had stands with another now. The titles of "Rent. …" and "Term. …" don't pass on. */
const isPassedOn = (old: readonly Heading[], row: readonly Heading[]) =>
  row.some(({ word, paragraph }) =>
    old.some((one) => plain(one.word) === plain(word) && one.paragraph !== paragraph),
  );

/** A word that can't be read has the number of its place, unless that is the next one's. */
function numbered(
  id: string,
  row: readonly Heading[],
  before: ReadonlyMap<string, number> = new Map(),
): [Element, ClauseInWords][] {
  let last = 0;
  return row.flatMap(({ paragraph, ...heading }, place): [Element, ClauseInWords][] => {
    const next = row.slice(place).find(({ known }) => known > 0)?.known ?? 0;
    const number = heading.known || before.get(plain(heading.word)) || last + 1;
    if (!heading.known && !before.size && next > 1 && number >= next) return [];
    last = number;
    const label = heading.known ? heading.label : `${heading.lead}${number}`;
    return [[paragraph, { ...heading, label, level: 0, list: id, path: [label], number }]];
  });
}

export interface CountedInWords {
  readonly before: Clauses;
  readonly now: Clauses;
  /** What they should be called now that others have come or gone. */
  readonly counted: ReadonlyMap<Element, ClauseNumber>;
}

/** All of them, where one should have another number, or a change has left one there twice. */
export function headingsToRenew({ before, now, counted }: CountedInWords): string[] {
  const [old, row] = [before, now].map((all) => [...all.values()]) as [ClauseInWords[], ClauseInWords[]];
  const isMiscounted = [...now].some(([one, { label }]) => counted.get(one)?.label !== label);
  const isSame = row.map(({ word }) => word).join() === old.map(({ word }) => word).join();
  const isTwice = row.some(({ list, number }, place) => {
    const above = row[place - 1];
    return above?.list === list && number > 1 && number <= above.number;
  });
  return isMiscounted || (isTwice && !isSame) ? row.map(({ line }) => line) : [];
}

/**
 * Those that stand in a row of lines that begin alike but for their numbers, in any language. `isNumbered` are those with other
 * ones.
 */
export function clausesInWords(
  textsBefore: Texts,
  textsNow: Texts,
  isNumbered: (paragraph: Element) => boolean,
): CountedInWords {
  const present = rowsIn(textsNow, isNumbered);
  const [before, now, counted] = [new Map(), new Map(), new Map()] as [
    Map<Element, ClauseInWords>,
    Map<Element, ClauseInWords>,
    Map<Element, ClauseNumber>,
  ];
  const rows = rowsIn(textsBefore, isNumbered);
  const followers = followersIn(textsBefore, rows);
  for (const [id, old] of rows) {
    const row = present.get(id) ?? [];
    const isRead = new Set(old.flatMap(({ known }) => known || [])).size >= LEAST;
    if (wordsOf(old).length < LEAST || !(isRead || isPassedOn(old, row) || areNamed(old, followers)))
      continue;
    const clauses = numbered(id, old);
    const numbers = new Map(clauses.map(([, { word, number }]) => [plain(word), number]));
    const clausesNow = numbered(id, row, numbers);
    const due = new Map(
      countOn(
        clauses.map(([mark, { number }]) => ({ mark, count: number })),
        clausesNow.map(([mark, { number }]) => ({ mark, written: number })),
      ),
    );
    for (const [paragraph, clause] of clauses) before.set(paragraph, clause);
    for (const [paragraph, clause] of clausesNow) {
      now.set(paragraph, clause);
      const count = due.get(paragraph) ?? clause.number;
      const label = count === clause.number ? clause.label : `${clause.lead}${count}`.trim();
      counted.set(paragraph, { ...clause, label, path: [label] });
    }
  }
  return { before, now, counted };
}
