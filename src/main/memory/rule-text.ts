/** An unclosed comment runs to the end, as it does for a reader of Markdown. */
export function withoutComments(text: string): string {
  return text.replace(/<!--[\s\S]*?(?:-->|$)/g, "");
}

/** The same for rules that differ only in case, blanks and punctuation. */
export function keyOfRule(normalForm: string): string {
  return normalForm.toLowerCase().replace(/[\s。.!！?？,，;；:：]+/g, "");
}
