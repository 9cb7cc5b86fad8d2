/*
 * Builds and checks the manifest of a checkpoint: a frozen record whose `integrityHash` covers all
 * its other fields. Creating and verifying share `manifestOf`, which parses unknown input with the
 * zod schemas, arranges the two lists, freezes the result and hashes its canonical text. Creating
 * sorts the lists, while verifying keeps their stored order and compares the fresh hash with the
 * stored one. A restore plan is drawn up only from a manifest that has passed this check. Stored
 * hashes depend on the canonical text and on the schemas' defaults, so changing either can make
 * existing manifests fail.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { compareCodeUnits, fieldsOf, listOf } from "../../../shared/values/index.ts";
import { isPlainRecord, sha256Hex } from "../../base/index.ts";
import { CodedError, checked, textLine, wholeNumber } from "../tasks/index.ts";

/** A piece of state that was captured with the checkpoint; its payload is kept beside the manifest. */
export interface CheckpointComponent {
  readonly type: string;
  readonly refId: string;
  /**
   * A whole number from 1; a missing version reads as 1 and a fraction is rounded down.
   */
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
  /**
   * Input that is no valid sequence number becomes 0 instead of failing the manifest.
   */
  readonly eventSeq: number;
  readonly components: readonly CheckpointComponent[];
  readonly effects: readonly CheckpointEffect[];
  readonly createdAt: number;
  /** `checkpointHash` of all the other fields. */
  readonly integrityHash: string;
}

type RequiredFields = "sessionId" | "turnId";

/**
 * Only the conversation and the turn must be given. `schemaVersion` and `integrityHash` are left
 * out because `manifestOf` sets them itself.
 */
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
      /**
       * Present when the content could be parsed but its hash differs; null when parsing itself
       * failed.
       */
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
const MAX_KIND_CHARS = 80;
const MAX_TOOL_CHARS = 120;

const TOO_MANY = "RUNTIME_CHECKPOINT_LIMIT_EXCEEDED";
const invalid = (field: string) => `RUNTIME_CHECKPOINT_FIELD_INVALID ${field}`;
const required = (field: string, max?: number) => textLine(invalid(field), { max });
const optional = (field: string) => textLine(invalid(field), { min: 0 });
/**
 * Any falsy value, such as an empty string, takes the usual one before the check; any other value
 * must pass `text`. `usual` is a function so that each parse can get a fresh random id.
 */
const orElse = (usual: () => string, text: ReturnType<typeof required>) =>
  z.preprocess((value) => value || usual(), text);
/**
 * Anything but a real boolean reads as false, so the string "true" does not make something
 * reversible.
 */
const FLAG = z.boolean().catch(false);

/** What is no record reads as an empty one, and what is no list as an empty list. */
const fields = <Shape extends z.ZodRawShape>(shape: Shape) => z.preprocess(fieldsOf, z.object(shape));
/**
 * The length is checked on the raw items first, so a list that is too long fails before any item
 * is parsed.
 */
const list = <Item>(item: z.ZodType<Item>, max: number) =>
  z.preprocess(listOf, z.array(z.unknown()).max(max, TOO_MANY).pipe(z.array(item)));

/**
 * A version of "2.9" becomes 2. One of "abc" becomes NaN, which `z.number()` refuses, so the catch
 * gives 0 and the check below rejects the component. The hash is lowercased before that check, so
 * capitals are accepted on input but never kept.
 */
const COMPONENT = fields({
  hash: required("component.hash", 64).transform((hash) => hash.toLowerCase()),
  type: required("component.type", MAX_KIND_CHARS),
  refId: required("component.refId"),
  version: z.preprocess((value) => Math.floor(Number(value ?? 1)), z.number().catch(0)),
  reversible: FLAG,
}).superRefine(({ hash, version, refId }, context) => {
  if (!/^[0-9a-f]{64}$/.test(hash) || version < 1)
    context.addIssue(`RUNTIME_CHECKPOINT_COMPONENT_INVALID ${refId}`);
});

/**
 * Only `refId` has no fallback: without it the effect, and with it the whole manifest, is refused.
 */
const EFFECT = fields({
  tool: orElse(() => "unknown", required("effect.tool", MAX_TOOL_CHARS)),
  refId: required("effect.refId"),
  reversible: FLAG,
  status: orElse(() => "observed", required("effect.status", MAX_KIND_CHARS)),
  compensationRef: optional("effect.compensationRef"),
});

