/*
 * Gives the clinical commands one shell, so that their own code only returns an object or throws.
 * A thrown `CaseFailure` carries a code, which the table here turns into the exit status. Other
 * errors, also those from parsing the input, end with status 1.
 */
import path from "node:path";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { type Command, errorText, type Terminal } from "../base/index.ts";

const EXIT_STATUS = {
  EMPTY_EXTRACTION: 1,
  BAD_INPUT: 2,
  MODEL_UNAVAILABLE: 3,
  PDF_RENDER_UNAVAILABLE: 4,
  VISION_FAILED: 5,
  EXTRACT_FAILED: 6,
  PSEUDONYM_KEY_MISSING: 7,
} as const;

export class CaseFailure extends Error {
  readonly code: keyof typeof EXIT_STATUS;

  constructor(code: CaseFailure["code"], message: string) {
    super(message);
    this.code = code;
  }
}

/** One JSON record in, one out. A failure goes to standard error, under `otherwise` when it has no code of its own. */
export function caseCommand(
  otherwise: string,
  work: (input: LooseRecord, terminal: Terminal) => Promise<object>,
): Command {
  return async (terminal) => {
    try {
      // Reading from a keyboard would wait without end. Empty input becomes an empty record, not a
      // parse error.
      const input = terminal.isInteractive ? "" : await terminal.readInput();
      const result = await work(fieldsOf(JSON.parse(input || "{}")), terminal);
      terminal.print(`${JSON.stringify(result, null, 2)}\n`);
    } catch (error) {
      const code = error instanceof CaseFailure ? error.code : undefined;
      terminal.report(
        JSON.stringify({ ok: false, code: code ?? otherwise, message: errorText(error) }, null, 2),
      );
      // Without a code this passes `undefined`, and `markFailed` falls back to 1.
      terminal.markFailed(code && EXIT_STATUS[code]);
    }
  };
}

/**
 * A relative name counts from the working folder of the terminal; an absolute one stands as it is.
 */
export const casesFolder = ({ cwd }: Terminal, named: unknown) => path.resolve(cwd, textOf(named) || "cases");
