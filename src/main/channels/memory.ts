import {
  assistantMembers,
  type LearnedConvention,
  type MemoryPreferences,
  type MemoryProposal,
  type Refusal,
} from "../../shared/channels/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import type { SessionRecord } from "../sessions/index.ts";
import type { SkillServices } from "../skills/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, flag, serve, text } from "./serve.ts";

/** What the agent remembers of a workspace, and the summary of one conversation. */
export interface MemoryServices {
  readonly MEMORY_CATEGORIES: readonly string[];
  /** The stored line; null when there was nothing to store. */
  appendLearnedConvention(projectId: string, text: string): string | null;
  listLearnedConventions(projectId: string): LearnedConvention[];
  /** Null when no entry has the key. */
  removeLearnedConvention(projectId: string, key: string): { removed: number; key: string } | null;
  clearLearnedConventions(projectId: string): boolean;
  listMemoryProposals(projectId: string, options: { readonly includeDismissed: boolean }): MemoryProposal[];
  /** Stores the text as a convention, once. Null when no proposal has the key. */
  approveMemoryProposal(
    projectId: string,
    key: string,
    by: { readonly approvedBy: string },
  ): MemoryProposal | null;
  dismissMemoryProposal(
    projectId: string,
    key: string,
    by: { readonly dismissedBy: string },
  ): MemoryProposal | null;
  readMemoryPreferences(projectId: string): MemoryPreferences;
  /** Null for an unknown category. */
  setMemoryCategoryEnabled(projectId: string, kind: string, enabled: boolean): MemoryPreferences | null;
  readSessionSummary(sessionId: string): LooseRecord | null;
}

export interface MemoryChannelContext extends ChannelContext {
  readonly memory: MemoryServices;
  readonly skills: Pick<SkillServices, "writeSessionAgentGuide">;
}

const refused = <Code extends string>(error: Code): Refusal<Code> => ({ ok: false, error });

const conversation = fields({ sessionId: text });
const listing = fields({ sessionId: text, includeDismissed: flag });
const keyed = fields({ sessionId: text, key: text });

/** What the agent remembers. It belongs to the workspace; the page names it by one of its conversations. */
export function registerMemoryChannels(context: MemoryChannelContext): void {
  const { shell, projects, sessions, memory, skills } = context;
  const { channels } = shell;
  const members = assistantMembers;
  const originOf = ({ id, projectId }: SessionRecord) => ({ sessionId: id, projectId });
  /** The engine reads the change with its next prompt. */
  const refreshGuide = (session: SessionRecord) =>
    skills.writeSessionAgentGuide(session.id, session, projects.find(session.projectId)?.path ?? "");

  const remember = fields({ sessionId: text, text });
  serve(channels, members.rememberConvention, [remember]).with((request) => {
    if (!request.sessionId) return refused("SESSION_ID_REQUIRED");
    if (!request.text.trim()) return refused("INVALID_PAYLOAD");
    const session = sessions.findById(request.sessionId);
    if (!session) return refused("NOT_FOUND");
    if (!session.projectId) return refused("NO_PROJECT");
    if (!memory.appendLearnedConvention(session.projectId, request.text)) return refused("INVALID_PAYLOAD");
    refreshGuide(session);
    return { ok: true };
  });

  serve(channels, members.listMemory, [listing]).with(({ sessionId, includeDismissed }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    return {
      ok: true,
      ...originOf(session),
      learned: memory.listLearnedConventions(session.projectId),
      proposals: memory.listMemoryProposals(session.projectId, { includeDismissed }),
      preferences: memory.readMemoryPreferences(session.projectId),
      categories: [...memory.MEMORY_CATEGORIES],
    };
  });
  serve(channels, members.exportMemory, [conversation]).with(({ sessionId }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    return {
      ok: true,
      ...originOf(session),
      exportedAt: new Date().toISOString(),
      memory: {
        learned: memory.listLearnedConventions(session.projectId),
        proposals: memory.listMemoryProposals(session.projectId, { includeDismissed: true }),
        sessionSummary: memory.readSessionSummary(session.id),
      },
    };
  });
  const category = fields({ sessionId: text, kind: text, enabled: flag });
  serve(channels, members.setMemoryCategoryEnabled, [category]).with(({ sessionId, kind, enabled }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!kind) return refused("INVALID_PAYLOAD");
    const preferences = memory.setMemoryCategoryEnabled(session.projectId, kind, enabled);
    if (!preferences) return refused("INVALID_KIND");
    refreshGuide(session);
    return { ok: true, ...originOf(session), preferences };
  });

  serve(channels, members.removeLearnedMemory, [keyed]).with(({ sessionId, key }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!key) return refused("INVALID_PAYLOAD");
    const removed = memory.removeLearnedConvention(session.projectId, key);
    if (!removed) return refused("NOT_FOUND");
    refreshGuide(session);
    return { ok: true, ...originOf(session), removed };
  });
  serve(channels, members.clearLearnedMemory, [conversation]).with(({ sessionId }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    memory.clearLearnedConventions(session.projectId);
    refreshGuide(session);
    return { ok: true, ...originOf(session) };
  });

  serve(channels, members.listMemoryProposals, [listing]).with(({ sessionId, includeDismissed }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    const proposals = memory.listMemoryProposals(session.projectId, { includeDismissed });
    return { ok: true, ...originOf(session), proposals };
  });
  serve(channels, members.approveMemoryProposal, [keyed]).with(({ sessionId, key }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!key) return refused("INVALID_PAYLOAD");
    const proposal = memory.approveMemoryProposal(session.projectId, key, { approvedBy: "user" });
    if (!proposal) return refused("NOT_FOUND");
    refreshGuide(session);
    return { ok: true, ...originOf(session), proposal };
  });
  serve(channels, members.dismissMemoryProposal, [keyed]).with(({ sessionId, key }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!key) return refused("INVALID_PAYLOAD");
    const proposal = memory.dismissMemoryProposal(session.projectId, key, { dismissedBy: "user" });
    return proposal ? { ok: true, ...originOf(session), proposal } : refused("NOT_FOUND");
  });
}
