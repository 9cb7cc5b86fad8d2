import type { FileIntake } from "./attachments/intake.ts";
import type { ComposerDrafts } from "./drafts.ts";
import type { ComposerPage } from "./surroundings.ts";

/** What the composer's own parts share. */
export interface ComposerParts {
  page: ComposerPage;
  form: HTMLFormElement;
  input: HTMLTextAreaElement;
  drafts: ComposerDrafts;
  intake: FileIntake;
  hideSuggestions(): void;
}
