import type { VoiceDictationEvent, VoiceEvent } from "../../shared/channels/index.ts";
import { connectDirectly } from "./direct.ts";
import { connectToRelay } from "./relay.ts";
import type { Line, Recognizer, Transport } from "./types.ts";

const FINISH_GRACE_MS = 2_500;
/** A page sends audio ten times a second. One that has sent none for this long is gone, or still waits for "ready". */
const SILENT_PAGE_MS = 30_000;

interface Running {
  readonly transport: Transport;
  readonly silence: NodeJS.Timeout;
  close(): void;
}

/** The one dictation of the application. Each ends with exactly one "closed". */
export class VoiceDictation {
  readonly #push: (event: VoiceDictationEvent) => void;
  #running: Running | null = null;
  #lastId = 0;

  constructor(push: (event: VoiceDictationEvent) => void) {
    this.#push = push;
  }

  /** Ends the one that runs. Answers the id that the new one's events carry; none comes before this has returned. */
  start(recognizer: Recognizer): number {
    this.close();
    this.#lastId += 1;
    const dictationId = this.#lastId;
    const end = new AbortController();
    let grace: NodeJS.Timeout | undefined;
    const tell = (event: VoiceEvent) => {
      if (end.signal.aborted) return;
      this.#push({ ...event, dictationId });
      if (event.kind === "finished") close();
      if (event.kind !== "closed") return;
      clearTimeout(grace);
      clearTimeout(silence);
      this.#running = null;
      end.abort();
    };
    const close = () => tell({ kind: "closed" });
    const silence = setTimeout(() => {
      tell({ kind: "error", code: "ASR_TIMEOUT", message: "no audio was taken" });
      close();
    }, SILENT_PAGE_MS).unref();
    const closeAfterGrace = () => {
      grace ??= setTimeout(close, FINISH_GRACE_MS).unref();
    };
    const line: Line = { signal: end.signal, tell, close, closeAfterGrace };
    const transport =
      recognizer.kind === "relay" ? connectToRelay(recognizer, line) : connectDirectly(recognizer.key, line);
    this.#running = { transport, silence, close };
    return dictationId;
  }

  feed(chunk: string): void {
    this.#running?.silence.refresh();
    this.#running?.transport.feed(chunk);
  }

  /** False when none runs. The last words may still come. */
  stop(): boolean {
    const running = this.#running;
    running?.transport.finish();
    return running !== null;
  }

  close(): void {
    this.#running?.close();
  }
}
