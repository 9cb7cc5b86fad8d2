import type { Locale } from "../../../shared/locales/index.ts";
import { ARABIC_GUIDE, ARABIC_SKILL_INDEX } from "./texts-ar.ts";
import { ENGLISH_GUIDE, ENGLISH_SKILL_INDEX } from "./texts-en.ts";
import { CHINESE_GUIDE, CHINESE_SKILL_INDEX } from "./texts-zh.ts";

/**
 * The fixed sentences of the agent's guide and personas, each on one line. All languages say the same: a rule that
 * is added to one is added to all.
 */
export interface AgentGuideTexts {
  readonly title: string;
  readonly identity: string;
  readonly gatewayNote: string;
  readonly vendorDisclaimer: string;
  readonly responseLanguage: string;
  /** For all that the agent writes: answers, mails and files. */
  readonly arabicNumbers: string;
  readonly sourceProvenance: string;
  readonly antiHallucination: string;
  readonly externalFactRouting: string;
  readonly nativeSkillBoundary: string;
  readonly disciplineTitle: string;
  readonly disciplineRules: readonly string[];
  readonly subagentTitle: string;
  readonly subagentRules: readonly string[];
  readonly faqTitle: string;
  readonly faqTrigger: string;
  /** The four answers bring their own "- ". */
  readonly faqAnswer1: string;
  readonly faqAnswer2: string;
  readonly faqAnswer3: string;
  readonly faqAnswer4: string;
  readonly platformFactsTitle: string;
  readonly platformFacts: readonly string[];
  readonly envTitle: string;
  readonly envNote: readonly string[];
}

export interface SkillIndexTexts {
  readonly title: string;
  readonly intro: string;
  readonly guideLabel: string;
  /** Says that the list was cut. */
  readonly truncated: string;
}

export const AGENT_GUIDE_I18N: Readonly<Record<Locale, AgentGuideTexts>> = {
  "zh-CN": CHINESE_GUIDE,
  en: ENGLISH_GUIDE,
  ar: ARABIC_GUIDE,
};

export const SKILL_INDEX_I18N: Readonly<Record<Locale, SkillIndexTexts>> = {
  "zh-CN": CHINESE_SKILL_INDEX,
  en: ENGLISH_SKILL_INDEX,
  ar: ARABIC_SKILL_INDEX,
};
