import type { Locale } from "../../../shared/locales/index.ts";
import { utf8Bytes } from "../../engine-text/index.ts";
import type { InstalledSkill } from "../installed/index.ts";
import {
  applyPlaceholders,
  buildReplacements,
  MANDATORY_PLATFORM_SKILL_IDS,
  manifestGuide,
} from "../manifest/index.ts";
import { AGENT_GUIDE_I18N, SKILL_INDEX_I18N } from "../personas/index.ts";
import { buildSkillOverlaySection } from "./overlays.ts";
import { buildConfiguredProviderSection, type ProviderContext } from "./providers.ts";
import { buildSkillIndexSection, skillIndexEntry } from "./skill-index.ts";

export const AGENT_GUIDE_MAX_BYTES = 48 * 1024;
const INDEX_MARGIN_BYTES = 512;

/** These stand in the guide whole. The others are listed, and the agent reads them when it needs them. */
const INLINE_GUIDE_SKILL_IDS: ReadonlySet<string> = new Set([
  ...MANDATORY_PLATFORM_SKILL_IDS,
  "websearch",
  "webfetch",
]);

/** What a guide depends on beside its skills. It promises the agent nothing that this installation lacks. */
export interface GuideSetting {
  readonly locale: Locale;
  readonly providers: ProviderContext;
  readonly hasBundledRuntime: boolean;
}

/** `skills` are in guide order. Entries of the index give way first, then the guide is cut from its end. */
export function buildAgentGuideContent(skills: readonly InstalledSkill[], setting: GuideSetting): string {
  const { locale, providers } = setting;
  const prefix = joined([
    ...fixedSections(setting),
    buildConfiguredProviderSection(providers, locale),
    ...inlineGuides(skills, locale),
    buildSkillOverlaySection(skills, locale),
  ]);
  const entries = skills.map((skill) => skillIndexEntry(skill, providers, locale));
  const budget = Math.max(0, AGENT_GUIDE_MAX_BYTES - utf8Bytes(prefix) - INDEX_MARGIN_BYTES);
  const guide = joined([prefix, buildSkillIndexSection(entries, locale, budget)]);
  if (utf8Bytes(guide) <= AGENT_GUIDE_MAX_BYTES) return guide;
  const notice = `\n\n- ${SKILL_INDEX_I18N[locale].truncated}\n`;
  return trimUtf8ToBytes(guide, AGENT_GUIDE_MAX_BYTES - utf8Bytes(notice)).trimEnd() + notice;
}

/** What stands before the first "## " survives every cut for a small model, so the gravest rules stand there. */
function fixedSections({ locale, hasBundledRuntime }: GuideSetting): string[] {
  const texts = AGENT_GUIDE_I18N[locale];
  const head = [
    texts.identity,
    texts.gatewayNote,
    texts.vendorDisclaimer,
    texts.responseLanguage,
    texts.sourceProvenance,
    texts.antiHallucination,
    texts.externalFactRouting,
    texts.nativeSkillBoundary,
  ];
  const faq = [texts.faqTrigger, texts.faqAnswer1, texts.faqAnswer2, texts.faqAnswer3, texts.faqAnswer4];
  return [
    [`# ${texts.title}`, "", ...head].join("\n"),
    section(texts.disciplineTitle, texts.disciplineRules.map(bullet)),
    section(texts.faqTitle, faq),
    section(texts.platformFactsTitle, texts.platformFacts.map(bullet)),
    hasBundledRuntime ? section(texts.envTitle, texts.envNote) : "",
  ];
}

function inlineGuides(skills: readonly InstalledSkill[], locale: Locale): string[] {
  let lastTitle = "";
  return skills.flatMap(({ id, skillDir, manifest }) => {
    const guide = INLINE_GUIDE_SKILL_IDS.has(id) ? manifestGuide(manifest, locale) : null;
    if (!guide?.title || !guide.body) return [];
    const body = applyPlaceholders(guide.body, buildReplacements(skillDir, manifest));
    const continues = guide.title === lastTitle;
    lastTitle = guide.title;
    return [continues ? body : section(guide.title, [body])];
  });
}

/** Never ends within a character. */
function trimUtf8ToBytes(text: string, maxBytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read);
}

const bullet = (line: string) => `- ${line}`;
const section = (title: string, lines: readonly string[]) => [`## ${title}`, "", ...lines].join("\n");
const joined = (sections: readonly string[]) =>
  `${sections.flatMap((text) => text.trim() || []).join("\n\n")}\n`;
