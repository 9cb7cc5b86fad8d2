import type { CatalogueLocale } from "../locales.ts";
import PUNCTUATION from "./punctuation.json" with { type: "json" };
import type { OfficialCharacterProfile, RoleCopy } from "./records.ts";

type Lists = Pick<
  OfficialCharacterProfile,
  "category" | "workflow" | "deliverables" | "qualityChecks" | "boundaries"
>;

/** What general and industry roles put together in different ways. */
interface Composition extends Lists {
  /** What every role of its kind asks for. */
  readonly required: string;
  readonly personality: string;
  /** The clauses with which the role answers in the example dialogue. */
  readonly reply: readonly string[];
  readonly creatorNotes: string;
}

export function composeProfile(
  { name, tagline, summary, use, input, tags }: RoleCopy,
  locale: CatalogueLocale,
  { required, personality, reply, creatorNotes, ...lists }: Composition,
): OfficialCharacterProfile {
  const { userLabel, stop, gap } = PUNCTUATION[locale];
  const answer = reply.map((clause) => clause + stop).join(gap);
  return {
    name,
    tagline,
    summary,
    suitableFor: [use],
    requiredInputs: [input, required],
    ...lists,
    tags,
    canonical: {
      schemaVersion: 3,
      name,
      description: summary,
      personality,
      scenario: use,
      firstMessage: required + stop + gap + summary,
      exampleDialogue: `${userLabel}: ${use}\n${name}: ${answer}`,
      creatorNotes,
      tags: [...tags],
    },
  };
}
