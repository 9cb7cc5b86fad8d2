import type { ModelOption, ModelSelection } from "../../../shared/channels/index.ts";
import { client, showToast, t } from "../../base/index.ts";

/** Exactly the four fields, whatever came in; without anything, the default. */
export function copySelection(given: Partial<ModelSelection> = {}): ModelSelection {
  const autoModelIds = [...(given.autoModelIds ?? [])];
  const isCustom = given.autoPoolMode ? given.autoPoolMode === "custom" : autoModelIds.length > 0;
  return {
    mode: given.mode === "manual" ? "manual" : "auto",
    autoPoolMode: isCustom ? "custom" : "recommended",
    autoModelIds,
    manualModelId: given.manualModelId ?? "",
  };
}

/** Null when it cannot be known. */
export async function readSelection(
  sessionId: string | null,
): Promise<Pick<ConversationModels, "models" | "selection" | "currentModelId"> | null> {
  try {
    const answer = await client.listModelSelection(sessionId);
    if (!answer.ok) return null;
    const { models, selection, fallbackModelId: currentModelId } = answer;
    return { models, selection: copySelection(selection), currentModelId };
  } catch (error) {
    console.warn("[model picker] the models could not be listed:", error);
    return null;
  }
}

/**
 * The models of one conversation and its choice among them. Each conversation on screen gets a new one, so an
 * answer that comes late changes only the one that asked for it.
 */
export class ConversationModels {
  models: readonly ModelOption[] = [];
  selection = copySelection();
  /** Answers where nothing else is chosen, or the choice is gone. */
  currentModelId = "";
  isLoaded = false;
  /** How the latest save since the picker was opened has ended. */
  lastSave: "done" | "failed" | null = null;
  readonly sessionId: string | null;
  readonly #onChange: () => void;
  #loading: Promise<void> | null = null;
  #saving: Promise<void> | null = null;

  constructor(sessionId: string | null, onChange: () => void) {
    this.sessionId = sessionId;
    this.#onChange = onChange;
  }

  /** Undefined for an automatic choice, and when the chosen model is gone. */
  get chosenModel(): ModelOption | undefined {
    const { mode, manualModelId } = this.selection;
    return mode === "manual" ? this.models.find(({ id }) => id === manualModelId) : undefined;
  }

  get isSaving(): boolean {
    return this.#saving !== null;
  }

  /** Reads anew. A read that is still on its way is dropped: it may be older than the reason for this one. */
  loadModels(): Promise<void> {
    const load = async () => {
      await this.#saving;
      const read = await readSelection(this.sessionId);
      if (this.#loading !== loading) return;
      this.#loading = null;
      this.isLoaded = read !== null;
      if (read) Object.assign(this, read);
      this.#onChange();
    };
    const loading: Promise<void> = load();
    this.#loading = loading;
    return loading;
  }

  /** Shows the choice at once, and takes it back if it cannot be stored. Ignored during another save. */
  saveSelection(change: Partial<ModelSelection>): void {
    if (!this.#saving) {
      const confirmed = this.selection;
      this.selection = copySelection({ ...confirmed, ...change });
      this.lastSave = null;
      this.#loading = null;
      this.#saving = this.#store(confirmed);
    }
    this.#onChange();
  }

  async #store(confirmed: ModelSelection): Promise<void> {
    const answer = await client.setModelSelection(this.selection, this.sessionId).catch(() => null);
    this.#saving = null;
    this.lastSave = answer?.ok ? "done" : "failed";
    this.selection = answer?.ok ? copySelection(answer.selection) : confirmed;
    if (answer?.ok) this.models = answer.models;
    else showToast(t("composer.modelSaveFailed"));
    this.#onChange();
  }

  /** What the main process has stored, once all that is on its way has arrived; null when it cannot be read. */
  async snapshot(): Promise<ModelSelection | null> {
    if (!this.isLoaded && !this.#loading) void this.loadModels();
    while (this.#saving ?? this.#loading) await (this.#saving ?? this.#loading);
    return this.isLoaded ? copySelection(this.selection) : null;
  }
}
