/** What is spoken, written behind what the field holds. The field stays the user's: what is typed is kept. */
export class Transcript {
  readonly #input: HTMLTextAreaElement;
  #settled: string;
  #written: string;
  /** The beginning of the current utterance, which stood in the field when the user typed, and is theirs now. */
  #taken = "";
  #interim = "";

  constructor(input: HTMLTextAreaElement) {
    this.#input = input;
    this.#settled = input.value;
    this.#written = input.value;
  }

  /** The utterance so far. The next call replaces it. */
  showInterim(text: string): void {
    this.#takeEdits();
    this.#interim = text;
    this.#write(this.#settled + this.#untaken(text));
  }

  commit(utterance: string): void {
    this.#takeEdits();
    this.#settled += this.#untaken(utterance);
    this.#taken = "";
    this.#interim = "";
    this.#write(this.#settled);
  }

  #takeEdits(): void {
    if (this.#input.value === this.#written) return;
    this.#settled = this.#input.value;
    this.#taken = this.#interim;
  }

  #untaken(utterance: string): string {
    return utterance.startsWith(this.#taken) ? utterance.slice(this.#taken.length) : utterance;
  }

  #write(text: string): void {
    this.#written = text;
    if (this.#input.value === text) return;
    this.#input.value = text;
    this.#input.dispatchEvent(new Event("input", { bubbles: true }));
    this.#input.scrollTop = this.#input.scrollHeight;
  }
}
