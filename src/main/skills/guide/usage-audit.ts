import { existsSync } from "node:fs";
import path from "node:path";
import type { SkillUsageAudit } from "../../../shared/records/index.ts";
import type { ToolFacts } from "../../../shared/turn/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import type { InstalledSkill } from "../installed/index.ts";
import { readSkillFrontmatter, SKILL_MD_FILE } from "../manifest/index.ts";

type SkillUsageCandidate = SkillUsageAudit["candidates"][number];

interface SkillWords {
  readonly guidePath: string;
  /** What names the skill in a request, letter for letter. */
  readonly names: readonly string[];
  readonly tokens: ReadonlySet<string>;
}

const MAX_SKILLS_TO_CONSIDER = 80;
const MAX_MATCHED_SKILLS = 8;
const MIN_TOKEN_OVERLAP = 2;
const EXPLICIT_SCORE = 100;
const STOPWORDS = new Set("and are for from into the use when with 这个 我们 你来 帮我 一下 可以".split(" "));

/** A skill's record is replaced when the skill changes, so the end of a turn reads no file twice. */
const knownWords = new WeakMap<InstalledSkill, SkillWords | null>();

/** Which skills a request called for, and whether the agent read their guides. It never changes the turn. */
export function buildSkillUsageAudit(
  userText: string,
  skills: readonly InstalledSkill[],
  tools: readonly ToolFacts[],
): SkillUsageAudit {
  const candidates = buildSkillCandidates(userText, skills);
  const guideReads = collectSkillGuideReads(tools);
  const wasRead = ({ guidePath }: SkillUsageCandidate) =>
    guideReads.some(
      (read) => read === guidePath || read.endsWith(`/${guidePath}`) || guidePath.endsWith(`/${read}`),
    );
  const missingGuideReads = candidates.filter((candidate) => !wasRead(candidate)).map(({ id }) => id);
  return {
    schemaVersion: 1,
    mode: "advisory",
    candidateCount: candidates.length,
    candidates,
    guideReads,
    usedSkillIds: candidates.filter(wasRead).map(({ id }) => id),
    missingGuideReads,
    ok: missingGuideReads.length === 0,
  };
}

function buildSkillCandidates(userText: string, skills: readonly InstalledSkill[]): SkillUsageCandidate[] {
  const asked = tokensOf(userText);
  const candidates = skills.slice(0, MAX_SKILLS_TO_CONSIDER).flatMap((skill): SkillUsageCandidate[] => {
    if (!knownWords.has(skill)) knownWords.set(skill, readWords(skill));
    const words = knownWords.get(skill);
    if (!words) return [];
    const named = { id: skill.id, guidePath: words.guidePath };
    if (words.names.some((name) => userText.includes(name)))
      return [{ ...named, matched: "explicit", score: EXPLICIT_SCORE }];
    const score = [...words.tokens].filter((token) => asked.has(token)).length;
    return score >= MIN_TOKEN_OVERLAP ? [{ ...named, matched: "token_overlap", score }] : [];
  });
  candidates.sort((one, other) => other.score - one.score || (one.id < other.id ? -1 : 1));
  return candidates.slice(0, MAX_MATCHED_SKILLS);
}

function readWords({ id, skillDir, manifest }: InstalledSkill): SkillWords | null {
  const guidePath = path.join(skillDir, SKILL_MD_FILE);
  if (!existsSync(guidePath)) return null;
  const meta = readSkillFrontmatter(skillDir);
  const translated = [manifest.name_i18n, manifest.description_i18n].flatMap((texts) =>
    ["zh-CN", "zh", "en"].map((locale) => texts?.[locale]),
  );
  const texts = [id, manifest.name, manifest.description, ...translated, meta?.name, meta?.description];
  return {
    guidePath: normalizePath(guidePath),
    names: meta?.name ? [id, meta.name] : [id],
    tokens: tokensOf(texts.join(" ")),
  };
}

function collectSkillGuideReads(tools: readonly ToolFacts[]): string[] {
  const reads = tools
    .filter(({ name = "" }) => ["read", "notebookread"].includes(name.toLowerCase()))
    .map(({ input = {} }) => textOf(input.file_path || input.filePath || input.path || input.notebook_path))
    .map(normalizePath);
  return [...new Set(reads.filter((file) => /(^|\/)skill\.md$/i.test(file)))];
}

function tokensOf(text: string): Set<string> {
  const runs = text.toLowerCase().match(/[a-z0-9][a-z0-9_-]{2,}|[\u4e00-\u9fff]{2,}/g) ?? [];
  return new Set(runs.filter((run) => !STOPWORDS.has(run)));
}

const normalizePath = (file: string) => file.replaceAll("\\", "/").replace(/^\.\//, "").replace(/\/+/g, "/");
