/** Up to five capitalised words. A full stop belongs to a word only inside it, so no run crosses a sentence's end. */
const WORD =
  "(?:\\p{Lu}|\\p{Lt})(?:[\\p{Script=Latin}\\p{Script=Cyrillic}\\p{Script=Greek}\\d&’'-]|\\.(?=[\\p{L}\\d])){1,30}";
const CAPITALISED_RUN = new RegExp(`(?<![\\p{L}\\d])${WORD}(?: +${WORD}){0,4}`, "gu");
/** Any word has a capital behind these, so it proves nothing. */
const BEFORE_SENTENCE = /(?:^|[^\p{L}\p{N},;&’'-])\s*$/u;
/** "In" and "The" belong to no name, and "Hi Ben" holds none that a source could know. */
const SHORT_OPENER = /^\p{L}{1,3} (?=\p{Lu})/u;
const LONG_WORD = /[\p{L}\d]{4}/u;

/** What a text in Latin, Greek or Cyrillic letters calls by its name, found by capitals alone. */
export function namesIn(text: string): string[] {
  return [...text.matchAll(CAPITALISED_RUN)]
    .flatMap(({ 0: run, index }) => {
      const opensSentence = BEFORE_SENTENCE.test(
        text.slice(Math.max(0, index - 8), index).replace(/\s+$/, ""),
      );
      if (opensSentence && /^\p{Lu}[\p{Ll}’'-]+$/u.test(run)) return [];
      const name = (opensSentence ? run.replace(SHORT_OPENER, "") : run).replace(/[’']s?$/, "");
      return LONG_WORD.test(name) ? [name] : [];
    })
    .filter((name) => !isCommonKnowledge(name));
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
