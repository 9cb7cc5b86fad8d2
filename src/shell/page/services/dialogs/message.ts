import { html } from "lit-html";
import type { MessageDialogOptions } from "../../../types.ts";
import { icon } from "./icons.ts";
import type { DialogLayers } from "./layers.ts";

/**
 * Asks and answers the index of the chosen button. Enter answers the default button; Escape does nothing where
 * no button stands for it.
 */
export function askMessage(layers: DialogLayers, options: MessageDialogOptions): Promise<number> {
  const { buttons, defaultButton = 0 } = options;
  const cancelButton = options.cancelButton ?? (buttons.length === 1 ? 0 : undefined);
  const order = buttonOrder(buttons.length, defaultButton, cancelButton);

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
      onEnter: () => answer(defaultButton),
    });
    layer.render(html`
      <div class="message-text">
        <span class="kind ${options.kind}">${icon(options.kind)}</span>
        <div>
          <h2 id="title">${options.title}</h2>
          ${options.detail ? html`<p id="detail">${options.detail}</p>` : null}
        </div>
      </div>
      <footer>
        ${order.map(
          (index) => html`
            <button
              type="button"
              id="answer-${index}"
              class=${index === order.at(-1) ? "main" : "plain"}
              @click=${() => answer(index)}
            >${buttons[index]}</button>`,
        )}
      </footer>
    `);
    layer.find(`#answer-${defaultButton}`)?.focus();
  });
}

/**
 * The action stands at the end of the line, the way out beside it. Both keep their places when the way out is
 * the default, as it is where the action destroys something.
 */
export function buttonOrder(count: number, preferred: number, cancel: number | undefined): number[] {
  const all = [...Array(count).keys()];
  const action = preferred === cancel ? (all.find((index) => index !== cancel) ?? preferred) : preferred;
  const others = all.filter((index) => index !== action && index !== cancel);
  const wayOut = cancel === undefined || cancel === action ? [] : [cancel];
  return [...others, ...wayOut, action];
}
