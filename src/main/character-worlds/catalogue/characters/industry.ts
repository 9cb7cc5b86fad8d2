/*
 * Turns the industry roles into catalogue items in Chinese and English. Each profile is put
 * together from three sources: the role's own texts, the copy of its category and fixed sentences
 * that are the same for all categories. The role's method and output take precedence over the
 * category's general steps.
 */
import CATEGORIES from "./industry-categories.json" with { type: "json" };
import FIXED_COPY from "./industry-copy.json" with { type: "json" };
import INDUSTRY_ROLES from "./industry-roles.json" with { type: "json" };
import { composeProfile } from "./profile.ts";
import PUNCTUATION from "./punctuation.json" with { type: "json" };
import type { OfficialCharacterItem, OfficialCharacterProfile, RoleCopy, RoleRow } from "./records.ts";

type Language = "zh" | "en";

interface IndustryRoleCopy extends RoleCopy {
  /** One imperative clause. */
  readonly method: string;
}

interface IndustryCategoryCopy {
  readonly category: string;
  readonly required: string;
  /** Confirm, analyse, produce, check. A role's own method and output take the place of the middle two. */
  readonly workflow: readonly string[];
  readonly checks: readonly string[];
}

/**
 * Typed with plain string keys, because the category id of a row is only known as a string; a
 * lookup may therefore find nothing.
 */
const CATEGORY_COPY: Readonly<Record<string, Record<Language, IndustryCategoryCopy>>> = CATEGORIES;

function localizedRoleProfile(
  copy: IndustryRoleCopy,
  language: Language,
  categoryId: string,
): OfficialCharacterProfile {
  // A category without copy borrows that of `business-operations`, so building the list does not
  // fail on it.
  const { category, required, workflow, checks } =
    CATEGORY_COPY[categoryId]?.[language] ?? CATEGORIES["business-operations"].en;
  // The gap in the pattern skips the third step, which the fixed output step replaces below. The
  // defaults keep a shorter workflow from yielding undefined.
  const [confirm = "", analyse = "", , check = ""] = workflow;
  // `||` lets an empty text fall back as well: the method to the category's analysis step, the
  // boundary to its first check.
  const method = copy.method || analyse;
  const boundary = copy.boundary || (checks[0] ?? "");
  const locale = language === "zh" ? "zh-CN" : "en";
  const { gap, separator } = PUNCTUATION[locale];
  const fixed = FIXED_COPY[language];
  // Replaces the first placeholder. The function matters: given as a plain string, an output
  // containing `$&` would be read as a replacement pattern, whereas here it is inserted as it
  // stands.
  const withOutput = (text: string) => text.replace("{output}", () => copy.output);
  return composeProfile(copy, locale, {
    category,
    required,
    workflow: [confirm, method, withOutput(fixed.outputStep), check],
    deliverables: [copy.output, fixed.deliverable],
    qualityChecks: [withOutput(fixed.traceability), ...checks],
    boundaries: [boundary, fixed.missingMaterial],
    personality: [copy.name, fixed.workingHabit, boundary].join(gap),
    reply: [confirm, method],
    creatorNotes: `${method} ${boundary} ${checks.join(separator)}`,
  });
}

/**
 * Only two languages are taken from a row, and the category id goes along to find the shared copy.
 */
function industryRole({
  zh,
  en,
  ...row
}: RoleRow & Record<Language, IndustryRoleCopy>): OfficialCharacterItem {
  return {
    ...row,
    locales: {
      "zh-CN": localizedRoleProfile(zh, "zh", row.categoryId),
      en: localizedRoleProfile(en, "en", row.categoryId),
    },
  };
}

export const INDUSTRY_OFFICIAL_CHARACTERS = INDUSTRY_ROLES.map(industryRole);
