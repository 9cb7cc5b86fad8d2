import { fieldsOf, isPlainRecord, type LooseRecord } from "../../../shared/values/index.ts";

/** Rises with each new defect that the probe looks for. A profile of a lower version is probed again. */
export const PROBE_PROFILE_VERSION = 8;

/** Earlier probes took a sample that merely fitted for a ceiling, and graded "lite" unconfirmed. */
const FIRST_TRUSTED_VERSION = 6;

export interface ModelRecipes {
  instructionLanguage?: "zh" | "en";
  toolCallHint?: true;
  outputTokenCeiling?: number;
  /** In characters. */
  systemPromptBudget?: number;
}

export interface ModelCapability {
  readonly grade: "full" | "standard" | "lite";
  readonly confidence?: "confirmed";
  readonly signals?: {
    readonly instructionFidelity: boolean;
    readonly toolChoiceAuto: boolean;
    readonly largePromptStable?: boolean;
  };
  readonly recipes?: ModelRecipes;
}

/** What a probe found out about an endpoint. What it does not say leaves the engine as it is. */
export interface CompatibilityProfile {
  readonly probeVersion?: number;
  /** Added to the body of every chat request. */
  readonly requestBodyOverlay?: LooseRecord;
  /** The endpoint refuses long tool names. */
  readonly toolShapeCompat?: true;
  /** Whether the model has read a picture. Missing when it could not be asked. */
  readonly vision?: boolean;
  readonly capability?: ModelCapability;
  readonly conformance?: {
    readonly chatCompletions: boolean;
    readonly streaming: boolean;
    readonly toolCalls: boolean;
    readonly contentSource: string;
    readonly toolShape?: string;
  };
  /** The largest guide that the endpoint took after it had refused the whole one. */
  readonly prompt?: { readonly systemMaxChars: number };
}

const GRADES = ["full", "standard", "lite"] as const;

function wholeNumber(value: unknown, least = 1, most = Number.MAX_SAFE_INTEGER): number | null {
  const number = typeof value === "number" || typeof value === "string" ? Number(value) : Number.NaN;
  return number >= least && number <= most ? Math.floor(number) : null;
}

const unlessEmpty = <Value extends object>(value: Value) => (Object.keys(value).length ? value : null);

/** A deep copy; null for anything but a JSON object. */
export function normalizeRequestBodyOverlay(value: unknown): LooseRecord | null {
  try {
    return isPlainRecord(value) ? JSON.parse(JSON.stringify(value)) : null;
  } catch {
    return null;
  }
}

/** Drops what is unknown or out of bounds. The order is fixed, so that equal profiles have equal JSON texts. */
export function normalizeCompatibilityProfile(value: unknown): CompatibilityProfile | null {
  const stored = fieldsOf(value);
  const probeVersion = wholeNumber(stored.probeVersion);
  const requestBodyOverlay = normalizeRequestBodyOverlay(stored.requestBodyOverlay);
  const capability = normalizeCapability(stored.capability);
  const systemMaxChars = wholeNumber(fieldsOf(stored.prompt).systemMaxChars);
  const { conformance } = stored;
  return unlessEmpty<CompatibilityProfile>({
    ...(probeVersion && { probeVersion }),
    ...(requestBodyOverlay && { requestBodyOverlay }),
    ...(stored.toolShapeCompat === true && { toolShapeCompat: true }),
    ...(typeof stored.vision === "boolean" && { vision: stored.vision }),
    ...(capability && { capability }),
    ...(isPlainRecord(conformance) && {
      conformance: {
        chatCompletions: Boolean(conformance.chatCompletions),
        streaming: Boolean(conformance.streaming),
        toolCalls: Boolean(conformance.toolCalls),
        contentSource: String(conformance.contentSource ?? ""),
        ...(Boolean(conformance.toolShape) && { toolShape: String(conformance.toolShape) }),
      },
    }),
    ...(systemMaxChars && { prompt: { systemMaxChars } }),
  });
}

function normalizeCapability(value: unknown): ModelCapability | null {
  const { grade: storedGrade, confidence, signals, recipes: storedRecipes } = fieldsOf(value);
  const grade = GRADES.find((known) => known === storedGrade);
  if (!grade) return null;
  const recipes = normalizeRecipes(fieldsOf(storedRecipes));
  return {
    grade,
    ...(confidence === "confirmed" && { confidence }),
    ...(isPlainRecord(signals) && {
      signals: {
        instructionFidelity: Boolean(signals.instructionFidelity),
        toolChoiceAuto: Boolean(signals.toolChoiceAuto),
        ...(typeof signals.largePromptStable === "boolean" && {
          largePromptStable: signals.largePromptStable,
        }),
      },
    }),
    ...(recipes && { recipes }),
  };
}

function normalizeRecipes({
  instructionLanguage,
  toolCallHint,
  ...limits
}: LooseRecord): ModelRecipes | null {
  const outputTokenCeiling = wholeNumber(limits.outputTokenCeiling, 256, 65_536);
  const systemPromptBudget = wholeNumber(limits.systemPromptBudget, 2000, 60_000);
  return unlessEmpty<ModelRecipes>({
    ...((instructionLanguage === "zh" || instructionLanguage === "en") && { instructionLanguage }),
    ...(toolCallHint === true && { toolCallHint }),
    ...(outputTokenCeiling && { outputTokenCeiling }),
    ...(systemPromptBudget && { systemPromptBudget }),
  });
}

export const isCurrentProfile = (profile: CompatibilityProfile | null) =>
  (profile?.probeVersion ?? 0) >= PROBE_PROFILE_VERSION;

const hasCurrentCompatibilityEvidence = (profile: CompatibilityProfile) =>
  (profile.probeVersion ?? 0) >= FIRST_TRUSTED_VERSION;

/** "lite" takes tools and context away, so it counts only when it was confirmed. */
function runtimeCapabilityGrade(profile: CompatibilityProfile): string {
  const { grade = "", confidence } = profile.capability ?? {};
  const isProven = confidence === "confirmed" && hasCurrentCompatibilityEvidence(profile);
  return grade === "lite" && !isProven ? "" : grade;
}

function runtimeSystemPromptMaxChars(profile: CompatibilityProfile): number | undefined {
  return hasCurrentCompatibilityEvidence(profile) ? profile.prompt?.systemMaxChars : undefined;
}

/** How a profile reaches the engine. A given overlay stands in place of the profile's own. */
export function buildCompatibilityProfileRuntimeEnv(
  stored: unknown,
  requestBodyOverlay: unknown = null,
): Record<string, string> {
  const profile = normalizeCompatibilityProfile(stored) ?? {};
  const overlay = normalizeRequestBodyOverlay(requestBodyOverlay) ?? profile.requestBodyOverlay;
  const recipes = profile.capability?.recipes;
  const ceilings = [runtimeSystemPromptMaxChars(profile), recipes?.systemPromptBudget].filter(
    (ceiling) => ceiling !== undefined,
  );
  const grade = runtimeCapabilityGrade(profile);
  return {
    ...(overlay && { TOVIX_OPENCODE_BODY_OVERLAY_JSON: JSON.stringify(overlay) }),
    ...(ceilings.length > 0 && { TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS: String(Math.min(...ceilings)) }),
    ...(profile.toolShapeCompat && { TOVIX_OPENCODE_TOOL_COMPAT: "1" }),
    ...(grade && { TOVIX_MODEL_CAPABILITY_GRADE: grade }),
    ...(recipes && { TOVIX_MODEL_RECIPES: JSON.stringify(recipes) }),
  };
}
