/** No blank follows a blank, an opening bracket, or a script that does without blanks. */
const STANDS_CLOSE_BEHIND =
  /(?:^|[\s\p{Ps}\p{Pi}\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\u3000-\u303f\uff00-\uffef])$/u;
const STANDS_CLOSE_BEFORE =
  /^(?:$|[\s\p{Pe}\p{Pf}.,;:!?،؛؟\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\u3000-\u303f\uff00-\uffef])/u;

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
    this.#write(this.#continuedWith(text));
  }

  commit(utterance: string): void {
    this.#takeEdits();
    this.#settled = this.#continuedWith(utterance);
    this.#taken = "";
    this.#interim = "";
    this.#write(this.#settled);
  }

  #takeEdits(): void {
    if (this.#input.value === this.#written) return;
    this.#settled = this.#input.value;
    this.#taken = this.#interim;
  }

  #continuedWith(utterance: string): string {
    const isBegun = this.#taken !== "";
    const rest =
      isBegun && utterance.startsWith(this.#taken) ? utterance.slice(this.#taken.length) : utterance;
    const isJoined = isBegun || STANDS_CLOSE_BEHIND.test(this.#settled) || STANDS_CLOSE_BEFORE.test(rest);
    return `${this.#settled}${isJoined ? "" : " "}${rest}`;
  }

  #write(text: string): void {
    this.#written = text;
    if (this.#input.value === text) return;
    this.#input.value = text;
    this.#input.dispatchEvent(new Event("input", { bubbles: true }));
    this.#input.scrollTop = this.#input.scrollHeight;
  }
}
