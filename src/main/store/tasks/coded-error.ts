/** A refusal that callers tell apart by its `code`; the message is for logs. */
export class CodedError<Code extends string = string> extends Error {
  readonly code: Code;

  constructor(code: Code, detail: string = code) {
    super(`${code}: ${detail}`);
    this.name = "CodedError";
    this.code = code;
  }
}
