/*
 * Builds the Markdown that is appended to the agent's guide in a workspace: rule files found
 * there, learned conventions, a text about skills and a digest. Each builder returns either a
 * finished section or an empty string, so the parts can be joined without separators. Headings are
 * looked up through guideTexts() on every call and so follow the current locale. The user's own
 * rules are also offered as a bare list, without heading, for comparing new suggestions with them.
 */
import { CHANGING_GUIDANCE_MARK } from "../../shared/engine-plugins/index.ts";
import { firstUnits } from "../../shared/values/index.ts";
import { listLearnedConventions, readOwnConventions } from "./conventions.ts";
import { guideTexts } from "./guide-texts.ts";
import { readMemoryPreferences } from "./preferences.ts";
import { learnedSkillsInboxDir } from "./skill-inbox.ts";
import { buildWorkspaceDigest } from "./workspace-digest.ts";
import { readWorkspaceText } from "./workspace-files.ts";

const WORKSPACE_RULE_FILES = [".cursorrules", "AGENTS.md", ".windsurfrules"];
const MAX_SECTION_CHARS = 4000;

/** What follows the agent's guide in a workspace. A kind of memory that the user switched off is left out. */
export function buildLearnedSections(projectId: string, workspacePath: string): string {
  const { disabledKinds } = readMemoryPreferences(projectId);
  return [
    buildWorkspaceRulesSection(workspacePath),
    disabledKinds.includes("learned_conventions") ? "" : buildLearnedSection(projectId),
    buildCrystallizationSection(),
    disabledKinds.includes("workspace_digest") ? "" : buildWorkspaceDigestSection(workspacePath),
  ].join("");
}

/**
 * An empty body is returned as it is, so its heading disappears too.
 */
const section = (title: string, body: string): string => body && `\n## ${title}\n\n${body}\n`;

/**
 * The mark is added after the cut, so a clipped text is somewhat longer than the limit.
 */
function clip(text: string): string {
  const start = firstUnits(text, MAX_SECTION_CHARS);
  return start === text ? text : `${start}\n${guideTexts().truncated}`;
}

function buildWorkspaceDigestSection(workspacePath: string): string {
  const digest = section(guideTexts().digestTitle, clip(buildWorkspaceDigest(workspacePath)));
  // The mark comes and goes with the digest. As the digest is joined last, no other section
  // follows the mark.
  return digest && `\n${CHANGING_GUIDANCE_MARK}\n${digest}`;
}

function buildWorkspaceRulesSection(workspacePath: string): string {
  const { rulesTitle, from } = guideTexts();
  const parts = WORKSPACE_RULE_FILES.flatMap((name) => {
    const text = readWorkspaceText(workspacePath, name, MAX_SECTION_CHARS)?.text;
    // A file that is absent or empty adds no heading.
    return text ? [`### ${from} ${name}\n${clip(text)}`] : [];
  });
  return section(rulesTitle, parts.join("\n\n"));
}

/** What the user has asked to remember, one rule a line. Empty while that kind of memory is switched off. */
export function rulesInForce(projectId: string): string {
  const { disabledKinds } = readMemoryPreferences(projectId);
  if (disabledKinds.includes("learned_conventions")) return "";
  const own = listLearnedConventions(projectId).filter(({ imported }) => !imported);
  return clip(own.map(({ text }) => `- ${text}`).join("\n"));
}

/** The rules of a stranger's pack do not speak with the user's voice. */
function buildLearnedSection(projectId: string): string {
  const { learnedTitle, learnedFixed, importedTitle } = guideTexts();
  const own = clip(readOwnConventions(projectId));
  const imported = listLearnedConventions(projectId).flatMap((rule) =>
    rule.imported ? `- ${rule.text}` : [],
  );
  // The closing sentence is added after clipping, so a long list of rules cannot push it out.
  return (
    section(learnedTitle, own && `${own}\n\n${learnedFixed}`) +
    section(importedTitle, clip(imported.join("\n")))
  );
}

function buildCrystallizationSection(): string {
  const { skillTitle, skillLines } = guideTexts();
  // A string pattern replaces the first {inbox} only.
  return section(skillTitle, skillLines.join("\n").replace("{inbox}", learnedSkillsInboxDir));
}
