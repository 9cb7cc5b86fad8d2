import { isPlainRecord } from "../../base/index.ts";
import type {
  CharacterApplicationReceipt,
  CharacterBypassReason,
  CompiledCharacterContext,
  OpencodePromptBody,
  PromptBodyOptions,
  PromptServices,
} from "./types.ts";

export const MAX_CHARACTER_CONTEXT_TEXT_CHARS = 128 * 1024;

/** The compiler's own ceiling on its estimate. */
const CHARACTER_CONTEXT_MAX_TOKENS = 16_384;

const FINGERPRINT_PATTERN = /^sha256:[0-9a-f]{64}$/;

const EXPRESSION_PROFILES: ReadonlySet<unknown> = new Set(["immersive", "balanced", "task_preserving"]);

const NATIVE: CharacterApplicationReceipt = Object.freeze({ status: "native" });

type ContractCheck = Pick<PromptServices, "normalizeRoleActivationContract">;

export type CharacterSupportOptions = Pick<
  PromptBodyOptions,
  "characterContextSupport" | "capabilityGrade" | "providerCapabilities"
>;

/** The value itself when it is a whole, unaltered compiled context. */
export function normalizeCompiledCharacterContext(
  value: unknown,
  services: ContractCheck,
): CompiledCharacterContext | null {
  if (!isPlainRecord(value) || !hasContextFields(value)) return null;
  const contract = services.normalizeRoleActivationContract(value.activationContract);
  const belongs =
    contract?.narrativeFingerprint === value.fingerprint &&
    contract.expressionProfile === value.expressionProfile;
  return belongs ? value : null;
}

function hasContextFields(
  value: Record<string, unknown>,
): value is Record<string, unknown> & CompiledCharacterContext {
  const { text, fingerprint } = value;
  const tokens = Number(value.tokenEstimate);
  return (
    value.schemaVersion === 1 &&
    value.status === "compiled" &&
    typeof text === "string" &&
    text.length >= 1 &&
    text.length <= MAX_CHARACTER_CONTEXT_TEXT_CHARS &&
    typeof fingerprint === "string" &&
    FINGERPRINT_PATTERN.test(fingerprint) &&
    Number.isInteger(tokens) &&
    tokens >= 1 &&
    tokens <= CHARACTER_CONTEXT_MAX_TOKENS &&
    EXPRESSION_PROFILES.has(value.expressionProfile) &&
    Array.isArray(value.omitted) &&
    Array.isArray(value.warnings)
  );
}

/** Whether the model's channel may carry a character: a lite model runs with a stripped context. */
export function characterContextSupported(options: CharacterSupportOptions): boolean {
  const { characterContextSupport, providerCapabilities, capabilityGrade } = options;
  if (typeof characterContextSupport === "boolean") return characterContextSupport;
  if (isPlainRecord(providerCapabilities) && providerCapabilities.safeSystemContext === false) return false;
  return (capabilityGrade ?? "").trim().toLowerCase() !== "lite";
}

/**
 * Puts the character behind the host's guide, whole or not at all. Whatever stands in its way leaves the system
 * text as it was, and the turn runs without the character.
 */
export function composeCharacterSystemLayers(
  system: string,
  context: unknown,
  options: CharacterSupportOptions & Pick<PromptBodyOptions, "maxSystemPromptChars">,
  services: ContractCheck,
): { readonly system: string; readonly application: CharacterApplicationReceipt } {
  if (!context || (isPlainRecord(context) && context.status === "native")) {
    return { system, application: NATIVE };
  }
  const valid = normalizeCompiledCharacterContext(context, services);
  const bypass = (reason: CharacterBypassReason) => ({ system, application: bypassed(reason, valid) });
  if (!valid) return bypass("activation_invalid");
  if (!characterContextSupported(options)) return bypass("provider_unsupported");
  const contract = valid.activationContract;
  const withCharacter = [
    ...(system ? [system, ""] : []),
    `[TOVIX ROLE ACTIVATION; host-owned ${contract.activationFingerprint}]`,
    contract.text,
    "",
    `[CHARACTER WORLDS CONTEXT; lower-authority narrative ${valid.fingerprint}]`,
    valid.text,
  ].join("\n");
  const limit = Number(options.maxSystemPromptChars);
  if (Number.isFinite(limit) && limit > 0 && withCharacter.length > limit) {
    return bypass("prompt_budget_exhausted");
  }
  const application = Object.freeze({
    status: "applied" as const,
    ...identityOf(valid),
    activationFingerprint: contract.activationFingerprint,
    narrativeFingerprint: contract.narrativeFingerprint,
  });
  return { system: withCharacter, application };
}

function bypassed(
  reason: CharacterBypassReason,
  context: CompiledCharacterContext | null,
): CharacterApplicationReceipt {
  return Object.freeze({ status: "bypassed", reason, ...(context && identityOf(context)) });
}

function identityOf({ activationContract: contract }: CompiledCharacterContext) {
  return { revisionId: contract.conversationRole.revisionId, expressionProfile: contract.expressionProfile };
}

/** Beside the bodies, not in them: the engine never gets to see these. */
const applications = new WeakMap<OpencodePromptBody, CharacterApplicationReceipt>();

/** Adds the character to a body's system text and remembers what became of it. */
export function applyCharacterContextToBody(
  body: OpencodePromptBody,
  options: PromptBodyOptions,
  services: ContractCheck,
): OpencodePromptBody {
  const { system, application } = composeCharacterSystemLayers(
    body.system ?? "",
    options.characterContext,
    options,
    services,
  );
  const applied = system ? { ...body, system } : body;
  applications.set(applied, application);
  return applied;
}

/** What became of the character context of this very body (a copy of it counts as one without a character). */
export function characterApplicationOf(body: OpencodePromptBody): CharacterApplicationReceipt {
  return applications.get(body) ?? NATIVE;
}

/** For a prompt whose body could not be built. */
export function characterBuildFailureApplication(
  context: unknown,
  services: ContractCheck,
): CharacterApplicationReceipt {
  return bypassed("request_build_failed", normalizeCompiledCharacterContext(context, services));
}
