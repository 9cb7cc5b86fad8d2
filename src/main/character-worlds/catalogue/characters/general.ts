/*
 * Turns the rows of two data files into catalogue items with a profile in each of three locales. A
 * role brings its own texts, the shared copy of the locale brings the rest, and composeProfile
 * receives both. Both lists are built when the module loads.
 */
import type { CatalogueLocale } from "../locales.ts";
import ADDITIONAL_ROLES from "./additional-roles.json" with { type: "json" };
import DETAIL_COPY from "./general-copy.json" with { type: "json" };
import GENERAL_ROLES from "./general-roles.json" with { type: "json" };
import { composeProfile } from "./profile.ts";
import PUNCTUATION from "./punctuation.json" with { type: "json" };
import type { OfficialCharacterItem, OfficialCharacterProfile, RoleCopy, RoleRow } from "./records.ts";

interface OfficialRoleCopy extends RoleCopy {
  /** In place of the notes that the roles share. */
  readonly creatorNotes?: string;
}

/**
 * Shared and own texts are paired in a set order: the role's output comes before the shared
 * deliverable, the shared boundary before the role's. Empty creator notes count as missing and
 * give way to the shared boundary and checks.
 */
function localizedProfile(copy: OfficialRoleCopy, locale: CatalogueLocale): OfficialCharacterProfile {
  const { category, required, workflow, checks, boundary, decision } = DETAIL_COPY[locale];
  return composeProfile(copy, locale, {
    category,
    required,
    workflow,
    deliverables: [copy.output, decision],
    qualityChecks: checks,
    boundaries: [boundary, copy.boundary],
    personality: `${copy.name} ${boundary}`,
    reply: workflow.slice(0, 1),
    creatorNotes: copy.creatorNotes || `${boundary} ${checks.join(PUNCTUATION[locale].separator)}`,
  });
}

/**
 * The languages are split off the row, so its other fields reach the item unchanged.
 */
function role({
  zh,
  en,
  ar,
  ...row
}: RoleRow & Record<"zh" | "en" | "ar", OfficialRoleCopy>): OfficialCharacterItem {
  return {
    ...row,
    locales: {
      "zh-CN": localizedProfile(zh, "zh-CN"),
      en: localizedProfile(en, "en"),
      ar: localizedProfile(ar, "ar"),
    },
  };
}

export const OFFICIAL_CHARACTERS = GENERAL_ROLES.map(role);
export const ADDITIONAL_OFFICIAL_CHARACTERS = ADDITIONAL_ROLES.map(role);
