/*
 * Orders speech from the Tovix gateway and accepts sound either inside the answer or as links to
 * it. An order is built first, from a media contract if there is one and otherwise as a plain post
 * to the gateway endpoint. The answer is then searched for both forms, and it fails only when
 * neither is found.
 */
import { isLoopbackUrl } from "../../../shared/addresses/index.ts";
import {
  type HttpRequest,
  inLanguage,
  jsonPost,
  ScriptFailure,
  setting,
  valuesAt,
} from "../../base/index.ts";
import { BASE64_MEMBERS, decodeInline, gatewayEndpoint, gatewayKey, hasGateway } from "../gateway.ts";
import { buildMediaContractRequest } from "../media-contract.ts";
import {
  type AdapterContext,
  indented,
  type MediaRequest,
  type ProviderAdapter,
  positiveOr,
} from "../provider.ts";
import { collectAudioUrls, DEFAULT_SAMPLE_RATE, formatOf, requestJsonOrBinary } from "./audio-answer.ts";

const TOVIX_SUPPORTED_VOICES = [
  "aiden",
  "dylan",
  "eric",
  "ono_anna",
  "ryan",
  "serena",
  "sohee",
  "uncle_fu",
  "vivian",
];
/** Models copy these from examples for the other provider, and mean no voice in particular. */
const TOVIX_DASHSCOPE_EXAMPLE_VOICES = ["default", "longanyang"];

const INLINE_MEMBERS = ["audio_base64", ...BASE64_MEMBERS];

export const tovix: ProviderAdapter = {
  id: "tovix",
  isConfigured: hasGateway,
  generate(request, context) {
    const order = buildOrder(request, context);
    return requestJsonOrBinary(order, request, context, (answer) => {
      const [buffers, urls] = [collectAudioBuffers(answer), collectAudioUrls(answer)];
      // The address of the order is tested here, because a contract may have chosen another one
      // than the gateway endpoint.
      if (buffers.length || urls.length) return { buffers, urls, isLocal: isLoopbackUrl(order.url) };
      throw new ScriptFailure("Tovix GPU 语音生成完成，但没有找到音频 URL 或音频数据。", indented(answer));
    });
  },
};

function buildOrder(request: MediaRequest, context: AdapterContext): HttpRequest {
  const { env } = context;
  const model = request.model || setting(env, "TOVIX_MEDIA_TTS_MODEL", "TOVIX_GPU_TTS_MODEL") || undefined;
  // The same words go under two names, `text` and `input`, and they override the request's own
  // fields in the contract input below.
  const spoken = { text: request.prompt, input: request.prompt, format: formatOf(request) };
  const input = { ...request, ...spoken, model };
  // A contract ends the method here, before the voice is checked and before the default model and
  // sample rate are filled in. That is why `model` may still be undefined in its input.
  const byContract = buildMediaContractRequest({ env, modality: "speech", provider: "tovix", input });
  if (byContract) return byContract;
  const url = gatewayEndpoint(context);
  if (!url)
    throw new ScriptFailure(
      "缺少 TOVIX_MEDIA_SPEECH_ENDPOINT 或 TOVIX_MEDIA_SPEECH_BASE_URL。",
      "Missing TOVIX_MEDIA_SPEECH_ENDPOINT or TOVIX_MEDIA_SPEECH_BASE_URL.",
    );
  return jsonPost(url, gatewayKey(env), {
    ...spoken,
    voice: voiceOf(request, context),
    sample_rate: positiveOr(request.sample_rate, DEFAULT_SAMPLE_RATE),
    model: model ?? "qwen3-tts",
  });
}

function voiceOf(request: MediaRequest, context: AdapterContext): string {
  const asked = String(request.voice ?? "").trim();
  const configured = setting(context.env, "TOVIX_MEDIA_TTS_VOICE", "TOVIX_GPU_TTS_VOICE") || "aiden";
  // "longanyang" gives way to the configured voice, or to "aiden" without one, while "vivian" is
  // kept. The check below covers the configured voice too and minds capitals, so "Vivian" is
  // refused.
  const voice = asked && !TOVIX_DASHSCOPE_EXAMPLE_VOICES.includes(asked) ? asked : configured;
  if (TOVIX_SUPPORTED_VOICES.includes(voice)) return voice;
  throw new ScriptFailure(
    inLanguage(context, `Tovix GPU does not support voice: ${voice}`, `Tovix GPU 不支持 voice：${voice}`),
    `supported: ${TOVIX_SUPPORTED_VOICES.join(", ")}`,
  );
}

function collectAudioBuffers(answer: unknown) {
  const nested = [
    "output.audio_base64",
    "output.audio.audio_base64",
    "output.audio.base64",
    "data.audio_base64",
  ];
  // Lists of clips are opened entry by entry, and the same inline names are then looked up in each
  // entry.
  const entries = valuesAt(answer, "audios.*", "output.audios.*", "data.*");
  const texts = [
    ...valuesAt(answer, ...INLINE_MEMBERS, ...nested),
    ...entries.flatMap((entry) => valuesAt(entry, ...INLINE_MEMBERS)),
  ];
  return decodeInline(texts, "wav");
}
