/*
 * Serves persona templates out of two JSON catalogues, joined and deeply frozen when the module
 * loads. The list and the lookup both pass a row through `localizeTemplate`: the list keeps the
 * summary alone, while the lookup gives the content twice, once flat and once under `canonical`.
 * Frozen rows stay inside, and a caller gets copies that it may change.
 */
import { deepFreeze } from "../../plain-data/index.ts";
import ADDITIONAL_PERSONA_TEMPLATES from "./additional-personas.json" with { type: "json" };
import PERSONA_TEMPLATES from "./personas.json" with { type: "json" };
import {
  localizeTemplate,
  type TemplateLocaleCopy,
  type TemplateRow,
  type TemplateSummary,
} from "./template.ts";

interface PersonaCopy extends TemplateLocaleCopy {
  /** In the first person. */
  readonly description: string;
  readonly identity: string;
  readonly background: string;
  readonly expertise: string[];
  readonly communicationStyle: string;
  readonly goals: string[];
  readonly preferences: string[];
  readonly constraints: string[];
}

type PersonaTemplateRow = TemplateRow<PersonaCopy>;
type OfficialPersonaSummary = TemplateSummary;

interface OfficialPersonaTemplate extends OfficialPersonaSummary, PersonaCopy {
  readonly completion: "ready";
  /** In code points. */
  readonly descriptionChars: number;
  readonly canonical: Omit<PersonaCopy, "tagline" | "summary">;
}

const ALL_PERSONA_TEMPLATES: readonly PersonaTemplateRow[] = deepFreeze([
  ...PERSONA_TEMPLATES,
  ...ADDITIONAL_PERSONA_TEMPLATES,
]);

export function listOfficialPersonas(locale?: string | null): OfficialPersonaSummary[] {
  return ALL_PERSONA_TEMPLATES.map((row) => localizeTemplate(row, locale).item);
}

export function getOfficialPersona(id: unknown, locale?: string | null): OfficialPersonaTemplate | null {
  const row = ALL_PERSONA_TEMPLATES.find((candidate) => candidate.id === id);
  if (!row) return null;
  const { item, content } = localizeTemplate(row, locale);
  // `content` is already a copy, and the second clone keeps the flat fields and `canonical` from
  // sharing arrays: a goal popped from one stays in the other.
  return {
    ...item,
    completion: "ready",
    descriptionChars: [...content.description].length,
    ...content,
    canonical: { name: item.name, ...structuredClone(content) },
  };
}
