/*
 * Turns loosely typed input into the checked, frozen claims that a token carries, and makes a
 * reduced copy of them. normalizeClaims sends texts through claimText, lists through claimList and
 * times through wholeNumberOr, with options and defaults supplying the rest. Nothing is kept
 * between calls. A text or list that breaks its rule throws an error with the code
 * RUNTIME_IDENTITY_FIELD_INVALID.
 */
import { randomUUID } from "node:crypto";
import { RuntimeIdentityError } from "./errors.ts";

/**
 * Both the lifetime when none is given and the longest that ttlMs may ask for.
 */
export const DEFAULT_TTL_MS = 7 * 24 * 60 * 60 * 1000;
const MIN_TTL_MS = 1000;
export const MAX_LIST_ENTRIES = 64;
export const MAX_LIST_ENTRY_LENGTH = 120;
/** What `workspacePath` says of a conversation without a folder. */
export const NO_WORKSPACE = "workspace:none";

/** On whose behalf the engine acts during one turn. */
export interface RuntimeIdentityClaims {
  readonly schemaVersion: 1;
  readonly audience: string;
  readonly principalId: string;
  readonly workspaceId: string;
  readonly projectId: string;
  /** The conversation. */
  readonly sessionId: string;
  readonly turnId: string;
  readonly taskRunId: string;
  readonly agentId: string;
  readonly attemptId: string;
  readonly issuedAt: number;
  readonly expiresAt: number;
  readonly nonce: string;
  readonly capabilities: readonly string[];
  readonly activeSkillIds: readonly string[];
  readonly workspacePath: string;
  readonly permissionMode: string;
}

export type UncheckedClaims = { readonly [Name in keyof RuntimeIdentityClaims]?: unknown };

/**
 * audience and nonce win over the input's own; now counts only while the input has no usable
 * issuedAt.
 */
export interface ClaimOptions {
  readonly audience?: string | undefined;
  readonly nonce?: string | undefined;
  readonly now?: number | undefined;
  readonly ttlMs?: number | undefined;
}

const invalid = (text: string) => new RuntimeIdentityError("RUNTIME_IDENTITY_FIELD_INVALID", text);

/**
 * Rounds down, so 1.9 gives 1; NaN, infinities and numeric strings such as "5" give the fallback.
 */
export const wholeNumberOr = (value: unknown, fallback: number): number =>
  typeof value === "number" && Number.isFinite(value) ? Math.floor(value) : fallback;

/** Not empty, not too long, and without control characters. */
export const isIdentifier = (text: string, limit: number): boolean =>
  text.length <= limit && /^[\x20-\x7e\x80-\uffff]+$/.test(text);

export function claimText(name: string, value: unknown, limit = 256, fallback = ""): string {
  // Falsy values, 0 and false among them, take the fallback; without one they fail the check
  // below. The limit applies after trimming.
  const text = String(value || "").trim() || fallback;
  if (!isIdentifier(text, limit)) throw invalid(`${name} is invalid`);
  return text;
}

function claimList(value: unknown): readonly string[] {
  const list = value ?? [];
  // Entries are counted before duplicates go, so 65 equal ones are refused.
  if (!Array.isArray(list) || list.length > MAX_LIST_ENTRIES) throw invalid("capabilities are invalid");
  const entries = list.map((entry) => claimText("capability", entry, MAX_LIST_ENTRY_LENGTH));
  // The same entries give the same list in whatever order they came: b, a, a becomes a, b. The
  // list needs its own freeze, as the one in normalizeClaims is shallow.
  return Object.freeze([...new Set(entries)].sort());
}

/** The one form in which claims are signed. Throws at the first that breaks its rule. */
export function normalizeClaims(input: UncheckedClaims, options: ClaimOptions): RuntimeIdentityClaims {
  const ttlMs = wholeNumberOr(options.ttlMs, DEFAULT_TTL_MS);
  if (ttlMs < MIN_TTL_MS || ttlMs > DEFAULT_TTL_MS) throw invalid("ttlMs is outside the allowed range");
  const issuedAt = wholeNumberOr(input.issuedAt, wholeNumberOr(options.now, Date.now()));
  // A given expiresAt wins over ttlMs, whose range has been checked all the same.
  const expiresAt = wholeNumberOr(input.expiresAt, issuedAt + ttlMs);
  if (expiresAt <= issuedAt) throw invalid("expiresAt must follow issuedAt");
  // Keys not named here are dropped. grants.ts spreads its whole config, secret included, into the
  // claims it hands on, and this literal leaves the surplus out.
  return Object.freeze({
    schemaVersion: 1,
    audience: claimText("audience", options.audience || input.audience, 80),
    principalId: claimText("principalId", input.principalId),
    workspaceId: claimText("workspaceId", input.workspaceId),
    projectId: claimText("projectId", input.projectId),
    sessionId: claimText("sessionId", input.sessionId),
    turnId: claimText("turnId", input.turnId),
    taskRunId: claimText("taskRunId", input.taskRunId, 256, "task:none"),
    agentId: claimText("agentId", input.agentId, 256, "lead"),
    attemptId: claimText("attemptId", input.attemptId),
    issuedAt,
    expiresAt,
    nonce: claimText("nonce", options.nonce || input.nonce, 256, randomUUID()),
    capabilities: claimList(input.capabilities),
    activeSkillIds: claimList(input.activeSkillIds),
    workspacePath: claimText("workspacePath", input.workspacePath, 2048, NO_WORKSPACE),
    permissionMode: claimText("permissionMode", input.permissionMode, 40, "ask"),
  });
}

export type RedactedRuntimeIdentity = Omit<
  RuntimeIdentityClaims,
  "activeSkillIds" | "workspacePath" | "permissionMode"
>;

/** The claims that say who calls, without those that say what the user has and allows. */
export function redactRuntimeIdentity(claims: RuntimeIdentityClaims): RedactedRuntimeIdentity {
  // Picked by name, so a claim added to the interface does not compile here until it is returned
  // or omitted from the type.
  const { schemaVersion, audience, principalId, workspaceId, projectId, sessionId, turnId } = claims;
  const { taskRunId, agentId, attemptId, nonce, issuedAt, expiresAt, capabilities } = claims;
  return {
    ...{ schemaVersion, audience, principalId, workspaceId, projectId, sessionId, turnId },
    ...{ taskRunId, agentId, attemptId, nonce, issuedAt, expiresAt, capabilities: [...capabilities] },
  };
}
