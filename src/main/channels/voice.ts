import { assistantMembers } from "../../shared/channels/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import type { Recognizer, VoiceDictation } from "../voice/index.ts";
import { serve } from "./serve.ts";

export function registerVoiceChannels(
  channels: ShellChannels,
  dictation: VoiceDictation,
  findRecognizer: () => Promise<Recognizer | null>,
): void {
  serve(channels, assistantMembers.voiceDictationStart, []).with(async () => {
    if (process.env.TOVIX_VOICE_DICTATION === "0")
      return { ok: false, error: "VOICE_DICTATION_DISABLED" } as const;
    const recognizer = await findRecognizer();
    if (!recognizer) return { ok: false, error: "NO_DASHSCOPE_KEY" } as const;
    const dictationId = dictation.start(recognizer);
    return {
      ok: true,
      dictationId,
      ...(recognizer.kind === "relay" && { transport: recognizer.kind }),
    } as const;
  });
  serve(channels, assistantMembers.voiceDictationStop, []).with(() =>
    dictation.stop() ? ({ ok: true } as const) : ({ ok: true, idle: true } as const),
  );
  channels.receive(assistantMembers.voiceDictationAudio.channel, (chunk) => {
    if (typeof chunk === "string") dictation.feed(chunk);
  });
}
