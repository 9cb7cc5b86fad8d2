import path from "node:path";
import { ownText } from "../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../shared/records/index.ts";
import { oneLine } from "../../shared/values/index.ts";
import { isPlainRecord, readJsonFile, sha256Hex } from "../base/index.ts";
import { PROJECT_ROOT } from "../config/index.ts";
import type { SessionRecord } from "./session-record.ts";

/** What an engine session was opened for. It is resumed only while the compared fields still hold. */
export interface ResumeBinding {
  version: 1;
  resumeId: string;
  tovixSessionId: string;
  projectId: string;
  workspacePathHash: string;
  enabledSkillIdsHash: string;
  /** Empty while the conversation has no user message. */
  firstUserMessageHash: string;
  opencodeVersion: string;
  createdAt: string;
}

/** Not the skills: the guide goes with every prompt, and switching one must not cost the model its conversation. */
const COMPARED_FIELDS = [
  "resumeId",
  "tovixSessionId",
  "projectId",
  "workspacePathHash",
  "firstUserMessageHash",
  "opencodeVersion",
] as const;

export type ResumeBindingCheck =
  | { ok: true; reason: "no_resume" | "legacy_unbound_resume" | "binding_match" }
  | {
      ok: false;
      reason: `binding_${(typeof COMPARED_FIELDS)[number]}_mismatch`;
      expected: string;
      actual: string;
    };

export interface ResumeBindingInput {
  session?: Pick<SessionRecord, "id" | "projectId" | "agentResumeId"> | null;
  project?: { id: string; path: string } | null;
  activeSkillIds?: readonly unknown[] | null;
  /** Where the conversation's first user message is looked up. */
  sessionManager?: { getFirstUserMessage(sessionId: string): ConversationMessage | null } | null;
  resumeId?: string | null;
}

export function buildResumeBinding(input: ResumeBindingInput): ResumeBinding {
  const { session, project, activeSkillIds, sessionManager, resumeId } = input;
  const first = session ? sessionManager?.getFirstUserMessage(session.id) : null;
  const firstText = oneLine(ownText(first ?? {}));
  return {
    version: 1,
    resumeId: (resumeId || session?.agentResumeId || "").trim(),
    tovixSessionId: (session?.id ?? "").trim(),
    projectId: (session?.projectId || project?.id || "").trim(),
    workspacePathHash: stableHash(project?.path.trim().replaceAll("\\", "/").toLowerCase()),
    enabledSkillIdsHash: stableHash(skillSetText(activeSkillIds ?? [])),
    firstUserMessageHash: firstText === "" ? "" : stableHash(firstText),
    opencodeVersion: installedEngineVersion(),
    createdAt: new Date().toISOString(),
  };
}

/** Compares the conversation's stored binding with what holds now. */
export function verifyResumeBinding(
  session: Pick<SessionRecord, "agentResumeId" | "agentResumeBinding"> | null | undefined,
  expected: ResumeBinding,
): ResumeBindingCheck {
  if (!session?.agentResumeId) return { ok: true, reason: "no_resume" };
  const stored: unknown = session.agentResumeBinding;
  if (!isPlainRecord(stored)) return { ok: true, reason: "legacy_unbound_resume" };
  for (const field of COMPARED_FIELDS) {
    const actual = String(stored[field] ?? "");
    if (actual === expected[field] || (field === "firstUserMessageHash" && actual === "")) continue;
    return { ok: false, reason: `binding_${field}_mismatch`, expected: expected[field], actual };
  }
  return { ok: true, reason: "binding_match" };
}

export function stableHash(value: unknown): string {
  return sha256Hex(String(value ?? "")).slice(0, 16);
}

/** The same skills give the same text, in whatever order and however often they are named. */
function skillSetText(ids: readonly unknown[]): string {
  const names = ids.map((id) => String(id ?? "").trim()).filter((id) => id !== "");
  return [...new Set(names)].sort().join("\n");
}

let engineVersion: string | undefined;

/** Another engine may not understand the sessions that this one has stored. */
function installedEngineVersion(): string {
  engineVersion ??= readEngineVersion();
  return engineVersion;
}

function readEngineVersion(): string {
  const installed = readJsonFile(path.join(PROJECT_ROOT, "node_modules", "opencode-ai", "package.json"));
  if (installed.state === "ok" && isPlainRecord(installed.value) && installed.value.version) {
    return String(installed.value.version);
  }
  const own = readJsonFile(path.join(PROJECT_ROOT, "package.json"));
  const dependencies = own.state === "ok" && isPlainRecord(own.value) ? own.value.dependencies : null;
  return isPlainRecord(dependencies) ? String(dependencies["opencode-ai"] ?? "") : "";
}
