import WORDS from "./name-words.json" with { type: "json" };

/** Up to five capitalised words. A full stop belongs to a word only inside it, so no run crosses a sentence's end. */
const WORD =
  "(?:\\p{Lu}|\\p{Lt})(?:[\\p{Script=Latin}\\p{Script=Cyrillic}\\p{Script=Greek}\\d&’'-]|\\.(?=[\\p{L}\\d])){1,30}";
const CAPITALISED_RUN = new RegExp(`(?<![\\p{L}\\d])${WORD}(?: +${WORD}){0,4}`, "gu");
/** Any word has a capital behind these, so it proves nothing. */
const BEFORE_SENTENCE = /(?:^|[^\p{L}\p{N},;&’'-])\s*$/u;
/** "In" and "The" belong to no name, and "Hi Ben" holds none that a source could know. */
const SHORT_OPENER = /^\p{L}{1,3} (?=\p{Lu})/u;
const LONG_WORD = /[\p{L}\d]{4}/u;
const HAN_PERSON = new RegExp(`^[${WORDS.hanSurnames}]$`);
/** Most surnames are ordinary words too. Behind an office or a trade, or before one of these words, they are names. */
const HAN_OFFICE = /[长师员者家生授理裁人手辑]$/;
const HAN_SPEAKS = /^(?:说|称|表示|认为|指出|介绍|提醒|建议|报道|先生|女士|教授|医生|律师|老师|博士)$/;
const HAN_WORDS = new Intl.Segmenter("zh", { granularity: "word" });
const ARABIC_TITLED = new RegExp(
  `(?<!\\p{L})[وبلف]?(?:${WORDS.arabicTitles})((?: (?!(?:${WORDS.arabicParticles})(?!\\p{L}))\\p{Script=Arabic}{3,}){1,2})`,
  "gu",
);

/** What a text calls by its name, found by the shape of its words. It is where to look, and proves nothing. */
export function namesIn(text: string): string[] {
  const names = capitalisedNames(text);
  if (/\p{Script=Han}/u.test(text)) names.push(...hanNames(text));
  if (/\p{Script=Arabic}/u.test(text))
    names.push(...[...text.matchAll(ARABIC_TITLED)].map(([, name = ""]) => name.trim()));
  return names.filter((name) => !isCommonKnowledge(name));
}

function capitalisedNames(text: string): string[] {
  return [...text.matchAll(CAPITALISED_RUN)].flatMap(({ 0: run, index }) => {
    const opensSentence = BEFORE_SENTENCE.test(text.slice(Math.max(0, index - 8), index).replace(/\s+$/, ""));
    if (opensSentence && /^\p{Lu}[\p{Ll}’'-]+$/u.test(run)) return [];
    const name = (opensSentence ? run.replace(SHORT_OPENER, "") : run).replace(/[’']s?$/, "");
    return LONG_WORD.test(name) ? [name] : [];
  });
}

function hanNames(text: string): string[] {
  const words = [...HAN_WORDS.segment(text)].map(({ segment }) => segment);
  return words.flatMap((word, index) => {
    if (!HAN_PERSON.test(word)) return [];
    const [first = "", second = ""] = words.slice(index + 1);
    const given =
      first.length === 1 && /^\p{Script=Han}$/u.test(second) && !HAN_SPEAKS.test(second)
        ? first + second
        : first;
    const next = words[index + (given === first ? 2 : 3)] ?? "";
    const isPerson = HAN_OFFICE.test(words[index - 1] ?? "") || HAN_SPEAKS.test(next);
    return isPerson && /^\p{Script=Han}{1,2}$/u.test(given) ? [word + given] : [];
  });
}

let commonNames: ReadonlySet<string> | undefined;

/** Countries, languages, months and days: an answer mentions them without a source. */
function isCommonKnowledge(name: string): boolean {
  commonNames ??= new Set(
    [...calendarNames(), ...countriesAndLanguages()].map((known) => known.toLowerCase()),
  );
  const words = name.toLowerCase().replace(/^the /, "");
  return commonNames.has(words) || words.split(/[ -]/).every((word) => commonNames?.has(word));
}

function calendarNames(): string[] {
  const days = Array.from({ length: 84 }, (_, index) => new Date(2024, index % 12, 1 + (index % 7)));
  return (["long", "short"] as const).flatMap((length) => {
    const format = new Intl.DateTimeFormat("en", { month: length, weekday: length });
    return days.flatMap((day) => format.formatToParts(day).map(({ value }) => value));
  });
}

function countriesAndLanguages(): string[] {
  const letters = [..."ABCDEFGHIJKLMNOPQRSTUVWXYZ"];
  const codes = letters.flatMap((first) => letters.map((second) => first + second));
  const regions = new Intl.DisplayNames("en", { type: "region", fallback: "none" });
  const languages = new Intl.DisplayNames("en", { type: "language", fallback: "none" });
  return codes.flatMap((code) => [regions.of(code) ?? [], languages.of(code.toLowerCase()) ?? []].flat());
}
