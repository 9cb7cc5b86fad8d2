/** Writes as if it was typed: listeners are told, and undo takes it back. Without a range it replaces the selection. */
export function typeText(
  input: HTMLTextAreaElement,
  text: string,
  range?: { start: number; end: number },
): void {
  input.focus();
  if (range) input.setSelectionRange(range.start, range.end);
  if (!text && input.selectionStart === input.selectionEnd) return;
  // The only way that keeps the browser's own history of changes.
  if (document.execCommand(text ? "insertText" : "delete", false, text)) return;
  input.setRangeText(text, input.selectionStart, input.selectionEnd, "end");
  input.dispatchEvent(new Event("input", { bubbles: true }));
}

/** Puts a text in the place of all that was written. */
export function typeInstead(input: HTMLTextAreaElement, text: string): void {
  typeText(input, text, { start: 0, end: input.value.length });
}
