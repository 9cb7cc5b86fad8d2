/*
 * Turns what the user typed for a custom model into the fields of a preset and a separate new key,
 * or into the code of the first thing wrong. The address comes first, because the key is judged
 * against its normalized form and the protocol is derived from it. Nothing is stored or probed
 * here.
 */
import type { CustomModelInput, IpcResult } from "../../../shared/channels/index.ts";
import { withPlainDigits } from "../../../shared/values/index.ts";
import { protocolOf } from "../protocols.ts";
import type { CustomPresetEntry } from "./user-choice.ts";
import { refused, validateApiKey, validateBaseUrl } from "./validation.ts";

const MAX_LABEL_CHARS = 40;
const MAX_DESCRIPTION_CHARS = 120;
/** With brackets: some gateways choose a variant of a model by a suffix in them. */
const MODEL_ID_RE = /^[A-Za-z0-9._:/[\]-]{1,128}$/;

const TIER_ERRORS = [
  ["modelHaiku", "INVALID_MODEL_HAIKU"],
  ["modelSonnet", "INVALID_MODEL_SONNET"],
  ["modelOpus", "INVALID_MODEL_OPUS"],
  ["modelSubagent", "INVALID_MODEL_SUBAGENT"],
] as const;

/** What the user says of a custom preset, but for key and overlay. */
export type PresetFields = Omit<
  CustomPresetEntry,
  "id" | "key" | "compatibilityProfile" | "requestBodyOverlay"
>;

/** Also "32,768" and "32k". Undefined for what is no number. */
function readTokenCount(typed: string): number | undefined {
  // For "32k" the digits are 32 and the k multiplies by 1000, so the result is 32000, not 32768.
  // Text that does not match leaves digits undefined.
  const [, digits, thousands] = /^(\d+)(k?)$/i.exec(typed.replace(/[\s.,_']/g, "")) ?? [];
  // A count of 0 becomes undefined as well, so a typed "0" is refused instead of being kept as a
  // window.
  return digits ? Number(digits) * (thousands ? 1000 : 1) || undefined : undefined;
}

/** `newKey` is empty when none was given. */
export function validateCustomInput(
  input: CustomModelInput,
  hasStoredKey: boolean,
): IpcResult<{ fields: PresetFields; newKey: string }> {
  const plain = (text = "") => withPlainDigits(text);
  const baseUrl = validateBaseUrl(input.baseUrl);
  if (!baseUrl) return refused("INVALID_BASE_URL");
  const newKey = plain(input.apiKey);
  if (!validateApiKey(newKey, baseUrl, hasStoredKey)) return refused("INVALID_API_KEY");
  const contextWindow = plain(input.contextWindow);
  const fields = {
    label: (input.label ?? "").trim(),
    model: plain(input.model),
    modelHaiku: plain(input.modelHaiku),
    modelSonnet: plain(input.modelSonnet),
    modelOpus: plain(input.modelOpus),
    modelSubagent: plain(input.modelSubagent),
    description: (input.description ?? "").trim().slice(0, MAX_DESCRIPTION_CHARS),
    contextWindowTokens: readTokenCount(contextWindow),
    baseUrl,
    tlsSkipVerify: Boolean(input.tlsSkipVerify),
    protocol: protocolOf(input.protocol, baseUrl),
  };
  // A label that is too long is refused, while a description is cut to its limit without a word.
  if (!fields.label || fields.label.length > MAX_LABEL_CHARS) return refused("INVALID_LABEL");
  if (!MODEL_ID_RE.test(fields.model)) return refused("INVALID_MODEL");
  // An empty window is fine and stays undefined; only typed text that yields no count is an error.
  if (contextWindow && !fields.contextWindowTokens) return refused("INVALID_CONTEXT_WINDOW");
  // Tiers are optional, so an empty one passes. With several bad ones, the order of TIER_ERRORS
  // decides which is reported.
  const badTier = TIER_ERRORS.find(([tier]) => fields[tier] && !MODEL_ID_RE.test(fields[tier]));
  return badTier ? refused(badTier[1]) : { ok: true, fields, newKey };
}
