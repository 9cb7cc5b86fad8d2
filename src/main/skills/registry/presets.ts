/*
 * Groups skills into named starter sets and tells how far each set is installed and switched on.
 * The sets are fixed data that the functions only read; what is installed comes from the caller's
 * two callbacks, so no state is kept here.
 */
import type { PresetProgress } from "../../../shared/channels/index.ts";

export interface SkillPreset {
  readonly id: string;
  readonly skillIds: readonly string[];
}

/** The preset that a new user is offered. */
export const GUIDE_PRESET_ID = "office-starter";

const SKILL_PRESETS: readonly SkillPreset[] = [
  {
    id: GUIDE_PRESET_ID,
    skillIds: [
      "tovix-office-intent",
      "tovix-pdf-extraction-router",
      "tovix-excel-data-analysis",
      "tovix-ppt-design-qa",
      "tovix-docx",
      "tovix-pdf",
      "tovix-pptx",
      "tovix-xlsx",
      "tovix-doc-coauthoring",
      "tovix-template-fill",
      "tovix-document-verify",
      "tovix-doc-style-reference",
      "tovix-document-query",
      "tovix-pdf-form",
      "tovix-runtime-packs",
    ],
  },
  {
    id: "dev-starter",
    skillIds: [
      "tovix-coding-core",
      "tovix-app-builder",
      "tovix-code-repair",
      "tovix-ui-quality",
      "tovix-browser-qa",
    ],
  },
  {
    id: "creative-starter",
    skillIds: ["tovix-creative-director", "tovix-prompt-enhancer", "tovix-image-qa", "tovix-ui-quality"],
  },
  { id: "research-starter", skillIds: ["tovix-research-synthesis"] },
];

/** From an earlier id of a preset to its present one. */
const PRESET_ALIASES = new Map([["reliability", "dev-starter"]]);

/**
 * The sets share "tovix-ui-quality", so their 25 places come to 24 ids. Each keeps the place of
 * its first mention.
 */
export const FEATURED_SKILL_IDS: readonly string[] = [
  ...new Set(SKILL_PRESETS.flatMap(({ skillIds }) => skillIds)),
];

/**
 * Takes earlier ids too, but the answer carries the present one: "reliability" gives the preset
 * whose id is "dev-starter".
 */
export function getPresetById(id: string): SkillPreset | undefined {
  return SKILL_PRESETS.find((preset) => preset.id === (PRESET_ALIASES.get(id) ?? id));
}

/**
 * The two counts are taken apart from each other. A set of 5 with 5 installed and 4 enabled is not
 * complete.
 */
export function listPresetProgress(
  isInstalled: (id: string) => boolean,
  isEnabled: (id: string) => boolean,
): PresetProgress[] {
  return SKILL_PRESETS.map(({ id, skillIds }) => {
    const total = skillIds.length;
    const installedCount = skillIds.filter(isInstalled).length;
    const enabledCount = skillIds.filter(isEnabled).length;
    const complete = installedCount === total && enabledCount === total;
    // The list is copied so that a caller who changes the answer leaves the preset as it is.
    return { id, skillIds: [...skillIds], total, installedCount, enabledCount, complete };
  });
}
