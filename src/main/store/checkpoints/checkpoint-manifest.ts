import { createHash, randomUUID } from "node:crypto";
import { isPlainRecord } from "../../base/index.ts";
import { CodedError } from "../tasks/index.ts";

/** A piece of state that was captured with the checkpoint; its payload is kept beside the manifest. */
export interface CheckpointComponent {
  readonly type: string;
  readonly refId: string;
  readonly version: number;
  /** `checkpointHash` of the payload. */
  readonly hash: string;
  readonly reversible: boolean;
}

/** Something that the turn did to the world outside. */
export interface CheckpointEffect {
  readonly tool: string;
  readonly refId: string;
  readonly reversible: boolean;
  readonly status: string;
  /** How the effect can be undone; empty when it cannot. */
  readonly compensationRef: string;
}

export interface RuntimeCheckpointManifest {
  readonly schemaVersion: 1;
  readonly id: string;
  /** The checkpoint that this one was made from; empty when none. */
  readonly parentCheckpointId: string;
  readonly sessionId: string;
  readonly turnId: string;
  readonly taskRunId: string;
  readonly engineSessionId: string;
  readonly engineMessageId: string;
  readonly kind: string;
  readonly eventSeq: number;
  readonly components: readonly CheckpointComponent[];
  readonly effects: readonly CheckpointEffect[];
  readonly createdAt: number;
  /** `checkpointHash` of all the other fields. */
  readonly integrityHash: string;
}

type RequiredFields = "sessionId" | "turnId";

export type NewCheckpointManifest = Pick<RuntimeCheckpointManifest, RequiredFields> &
  Partial<
    Omit<
      RuntimeCheckpointManifest,
      RequiredFields | "schemaVersion" | "integrityHash" | "components" | "effects"
    >
  > & {
    readonly components?: readonly (Pick<CheckpointComponent, "type" | "refId" | "hash"> &
      Partial<CheckpointComponent>)[];
    readonly effects?: readonly (Pick<CheckpointEffect, "refId"> & Partial<CheckpointEffect>)[];
  };

export type CheckpointManifestErrorCode =
  | "RUNTIME_CHECKPOINT_LIMIT_EXCEEDED"
  | "RUNTIME_CHECKPOINT_FIELD_INVALID"
  | "RUNTIME_CHECKPOINT_COMPONENT_INVALID"
  | "RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH"
  | "RUNTIME_CHECKPOINT_INVALID";

export type CheckpointVerification =
  | { readonly ok: true; readonly manifest: RuntimeCheckpointManifest; readonly error: "" }
  | {
      readonly ok: false;
      readonly manifest: RuntimeCheckpointManifest | null;
      readonly error: CheckpointManifestErrorCode;
    };

export interface CheckpointRestorePlan {
  readonly checkpointId: string;
  readonly sessionId: string;
  readonly reversibleComponents: readonly CheckpointComponent[];
  readonly unresolvedEffects: readonly CheckpointEffect[];
  readonly requiresConfirmation: boolean;
}

const MAX_COMPONENTS = 256;
const MAX_EFFECTS = 512;
const MAX_TEXT_CHARS = 256;
const MAX_KIND_CHARS = 80;
const MAX_TOOL_CHARS = 120;

// biome-ignore lint/suspicious/noControlCharactersInRegex: finding them is the point.
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/** Not `stableStringify`: stored hashes rest on keys in the order of their code units. */
export function checkpointHash(value: unknown): string {
  return createHash("sha256").update(canonicalText(value)).digest("hex");
}

export function createRuntimeCheckpointManifest(input: NewCheckpointManifest): RuntimeCheckpointManifest {
  return manifestOf(input, inOrder);
}

/**
 * Compares a manifest's hash with its content. The lists are hashed in the order in which they were stored:
 * ordering them anew would condemn manifests that were ordered by another language's rules.
 */
export function verifyRuntimeCheckpointManifest(stored: unknown): CheckpointVerification {
  try {
    const manifest = manifestOf(stored, (records) => records);
    const matches = isPlainRecord(stored) && stored.integrityHash === manifest.integrityHash;
    return matches
      ? { ok: true, manifest, error: "" }
      : { ok: false, manifest, error: "RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH" };
  } catch (error) {
    const code = error instanceof CodedError ? (error.code as CheckpointManifestErrorCode) : null;
    return { ok: false, manifest: null, error: code ?? "RUNTIME_CHECKPOINT_INVALID" };
  }
}

