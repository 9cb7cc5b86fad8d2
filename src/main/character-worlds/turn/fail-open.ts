import { errorCode, errorMessage, getLogger } from "../../base/index.ts";

const log = getLogger("character-worlds");

/** Null when `step` throws. The turn goes on without what it would have given. */
export function failOpen<Result>(what: string, step: () => Result): Result | null {
  try {
    return step();
  } catch (error) {
    // The parser's message quotes the stored text.
    const reason = error instanceof SyntaxError ? error.name : errorCode(error) || errorMessage(error);
    log.warn("%s failed open: %s", what, reason);
    return null;
  }
}
