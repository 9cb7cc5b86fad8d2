import type { OfficialCharacterDetail } from "../../../../shared/channels/index.ts";
import type { CatalogueLocale, Localized } from "../locales.ts";

/** How the data files name the languages. */
export type Language = "zh" | "en" | "ar";

/** What the roles of a category have in common, in one language. */
export interface CategoryCopy {
  readonly category: string;
  /** What every role of the category asks for. */
  readonly required: string;
  /** The first and the last step of the work. */
  readonly confirm: string;
  readonly verify: string;
  readonly checks: readonly string[];
}

/** What is written for one role in one language. */
export interface RoleCopy {
  readonly name: string;
  readonly tagline: string;
  /** One sentence. It is the card's description, so it is what tells the model how the role works. */
  readonly summary: string;
  readonly use: string;
  readonly input: string;
  readonly output: string;
  /** How the trade does it: one clause, without a full stop. */
  readonly method: string;
  readonly boundary: string;
  readonly tags: string[];
  /** Other words by which people look for the role: trades, programs, everyday wishes. They are not shown. */
  readonly search: readonly string[];
  /** In place of the method and the category's checks. */
  readonly creatorNotes?: string;
  /** How the role talks, where that is not told by its method. */
  readonly example?: { readonly user: string; readonly reply: string };
}

/** A row of a data file. */
export interface RoleRow {
  /** Never changes: installed characters name it in their source. */
  readonly id: string;
  /** Raise it with every change of a text that enters the card; installed copies are then offered the update. */
  readonly version: number;
  readonly categoryId: string;
  readonly editorialOrder: number;
}

/** What an installation stores. */
export type OfficialCard = {
  schemaVersion: 3;
  name: string;
  description: string;
  personality: string;
  scenario: string;
  firstMessage: string;
  exampleDialogue: string;
  creatorNotes: string;
  tags: string[];
};

export interface OfficialCharacterProfile
  extends Pick<
    OfficialCharacterDetail,
    | "tagline"
    | "category"
    | "summary"
    | "suitableFor"
    | "requiredInputs"
    | "workflow"
    | "deliverables"
    | "qualityChecks"
    | "boundaries"
    | "tags"
  > {
  name: string;
  canonical: OfficialCard;
}

export interface OfficialCharacterItem extends RoleRow {
  readonly locales: Localized<OfficialCharacterProfile>;
  readonly searchWords: readonly string[];
  readonly searchText: string;
}

/** One character in one language. */
export interface OfficialCharacterEntry
  extends Omit<OfficialCharacterItem, "locales">,
    OfficialCharacterProfile {
  readonly locale: CatalogueLocale;
  readonly featured: boolean;
  readonly visualKey: string;
}
