import { html } from "lit-html";
import type { MessageDialogOptions } from "../../../types.ts";
import { icon } from "./icons.ts";
import type { DialogLayers } from "./layers.ts";

/** Asks and answers the index of the chosen button. Escape does nothing where no button stands for it. */
export function askMessage(layers: DialogLayers, options: MessageDialogOptions): Promise<number> {
  const { buttons, defaultButton = 0 } = options;
  const cancelButton = options.cancelButton ?? (buttons.length === 1 ? 0 : undefined);

  return new Promise((resolve) => {
    const answer = (button: number) => {
      layer.close();
      resolve(button);
    };
    const layer = layers.open({
      className: "message",
      role: "alertdialog",
      onEscape: () => {
        if (cancelButton !== undefined) answer(cancelButton);
      },
    });
    layer.render(html`
      <div class="message-text">
        <span class="kind ${options.kind}">${icon(options.kind)}</span>
        <div>
          <h2 id="title">${options.title}</h2>
          ${options.detail ? html`<p>${options.detail}</p>` : null}
        </div>
      </div>
      <footer>
        ${buttonOrder(buttons.length, defaultButton, cancelButton).map(
          (index) => html`
            <button
              type="button"
              class=${index === defaultButton ? "main" : "plain"}
              @click=${() => answer(index)}
            >${buttons[index]}</button>`,
        )}
      </footer>
    `);
    layer.find("button.main")?.focus();
  });
}

/** The main button stands at the end of the line, the way out beside it. */
export function buttonOrder(count: number, main: number, cancel: number | undefined): number[] {
  const others = [...Array(count).keys()].filter((index) => index !== main && index !== cancel);
  const wayOut = cancel === undefined || cancel === main ? [] : [cancel];
  return [...others, ...wayOut, main];
}
