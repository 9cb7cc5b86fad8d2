import { readFileSync } from "node:fs";
import path from "node:path";
import type { SkillManifest } from "./manifest.ts";
import { SKILL_MD_FILE } from "./places.ts";

export type SkillFrontMatter = Readonly<Record<string, string>>;

const FRONT_MATTER = /^---[ \t]*\n([\s\S]*?)\n---/;
const FIELD = /^([A-Za-z_][\w-]*)[ \t]*:(.*)$/;
/** What YAML puts before a text of several lines, and what begins a list or a record there. */
const BLOCK_MARK = /^[|>][-+\d]*$/;
const NESTED = /^(?:-\s|[\w-]+:(?:\s|$))/;
const CONVERTED_GUIDE_PRIORITY = 50;

/** The flat `key: value` entries between two "---" lines, and the text after them. `meta` is null without such a block. */
export function parseFrontmatter(skillMd: string): { meta: SkillFrontMatter | null; body: string } {
  const text = skillMd.replaceAll("\r\n", "\n");
  const block = FRONT_MATTER.exec(text);
  if (!block) return { meta: null, body: text.trim() };
  // An entry's further lines are indented.
  const fields = (block[1] ?? "").split(/\n(?=\S)/).flatMap((entry) => {
    const [first = "", ...more] = entry.split("\n").map((line) => line.trim());
    const [, key, value = ""] = FIELD.exec(first) ?? [];
    return key ? [[key, unquote(onOneLine(value.trim(), more.filter(Boolean)))] as const] : [];
  });
  return { meta: Object.fromEntries(fields), body: text.slice(block[0].length).trim() };
}

/** Null when the folder's `SKILL.md` cannot be read or has no front matter. */
export function readSkillFrontmatter(skillDir: string): SkillFrontMatter | null {
  try {
    return parseFrontmatter(readFileSync(path.join(skillDir, SKILL_MD_FILE), "utf8")).meta;
  } catch {
    return null;
  }
}

/** The manifest of a skill that came with a `SKILL.md` alone. */
export function buildManifestFromSkillMd(skill: {
  readonly skillId: string;
  readonly skillMd: string;
  readonly version?: string;
  readonly priority?: number;
}): SkillManifest {
  const { skillId, version = "1.0.0", priority = CONVERTED_GUIDE_PRIORITY } = skill;
  const { meta, body } = parseFrontmatter(skill.skillMd);
  const name = slugToTitle(meta?.name || skillId.split("-").at(-1) || skillId);
  const description = meta?.description ?? "";
  const paragraphs = [
    description,
    body || "Follow the instructions in SKILL.md to complete the task.",
    "Skill directory: `{{SKILL_DIR}}`",
  ];
  return {
    schemaVersion: 1,
    id: skillId,
    name,
    version,
    description,
    minAppVersion: "0.1.0",
    permissions: { network: false, filesystem: "read", subprocess: false },
    guideMd: { title: name, priority, body: paragraphs.filter(Boolean).join("\n\n") },
  };
}

function onOneLine(value: string, more: readonly string[]): string {
  if (BLOCK_MARK.test(value)) return more.join(" ");
  return value || !NESTED.test(more[0] ?? "") ? [value, ...more].filter(Boolean).join(" ") : "";
}

function unquote(value: string): string {
  return /^(["']).*\1$/.test(value) ? value.slice(1, -1) : value;
}

function slugToTitle(slug: string): string {
  const words = slug.split(/[-_]+/).filter(Boolean);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(" ");
}
