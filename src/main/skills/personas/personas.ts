import { LOCALES, type Locale } from "../../../shared/locales/index.ts";
import { getLocale } from "../../preferences/index.ts";
import { AGENT_GUIDE_I18N, type AgentGuideTexts } from "./guide-texts.ts";

/** The language of the interface; English when nobody can tell. */
export function getActiveLocale(): Locale {
  try {
    return getLocale();
  } catch {
    return "en";
  }
}

/**
 * Who the assistant is. Nothing in it depends on the conversation, so it can stand in the configuration of an engine
 * that many conversations share.
 */
export function buildAgentBasePersona(locale: string = getActiveLocale()): string {
  const texts = guideTexts(locale);
  return [
    `# ${texts.title}`,
    "",
    texts.identity,
    texts.gatewayNote,
    texts.vendorDisclaimer,
    texts.responseLanguage,
    texts.arabicNumbers,
    texts.nativeSkillBoundary,
  ].join("\n");
}

/** Who the assistant's helpers are: they never see the conversation's guide. */
export function buildAgentSubagentPersona(locale: string = getActiveLocale()): string {
  const texts = guideTexts(locale);
  return [
    `# ${texts.subagentTitle}`,
    "",
    texts.identity,
    texts.gatewayNote,
    texts.arabicNumbers,
    texts.nativeSkillBoundary,
    "",
    ...texts.subagentRules.map((rule) => `- ${rule}`),
  ].join("\n");
}

function guideTexts(locale: string): AgentGuideTexts {
  return AGENT_GUIDE_I18N[LOCALES.find((known) => known === locale) ?? "en"];
}
