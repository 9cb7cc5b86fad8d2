/*
 * Numbers in words, such as "the fifth clause". Written in figures, they are found like all others. Whoever changes the text
 * decides what is meant.
 */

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
export const plain = (word: string) => word.toLowerCase().normalize("NFD").replace(/\p{M}/gu, "");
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
export const numberIn = (digits: string) => Number(digits.normalize("NFKC"));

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

/** What contracts call their clauses, without accents. */
const CLAUSE =
  "(?:[ck]lau[sz]|arti[ck]|artigo|sec[ct]|secao|sezion|parr?a(?:fo|gr)|apartad|e?stipul|pacto|ziff|abs(?:atz|chnitt)|(?:[وبفك]?ال|لل)?(?:بند|بنود|ماد[ةه]|مواد|فقر))";
const BEGINS_AS_CLAUSE = new RegExp(`^${CLAUSE}`, "u");
const CLAUSE_NAMED = new RegExp(String.raw`(?<!\p{L})${CLAUSE}\p{L}*\.?\s+\p{N}|０[０-９]+\s+${CLAUSE}`, "u");

export const isClauseWord = (word: string): boolean => BEGINS_AS_CLAUSE.test(plain(word));
/** Such as "clause 5". */
export const namesClauses = (text: string): boolean => CLAUSE_NAMED.test(plain(inFigures(text)));

/** Whether the number that a text `inFigures` begins with was a word. */
export const isInWords = (text: string): boolean => text.startsWith("０");

const LONGEST_ENDING = 3;

/** Whether two words are one but for their endings, as "третья" and "третьей" are. */
export function isSameWord(one: string, other: string): boolean {
  const [first, second] = [plain(one), plain(other)];
  let same = 0;
  while (same < first.length && first[same] === second[same]) same += 1;
  const rest = Math.max(first.length, second.length) - same;
  return rest === 0 || (same >= LONGEST_ENDING && rest <= LONGEST_ENDING && same > rest);
}
