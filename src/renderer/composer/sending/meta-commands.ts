/** What is to be remembered when a message begins with "remember:" in one of our languages; null for every other message. */
export function conventionIn(text: string): string | null {
  return /^(?:记住|remember|تذك\u0651?ر)[:：]\s*(\S[\s\S]*)$/.exec(text)?.[1]?.trim() ?? null;
}
