/*
 * Keeps one draft, for a new model or for one being edited, and draws the form in a fold. Typing
 * writes into the draft, and saving sends trimmed copies of its values through the attempt and the
 * shared gate. Opening another model or leaving the form replaces the draft object as a whole, and
 * a save that returns late compares that object to learn whether its form is still the open one.
 * Since the draft lives in the closure, it outlasts the elements of the page.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import type { ModelOverview, ModelPreset, SavedModel } from "../../../../shared/channels/index.ts";
import { $, client, t } from "../../../base/index.ts";
import { button, form, note, type TextField, textField } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";
import { createAttempt, finishSave } from "./attempt.ts";
import type { ModelChanges } from "./changes.ts";
import type { FieldName } from "./faults.ts";
import { createFold, normalizeProtocolValue, protocolSelect } from "./form-parts.ts";

/** The form for a model at any address. It adds one, or edits one of the user's own. */
export interface CustomForm {
  readonly isOpen: boolean;
  readonly editingCustomPresetId: string | null;
  /** Without a preset, the form is emptied for a new model. */
  setCustomEditMode(preset: ModelPreset | null): void;
  draw(models: ModelOverview, below: unknown): TemplateResult;
}

/**
 * The key starts empty even when the preset has a stored one, and a missing context window becomes
 * an empty text, not "undefined".
 */
const draftOf = (preset: ModelPreset | null) => ({
  preset,
  label: preset?.label ?? "",
  model: preset?.model ?? "",
  baseUrl: preset?.baseUrl ?? "",
  protocol: normalizeProtocolValue(preset?.protocol ?? ""),
  apiKey: "",
  contextWindow: String(preset?.contextWindowTokens ?? ""),
});

