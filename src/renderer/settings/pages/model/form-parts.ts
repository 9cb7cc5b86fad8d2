import { html, type TemplateResult } from "lit-html";
import chevron from "lucide-static/icons/chevron-down.svg?raw";
import { drawIcon, t } from "../../../base/index.ts";
import { labelled, select } from "../../sheet/controls.ts";

export const normalizeProtocolValue = (value: string): string => (value === "anthropic" ? value : "openai");

export function protocolSelect(id: string, value: string, onChange: (value: string) => void): TemplateResult {
  const options = [
    { value: "openai", label: t("settings.modelProtocolOpenAI") },
    { value: "anthropic", label: t("settings.modelProtocolAnthropic") },
  ];
  return labelled(id, t("settings.modelApiProtocol"), select({ id, options, value, onChange }));
}

/** A block that folds away. Its state outlives its element, which goes when another page is shown. */
export interface Fold {
  isOpen: boolean;
  draw(summary: string, content: unknown): TemplateResult;
}

export function createFold(id: string, redraw: () => void): Fold {
  // The element's own "toggle" comes a task later, and a drawing in between would not know of the click.
  const toggle = (event: Event) => {
    event.preventDefault();
    fold.isOpen = !fold.isOpen;
    redraw();
  };
  const fold: Fold = {
    isOpen: false,
    draw: (summary, content) => html`<details id=${id} class="settings-fold" ?open=${fold.isOpen}>
      <summary @click=${toggle}>${summary}${drawIcon(chevron)}</summary>
      ${content}
    </details>`,
  };
  return fold;
}
