import { call, plain, push, send } from "./member.ts";
import type { IpcResult } from "./result.ts";

export type VoiceEvent =
  | { kind: "ready" | "finished" | "closed" }
  /** `text` is settled, `stash` may still change. */
  | { kind: "partial"; text: string; stash: string; itemId: string }
  | { kind: "final"; transcript: string; itemId: string }
  | { kind: "vad"; speaking: boolean }
  | { kind: "reconnecting"; attempt: number }
  | { kind: "error"; code: string; message: string };

/** The id tells the last events of an ended dictation from those of the next. */
export type VoiceDictationEvent = VoiceEvent & { dictationId: number };

export const voiceMembers = {
  voiceDictationStart:
    call<
      IpcResult<{ dictationId: number; transport?: "relay" }, "VOICE_DICTATION_DISABLED" | "NO_DASHSCOPE_KEY">
    >("voice:start"),
  voiceDictationStop: call<{ ok: true; idle?: true }>("voice:stop"),
  /** 16-bit mono samples at 16 kHz, in Base64. */
  voiceDictationAudio: send<[base64Audio: string]>("voice:audio", plain),
  onVoiceDictationEvent: push<VoiceDictationEvent>("voice:event"),
};
