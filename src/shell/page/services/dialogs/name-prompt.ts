import { html } from "lit-html";
import type { DialogLayers } from "./layers.ts";
import type { DialogTexts } from "./texts.ts";

/**
 * Asks for the name of a new folder. `create` makes it and answers the text of what is wrong with the name, or
 * null when the folder stands.
 */
export function askFolderName(
  layers: DialogLayers,
  texts: DialogTexts,
  create: (name: string) => Promise<string | null>,
): void {
  const layer = layers.open({ className: "prompt", role: "dialog", onEscape: () => layer.close() });
  let isCreating = false;

  const submit = async (event: Event) => {
    event.preventDefault();
    if (isCreating) return;
    isCreating = true;
    const problem = await create(layer.find<HTMLInputElement>("input")?.value ?? "");
    isCreating = false;
    if (problem === null) layer.close();
    else draw(problem);
  };
  const draw = (problem: string) =>
    layer.render(html`
      <form @submit=${submit}>
        <h2 id="title">${texts.newFolder}</h2>
        <input aria-label=${texts.name} .value=${texts.newFolder} spellcheck="false" autocomplete="off" />
        <p class="problem" role="alert">${problem}</p>
        <footer>
          <button type="button" class="plain" @click=${() => layer.close()}>${texts.cancel}</button>
          <button type="submit" class="main">${texts.create}</button>
        </footer>
      </form>
    `);

  draw("");
  layer.find<HTMLInputElement>("input")?.select();
}
