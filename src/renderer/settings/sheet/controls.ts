import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { ref } from "lit-html/directives/ref.js";
import { repeat } from "lit-html/directives/repeat.js";

export const lead = (text: string): TemplateResult => html`<p class="settings-lead">${text}</p>`;
export const note = (text: string): TemplateResult => html`<p class="settings-note">${text}</p>`;

/** A setting in a card: its name and what it does, with its control beside them. */
export function row(controlId: string, label: string, description: string, control: unknown): TemplateResult {
  return html`<div class="settings-row">
    <div><label for=${controlId}>${label}</label>${description ? note(description) : nothing}</div>
    ${control}
  </div>`;
}

/** A control of a form, below its name. */
export function labelled(controlId: string, label: string, control: unknown): TemplateResult {
  return html`<div class="settings-field"><label for=${controlId}>${label}</label>${control}</div>`;
}

export interface SelectOption {
  value: string;
  label: string;
  title?: string;
  disabled?: boolean;
}

interface Select {
  id: string;
  options: readonly SelectOption[];
  /** Each drawing puts the select back on this, so it never keeps a choice that was not stored. */
  value: string;
  onChange(value: string): unknown;
}

/** Named by the label that points at its id. */
export function select({ id, options, value, onChange }: Select): TemplateResult {
  const drawOption = (option: SelectOption) =>
    html`<option value=${option.value} title=${option.title || nothing} ?disabled=${option.disabled}
      .selected=${live(option.value === value)}>${option.label}</option>`;
  return html`<span class="settings-select-holder">
    <select id=${id} class="settings-select" @change=${(event: Event) => onChange(inputOf(event).value)}>
      ${repeat(options, (option) => option.value, drawOption)}
    </select>
  </span>`;
}

export interface TextField {
  id: string;
  label: string;
  value: string;
  /** Answers nothing; a page that changes the text or depends on it draws again. */
  onInput(value: string): void;
  /** All but "words" run from the left in every language. */
  kind?: "words" | "code" | "url" | "password" | "tel" | "one-time-code";
  placeholder?: string;
  maxLength?: number;
  /** The id of the status line that says what is wrong with it. */
  faultToldBy?: string | undefined;
}

export function textField(field: TextField): TemplateResult {
  const { id, kind = "code", faultToldBy } = field;
  const type = kind === "password" || kind === "tel" ? kind : "text";
  const isFilledBySystem = kind === "tel" || kind === "one-time-code";
  const keyboard = kind === "one-time-code" ? "numeric" : kind === "url" ? "url" : nothing;
  return labelled(
    id,
    field.label,
    html`<input id=${id} class="field" type=${type} dir=${kind === "words" ? "auto" : "ltr"}
      inputmode=${keyboard} autocomplete=${isFilledBySystem ? kind : "off"} spellcheck="false"
      maxlength=${field.maxLength ?? 512} placeholder=${field.placeholder || nothing}
      aria-invalid=${faultToldBy ? "true" : nothing} aria-describedby=${faultToldBy ?? nothing}
      .value=${live(field.value)} @input=${(event: Event) => field.onInput(inputOf(event).value)} />`,
  );
}

export function textArea(field: Omit<TextField, "kind"> & { maxLength: number }): TemplateResult {
  const { id, faultToldBy } = field;
  return labelled(
    id,
    field.label,
    html`<textarea id=${id} class="field" rows="4" dir=${field.value ? "auto" : nothing} maxlength=${field.maxLength}
      placeholder=${field.placeholder || nothing} aria-invalid=${faultToldBy ? "true" : nothing}
      aria-describedby=${faultToldBy ?? nothing} .value=${live(field.value)}
      @input=${(event: Event) => field.onInput(inputOf(event).value)}></textarea>`,
  );
}

/** Enter in one of its fields submits it, as its button does. */
export function form(onSubmit: () => unknown, content: unknown): TemplateResult {
  const submit = (event: Event) => {
    event.preventDefault();
    onSubmit();
  };
  return html`<form class="settings-form" novalidate @submit=${submit}>${content}</form>`;
}

interface Button {
  id?: string;
  label: string;
  look?: "main" | "edged" | "plain" | "danger";
  /** Without it, the button submits its form. */
  onClick?(): unknown;
  disabled?: boolean;
  /** Takes no press and shows that it works, but keeps the focus, which a disabled button would lose. */
  busy?: boolean;
}

export function button({ id, label, look = "edged", onClick, disabled, busy }: Button): TemplateResult {
  const press = (event: Event) => (busy ? event.preventDefault() : onClick?.());
  return html`<button id=${id ?? nothing} type=${onClick ? "button" : "submit"} class="btn btn-${look}"
    ?disabled=${disabled && !busy} aria-disabled=${busy ? "true" : nothing} data-busy=${busy ? "1" : nothing}
    @click=${press}>${label}</button>`;
}

export interface Status {
  kind: "info" | "success" | "warning" | "error";
  /** Asked at each drawing, so that it follows the language. */
  text(): string;
}

/** Stays in the page while it is empty: only then is what appears in it read out. */
export function statusLine(id: string, status: Status | null): TemplateResult {
  return html`<div id=${id} class="settings-status-holder" role="status">${
    status
      ? html`<p class="settings-status is-${status.kind}" ${ref(status.kind === "error" ? reveal : undefined)}>${status.text()}</p>`
      : nothing
  }</div>`;
}

/** In a low window the reason for a failure would lie below the edge. The element is in the page only after the draw. */
function reveal(element: Element | undefined): void {
  queueMicrotask(() => element?.scrollIntoView({ block: "nearest" }));
}

export const inputOf = (event: Event): HTMLInputElement => event.currentTarget as HTMLInputElement;
