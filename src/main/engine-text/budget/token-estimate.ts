export type TokenEstimate = {
  readonly tokens: number;
  readonly source: "empty" | "estimated_provider_fallback";
};

/** Characters in a token. The first row whose pattern finds the provider's or the model's name counts. */
const RATIOS = [
  { names: /\bopenai\b|\bgpt-[a-z0-9]|\bo\d\b/, latin: 3.7, cjk: 1.15 },
  { names: /\b(?:anthropic|claude)\b/, latin: 3.9, cjk: 1.2 },
  { names: /\b(?:qwen|deepseek|glm|moonshot|kimi)\b/, latin: 3.6, cjk: 1.05 },
];
const DEFAULT_RATIO = { latin: 3.8, cjk: 1.1 };
const EXTRA_TOKENS_OF_PUNCTUATION = 0.2;

const CLASSES = { space: 1, cjk: 2, letter: 3, punctuation: 4, astral: 5 } as const;
const LAST_BASIC_CODE = 0xffff;

/** The class of each character met so far, so that a megabyte of text costs a few milliseconds. */
const knownClasses = new Uint8Array(LAST_BASIC_CODE + 1);

function classOf(code: number): number {
  if (code > LAST_BASIC_CODE) return CLASSES.astral;
  knownClasses[code] ||= classify(String.fromCharCode(code));
  return knownClasses[code];
}

function classify(character: string): number {
  if (/\s/.test(character)) return CLASSES.space;
  if (/[\u3000-\u303f\u3400-\u9fff\uf900-\ufaff\uff00-\uffef]/.test(character)) return CLASSES.cjk;
  return /[\p{L}\p{N}]/u.test(character) ? CLASSES.letter : CLASSES.punctuation;
}

/** How many characters of each class a text has. The tally of a longer text goes on from that of its start. */
export type TextTally = Readonly<Record<"cjk" | "letters" | "punctuation" | "astral", number>>;
type ModelNames = { readonly provider?: string; readonly model?: string };

const EMPTY_TALLY: TextTally = { cjk: 0, letters: 0, punctuation: 0, astral: 0 };

/** About how many tokens a text takes. No tokenizer is loaded anywhere. */
export function estimateTokensForText(text: string, names: ModelNames = {}): TokenEstimate {
  if (!text) return { tokens: 0, source: "empty" };
  return { tokens: tokensOfTally(tallyText(text), names), source: "estimated_provider_fallback" };
}

export function tallyText(text: string, before = EMPTY_TALLY): TextTally {
  const count = { ...before };
  for (let index = 0; index < text.length; index += 1) {
    const found = classOf(text.codePointAt(index) ?? 0);
    if (found === CLASSES.letter) count.letters += 1;
    else if (found === CLASSES.cjk) count.cjk += 1;
    else if (found === CLASSES.punctuation) count.punctuation += 1;
    else if (found === CLASSES.astral) {
      count.astral += 1;
      index += 1;
    }
  }
  return count;
}

export function tokensOfTally(count: TextTally, { provider = "", model = "" }: ModelNames = {}): number {
  const key = `${provider} ${model}`.toLowerCase();
  const ratio = RATIOS.find(({ names }) => names.test(key)) ?? DEFAULT_RATIO;
  const tokens =
    (count.letters + count.punctuation) / ratio.latin +
    count.cjk / ratio.cjk +
    count.astral +
    count.punctuation * EXTRA_TOKENS_OF_PUNCTUATION;
  return Math.max(1, Math.ceil(tokens));
}
