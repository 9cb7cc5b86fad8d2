import { isPlainRecord } from "../../base/index.ts";
import {
  CHARACTER_CONTEXT_MAX_TOKENS,
  MAX_CHARACTER_CONTEXT_TEXT_CHARS,
  normalizeRoleActivationContract,
} from "../../engine-text/index.ts";
import type {
  CharacterApplicationReceipt,
  CharacterBypassReason,
  OpencodePromptBody,
  PromptBodyOptions,
  RoleContext,
} from "./types.ts";

const NATIVE: CharacterApplicationReceipt = Object.freeze({ status: "native" });

export type CharacterSupportOptions = Pick<
  PromptBodyOptions,
  "characterContextSupport" | "capabilityGrade" | "providerCapabilities"
>;

/** The value itself when it is a whole, unaltered compiled context. */
export function normalizeCompiledCharacterContext(value: unknown): RoleContext | null {
  if (!isPlainRecord(value) || !hasContextFields(value)) return null;
  const contract = normalizeRoleActivationContract(value.activationContract);
  const belongs =
    contract?.narrativeFingerprint === value.fingerprint &&
    contract.expressionProfile === value.expressionProfile;
  return belongs ? value : null;
}

function hasContextFields(value: Record<string, unknown>): value is Record<string, unknown> & RoleContext {
  const { text, fingerprint } = value;
  const tokens = Number(value.tokenEstimate);
  return (
    value.schemaVersion === 1 &&
    value.status === "compiled" &&
    typeof text === "string" &&
    text.length >= 1 &&
    text.length <= MAX_CHARACTER_CONTEXT_TEXT_CHARS &&
    typeof fingerprint === "string" &&
    Number.isInteger(tokens) &&
    tokens >= 1 &&
    tokens <= CHARACTER_CONTEXT_MAX_TOKENS &&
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
): { readonly system: string; readonly application: CharacterApplicationReceipt } {
  if (!context || (isPlainRecord(context) && context.status === "native")) {
    return { system, application: NATIVE };
  }
  const valid = normalizeCompiledCharacterContext(context);
  const bypass = (reason: CharacterBypassReason) => ({ system, application: bypassed(reason, valid) });
  if (!valid) return bypass("activation_invalid");
  if (!characterContextSupported(options)) return bypass("provider_unsupported");
  const contract = valid.activationContract;
  const withCharacter = [system, roleLayers(valid)].filter(Boolean).join("\n\n");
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

function roleLayers({ activationContract: contract, fingerprint, text }: RoleContext): string {
  return [
    `[TOVIX ROLE ACTIVATION; host-owned ${contract.activationFingerprint}]`,
    contract.text,
    "",
    `[CHARACTER WORLDS CONTEXT; lower-authority narrative ${fingerprint}]`,
    text,
  ].join("\n");
}

/** A role may take this much of a limited system text. A longer one would leave too little of the guide. */
const ROLE_SHARE = 0.5;

/** What a limit leaves to the guide beside the turn's character. */
export function guideLimitBesideCharacter(
  options: PromptBodyOptions,
): PromptBodyOptions["maxSystemPromptChars"] {
  const { maxSystemPromptChars, characterContext } = options;
  const limit = Number(maxSystemPromptChars);
  const context = characterContextSupported(options) && normalizeCompiledCharacterContext(characterContext);
  if (!context || !(limit > 0)) return maxSystemPromptChars;
  const roleChars = roleLayers(context).length + "\n\n".length;
  return roleChars <= limit * ROLE_SHARE ? limit - roleChars : limit;
}

function bypassed(reason: CharacterBypassReason, context: RoleContext | null): CharacterApplicationReceipt {
  return Object.freeze({ status: "bypassed", reason, ...(context && identityOf(context)) });
}

function identityOf({ activationContract: contract }: RoleContext) {
  return { revisionId: contract.conversationRole.revisionId, expressionProfile: contract.expressionProfile };
}

/** Beside the bodies, not in them: the engine never gets to see these. */
const applications = new WeakMap<OpencodePromptBody, CharacterApplicationReceipt>();

/** Adds the character to a body's system text and remembers what became of it. */
export function applyCharacterContextToBody(
  body: OpencodePromptBody,
  options: PromptBodyOptions,
): OpencodePromptBody {
  const { system, application } = composeCharacterSystemLayers(
    body.system ?? "",
    options.characterContext,
    options,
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
export function characterBuildFailureApplication(context: unknown): CharacterApplicationReceipt {
  return bypassed("request_build_failed", normalizeCompiledCharacterContext(context));
}
