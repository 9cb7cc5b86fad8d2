import { clamp } from "../../../shared/values/index.ts";

/** The first value that any layer of the settings has for one of the keys; empty without one. */
export type SettingOf = (keys: string | readonly string[]) => string;

const DEFAULT_BASE_URL = "https://dashscope.aliyuncs.com/compatible-mode/v1";
const DEFAULT_MODEL = "qwen-vl-max";
const FORMER_MODEL_NAMES = new Map([
  ["qwen3.7-plus", DEFAULT_MODEL],
  ["qwen3.7-max", DEFAULT_MODEL],
  ["qwen3.7-flash", "qwen3-vl-flash"],
]);
const MIB = 1024 * 1024;

export interface VisionImageLimits {
  readonly maxEdge: number;
  readonly maxBytes: number;
  readonly jpegQuality: number;
}

export interface VisionConfig {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly model: string;
  readonly timeoutMs: number;
  readonly limits: VisionImageLimits;
}

/** `mediaKey` is the provider's key that the user gave for media generation. It goes to that provider only. */
export function getVisionConfig(settingOf: SettingOf, mediaKey = ""): VisionConfig {
  const bounded = (key: string, fallback: number, lowest: number, highest: number) => {
    const value = Number.parseInt(settingOf(key), 10);
    return value > 0 ? clamp(value, lowest, highest) : fallback;
  };
  const model = settingOf("VISION_MODEL") || DEFAULT_MODEL;
  const givenKey = settingOf(["VISION_API_KEY", "DASHSCOPE_API_KEY"]);
  return {
    baseUrl: (givenKey && settingOf("DASHSCOPE_BASE_URL")) || DEFAULT_BASE_URL,
    apiKey: givenKey || mediaKey,
    model: FORMER_MODEL_NAMES.get(model.toLowerCase()) ?? model,
    timeoutMs: bounded("VISION_TIMEOUT_MS", 60_000, 5000, 60_000),
    limits: {
      maxEdge: bounded("VISION_MAX_EDGE", 1800, 512, 4096),
      maxBytes: bounded("VISION_MAX_BYTES", 4 * MIB, MIB / 4, 12 * MIB),
      jpegQuality: bounded("VISION_JPEG_QUALITY", 88, 60, 95),
    },
  };
}