export function createCustomForm(context: PageContext, changes: ModelChanges): CustomForm {
  const attempt = createAttempt(context, "modelCustomStatus");
  const block = createFold("modelAdvancedBlock", context.redraw);
  let draft = draftOf(null);

  function setCustomEditMode(preset: ModelPreset | null): void {
    draft = draftOf(preset);
    // Only a preset opens the fold; emptying the form leaves it as the user has it.
    if (preset) block.isOpen = true;
    attempt.tell(null);
    if (!preset) return;
    $("modelAdvancedBlock")?.scrollIntoView({ block: "nearest" });
    $("modelCustomLabel")?.focus();
  }

  /**
   * A model that did not answer stays in the form, to be mended, with the key that was typed: the stored one goes to no
   * other address. Otherwise the form gives way to the list.
   */
  function leaveForm({ probeDeferred, preset }: SavedModel): void {
    // Read before the redraw, which may fold the focused field away. Whoever has moved on to
    // something else keeps their focus.
    const hadFocus = $("modelAdvancedBlock")?.contains(document.activeElement);
    // With the saved preset in the draft, the next save updates that model instead of adding a
    // second one.
    draft = probeDeferred ? { ...draftOf(preset), apiKey: draft.apiKey } : draftOf(null);
    block.isOpen = probeDeferred === true;
    context.redraw();
    if (hadFocus) $(probeDeferred ? "modelCustomBaseUrl" : "modelPresetSelect")?.focus();
  }

  async function save(withoutEncryption?: true): Promise<void> {
    // Held to compare the object itself later, not its fields: typing changes this same object,
    // while `values` below is already a copy.
    const sent = draft;
    const { preset, protocol } = sent;
    // Trimmed first, because the check for an empty name and the fallback label both rest on it. A
    // name of 60 characters gives a label of its first 40, the limit of the label field.
    const model = sent.model.trim();
    // The context window is left out if it is empty and the preset had none. If the preset had
    // 8000 and the field was emptied, "" is sent, so that the removal is not mistaken for no
    // change.
    const values = {
      // Whoever has one model need not name it.
      label: sent.label.trim() || model.slice(0, 40),
      model,
      baseUrl: sent.baseUrl.trim(),
      protocol,
      apiKey: sent.apiKey.trim(),
      ...((sent.contextWindow || preset?.contextWindowTokens) && {
        contextWindow: sent.contextWindow.trim(),
      }),
      ...(withoutEncryption && { withoutEncryption }),
    };
    // Refused here without a request; the code leads to the model field in `FIELD_AT_FAULT`.
    if (!model) return attempt.refuse({ ok: false, error: "INVALID_MODEL" });
    // The second callback repeats the save without encryption. It goes through `save` again, so it
    // reads the draft as it is by then and checks the name anew.
    const saved = await attempt.run(
      () =>
        changes.send(() =>
          preset ? client.updateCustomModel(preset.id, values) : client.saveCustomModel(values),
        ),
      () => void save(true),
    );
    // After a refusal, or when nothing was sent, the draft stays as it was typed.
    if (!saved) return;
    // Another model may have been opened during the check.
    if (draft === sent) leaveForm(saved);
    // Runs even if another model was opened meanwhile. `preset` comes from what was sent, so the
    // result is told as an edit or an addition correctly after the draft was replaced.
    await finishSave(saved, preset ? "edited" : "added", { attempt, changes });
  }

  // `more` is spread last, so a caller can replace a default, as the key field does with its
  // placeholder.
  const field = (name: FieldName, id: string, text: string, more: Partial<TextField>) =>
    textField({
      id,
      label: t(`settings.${text}`),
      placeholder: t(`settings.${text}Placeholder`),
      value: draft[name],
      faultToldBy: attempt.faultToldBy(name),
      // Looks up `draft` at the time of typing, so the text goes into the current draft and not
      // one that was replaced.
      onInput(value) {
        draft[name] = value;
      },
      ...more,
    });

  function drawForm(): TemplateResult {
    const { preset } = draft;
    // A locked key counts as kept too: it is stored, even if it cannot be read now.
    const keepsKey = preset?.apiKeySet || preset?.apiKeyLocked;
    const keyPlaceholder = keepsKey ? { placeholder: t("settings.modelCustomApiKeyKeepPlaceholder") } : {};
    const action = preset ? "settings.modelCustomSave" : "settings.modelCustomAdd";
    const cancel = { id: "modelCustomCancelBtn", onClick: () => setCustomEditMode(null) };
    // Wrapped, so that nothing the form may pass to its handler can end up as `withoutEncryption`.
    return form(
      () => save(),
      html`${preset ? html`<h4>${t("settings.modelCustomEditing", { label: preset.label })}</h4>` : note(t("settings.modelCustomDesc"))}
        <div class="settings-pair">
          ${field("label", "modelCustomLabel", "modelCustomLabel", { kind: "words", maxLength: 40 })}
          ${field("model", "modelCustomId", "modelCustomMainId", { maxLength: 128 })}
        </div>
        <div class="settings-pair">
          ${field("baseUrl", "modelCustomBaseUrl", "modelCustomBaseUrl", { kind: "url" })}
          ${protocolSelect("modelCustomProtocol", draft.protocol, (protocol) => {
            draft.protocol = protocol;
          })}
        </div>
        <div class="settings-pair">
          ${field("apiKey", "modelCustomApiKey", "modelCustomApiKey", { kind: "password", ...keyPlaceholder })}
          ${field("contextWindow", "modelCustomWindow", "modelCustomWindow", { maxLength: 12 })}
        </div>
        <div class="settings-actions">
          ${button({
            id: "modelCustomAddBtn",
            look: "main",
            label: t(attempt.isRunning ? "settings.modelVerifying" : action),
            busy: attempt.isRunning,
          })}
          ${preset ? button({ ...cancel, look: "plain", label: t("settings.modelCustomCancel") }) : nothing}
        </div>
        ${attempt.draw()}`,
    );
  }

  return {
    setCustomEditMode,
    get isOpen() {
      return block.isOpen;
    },
    get editingCustomPresetId() {
      return draft.preset?.id ?? null;
    },
    // The check is made at each drawing, so with an empty catalogue a click on the summary cannot
    // keep the block folded.
    draw({ catalog }, below) {
      // Without a catalogue this is the only way to a model.
      if (catalog.length === 0) block.isOpen = true;
      // `below` follows the form instead of going into it, because HTML does not allow one form
      // inside another.
      const content = html`${drawForm()}${below}`;
      return html`<div class="settings-card">
        ${block.draw(t("settings.modelAdvanced"), content)}
      </div>`;
    },
  };
}
