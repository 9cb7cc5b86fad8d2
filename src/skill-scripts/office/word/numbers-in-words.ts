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

const WORD = String.raw`[\p{L}\p{M}]+`;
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

interface ClauseInWords extends ClauseNumber {
  readonly number: number;
  readonly lead: string;
  readonly line: string;
}

/** Those that stand in a row of lines that begin alike but for their numbers. `isNumbered` are those with other ones. */
export function clausesInWords(
  texts: ReadonlyMap<Element, { readonly shown: string }>,
  isNumbered: (paragraph: Element) => boolean,
): Map<Element, ClauseInWords> {
  const rows = new Map<string, Map<Element, ClauseInWords>>();
  for (const [paragraph, { shown }] of texts) {
    const [start = "", lead = "", digits = "", sign = ""] = NUMBERED.exec(inFigures(shown)) ?? [];
    if (!(lead || sign) || isNumbered(paragraph) || nearest(paragraph, ["tbl"])) continue;
    const id = [lead, sign]
      .join("\n")
      .replace(/[^\S\n]+/g, " ")
      .toLowerCase();
    const label = shown.slice(0, start.length - sign.length).trim();
    const line = shown.trim().slice(0, LONGEST);
    const clause = { label, level: 0, list: id, path: [label], number: numberIn(digits), lead, line };
    rows.set(id, (rows.get(id) ?? new Map<Element, ClauseInWords>()).set(paragraph, clause));
  }
  const isRow = (row: ReadonlyMap<Element, ClauseInWords>) =>
    new Set([...row.values()].map(({ number }) => number)).size >= LEAST;
  return new Map([...rows.values()].filter(isRow).flatMap((row) => [...row]));
}

/** What they should be called `now` that others have come or gone. */
export function countedInWords(
  before: ReadonlyMap<Element, ClauseInWords>,
  now: ReadonlyMap<Element, ClauseInWords>,
): Map<Element, ClauseNumber> {
  const rows = new Set([...now.values()].map(({ list }) => list));
  const counts = [...rows].flatMap((row) => {
    const [old, present] = [before, now].map((all) => [...all].filter(([, { list }]) => list === row));
    return [
      ...countOn(
        (old ?? []).map(([mark, { number }]) => ({ mark, count: number })),
        (present ?? []).map(([mark, { number }]) => ({ mark, written: number })),
      ),
    ];
  });
  const due = new Map(counts);
  return new Map(
    [...now].map(([paragraph, clause]) => {
      const count = due.get(paragraph) ?? clause.number;
      const label = count === clause.number ? clause.label : `${clause.lead}${count}`.trim();
      return [paragraph, { ...clause, label, path: [label] }];
    }),
  );
}
