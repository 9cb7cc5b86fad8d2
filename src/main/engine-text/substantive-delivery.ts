const MIN_SUBSTANTIVE_CHARS = 400;
const MIN_STRUCTURED_CHARS = 240;

const HEADING = /^#{1,6}\s+\S/m;
const TABLE = /^\|[^\n]*\|[ \t]*\n\|?[ \t]*:?-{3}/m;
const CODE_FENCE = /^(?:`{3,}|~{3,})[^\n]*\n/m;

/** Whether a text between steps is what the user wanted, and not a word on what comes next. */
export function looksLikeSubstantiveDelivery(given: string): boolean {
  const text = given.trim();
  if (text.length >= MIN_SUBSTANTIVE_CHARS) return true;
  return (
    HEADING.test(text) && (text.length >= MIN_STRUCTURED_CHARS || TABLE.test(text) || CODE_FENCE.test(text))
  );
}
