import type { OfficialCharacterDetail } from "../../../../shared/channels/index.ts";
import type { CatalogueLocale, Localized } from "../locales.ts";

/** What is written for one role in one language. */
export interface RoleCopy {
  readonly name: string;
  readonly tagline: string;
  /** One sentence. It is the card's description, so it is what tells the model how the role works. */
  readonly summary: string;
  readonly use: string;
  readonly input: string;
  readonly output: string;
  readonly boundary: string;
  readonly tags: string[];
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
}

/** One character in one language. */
export interface OfficialCharacterEntry extends RoleRow, OfficialCharacterProfile {
  readonly locale: CatalogueLocale;
  readonly featured: boolean;
  readonly visualKey: string;
}
