import { existsSync, mkdirSync, readFileSync, symlinkSync } from "node:fs";
import path from "node:path";
import type { SkillUsageAudit } from "../../../shared/records/index.ts";
import type { ToolFacts } from "../../../shared/turn/index.ts";
import { errorCode, errorMessage, getLogger, writeFileAtomic } from "../../base/index.ts";
import { agentGuidePath, agentSettingsFile, sessionGuideDir } from "../../config/index.ts";
import type { InstalledSkills, SkillSelection } from "../installed/index.ts";
import { installedSkillsDir } from "../manifest/index.ts";
import { getActiveLocale } from "../personas/index.ts";
import { buildAgentGuideContent, type GuideSetting } from "./content.ts";
import { mergeManagedAgentGuide } from "./managed-block.ts";
import { type ProviderSettings, readProviderContext } from "./providers.ts";
import { buildSkillUsageAudit } from "./usage-audit.ts";

/** What was learned about a workspace. It follows the guide, outside its budget. */
interface LearnedContext {
  buildLearnedSections(projectId: string, workspacePath: string): string;
}

export interface GuideNeighbours extends ProviderSettings, LearnedContext {
  hasBundledRuntime(): boolean;
}

/** The agent's standing instructions: who it is, how it works, which skills it has. */
export interface AgentGuides {
  /** Brings the global guide up to date, around the user's own text. A failure is logged and changes nothing. */
  mergeAgentGuide(): void;
  /**
   * Answers the folder that holds the conversation's guide. Writes only when the guide would change. On a full disk the
   * former guide serves, or the global one: it must not cost the user the turn.
   */
  writeSessionAgentGuide(sessionId: string, session: SkillSelection, workspacePath: string): string;
  buildSkillUsageAudit(turn: {
    readonly userText: string;
    readonly session: SkillSelection | null;
    readonly tools: readonly ToolFacts[];
  }): SkillUsageAudit;
}

const log = getLogger("agent-guide");

export function createAgentGuides(installed: InstalledSkills, neighbours: GuideNeighbours): AgentGuides {
  /** By conversation, what its guide was last written from. Empty at each start, which may bring other texts. */
  const sessionGuideWriteCache = new Map<string, string>();
  const readSetting = (): GuideSetting => ({
    locale: getActiveLocale(),
    providers: readProviderContext(neighbours),
    hasBundledRuntime: neighbours.hasBundledRuntime(),
  });

  return {
    mergeAgentGuide() {
      try {
        const existing = readGlobalGuide();
        const generated = buildAgentGuideContent(installed.getEnabledInstalledSkills(), readSetting());
        const merged = mergeManagedAgentGuide(existing, generated);
        if (merged !== existing) writeFileAtomic(agentGuidePath(), merged);
      } catch (error) {
        log.warn("the global guide stays as it was: %s", errorMessage(error));
      }
    },

    writeSessionAgentGuide(sessionId, session, workspacePath) {
      const folder = sessionGuideDir(sessionId);
      const file = path.join(folder, "AGENT.md");
      const setting = readSetting();
      const ids = installed.resolveSessionSkillIds(session);
      const learned = neighbours.buildLearnedSections(session.projectId, workspacePath);
      const signature = JSON.stringify([setting, ids.toSorted(), installed.revision, workspacePath, learned]);
      if (sessionGuideWriteCache.get(sessionId) === signature && existsSync(file)) return folder;

      const guide = buildAgentGuideContent(installed.getSkillsForIds(ids), setting);
      try {
        mkdirSync(folder, { recursive: true });
        ensureSessionConfigBridge(folder);
        writeFileAtomic(file, guide + learned, { isExpendable: true });
        sessionGuideWriteCache.set(sessionId, signature);
      } catch (error) {
        log.warn("the guide of %s stays as it was: %s", sessionId, errorMessage(error));
        if (!existsSync(file)) return path.dirname(agentGuidePath());
      }
      return folder;
    },

    buildSkillUsageAudit({ userText, session, tools }) {
      const skills = installed.getSkillsForIds(installed.resolveSessionSkillIds(session));
      return buildSkillUsageAudit(userText, skills, tools);
    },
  };
}

/** Only a missing file is empty: one that cannot be read may hold the user's own text. */
function readGlobalGuide(): string {
  try {
    return readFileSync(agentGuidePath(), "utf8");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return "";
    throw error;
  }
}

/** The guide names absolute paths, so the engine works without these links. */
function ensureSessionConfigBridge(folder: string): void {
  // Windows links files only with elevated rights, and a copy of the settings would spread their keys.
  const sources = [installedSkillsDir(), ...(process.platform === "win32" ? [] : [agentSettingsFile()])];
  for (const source of sources.filter((candidate) => existsSync(candidate))) {
    try {
      symlinkSync(source, path.join(folder, path.basename(source)), "junction");
    } catch (error) {
      if (errorCode(error) !== "EEXIST") log.debug("%s is not linked: %s", source, errorMessage(error));
    }
  }
}
