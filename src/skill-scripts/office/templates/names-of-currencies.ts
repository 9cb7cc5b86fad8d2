/* What currencies are called, as in "two thousand euros". The language of a text is not known, so the names are those of every one. */
import { distinct } from "../../../shared/values/index.ts";
import { TWO_LETTERS } from "../sheets/names-of-times.ts";
import { wordsOf } from "./word-finder.ts";

const CURRENCIES = Intl.supportedValuesOf("currency");
const HAN = /^\p{sc=Han}/u;
/** With one, a few and many, many languages have another form. */
const COUNTS = [1, 2, 5];
/** Such a word is another one elsewhere, as "de" and "cia" are. */
const SHORT = /^\p{sc=Latin}{1,3}$/u;
/** Letters, as in "dollars" and "долларов". */
const ENDINGS = [0, 1, 2];
/** By these, two forms of a word are known as the same. */
const FIRST_LETTERS = 3;

const isAlike = (one: string, other: string) => one.slice(0, FIRST_LETTERS) === other.slice(0, FIRST_LETTERS);

/** "dollar" of "US dollar", by the currency: most others of the same language have that word too. */
function unitsIn(language: string): Map<string, string> {
  const names = new Intl.DisplayNames(language, { type: "currency", fallback: "none" });
  const regions = new Intl.DisplayNames(language, { type: "region" });
  const named = CURRENCIES.map(
    (currency) => [currency, distinct(wordsOf(names.of(currency) ?? ""))] as const,
  );
  const uses = new Map<string, number>();
  for (const word of named.flatMap(([, words]) => words)) uses.set(word, (uses.get(word) ?? 0) + 1);
  const unitOf = (currency: string, words: readonly string[]) => {
    if (words.every((word) => HAN.test(word))) return words.at(-1);
    // Of "韓国ウォン", the first signs name the country.
    const others = words.filter((word) => !HAN.test(word));
    const most = Math.max(...others.map((word) => uses.get(word) ?? 0));
    const common = others.filter((word) => uses.get(word) === most);
    const [region = ""] = wordsOf(regions.of(currency.slice(0, 2)) ?? "");
    return common.filter((word) => common.length < 2 || !isAlike(word, region)).at(-1);
  };
  return new Map(
    named.flatMap(([currency, words]) => {
      const unit = unitOf(currency, words);
      return unit && !SHORT.test(unit) ? [[currency, unit]] : [];
    }),
  );
}

interface Units {
  readonly byLanguage: ReadonlyMap<string, ReadonlyMap<string, string>>;
  readonly currencies: ReadonlyMap<string, ReadonlySet<string>>;
}

let units: Units | undefined;

function unitsOfAllLanguages(): Units {
  const languages = Intl.NumberFormat.supportedLocalesOf(TWO_LETTERS);
  const byLanguage = new Map(languages.map((language) => [language, unitsIn(language)]));
  const currencies = new Map<string, Set<string>>();
  for (const [currency, unit] of [...byLanguage.values()].flatMap((one) => [...one]))
    currencies.set(unit, (currencies.get(unit) ?? new Set()).add(currency));
  return { byLanguage, currencies };
}

/** By a code, a sign or a name. Many countries have a "$". */
function currenciesOf(written: string, { currencies }: Units): readonly string[] {
  if (CURRENCIES.includes(written)) return [written];
  const [name] = wordsOf(written);
  if (name)
    return ENDINGS.flatMap((length) => [...(currencies.get(name.slice(0, name.length - length)) ?? [])]);
  return CURRENCIES.filter((currency) => {
    const look = { style: "currency", currency, currencyDisplay: "narrowSymbol" } as const;
    return new Intl.NumberFormat("en", look).formatToParts(1).some(({ value }) => value === written);
  });
}

/** In small letters, each in all its forms. None for what is no currency. */
export function namesOfCurrency(written: string): Set<string> {
  units ??= unitsOfAllLanguages();
  const currencies = currenciesOf(written, units);
  const found = new Set<string>();
  for (const [language, unitOf] of currencies.length ? units.byLanguage : []) {
    const byUnit = new Map(currencies.map((currency) => [unitOf.get(currency) ?? "", currency]));
    byUnit.delete("");
    for (const [unit, currency] of byUnit) {
      found.add(unit);
      if (HAN.test(unit)) continue;
      const look = { style: "currency", currency, currencyDisplay: "name" } as const;
      const format = new Intl.NumberFormat(language, look);
      for (const word of COUNTS.flatMap((count) => wordsOf(format.format(count))))
        if (isAlike(unit, word) && !SHORT.test(word)) found.add(word);
    }
  }
  return found;
}