export function restorePlanForCheckpoint(stored: RuntimeCheckpointManifest): CheckpointRestorePlan {
  const verified = verifyRuntimeCheckpointManifest(stored);
  if (!verified.ok) throw new CodedError(verified.error);
  const { id, sessionId, components, effects } = verified.manifest;
  const unresolvedEffects = effects.filter(
    ({ reversible, compensationRef }) => !reversible || !compensationRef,
  );
  return {
    checkpointId: id,
    sessionId,
    reversibleComponents: components.filter(({ reversible }) => reversible),
    unresolvedEffects,
    requiresConfirmation: unresolvedEffects.length > 0,
  };
}

type Arrange = <Item extends { refId: string }>(records: Item[], nameOf: (record: Item) => string) => Item[];

const inOrder: Arrange = (records, nameOf) => {
  const keyOf = (record: (typeof records)[number]) => `${nameOf(record)}:${record.refId}`;
  return records.sort((left, right) => compareText(keyOf(left), keyOf(right)));
};

function compareText(left: string, right: string): number {
  return left < right ? -1 : left > right ? 1 : 0;
}

function manifestOf(given: unknown, arrange: Arrange): RuntimeCheckpointManifest {
  const input = isPlainRecord(given) ? given : {};
  const components = Array.isArray(input.components) ? input.components : [];
  const effects = Array.isArray(input.effects) ? input.effects : [];
  if (components.length > MAX_COMPONENTS || effects.length > MAX_EFFECTS)
    throw new CodedError("RUNTIME_CHECKPOINT_LIMIT_EXCEEDED");
  const createdAt = Math.floor(Number(input.createdAt ?? Date.now()));
  if (!Number.isFinite(createdAt) || createdAt < 0) throw invalidField("createdAt");
  const fields = {
    schemaVersion: 1 as const,
    id: requiredText(input.id || `checkpoint_${randomUUID()}`, "id"),
    parentCheckpointId: text(input.parentCheckpointId, "parentCheckpointId"),
    sessionId: requiredText(input.sessionId, "sessionId"),
    turnId: requiredText(input.turnId, "turnId"),
    taskRunId: text(input.taskRunId, "taskRunId"),
    engineSessionId: text(input.engineSessionId, "engineSessionId"),
    engineMessageId: text(input.engineMessageId, "engineMessageId"),
    kind: requiredText(input.kind || "turn", "kind", MAX_KIND_CHARS),
    eventSeq: Math.max(0, Math.floor(Number(input.eventSeq) || 0)),
    components: Object.freeze(arrange(components.map(componentOf), ({ type }) => type)),
    effects: Object.freeze(arrange(effects.map(effectOf), ({ tool }) => tool)),
    createdAt,
  };
  return Object.freeze({ ...fields, integrityHash: checkpointHash(fields) });
}

function componentOf(given: unknown): CheckpointComponent {
  const input = isPlainRecord(given) ? given : {};
  const hash = requiredText(input.hash, "component.hash", 64).toLowerCase();
  const version = Math.floor(Number(input.version ?? 1));
  if (!/^[0-9a-f]{64}$/.test(hash) || !(version >= 1))
    throw new CodedError("RUNTIME_CHECKPOINT_COMPONENT_INVALID", String(input.refId ?? ""));
  return Object.freeze({
    type: requiredText(input.type, "component.type", MAX_KIND_CHARS),
    refId: requiredText(input.refId, "component.refId"),
    version,
    hash,
    reversible: input.reversible === true,
  });
}

function effectOf(given: unknown): CheckpointEffect {
  const input = isPlainRecord(given) ? given : {};
  return Object.freeze({
    tool: requiredText(input.tool || "unknown", "effect.tool", MAX_TOOL_CHARS),
    refId: requiredText(input.refId, "effect.refId"),
    reversible: input.reversible === true,
    status: requiredText(input.status || "observed", "effect.status", MAX_KIND_CHARS),
    compensationRef: text(input.compensationRef, "effect.compensationRef"),
  });
}

function invalidField(field: string): CodedError {
  return new CodedError("RUNTIME_CHECKPOINT_FIELD_INVALID", field);
}

function text(value: unknown, field: string, maxChars = MAX_TEXT_CHARS): string {
  const trimmed = String(value ?? "").trim();
  if (trimmed.length > maxChars || CONTROL_CHARACTER.test(trimmed)) throw invalidField(field);
  return trimmed;
}

function requiredText(value: unknown, field: string, maxChars?: number): string {
  const trimmed = text(value, field, maxChars);
  if (!trimmed) throw invalidField(field);
  return trimmed;
}

function canonicalText(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalText).join(",")}]`;
  if (!isPlainRecord(value)) return JSON.stringify(value) ?? "null";
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalText(value[key])}`);
  return `{${members.join(",")}}`;
}
