import { existsSync } from "node:fs";
import path from "node:path";
import type { Locale } from "../../../shared/locales/index.ts";
import { firstUnits, oneLine } from "../../../shared/values/index.ts";
import { utf8Bytes } from "../../engine-text/index.ts";
import type { InstalledSkill } from "../installed/index.ts";
import { baseLocale, readSkillFrontmatter, SKILL_MD_FILE } from "../manifest/index.ts";
import { SKILL_INDEX_I18N } from "../personas/index.ts";
import { mediaSkillIndexDescription, type ProviderContext } from "./providers.ts";

export interface SkillIndexEntry {
  readonly id: string;
  readonly name: string;
  /** When to use the skill. A skill without one is not listed. */
  readonly desc: string;
  /** Null when the skill has no such file. */
  readonly guidePath: string | null;
}

const TRIGGER_CHARS = 180;
/** A text that would lose more than this to a cut at a blank, as Chinese does, is cut within a word. */
const LEAST_KEPT = 0.6;

export function skillIndexEntry(
  { id, skillDir, manifest }: InstalledSkill,
  providers: ProviderContext,
  locale: Locale,
): SkillIndexEntry {
  const meta = readSkillFrontmatter(skillDir);
  const pick = (texts: Readonly<Record<string, string | undefined>> | null | undefined) =>
    texts?.[locale] || texts?.[baseLocale(locale)];
  const byProvider = mediaSkillIndexDescription(id, providers, locale);
  const guidePath = path.join(skillDir, SKILL_MD_FILE);
  return {
    id,
    name: pick(manifest.name_i18n) || manifest.name || meta?.name || id,
    desc: (
      byProvider ||
      pick(manifest.description_i18n) ||
      meta?.description ||
      manifest.description ||
      ""
    ).trim(),
    guidePath: existsSync(guidePath) ? guidePath : null,
  };
}

/** On one line, so that no skill's text can begin a section of the guide. */
export function shortIndexDesc(description: string): string {
  const text = oneLine(description);
  if (text.length <= TRIGGER_CHARS) return text;
  const cut = firstUnits(text, TRIGGER_CHARS);
  const lastBlank = cut.lastIndexOf(" ");
  return `${(lastBlank >= TRIGGER_CHARS * LEAST_KEPT ? cut.slice(0, lastBlank) : cut).trim()}…`;
}

/** An entry that does not fit is left out and counted; a later, shorter one may still fit. A budget of 0 is none. */
export function buildSkillIndexSection(
  entries: readonly SkillIndexEntry[],
  locale: Locale,
  budgetBytes: number,
): string {
  const texts = SKILL_INDEX_I18N[locale];
  const head = [`## ${texts.title}`, "", texts.intro, ""];
  const lines = [...head];
  const described = entries.filter(({ desc }) => desc);
  for (const entry of described) appendWithinByteBudget(lines, lineOf(entry, texts.guideLabel), budgetBytes);
  if (lines.length === head.length) return "";

  const omitted = () => described.length - (lines.length - head.length);
  const sayOmitted = () =>
    appendWithinByteBudget(lines, `- ${texts.truncated} (${omitted()} omitted)`, budgetBytes);
  if (omitted() > 0 && !sayOmitted()) {
    lines.pop();
    sayOmitted();
  }
  return lines.join("\n");
}

function lineOf({ id, name, desc, guidePath }: SkillIndexEntry, guideLabel: string): string {
  // Firewalls of some gateways take "eval (" for an attack, and an id may end in "-eval".
  const isAscii = process.env.TOVIX_GUIDE_ASCII_PARENS === "1";
  const inBrackets = (text: string) => (isAscii ? `(${text})` : `（${text}）`);
  const label = name === id ? id : `${id}${isAscii ? " " : ""}${inBrackets(shortIndexDesc(name))}`;
  const guide = guidePath ? ` ${inBrackets(`${guideLabel}: ${guidePath}`)}` : "";
  return `- **${label}** — ${shortIndexDesc(desc)}${guide}`;
}

function appendWithinByteBudget(lines: string[], line: string, budgetBytes: number): boolean {
  const fits = budgetBytes <= 0 || utf8Bytes([...lines, line].join("\n")) <= budgetBytes;
  if (fits) lines.push(line);
  return fits;
}
