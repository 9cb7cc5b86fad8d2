/*
 * Orders speech from DashScope in one request, without a task to wait for. The account supplies
 * key and base address, the request and then the environment fill the body, and the callback turns
 * an answer into audio links.
 */
import { inLanguage, jsonPost, ScriptFailure, setting } from "../../base/index.ts";
import { dashscopeAccount } from "../accounts.ts";
import { indented, type ProviderAdapter, positiveOr } from "../provider.ts";
import { collectAudioUrls, DEFAULT_SAMPLE_RATE, formatOf, requestJsonOrBinary } from "./audio-answer.ts";

export const dashscope: ProviderAdapter = {
  id: "dashscope",
  isConfigured: dashscopeAccount.isConfigured,
  generate(request, context) {
    const { env } = context;
    const { key, base } = dashscopeAccount.open(context);
    const body = {
      model: request.model || setting(env, "DASHSCOPE_TTS_MODEL") || "cosyvoice-v3-flash",
      input: {
        text: request.prompt,
        voice: request.voice || setting(env, "DASHSCOPE_TTS_VOICE") || "longanyang",
        format: formatOf(request),
        sample_rate: positiveOr(request.sample_rate, DEFAULT_SAMPLE_RATE),
      },
    };
    // A configured endpoint replaces the whole address, path included, so the base address then
    // plays no part.
    const url = setting(env, "DASHSCOPE_TTS_ENDPOINT") || `${base}/services/audio/tts/SpeechSynthesizer`;
    return requestJsonOrBinary(jsonPost(url, key, body), request, context, (answer) => {
      const urls = collectAudioUrls(answer);
      // An answer without links counts as a failure, and the answer itself goes along as the
      // detail.
      if (urls.length) return { urls };
      throw new ScriptFailure(
        inLanguage(
          context,
          "Speech synthesis finished but no audio URL was returned.",
          "语音合成完成，但没有找到音频 URL。",
        ),
        indented(answer),
      );
    });
  },
};