/**
 * Keys not named here are dropped, among them a stored `integrityHash`, which must not flow into
 * its own computation. The defaults apply during verification too: a stored manifest without an id
 * gets a random one and so fails the comparison.
 */
const MANIFEST = fields({
  id: orElse(() => `checkpoint_${randomUUID()}`, required("id")),
  parentCheckpointId: optional("parentCheckpointId"),
  sessionId: required("sessionId"),
  turnId: required("turnId"),
  taskRunId: optional("taskRunId"),
  engineSessionId: optional("engineSessionId"),
  engineMessageId: optional("engineMessageId"),
  kind: orElse(() => "turn", required("kind", MAX_KIND_CHARS)),
  eventSeq: wholeNumber(invalid("eventSeq"), 0).catch(0),
  components: list(COMPONENT.readonly(), MAX_COMPONENTS),
  effects: list(EFFECT.readonly(), MAX_EFFECTS),
  createdAt: z.preprocess((value) => value ?? Date.now(), wholeNumber(invalid("createdAt"), 0)),
});

/** Not `stableStringify`: stored hashes rest on keys in the order of their code units. */
export function checkpointHash(value: unknown): string {
  return sha256Hex(canonicalText(value));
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
    // The comparison is exact, so a stored hash in capitals would not match.
    const matches = isPlainRecord(stored) && stored.integrityHash === manifest.integrityHash;
    return matches
      ? { ok: true, manifest, error: "" }
      : { ok: false, manifest, error: "RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH" };
  } catch (error) {
    // Any error other than a `CodedError` is reported under the general code, so callers get a
    // result and not an exception.
    const code = error instanceof CodedError ? (error.code as CheckpointManifestErrorCode) : null;
    return { ok: false, manifest: null, error: code ?? "RUNTIME_CHECKPOINT_INVALID" };
  }
}

export function restorePlanForCheckpoint(stored: RuntimeCheckpointManifest): CheckpointRestorePlan {
  // Checks again even though the type promises a manifest, and from here on uses the parsed copy
  // instead of the argument.
  const verified = verifyRuntimeCheckpointManifest(stored);
  if (!verified.ok) throw new CodedError(verified.error);
  const { id, sessionId, components, effects } = verified.manifest;
  // An effect counts as resolved only with both: `reversible: true` and an empty `compensationRef`
  // still leave it unresolved, since nothing says how to undo it.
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

/**
 * The way a list is ordered before hashing; `nameOf` gives the part of the sort key that stands
 * before `refId`.
 */
type Arrange = <Item extends { refId: string }>(records: Item[], nameOf: (record: Item) => string) => Item[];

const inOrder: Arrange = (records, nameOf) => {
  const keyOf = (record: (typeof records)[number]) => `${nameOf(record)}:${record.refId}`;
  // Sorts in place, which is harmless to the caller because the schema has just built these
  // arrays. By code units "tracked_file:B" comes before "tracked_file:a".
  return records.sort((left, right) => compareCodeUnits(keyOf(left), keyOf(right)));
};

function manifestOf(given: unknown, arrange: Arrange): RuntimeCheckpointManifest {
  const input = checked(MANIFEST, given);
  const content = {
    schemaVersion: 1 as const,
    ...input,
    components: Object.freeze(arrange(input.components, ({ type }) => type)),
    effects: Object.freeze(arrange(input.effects, ({ tool }) => tool)),
  };
  // The hash is taken from `content`, before the hash field is added. The items were frozen by the
  // schema and the lists above, so no level of the manifest can be changed afterwards.
  return Object.freeze({ ...content, integrityHash: checkpointHash(content) });
}

/**
 * Writes JSON without white space and with sorted keys, so two records with the same members give
 * the same text whatever order they were built in. Lists keep their order, which therefore counts
 * in the hash.
 */
function canonicalText(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalText).join(",")}]`;
  // `JSON.stringify` gives undefined for undefined or a function; in a list such an item becomes
  // "null", as in ordinary JSON.
  if (!isPlainRecord(value)) return JSON.stringify(value) ?? "null";
  // Undefined members are left out, as JSON leaves them out. A payload thus has the same hash
  // before it is stored and after it is read back: `{ b: 1, a: undefined }` gives `{"b":1}` both
  // times.
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalText(value[key])}`);
  return `{${members.join(",")}}`;
}
