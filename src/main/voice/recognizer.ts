import { resolveSettingsEnvValue } from "../config/index.ts";
import { isGatewayToken } from "../service/index.ts";
import type { Recognizer } from "./types.ts";

const KEY_NAMES = ["DASHSCOPE_API_KEY", "ALIYUN_BAILIAN_API_KEY"];
const RELAY_NAME = "TOVIX_ASR_RELAY_URL";

/**
 * A relay's address and its token come from one source: the service must not get the user's own key, nor the user's
 * relay the service's token. `mediaKey` is the provider's key that the user gave for media generation.
 */
export function resolveRecognizer(
  remote: Readonly<Record<string, string>>,
  mediaKey: string,
): Recognizer | null {
  const offered = { url: remote[RELAY_NAME], token: KEY_NAMES.map((name) => remote[name]).find(Boolean) };
  const ownSetting = (names: string | string[]) => resolveSettingsEnvValue(names, () => ({}));
  const own = { url: ownSetting(RELAY_NAME), token: ownSetting(KEY_NAMES) };
  for (const { url, token } of [offered, own])
    if (url && token) return { kind: "relay", url: url.replace(/\/+$/, ""), token };
  const key = [offered.token, own.token, mediaKey].find(
    (one) => one && !one.startsWith("$") && !isGatewayToken(one),
  );
  return key ? { kind: "direct", key } : null;
}
