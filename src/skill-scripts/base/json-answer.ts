import { errorText } from "./failure.ts";
import type { Command, Terminal } from "./terminal.ts";

/** Ends a JSON command with `error` set to the code, and with `members` beside it. */
export class Refusal extends Error {
  readonly members: object;

  constructor(code: string, members: object = {}) {
    super(code);
    this.members = members;
  }
}

/** A command that prints one JSON object whatever happens: `ok`, and what `work` answers or why it failed. */
export function answerAsJson(
  work: (terminal: Terminal) => Promise<object>,
  unforeseen: (error: unknown) => object = (error) => ({ error: "FAILED", message: errorText(error) }),
): Command {
  return async (terminal) => {
    const print = (answer: object) => terminal.print(`${JSON.stringify(answer, null, 2)}\n`);
    try {
      print({ ok: true, ...(await work(terminal)) });
    } catch (error) {
      const why = error instanceof Refusal ? { error: error.message, ...error.members } : unforeseen(error);
      print({ ok: false, ...why });
      terminal.markFailed();
    }
  };
}
