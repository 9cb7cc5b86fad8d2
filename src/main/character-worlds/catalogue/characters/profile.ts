/*
 * Joins the texts of a role, its category and its language into what the library shows and the
 * card that is installed. Nothing is kept between calls.
 */
import CATEGORIES from "./categories.json" with { type: "json" };
import type { CategoryCopy, Language, OfficialCharacterProfile, RoleCopy } from "./records.ts";
import SHARED_COPY from "./shared-copy.json" with { type: "json" };

const CATEGORY_COPY: Readonly<Record<string, Readonly<Record<Language, CategoryCopy>>>> = CATEGORIES;

/** What the library shows of a role and the card that it installs, from its own texts and those of its category. */
export function profileOf(copy: RoleCopy, language: Language, categoryId: string): OfficialCharacterProfile {
  const { name, tagline, summary, use, input, output, method, boundary, tags, example } = copy;
  const { user, stop, gap, separator, honesty } = SHARED_COPY[language];
  // An unknown category takes the texts of `work-delivery` in the same language.
  const common = CATEGORY_COPY[categoryId]?.[language] ?? CATEGORIES["work-delivery"][language];
  const { category, required, confirm, verify, checks } = common;
  // Without an example, the role's use serves as the question, and the answer is the first step
  // plus the method. "Ask for the goal" and "plan backwards" become "Ask for the goal. plan
  // backwards." with an English stop and gap; Chinese has no gap.
  const { user: asked, reply } = example ?? { user: use, reply: `${confirm}${stop}${gap}${method}${stop}` };
  // The checks are copied because the roles of a category share that array. The card's tags are
  // copied so that one added to the card does not appear among the role's own.
  return {
    name,
    tagline,
    category,
    summary,
    suitableFor: [use],
    requiredInputs: [input, required],
    workflow: [confirm, method, verify],
    deliverables: [output],
    qualityChecks: [...checks],
    boundaries: [boundary, honesty],
    tags,
    canonical: {
      schemaVersion: 3,
      name,
      description: summary,
      personality: `${boundary}${gap}${honesty}`,
      scenario: use,
      firstMessage: `${required}${stop}${gap}${summary}`,
      exampleDialogue: `${user}: ${asked}\n${name}: ${reply}`,
      creatorNotes: copy.creatorNotes ?? `${method}${stop}${gap}${checks.join(separator)}${stop}`,
      tags: [...tags],
    },
  };
}
