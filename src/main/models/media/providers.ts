import type { MediaModality } from "../../../shared/channels/index.ts";

export const MODALITIES: readonly MediaModality[] = ["image", "video", "speech"];

/** For each kind: the variable that names its provider, the field of an own model, and its word in other variables. */
export const MODALITY_NAMES = {
  image: { providerVariable: "TOVIX_IMAGE_PROVIDER", modelField: "imageModel", suffix: "IMAGE" },
  video: { providerVariable: "TOVIX_VIDEO_PROVIDER", modelField: "videoModel", suffix: "VIDEO" },
  speech: { providerVariable: "TOVIX_SPEECH_PROVIDER", modelField: "speechModel", suffix: "TTS" },
} as const;

export const SECRET_FIELDS = ["apiKey", "accessKey", "secretKey"];

export interface MediaProvider {
  readonly id: string;
  readonly label: string;
  readonly modalities: readonly MediaModality[];
  /** The fields of an own key, each with the variable from which the skills read it. */
  readonly fields: Readonly<Record<string, string>>;
  /** Emptied beside an own key, so that the key goes to the provider and not to the service's gateway. */
  readonly gatewayVariables: readonly string[];
  /** With any of these in its environment, the service offers the provider. */
  readonly serviceKeys: readonly string[];
}

/** The service's own machines, reached only through the service. */
export const SERVICE_PROVIDER_ID = "tovix";

export const MEDIA_PROVIDERS: readonly MediaProvider[] = [
  {
    id: SERVICE_PROVIDER_ID,
    label: "Tovix 自有 GPU（Qwen-Image / Wan / Qwen3-TTS）",
    modalities: MODALITIES,
    fields: {},
    gatewayVariables: [],
    serviceKeys: [],
  },
  {
    id: "dashscope",
    label: "阿里百炼 Qwen-Image / 通义万相 / CosyVoice",
    modalities: MODALITIES,
    fields: { apiKey: "DASHSCOPE_API_KEY" },
    gatewayVariables: ["DASHSCOPE_IMAGE_BASE_URL", "DASHSCOPE_VIDEO_BASE_URL", "DASHSCOPE_TTS_BASE_URL"],
    serviceKeys: ["DASHSCOPE_API_KEY", "ALIYUN_BAILIAN_API_KEY"],
  },
  {
    id: "volcengine",
    label: "火山方舟 · 即梦 Seedream / Seedance",
    modalities: ["image", "video"],
    fields: { apiKey: "VOLCENGINE_API_KEY" },
    gatewayVariables: ["VOLCENGINE_BASE_URL"],
    serviceKeys: ["VOLCENGINE_API_KEY", "ARK_API_KEY"],
  },
  {
    id: "kling",
    label: "Kling",
    modalities: ["image", "video"],
    fields: { accessKey: "KLING_ACCESS_KEY", secretKey: "KLING_SECRET_KEY" },
    gatewayVariables: ["KLING_API_KEY", "KLING_BASE_URL"],
    serviceKeys: ["KLING_API_KEY", "KLING_ACCESS_KEY"],
  },
  {
    id: "minimax",
    label: "MiniMax 海螺",
    modalities: ["image", "video"],
    fields: { apiKey: "MINIMAX_API_KEY", groupId: "MINIMAX_GROUP_ID" },
    gatewayVariables: ["MINIMAX_BASE_URL"],
    serviceKeys: ["MINIMAX_API_KEY"],
  },
  {
    id: "zhipu",
    label: "智谱 CogView / CogVideoX",
    modalities: ["image", "video"],
    fields: { apiKey: "ZHIPU_API_KEY" },
    gatewayVariables: ["ZHIPU_BASE_URL"],
    serviceKeys: ["ZHIPU_API_KEY", "BIGMODEL_API_KEY"],
  },
];

export function findProvider(id: unknown, modality: MediaModality): MediaProvider | undefined {
  return MEDIA_PROVIDERS.find((provider) => provider.id === id && provider.modalities.includes(modality));
}

export function byModality<Value>(
  describe: (modality: MediaModality) => Value,
): Record<MediaModality, Value> {
  return { image: describe("image"), video: describe("video"), speech: describe("speech") };
}
