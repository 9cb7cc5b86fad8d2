import { fieldsOf, recordOf } from "../../../shared/values/index.ts";
import type { UsageModel, UsageTotals } from "./types.ts";

interface PartUsage {
  /** Reported by the engine, not yet passed on. */
  pending: UsageTotals | null;
  recorded: UsageTotals;
}

export interface MessageUsage {
  readonly parts: Map<string, PartUsage>;
  model: UsageModel | null;
  role: string;
}

export interface EngineUsageState {
  readonly ownerSessionId: string;
  readonly messages: Map<string, MessageUsage>;
}

const NOTHING: UsageTotals = {
  input_tokens: 0,
  output_tokens: 0,
  cache_read_input_tokens: 0,
  cache_creation_input_tokens: 0,
};

/**
 * Kept for the application's whole life: the engine repeats what it reported, and a new view of an engine session
 * sees it again. A forgotten part would be counted twice.
 */
const ledger = new Map<string, EngineUsageState>();

/** The usage of an engine session, which belongs to the first conversation that claimed it; null for any other. */
export function claimSessionUsage(
  dataDir: string,
  engineSessionId: string,
  ownerSessionId: string,
): EngineUsageState | null {
  const key = JSON.stringify([dataDir, engineSessionId]);
  const usage = ledger.get(key) ?? { ownerSessionId, messages: new Map() };
  ledger.set(key, usage);
  return usage.ownerSessionId === ownerSessionId ? usage : null;
}

/** Takes in what a message or one of its finished steps says of tokens; null when it says nothing. */
export function noteUsage(
  usage: EngineUsageState,
  messageID: string,
  properties: Readonly<Record<string, unknown>>,
): MessageUsage | null {
  const info = recordOf(properties.info);
  const part = recordOf(properties.part);
  if (info?.role === "user" || (!info && part?.type !== "step-finish")) return null;

  const message = usage.messages.get(messageID) ?? { parts: new Map(), model: null, role: "" };
  usage.messages.set(messageID, message);
  if (info) {
    const { role, providerID, modelID } = info;
    if (typeof role === "string" && role) message.role = role;
    if (typeof providerID === "string" && typeof modelID === "string" && providerID && modelID) {
      message.model = { providerID, modelID };
    }
  } else if (part && typeof part.id === "string" && part.id) {
    const recorded = message.parts.get(part.id)?.recorded ?? NOTHING;
    message.parts.set(part.id, { pending: usageTotals(part.tokens), recorded });
  }
  return message;
}

/**
 * Passes on by how much an assistant message's tokens have grown. What `report` refuses stays pending and is
 * tried again with the message's next event. True when something was passed on.
 */
export function reportGrowth(
  message: MessageUsage,
  report: (growth: UsageTotals, model: UsageModel) => void,
): boolean {
  const { model, role, parts } = message;
  if (!model || role !== "assistant") return false;
  let grown = false;
  for (const part of parts.values()) {
    if (!part.pending) continue;
    const { pending, recorded } = part;
    const growth = combine((name) => Math.max(0, pending[name] - recorded[name]));
    if (Object.values(growth).some((count) => count > 0)) {
      report(growth, model);
      part.recorded = combine((name) => Math.max(pending[name], recorded[name]));
      grown = true;
    }
    part.pending = null;
  }
  return grown;
}

export function usageTotals(tokens: unknown): UsageTotals {
  const all = fieldsOf(tokens);
  const cache = fieldsOf(all.cache);
  return {
    input_tokens: count(all.input),
    output_tokens: count(all.output) + count(all.reasoning),
    cache_read_input_tokens: count(cache.read),
    cache_creation_input_tokens: count(cache.write),
  };
}

function combine(total: (name: keyof UsageTotals) => number): UsageTotals {
  return {
    input_tokens: total("input_tokens"),
    output_tokens: total("output_tokens"),
    cache_read_input_tokens: total("cache_read_input_tokens"),
    cache_creation_input_tokens: total("cache_creation_input_tokens"),
  };
}

function count(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.max(0, value) : 0;
}
