/** What is to be remembered when a message begins with "remember:" or "记住："; null for every other message. */
export function conventionIn(text: string): string | null {
  return /^(?:记住|remember)[:：]\s*(\S[\s\S]*)$/.exec(text)?.[1]?.trim() ?? null;
}
