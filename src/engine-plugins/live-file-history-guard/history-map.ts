/** A map that follows the conversation: when the user takes a message back, it is again as before that one. */
export class HistoryMap<Value extends {}> extends Map<string, Value> {
  /** The last message that the model has been sent. */
  newest = "";
  readonly #steps: { readonly newest: string; readonly key: string; readonly before: Value | undefined }[] =
    [];

  /** What came in last stands last. */
  override set(key: string, value: Value): this {
    this.delete(key);
    return super.set(key, value);
  }

  override delete(key: string): boolean {
    this.#steps.push({ newest: this.newest, key, before: this.get(key) });
    return super.delete(key);
  }

  /** With all that came after it. */
  takeBack(message: string): void {
    const first = this.#steps.findIndex(({ newest }) => newest === message);
    if (first < 0) return;
    for (const { key, before } of this.#steps.splice(first).reverse()) {
      super.delete(key);
      if (before !== undefined) super.set(key, before);
    }
  }
}
