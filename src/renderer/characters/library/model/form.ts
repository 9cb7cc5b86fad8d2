import type { CharacterCard } from "../../../../shared/channels/index.ts";

/** What only a card that was imported or written by the agent brings. The model gets all of it. */
export const BROUGHT_FIELDS = [
  "exampleDialogue",
  "creatorNotes",
  "systemPrompt",
  "postHistoryInstructions",
] as const;
export const FORM_VALUE_KEYS = [
  "name",
  "description",
  "personality",
  "scenario",
  ...BROUGHT_FIELDS,
  "tags",
] as const;
export type FormField = (typeof FORM_VALUE_KEYS)[number];
export type FormValues = Readonly<Record<FormField, string>>;

/** The edit of a character, which is saved as its next revision. */
export interface LibraryForm {
  readonly entityId: string;
  /** The save is refused when this is no longer the current revision. */
  readonly baseRevisionId: string;
  readonly revisionNumber: number;
  readonly canonical: CharacterCard;
  readonly initialValues: FormValues;
  readonly values: FormValues;
  readonly isSaving: boolean;
}

const asTextAreaGivesIt = (text: string) => text.replace(/\r\n?/g, "\n");
const asInputGivesIt = (text: string) => text.replace(/[\r\n]+/g, " ");

/** The texts as their controls give them back, so that an untouched form equals them. */
export function initialFormValues(card: CharacterCard): FormValues {
  return {
    name: asInputGivesIt(card.name),
    description: asTextAreaGivesIt(card.description),
    personality: asTextAreaGivesIt(card.personality),
    scenario: asTextAreaGivesIt(card.scenario),
    exampleDialogue: asTextAreaGivesIt(card.exampleDialogue),
    creatorNotes: asTextAreaGivesIt(card.creatorNotes),
    systemPrompt: asTextAreaGivesIt(card.systemPrompt),
    postHistoryInstructions: asTextAreaGivesIt(card.postHistoryInstructions),
    tags: asInputGivesIt(card.tags.join(", ")),
  };
}

export const isFormDirty = ({ values, initialValues }: LibraryForm): boolean =>
  FORM_VALUE_KEYS.some((field) => values[field] !== initialValues[field]);

/** At the commas of all three languages. */
const splitTags = (text: string): string[] =>
  text
    .split(/[,，،]/)
    .map((tag) => tag.trim())
    .filter(Boolean);

/** A field that was not changed keeps the card's own value: its line ends, and tags that hold a comma. */
export function editedCard({ canonical, values, initialValues }: LibraryForm): CharacterCard {
  const edited = { ...values, name: values.name.trim(), tags: splitTags(values.tags) };
  const changed = FORM_VALUE_KEYS.filter((field) => values[field] !== initialValues[field]);
  return { ...canonical, ...Object.fromEntries(changed.map((field) => [field, edited[field]])) };
}
