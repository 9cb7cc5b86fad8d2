const [QUOTE, BACKSLASH] = [0x22, 0x5c];
const isOpening = (byte: number) => byte === 0x7b || byte === 0x5b;
const isClosing = (byte: number) => byte === 0x7d || byte === 0x5d;

/** Inside the document, its `log`, and a list in that. */
const ENTRY_DEPTH = 3;
const ENTRIES_BEGIN = /"entries"\s*:\s*\[$/;

/**
 * Cuts the entries out of a HAR file while it is read, since a recording may be larger than the longest text that
 * Node.js can hold. It works on bytes: in UTF-8 no part of a longer character is a bracket or a quote.
 */
export class EntrySplitter {
  /** All of the file but its entries, each of which is replaced by 0. */
  #rest = "";
  #depth = 0;
  #isInText = false;
  #isEscaped = false;
  #isInEntries = false;
  #pieces: Buffer[] = [];

  /** The JSON texts of the entries that end in this chunk. */
  *take(chunk: Buffer): Generator<string> {
    let start = 0;
    const cut = (end: number) => {
      const text = Buffer.concat([...this.#pieces.splice(0), chunk.subarray(start, end)]).toString();
      start = end;
      return text;
    };
    for (let at = 0; at < chunk.length; at++) {
      const byte = chunk[at] ?? 0;
      if (this.#isEscaped) this.#isEscaped = false;
      else if (byte === QUOTE) this.#isInText = !this.#isInText;
      else if (this.#isInText) this.#isEscaped = byte === BACKSLASH;
      else if (isOpening(byte)) {
        if (this.#isInEntries && this.#depth === ENTRY_DEPTH) this.#rest += `${cut(at)}0`;
        if (++this.#depth !== ENTRY_DEPTH) continue;
        const head = cut(at + 1);
        this.#rest += head;
        this.#isInEntries = ENTRIES_BEGIN.test(head);
      } else if (isClosing(byte) && --this.#depth === ENTRY_DEPTH && this.#isInEntries) yield cut(at + 1);
    }
    this.#pieces.push(chunk.subarray(start));
  }

  end(): string {
    return this.#rest + Buffer.concat(this.#pieces).toString();
  }
}
