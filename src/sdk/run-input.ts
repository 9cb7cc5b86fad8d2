import path from "node:path";
import { SdkError } from "./errors.ts";
import type { SdkRunInput, SdkRuntimeEvent } from "./types.ts";

export type CheckedInput = SdkRunInput & {
  readonly prompt: string;
  readonly workspace: string;
  readonly workspaceIsDefault?: true;
};

/** Eleven days, and all that the runner takes. A timer for `Infinity` would fire at once. */
const MAX_TIMEOUT_MS = 999_999_999;

export function checkRunInput(input: SdkRunInput = {}): CheckedInput {
  const prompt = String(input.prompt ?? "").trim();
  if (!prompt && !input.command && !input.resume && !input.sessionId)
    throw new SdkError("TOVIX_SDK_PROMPT_REQUIRED");
  const { allowedTools, deniedTools, timeoutMs } = input;
  return {
    ...input,
    prompt,
    // The desktop would take a relative folder to lie in its own.
    workspace: path.resolve(String(input.workspace || "")),
    // A service is started in "/", which nobody has chosen to work in.
    ...(!input.workspace && { workspaceIsDefault: true }),
    // Callers without types give one name as it is.
    ...(allowedTools && { allowedTools: [allowedTools].flat() }),
    ...(deniedTools && { deniedTools: [deniedTools].flat() }),
    ...(timeoutMs && { timeoutMs: Math.min(Math.ceil(timeoutMs), MAX_TIMEOUT_MS) }),
  };
}

/** The runs in flight, by every id under which a caller may know them. Of two under one id the later is found. */
export class RunsById<Run> {
  #entries: { readonly ids: Set<string>; readonly run: Run }[] = [];

  find(id: string): Run | undefined {
    return this.#entries.findLast(({ ids }) => ids.has(String(id)))?.run;
  }

  /** Hands on the events, and knows the run for as long as they last. */
  async *during(
    run: Run,
    given: readonly (string | number | undefined)[],
    events: AsyncIterable<SdkRuntimeEvent>,
  ): AsyncGenerator<SdkRuntimeEvent, void> {
    const entry = { ids: new Set(given.filter(Boolean).map(String)), run };
    this.#entries.push(entry);
    try {
      for await (const event of events) {
        // The id of a new conversation is learned only here.
        if (event.sessionId) entry.ids.add(event.sessionId);
        yield event;
      }
    } finally {
      this.#entries = this.#entries.filter((other) => other !== entry);
    }
  }
}

export const idsOf = ({ sessionId, resume, taskRunId }: SdkRunInput) => [sessionId, resume, taskRunId];
