/** By their places in the font, from "A" on and from 0xa1 on. */
const [GREEK, OPERATORS] = [
  "ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼",
  "ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…",
];

/** What Word's font "Symbol" shows for a hexadecimal `code`, by which Word stores its signs. Empty for an unknown one. */
export function letterOfSymbolFont(code: string): string {
  const place = Number.parseInt(code, 16) & 0xff;
  if (place < 0x41) return place < 0x20 ? "" : String.fromCharCode(place);
  return place < 0xa1 ? GREEK.charAt(place - 0x41) : OPERATORS.charAt(place - 0xa1);
}
