/*
 * Lets the page read and change what is remembered for a workspace. A request names a
 * conversation, whose session record yields the project id that the stored memory is filed under;
 * an unknown conversation is refused before the memory is touched. Changes to conventions and
 * categories, and approved proposals, are stored first and then written into the agent guide of
 * that session. Listing, exporting and dismissing leave the guide as it is.
 */
import { assistantMembers, type Refusal } from "../../shared/channels/index.ts";
import { MEMORY_CATEGORIES } from "../../shared/records/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { readSessionSummary } from "../context/index.ts";
import {
  appendLearnedConvention,
  approveMemoryProposal,
  clearLearnedConventions,
  dismissMemoryProposal,
  listLearnedConventions,
  listMemoryProposals,
  readMemoryPreferences,
  removeLearnedConvention,
  setMemoryCategoryEnabled,
} from "../memory/index.ts";
import type { SessionRecord } from "../sessions/index.ts";
import type { SkillServices } from "../skills/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, flag, serve, text } from "./serve.ts";

export interface MemoryChannelContext extends ChannelContext {
  /**
   * Only the writing of the guide is needed here, so a caller can supply just that one function.
   */
  readonly skills: Pick<SkillServices, "writeSessionAgentGuide">;
}

/**
 * The type parameter keeps the literal code, so the type of an answer names exactly the refusals
 * it can hold.
 */
const refused = <Code extends string>(error: Code): Refusal<Code> => ({ ok: false, error });

const conversation = fields({ sessionId: text });
const listing = fields({ sessionId: text, includeDismissed: flag });
/**
 * The handlers test for an empty key themselves and answer it with a code.
 */
const keyed = fields({ sessionId: text, key: text });

/** What the agent remembers. It belongs to the workspace; the page names it by one of its conversations. */
export function registerMemoryChannels(context: MemoryChannelContext): void {
  const { shell, projects, sessions, skills } = context;
  const { channels } = shell;
  const members = assistantMembers;
  // Sent along with successful answers, so the page can see which conversation and which workspace
  // they are about.
  const originOf = ({ id, projectId }: SessionRecord) => ({ sessionId: id, projectId });
  /** The engine reads the change with its next prompt. It is stored by now, and the next turn writes the guide too. */
  const refreshGuide = (session: SessionRecord) => {
    try {
      // A project that is no longer found gives an empty path; the guide is still asked for.
      skills.writeSessionAgentGuide(session.id, session, projects.find(session.projectId)?.path ?? "");
    } catch (error) {
      getLogger("memory").warn("guide not refreshed: session=%s %s", session.id, errorMessage(error));
    }
  };

  const remember = fields({ sessionId: text, text });
  serve(channels, members.rememberConvention, [remember]).with((request) => {
    if (!request.sessionId) return refused("SESSION_ID_REQUIRED");
    // Trimming is only for this test: text of nothing but spaces is refused, while other text is
    // passed on with its spaces.
    if (!request.text.trim()) return refused("INVALID_PAYLOAD");
    const session = sessions.findById(request.sessionId);
    if (!session) return refused("NOT_FOUND");
    // A convention is filed under a project id, so without one there is nowhere to put it.
    if (!session.projectId) return refused("NO_PROJECT");
    // The store has the last word on the text. If it does not take it, the guide stays untouched.
    if (!appendLearnedConvention(session.projectId, request.text)) return refused("INVALID_PAYLOAD");
    refreshGuide(session);
    return { ok: true };
  });

  // Gives the page in one answer what its memory view draws on: conventions, proposals,
  // preferences and the list of categories. The categories are copied, so the shared constant is
  // not handed out itself.
  serve(channels, members.listMemory, [listing]).with(({ sessionId, includeDismissed }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    return {
      ok: true,
      ...originOf(session),
      learned: listLearnedConventions(session.projectId),
      proposals: listMemoryProposals(session.projectId, { includeDismissed }),
      preferences: readMemoryPreferences(session.projectId),
      categories: [...MEMORY_CATEGORIES],
    };
  });
  // An export holds dismissed proposals too, whatever the page shows at the time. The conventions
  // and proposals are those of the workspace, but the summary is read by session id and belongs to
  // this one conversation.
  serve(channels, members.exportMemory, [conversation]).with(({ sessionId }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    return {
      ok: true,
      ...originOf(session),
      exportedAt: new Date().toISOString(),
      memory: {
        learned: listLearnedConventions(session.projectId),
        proposals: listMemoryProposals(session.projectId, { includeDismissed: true }),
        sessionSummary: readSessionSummary(session.id),
      },
    };
  });
  const category = fields({ sessionId: text, kind: text, enabled: flag });
  serve(channels, members.setMemoryCategoryEnabled, [category]).with(({ sessionId, kind, enabled }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!kind) return refused("INVALID_PAYLOAD");
    // Whether the category exists is judged by the call that sets it, so an empty name gives
    // INVALID_PAYLOAD and an unknown one INVALID_KIND. On success the full preferences go back.
    const preferences = setMemoryCategoryEnabled(session.projectId, kind, enabled);
    if (!preferences) return refused("INVALID_KIND");
    refreshGuide(session);
    return { ok: true, ...originOf(session), preferences };
  });

  serve(channels, members.removeLearnedMemory, [keyed]).with(({ sessionId, key }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!key) return refused("INVALID_PAYLOAD");
    // The key must match something stored; if not, the answer is NOT_FOUND and the guide is not
    // written again.
    const removed = removeLearnedConvention(session.projectId, key);
    if (!removed) return refused("NOT_FOUND");
    refreshGuide(session);
    return { ok: true, ...originOf(session), removed };
  });
  serve(channels, members.clearLearnedMemory, [conversation]).with(({ sessionId }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    // The result is not looked at, so `ok` does not tell whether there was anything to clear.
    clearLearnedConventions(session.projectId);
    refreshGuide(session);
    return { ok: true, ...originOf(session) };
  });

  // The same proposals as in `listMemory`, without reading the conventions and preferences.
  serve(channels, members.listMemoryProposals, [listing]).with(({ sessionId, includeDismissed }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    const proposals = listMemoryProposals(session.projectId, { includeDismissed });
    return { ok: true, ...originOf(session), proposals };
  });
  serve(channels, members.approveMemoryProposal, [keyed]).with(({ sessionId, key }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!key) return refused("INVALID_PAYLOAD");
    // The approval is marked as the user's. The guide is written after it, so that it is built
    // from the memory as approved.
    const proposal = approveMemoryProposal(session.projectId, key, { approvedBy: "user" });
    if (!proposal) return refused("NOT_FOUND");
    refreshGuide(session);
    return { ok: true, ...originOf(session), proposal };
  });
  serve(channels, members.dismissMemoryProposal, [keyed]).with(({ sessionId, key }) => {
    const session = sessions.findById(sessionId);
    if (!session) return refused("NO_SESSION");
    if (!key) return refused("INVALID_PAYLOAD");
    // Marked as the user's decision, like an approval. A key that matches no proposal gives
    // NOT_FOUND.
    const proposal = dismissMemoryProposal(session.projectId, key, { dismissedBy: "user" });
    return proposal ? { ok: true, ...originOf(session), proposal } : refused("NOT_FOUND");
  });
}
