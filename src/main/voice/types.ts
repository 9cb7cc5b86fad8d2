import type { VoiceEvent } from "../../shared/channels/index.ts";

/** Who turns speech into text: the provider itself, or a relay that holds the provider's key. */
export type Recognizer =
  | { readonly kind: "direct"; readonly key: string }
  | { readonly kind: "relay"; readonly url: string; readonly token: string };

/** What a transport knows of its dictation. */
export interface Line {
  /** Aborted at the dictation's end. From then on nothing is told. */
  readonly signal: AbortSignal;
  tell(event: VoiceEvent): void;
  /** Ends the dictation. */
  close(): void;
  /** Ends it unless the last words and "finished" come within a moment. */
  closeAfterGrace(): void;
}

export interface Transport {
  feed(chunk: string): void;
  /** No more audio follows. */
  finish(): void;
}
