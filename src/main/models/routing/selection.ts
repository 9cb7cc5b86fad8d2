/*
 * Turns loosely typed values into complete options and selections that routing can rely on. Text
 * is trimmed, lists are capped, and unusable measures become null. normalizeSelection then
 * compares the wanted ids with the options at hand, so an automatic pool names only models that
 * exist.
 */
import type { ModelOption, ModelSelection } from "../../../shared/channels/index.ts";
import { fieldsOf, firstText, listOf, numberOf, textOf } from "../../../shared/values/index.ts";

const MAX_FILE_TYPES = 16;
const MAX_POOL_IDS = 128;
const MAX_ID_CHARS = 256;

const trimmed = (value: unknown) => textOf(value).trim();
const idOf = (value: unknown) => trimmed(value).slice(0, MAX_ID_CHARS);

/**
 * Zero is a real measure, such as a free model, while a negative or unreadable value becomes null,
 * meaning unknown.
 */
function measureOf(value: unknown): number | null {
  const number = numberOf(value);
  return number !== null && number >= 0 ? number : null;
}

/** Null for what names no model, or one that is switched off. */
export function normalizeOption(value: unknown): ModelOption | null {
  const raw = fieldsOf(value);
  const id = trimmed(raw.id);
  const modelID = firstText(raw.modelID, raw.model).trim();
  // Only an explicit false switches a model off; a missing flag leaves it on. Tools follow the
  // same rule below, but vision has to be stated as true.
  if (!id || !modelID || raw.available === false || raw.enabled === false) return null;
  const { vision, toolCall, filePartMimes } = fieldsOf(raw.capabilities);
  const { quality, cost } = fieldsOf(raw.routing);
  const { contextTokens, outputTokens } = fieldsOf(raw.limits);
  return {
    id,
    label: trimmed(raw.label) || modelID,
    description: trimmed(raw.description),
    modelID,
    providerID: trimmed(raw.providerID),
    capabilities: {
      vision: vision === true,
      toolCall: toolCall !== false,
      filePartMimes: listOf(filePartMimes)
        .filter((type) => typeof type === "string")
        .slice(0, MAX_FILE_TYPES),
    },
    routing: { quality: measureOf(quality), cost: measureOf(cost) },
    limits: { contextTokens: measureOf(contextTokens), outputTokens: measureOf(outputTokens) },
    managed: raw.managed !== false,
  };
}

function hasCustomPool(value: unknown): boolean {
  const { autoPoolMode, autoModelIds } = fieldsOf(value);
  // "recommended" wins even when ids are listed, and "custom" holds even for an empty list.
  // Without either, one listed id is enough to make the pool custom.
  return autoPoolMode !== "recommended" && (autoPoolMode === "custom" || listOf(autoModelIds).length > 0);
}

/** Whether the user has named models, so that no other may answer. */
export const namesModels = (selection: unknown) =>
  fieldsOf(selection).mode === "manual" || hasCustomPool(selection);

/** A manual id that no option has is kept: routing refuses it, rather than answering with another model. */
export function normalizeSelection(
  value: unknown,
  options: readonly ModelOption[],
  fallbackId = "",
): ModelSelection {
  const raw = fieldsOf(value);
  const available = new Set(options.map(({ id }) => id));
  const isCustom = hasCustomPool(raw);
  // The set removes duplicates after the cap and keeps the order of the list.
  const wanted = isCustom ? new Set(listOf(raw.autoModelIds).slice(0, MAX_POOL_IDS).map(idOf)) : available;
  // Ids without an option are dropped: "weak" and "gone" leave "weak". If none remains, the pool
  // stays empty and does not widen to the recommended one, so routing refuses the turn.
  return {
    mode: raw.mode === "manual" ? "manual" : "auto",
    autoPoolMode: isCustom ? "custom" : "recommended",
    autoModelIds: [...wanted].filter((id) => available.has(id)),
    manualModelId: idOf(raw.manualModelId) || (available.has(fallbackId) ? fallbackId : ""),
  };
}
