const NUMBER = /^-?(0|[1-9]\d*)(?:\.(\d+))?(?:[eE]([+-]?\d+))?$/;

export function isNumberLexeme(text: string): boolean {
  return NUMBER.test(text);
}

/**
 * The safe integer that a JSON number denotes, else null. The digits decide, not the conversion, which takes
 * `1.0000000000000000001` for 1 and `1e-400` for 0.
 */
export function exactInteger(lexeme: string): number | null {
  const value = Number(lexeme);
  if (!Number.isSafeInteger(value)) return null;
  const [, whole = "", fraction = "", exponent = "0"] = NUMBER.exec(lexeme) ?? [];
  const coefficient = whole + fraction;
  if (allZeros(coefficient)) return 0;
  if (!Number.isSafeInteger(Number(exponent))) return null;
  const scale = fraction.length - Number(exponent);
  return scale <= 0 || allZeros(coefficient.slice(-scale)) ? value : null;
}

function allZeros(digits: string): boolean {
  return !/[1-9]/.test(digits);
}
