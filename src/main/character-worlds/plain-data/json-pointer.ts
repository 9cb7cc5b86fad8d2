type Token = string | number;

export function escapePointerToken(token: Token): string {
  return String(token).replaceAll("~", "~0").replaceAll("/", "~1");
}

/** Takes a pointer, or the name of a member of the root. */
export function pointerForField(field: string): string {
  return field === "" || field.startsWith("/") ? field : `/${escapePointerToken(field)}`;
}

/** The keys and indexes that a pointer names, from the root down. */
export function pointerTokens(pointer: string): string[] {
  const [, ...tokens] = pointer.split("/");
  return tokens.map((token) => token.replaceAll("~1", "/").replaceAll("~0", "~"));
}

/** The position of a walk through a JSON value, as an RFC 6901 pointer. */
export class JsonPointerStack {
  readonly #steps: { readonly text: string; readonly pathBytes: number }[] = [];

  /** What the pointer weighs when it is stored in a JSON text, without the two quotes. */
  get pathBytes(): number {
    return this.#steps.at(-1)?.pathBytes ?? 0;
  }

  push(token: Token): void {
    const text = `/${escapePointerToken(token)}`;
    const weight = typeof token === "number" ? text.length : Buffer.byteLength(JSON.stringify(text)) - 2;
    this.#steps.push({ text, pathBytes: this.pathBytes + weight });
  }

  pop(): void {
    this.#steps.pop();
  }

  /** Runs `visit` one step further down. */
  at<Result>(token: Token, visit: () => Result): Result {
    this.push(token);
    try {
      return visit();
    } finally {
      this.pop();
    }
  }

  toString(): string {
    return this.#steps.map((step) => step.text).join("");
  }
}
