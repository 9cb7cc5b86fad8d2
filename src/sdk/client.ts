import { fieldsOf } from "../shared/values/index.ts";
import { createChildProcessTransport } from "./child-transport.ts";
import { createDesktopRuntimeTransport } from "./desktop-transport.ts";
import { SdkError } from "./errors.ts";
import { finiteOr, normalizeRuntimeEvent } from "./events.ts";
import { checkRunInput, idsOf, RunsById } from "./run-input.ts";
import type {
  BuiltInTransport,
  SdkAnswer,
  SdkOptions,
  SdkRunInput,
  SdkRuntimeEvent,
  SdkTransport,
} from "./types.ts";

/** What is wrong with the arguments is thrown at once. What goes wrong in a run comes out of its events. */
export interface TovixClient {
  run(input: SdkRunInput): AsyncGenerator<SdkRuntimeEvent, void>;
  resume(input: SdkRunInput): AsyncGenerator<SdkRuntimeEvent, void>;
  /** The id of a run of this client stops that run alone; that of another conversation stops all in it. */
  cancel(id: string): Promise<SdkAnswer>;
  steer(id: string, text: string): Promise<SdkAnswer>;
  checkpoint(sessionId: string): Promise<SdkAnswer>;
}

export function createTovixClient(options: SdkOptions = {}): TovixClient {
  const transport: SdkTransport = options.transport ?? createAutoTransport(options);
  if (typeof transport.run !== "function") throw new SdkError("TOVIX_SDK_TRANSPORT_INVALID");
  const run = (input: SdkRunInput) => numbered(transport.run(checkRunInput(input)));
  return Object.freeze<TovixClient>({
    run,
    resume(input) {
      const resume = input?.resume || input?.sessionId;
      if (!resume) throw new SdkError("TOVIX_SDK_SESSION_REQUIRED");
      return run({ ...input, resume });
    },
    cancel: async (id) => transport.cancel?.(id) ?? false,
    steer(id, text) {
      const trimmed = String(text ?? "").trim();
      if (!trimmed) throw new SdkError("TOVIX_SDK_STEER_TEXT_REQUIRED");
      return Promise.resolve(transport.steer?.(id, trimmed) ?? false);
    },
    checkpoint(sessionId) {
      if (!transport.checkpoint) throw new SdkError("TOVIX_SDK_CHECKPOINT_UNAVAILABLE");
      return transport.checkpoint(sessionId);
    },
  });
}

/** Fills in the cursors that a transport leaves out. */
async function* numbered(events: AsyncIterable<object>): AsyncGenerator<SdkRuntimeEvent, void> {
  let counter = 0;
  for await (const event of events) {
    counter = Math.max(counter + 1, finiteOr(fieldsOf(event).cursor, 0));
    yield normalizeRuntimeEvent(event, counter);
  }
}

/** The desktop when it runs and can keep all that the run asks for, else a child. */
function createAutoTransport(options: SdkOptions): BuiltInTransport {
  const desktop = createDesktopRuntimeTransport(options);
  const child = createChildProcessTransport(options);
  const runs = new RunsById<BuiltInTransport>();
  return {
    async *run(input) {
      const needsChild =
        input.allowedTools?.length || input.maxTurns || input.fork || input.model || input.command;
      const transport = !needsChild && (await desktop.available()) ? desktop : child;
      yield* runs.during(transport, idsOf(input), transport.run(input));
    },
    cancel: (id) => (runs.find(id) ?? desktop).cancel(id),
    steer: (id, text) => (runs.find(id) ?? desktop).steer(id, text),
    checkpoint: (id) => desktop.checkpoint(id),
  };
}
