const STOPWORDS: ReadonlySet<string> = new Set(
  "the a an and or of to in on for with is are be this that it as at by from into use".split(" "),
);

/** The words of a text, and each pair of neighbouring Chinese characters in place of words. */
export function intentTokens(text: string): Set<string> {
  const lowered = text.toLowerCase();
  const tokens = new Set<string>();
  for (const [word] of lowered.matchAll(/[a-z0-9_./-]{2,}/g)) {
    if (!STOPWORDS.has(word)) tokens.add(word);
  }
  const characters = lowered.match(/[\u4e00-\u9fff\u3400-\u4dbf]/g) ?? [];
  characters.forEach((character, index) => {
    if (index > 0) tokens.add(`${characters[index - 1]}${character}`);
  });
  return tokens;
}

/** How many tokens of the candidate the request shares. A request that is compared often comes as its tokens. */
export function intentOverlapScore(request: string | ReadonlySet<string>, candidate: string): number {
  const wanted = typeof request === "string" ? intentTokens(request) : request;
  if (wanted.size === 0) return 0;
  let shared = 0;
  for (const token of intentTokens(candidate)) if (wanted.has(token)) shared += 1;
  return shared;
}
