import type { PageLink } from "../../../internal.ts";
import type { DialogAnswer, DialogRequest } from "../../../services/dialog-protocol.ts";
import { FileBrowser } from "./file-browser.ts";
import { DialogLayers } from "./layers.ts";
import { askMessage } from "./message.ts";

/** Shows the dialogs that the main process opens. Each call is answered when its dialog has closed. */
export function installDialogs(link: PageLink): void {
  const layers = new DialogLayers();
  link.handle("dialog:show", async (given) => {
    const request = given as DialogRequest;
    if (request.dialog !== "message") {
      await new FileBrowser(layers, link, request).closed;
      return;
    }
    const answer: DialogAnswer = { button: await askMessage(layers, request) };
    await link.call("dialog:answer", request.id, answer);
  });
}
