export type MessageParams = Readonly<Record<string, string | number>>;

/** Of stored parameters, those that a sentence can show. */
export function paramsOf(value: unknown): MessageParams {
  const entries = typeof value === "object" && value !== null ? Object.entries(value) : [];
  return Object.fromEntries(entries.filter(([, entry]) => ["string", "number"].includes(typeof entry)));
}

/** What the main process has to tell the user. The page has the sentence for the code, in the user's language. */
export type CodedMessage = {
  readonly code: string;
  /**
   * Fill the sentence's placeholders. `detail` is what a service or the system said, and is shown as it is. `cause`
   * is a code that says it more exactly; its sentence is shown instead.
   */
  readonly params?: MessageParams | undefined;
};

/** What the application adds to the end of a turn. */
export type TurnNote = CodedMessage & {
  /** The words that say the same in the stored answer, which the page then leaves out. */
  readonly text?: string;
};
