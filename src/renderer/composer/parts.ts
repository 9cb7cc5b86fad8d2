/*
 * Holds types alone, so its imports are gone at run time and parts can use it without loading one
 * another.
 */
import type { FileIntake } from "./attachments/intake.ts";
import type { ComposerDrafts } from "./drafts.ts";
import type { ModelPicker } from "./model-picker/model-picker.ts";
import type { ComposerPage } from "./surroundings.ts";

/** What the composer's own parts share. */
export interface ComposerParts {
  page: ComposerPage;
  form: HTMLFormElement;
  input: HTMLTextAreaElement;
  drafts: ComposerDrafts;
  intake: FileIntake;
  /**
   * Null on a page without the picker's button.
   */
  modelPicker: ModelPicker | null;
  hideSuggestions(): void;
}
